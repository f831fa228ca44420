// How sharp the stage lyrics are drawn, in four tiers.

function setLyricTextureClarity(value: unknown): void {
  const tier = normalizeLyricTextureClarity(value);
  const isChanged = tier !== normalizeLyricTextureClarity(fx.lyricTextureClarity);
  fx.lyricTextureClarity = tier;
  updateLyricTextureClarityControls();
  if (!isChanged) return;
  // The sharper textures in use stay until others replace them; the first tier needs none.
  invalidateLyricQualityTextures('texture-clarity-change', { release: tier === 1 });
  saveLyricLayout({ user: true, reason: 'lyricTextureClarity' });
  showToast(`歌词清晰度: ${lyricTextureClarityLabel(tier)}`);
}

function lyricTextureClarityLabel(value: unknown): string {
  const tier = normalizeLyricTextureClarity(value);
  return `${tier}× ${['标清', '高清', '超清', '极致'][tier - 1]}`;
}

function updateLyricTextureClarityControls(): void {
  fx.lyricTextureClarity = normalizeLyricTextureClarity(fx.lyricTextureClarity);
  syncPressedSegment('lyric-texture-quality-seg', 'data-lyric-texture-clarity', fx.lyricTextureClarity);
}

updateLyricTextureClarityControls();
