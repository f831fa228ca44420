// The control bar's track block: cover, title with its badges, artist.

/** Without an address, the empty tile. */
function setControlCoverSrc(src: string) {
  const tile = document.getElementById('control-cover');
  if (!tile) return;
  tile.style.backgroundImage = src ? cssBackgroundUrl(src) : '';
  tile.classList.toggle('cover-empty', !src);
}

/** Without a song, the empty block. */
function updateControlTrackInfo(song?: Song | null) {
  const { name = '', artist = '' } = song ?? {};
  const title = document.getElementById('control-title-text');
  const badges = document.getElementById('control-title-badges');
  const artistLine = document.getElementById('control-artist');
  if (title) title.textContent = name;
  // A file of the user's own comes from no service.
  const isFromService = !!name && song?.source !== 'local' && song?.type !== 'local';
  const tags = isFromService ? [songSourceTagHtml(song, { switcher: true }), songVipTagHtml(song)] : [];
  if (badges) setListRows(badges, tags);
  if (artistLine) artistLine.textContent = artist;
  followControlSongInSourceSwitcher();
  updatePlaybackQualityUi();
  updateLyricTimingOffsetUi(song);
}
