// Which music service a song belongs to, and the small tag that says so.

interface SourceProvider {
  key: ServiceKey;
  label: string;
  title: string;
}

function controlSourceProviders(): SourceProvider[] {
  return ACCOUNT_PROVIDER_KEYS.map(key => ({ key, label: SERVICE_NAMES[key].tag, title: SERVICE_NAMES[key].menu }));
}

/** Whether the song's record names the service outright. */
function songNamesService(song: Song, service: ServiceKey): boolean {
  return song.provider === service || song.source === service || song.type === service;
}

/** Any song has one: a local file, a podcast episode and no song at all count as NetEase's. */
function songProviderKey(song?: Song | null): ServiceKey {
  if (!song) return 'netease';
  if (songNamesService(song, 'spotify') || song.spotifyId || song.spotifyUri) return 'spotify';
  if (songNamesService(song, 'qq')) return 'qq';
  if (songNamesService(song, 'qishui')) return 'qishui';
  if (songNamesService(song, 'kugou') || song.hash || song.audioHash) return 'kugou';
  return 'netease';
}

/** Names the service that the song's sound comes from. With `switcher`, the tag opens the choice of another one. */
function songSourceTagHtml(song?: Song | null, opts?: { switcher?: boolean }): string {
  const played =
    song?.resolvedPlaybackProvider || song?.playbackProvider || song?.audioProvider || song?.providerResolved;
  const key = isServiceKey(played) ? played : songProviderKey(song);
  const label = SERVICE_NAMES[key].tag;
  if (!opts?.switcher) return `<span class="tag-source ${key}">${label}</span>`;
  return (
    `<button type="button" class="tag-source ${key} control-source-chip" title="切换音源" aria-haspopup="true" ` +
    `onclick="toggleControlSourceSwitcher(event)">${label}</button>`
  );
}
