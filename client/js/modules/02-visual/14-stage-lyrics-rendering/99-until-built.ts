// Temporary, while the other stage lyric modules are being written: keeps the main loop going. Removed with its calls.
function stageLyricsBuilt(): boolean {
  const needed: Function[] = [
    buildLyricMesh,
    updateLyricRowLayers,
    setLyricTrackTarget,
    lyricDisplayOffsetsForMode,
    lyricMotionProfile,
    lyricMeasureTextAtSize,
    disposeLyricMesh,
  ];
  return !!stageLyrics && needed.every(f => !/\(\.\.\._\)|^function \w+\(\.\.\.\w+\)\s*\{\s*\}$/.test(f.toString()));
}
