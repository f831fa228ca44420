// The second half of a streamed song's start: its address, the element, the beats, the sound, and what to do when there
// is none.

const HANDOVER_RELEASE_MS = 220;

/** Lets the particles appear with the first streamed song. */
function revealSceneForTrack(start: TrackStart): void {
  safePlaybackStep('show-loading', () => showLoading({ trackSwitch: true, seamlessCover: true }));
  if (!start.opts.qualitySwitch) resetLyricGlow();
  // Only the first visual start goes further: later ones find the scene already lit and leave its
  // alpha alone.
  if (!start.firstVisualPlay) return;
  safePlaybackStep('first-visual-alpha', () => {
    firstPlayDone = true;
    // The tween sets out from the alpha of the moment, so a scene at 0.4 rises from 0.4 instead of
    // dropping to 0 first.
    tweenParticleAlpha(uniforms.uAlpha.value || 0, 1, 220);
  });
}

/**
 * Runs in phases: the stream's address, the element, the beats, then the sound. A newer start can
 * take over during each await, so currency is checked again before shared state is touched. Gives
 * true when this stream sounds, false when it was given up, undefined when it was overtaken while
 * its address was sought, and otherwise whatever the fallback that took over returns.
 */
async function playTrackStream(start: TrackStart): Promise<boolean | undefined> {
  const { song, token, opts, handoff } = start;
  markPlayPhase(start, 'source-url');
  const provider = songProviderKey(song);
  const requestedQuality = requestedPlaybackQuality(song, opts.qualityOverride);
  // Pre-resolved data counts only if it has an address; without one the service is asked again, as
  // it is when a handover brings no data.
  const ready = handoff ? opts.preloadedData : opts.preResolvedPlaybackData?.url && opts.preResolvedPlaybackData;
  const reply = ready || (await resolveAlbumGaplessPlaybackData(song, opts.qualityOverride));
  if (!trackStartStillCurrent(start)) return;
  // Comes after the check above, so an expired recovery is settled only while its start is still
  // the current one.
  if (isStartOutOfTime(start)) return settleExpiredSourceFallbackPlayback(start.idx, token, opts);
  if (reply) noteStreamOnSong(song, reply, provider);

  if (!reply?.url) {
    const retryOpts = { ...opts, resumeAt: newestStartSeconds };
    const plays = await tryAutoPlaybackFallback(song, reply, start.idx, token, retryOpts);
    // Null means that the fallback took nothing on. True and false are both its final answer, so a
    // false mustn't lead to a second report below.
    if (plays !== null) return plays;
    if (opts.startupAutoplay) markQueueItemPlaybackFailed(start.idx);
    else handlePlaybackUnavailable(song, reply);
    return false;
  }
  tellServedQuality(start, reply, provider, requestedQuality);
  if (reply.trial) {
    showTrialBanner(reply, provider);
    // An empty key stays empty: it must not become ":preview", which all songs without a key would
    // share.
    start.beatKey &&= `${start.beatKey}:preview`; // the whole song has other beats
  }

  markPlayPhase(start, 'audio-element');
  const audioUrl = opts.preloadedProxyAudioUrl || vorlaneApiUrl(`/api/audio?url=${urlPart(reply.url)}`);
  // Has to be read before the next line, because adoptPreparedAudio points `audio` at the prepared
  // element. Null in an ordinary start.
  const outgoing = handoff ? audio : null;
  const media = handoff ? adoptPreparedAudio(start, audioUrl) : prepareAudioForNewSource('track-switch');
  // For a start overtaken once it has an element. In a handover the outgoing element still plays,
  // so it has to go as well.
  const endStale = () => {
    disposeStalePlaybackInvocationMedia(media);
    disposeStalePlaybackInvocationMedia(outgoing);
    return false;
  };
  await applyAudioOutputDevice(media);
  // A newer start may have come while the output device was set. Checking here keeps the overtaken
  // one from loading a stream and claiming the element.
  if (!playbackInvocationStillCurrent(start, media)) return endStale();
  if (isStartOutOfTime(start)) return settleExpiredSourceFallbackPlayback(start.idx, token, opts);
  // In a handover adoptPreparedAudio has already done both. Assigning src again would make the
  // element load anew and lose what it has buffered.
  if (!handoff) {
    media.src = audioUrl;
    claimMediaForStart(start, media);
  }
  scheduleAudioResumePosition(media, newestStartSeconds, token);
  // The restored position is used up by this start; left in place, it could be applied to another
  // track.
  if (start.restoredAt > 0) pendingPlaybackResumeAt = 0;

  markPlayPhase(start, opts.qualitySwitch ? 'visual-prep-skip' : 'visual-prep');
  if (opts.qualitySwitch) {
    markStageLyricsPlaybackResume('quality-switch-audio-ready');
    keepTrackBeats(start, reply, audioUrl);
  } else {
    // Awaited before the sound starts, so a cached beat map is in place from the first beat. Only
    // the cache lookup is waited for, not an analysis.
    await prepareTrackBeats(start, media, reply.url, audioUrl);
  }
  if (!playbackInvocationStillCurrent(start, media)) return endStale();

  markPlayPhase(start, 'audio-start');
  // Earlier, the stream's first data would sound ahead of the fade-in.
  media.autoplay = true;
  // No fade after a handover: the gain was set during adoption, and in a mix it must carry on from
  // where it is. `silent` holds for QQ songs, startup and whatever the user didn't start, as
  // replaceSilentTrack still has other ways to try before it reports a failure.
  const sounds = await playAudio({
    manual: opts.manual,
    silent: provider === 'qq' || opts.startupAutoplay || !opts.manual,
    startupAutoplay: opts.startupAutoplay,
    trackSwitch: true,
    resumeRecovery: opts.resumeRecovery,
    fade: handoff ? false : opts.fade,
    preserveGain: start.mixed,
    expectedMedia: media,
    expectedToken: token,
  });
  if (!playedStartStillCurrent(start, media, sounds)) return endStale();
  if (outgoing && outgoing !== media) {
    // The outgoing element is passed as an argument because `audio` may be yet another element by
    // the time the timer fires.
    setTimeout(disposeStalePlaybackInvocationMedia, HANDOVER_RELEASE_MS, outgoing);
  }
  if (isStartOutOfTime(start)) return settleExpiredSourceFallbackPlayback(start.idx, token, opts);
  if (!sounds) return replaceSilentTrack(start, reply, provider, requestedQuality);
  finishTrackStart(start, reply, provider);
  return true;
}

/** The start belongs to a recovery that has no time left. */
function isStartOutOfTime({ opts }: TrackStart): boolean {
  // A start without a recovery has no deadline, so this is false for it.
  const recovery = sourceFallbackRecoveryFromOptions(opts);
  return !!recovery && !sourceFallbackRecoveryCanContinue(recovery);
}

// ---- What the service answered ----

/** Keeps on the song where its sound comes from and what it needs. */
function noteStreamOnSong(song: Song, reply: SongUrlReply, provider: ServiceKey): void {
  song.resolvedPlaybackProvider = provider;
  song.playbackLevel = reply.level || song.playbackLevel || '';
  // A matched copy leaves the song's source fields alone here. Its details are applied in
  // finishTrackStart, once it really sounds.
  if (!reply.sourceMatch) {
    song.playbackSource = reply.source || reply.provider || song.playbackSource || '';
    if (provider === 'netease') clearNeteaseSourceMatchMetadata(song);
  }
  song.trial = !!(song.trial || reply.trial);
  song.vipRequired = !!song.vipRequired || streamNeedsMembership(song, reply);
  updateControlTrackInfo(song);
  if (provider === 'kugou') applyKugouPlaybackStatusEvidence(reply);
}

/**
 * Compares the level asked for with the one in the reply. A reply without a level never counts as
 * a downgrade.
 */
function tellServedQuality(
  { song, opts }: TrackStart,
  reply: SongUrlReply,
  provider: ServiceKey,
  requested: string,
): void {
  const served = playbackResolvedQualityText(reply, provider);
  const downgraded = !!reply.level && playbackQualityWasDowngraded(requested, reply.level, provider);
  // Recorded before the startup check: a start at launch shows no notice, but the lower level is
  // still remembered.
  if (downgraded) markPlaybackQualityRuntimeCap(song, provider, reply.level, 'resolved-lower');
  if (opts.startupAutoplay) return;
  // A QQ downgrade isn't announced as one. After a quality switch it falls through to the notice
  // below, which names the quality that really plays.
  if (downgraded && provider !== 'qq') {
    const wanted = playbackQualityLabel(requested, provider);
    const service = SERVICE_NAMES[provider === 'spotify' ? 'netease' : provider].menu; // Spotify has no levels of its own
    showSourceFallbackNotice(`${service}音质自动降级`, `请求 ${wanted}，实际播放 ${served}。`);
  } else if (opts.qualitySwitch) {
    showSourceFallbackNotice('音质已切换', `实际播放: ${served}。`);
  }
}

/** Says that only a preview plays, and what the whole song needs. */
function showTrialBanner({ loggedIn, vipLevel }: SongUrlReply, provider: ServiceKey): void {
  // Holds for anyone not logged in, whatever their level. Logged in with "vip" gives the SVIP
  // text, with "svip" the purchase text, and with neither the VIP text.
  let text = '当前未登录 · 仅播放试听片段';
  if (loggedIn && vipLevel === 'svip') text = '此歌曲需要单曲、专辑购买或更高权限';
  else if (loggedIn && vipLevel === 'vip') text = '此歌曲需要 SVIP 或购买 · 当前仅播放试听片段';
  else if (loggedIn) text = '此歌曲需 VIP · 当前仅播放试听片段';
  document.getElementById('trial-text')!.textContent = text;
  const login = document.getElementById('trial-login-btn')!;
  login.hidden = !!loggedIn;
  // Assigned rather than added as a listener, so each showing replaces the last handler and one
  // click opens one service's login.
  login.onclick = () => openProviderLogin(provider);
  document.getElementById('trial-banner')!.classList.add('show');
}

/**
 * Can be called at any time: removing a class that isn't there does nothing.
 */
function hideTrialBanner(): void {
  document.getElementById('trial-banner')!.classList.remove('show');
}

// ---- The element and the beats ----

/** Makes the element that was prepared for this track the current one. The outgoing one plays on. */
function adoptPreparedAudio(start: TrackStart, audioUrl: string): HTMLAudioElement {
  const { opts, mixed } = start;
  audioFadeSerial++;
  clearAudioFadeTimers();
  // The outgoing element may still reach its end, which must no longer count as the end of the
  // current track.
  if (audio) audio.onended = null;
  const prepared = opts.preloadedAudio!;
  audio = prepared;
  let gain = audioSilentFloor();
  if (opts.tamskethAutoMix) claimTamskethPreparedAudioForPlayback(prepared);
  if (mixed) {
    // Automix mixes with its own gain node, the element's volume staying at 1.
    const node = opts.tamskethAutoMix ? prepared.__vorlanePreparedAudioGraph?.gainNode : null;
    // The new output gain takes over the level now heard. With a node at 0.6 and the element's
    // volume at 1, the gain becomes 0.6; reading the volume would give 1 and an audible jump.
    // Without a node the volume itself is the level.
    gain = clamp01(node ? node.gain.value : prepared.volume);
    prepared.muted = false;
  } else {
    prepared.volume = 0;
  }
  // Set before src, since a media element takes its CORS mode when it loads.
  prepared.crossOrigin = 'anonymous';
  if (!prepared.hasAttribute('src')) prepared.src = audioUrl;
  const media = rewireAudioForSource('album-gapless-handoff');
  setAudioOutputGainImmediate(gain);
  claimMediaForStart(start, media);
  return media;
}

/** Takes the track's beat map from the caches, or has it made in the background. The track plays without one, too. */
async function prepareTrackBeats(
  start: TrackStart,
  media: HTMLAudioElement,
  streamUrl: string,
  audioUrl: string,
): Promise<void> {
  const { song, beatKey, mixed } = start;
  try {
    // The old map goes first, or the visuals would follow the previous song's beats while the disk
    // cache is read.
    currentBeatMap = null;
    beatMapNextIdx = 0;
    resetAudioVisualState({ preserveEnvelope: mixed });
    // After a handover the element has already been running, so its position needn't be 0.
    resetBeatCameraSync(media.currentTime, { preserveMomentum: mixed });
    cancelBeatAnalysisTimer();
    // Sets this track's analysis apart from earlier ones; the number goes along with the request
    // below.
    const beatToken = ++beatMapToken;
    scheduleQueueBeatPrefetch(start.idx, 2600);
    if (start.isPodcast) {
      preparePodcastBeats(song, media, streamUrl);
      return;
    }
    const cached = beatKey ? beatMapCache[beatKey] : null;
    const map = cached ?? (await readBeatDiskCache(beatKey, song));
    // The disk read may have outlasted this start, and the beat state would then belong to the
    // next track.
    if (!playbackInvocationStillCurrent(start, media)) return;
    if (!map) {
      scheduleBeatAnalysis(beatKey || song.id, audioUrl, beatToken, song);
      return;
    }
    currentBeatMap = map;
    applyCinemaProfileFromBeatMap(map);
    // Places the cursor at the element's present position, so beats already past aren't played
    // through.
    syncBeatMapPlaybackCursor(media.currentTime, mixed);
    notifyDesktopLyricsBeatMapReady();
    console.log(cached ? 'beatmap 缓存命中:' : 'beatmap D盘缓存命中:', map.kicks?.length ?? 0, '个鼓点');
  } catch (error) {
    console.warn('[PlaybackVisualPrep]', song.name, error);
    // The error may have come after the map was set, so a half-applied one is taken back.
    currentBeatMap = null;
    beatMapNextIdx = 0;
    safePlaybackStep('visual-prep-hide-chip', hideBeatChip);
  }
}

/** Another quality has the same beats. An analysis that was under way has ended with the old stream: it begins anew. */
function keepTrackBeats({ song, beatKey, isPodcast }: TrackStart, reply: SongUrlReply, audioUrl: string): void {
  // A preview's map is enough for another preview, but going from a preview to the whole song
  // calls for a map that covers it.
  if (isPodcast || (currentBeatMap && (reply.trial || beatMapCoversSong(currentBeatMap, song)))) return;
  currentBeatMap = null;
  scheduleBeatAnalysis(beatKey || song.id, audioUrl, beatMapToken, song);
}

/**
 * Podcasts have their own map, cache and token, apart from those of songs. A cached map is applied
 * at once; otherwise the chip shows that the analysis is being prepared, and playback doesn't wait
 * for it.
 */
function preparePodcastBeats(song: Song, media: HTMLAudioElement, streamUrl: string): void {
  const djToken = ++djBeatMapToken;
  cancelDjBeatAnalysisTimer();
  resetDjBeatMapState();
  const key = djSongKey(song);
  const map = djBeatMapCache[key];
  if (map) {
    currentDjBeatMap = map;
    applyPodcastDjProfileFromMap(map);
    syncPodcastDjMapCursor(media.currentTime, true);
    hideBeatChip();
    notifyDesktopLyricsBeatMapReady();
    console.log('podcast DJ beatmap 缓存命中:', map.cameraBeats?.length ?? 0, '个主拍');
  } else {
    showBeatChip('DJ 离线锁拍准备中…');
    schedulePodcastDjAnalysis(key, streamUrl, djToken, longMixDurationFromSong(song));
  }
  maybeAnnounceDjMode();
}

// ---- The outcome ----

function finishTrackStart(start: TrackStart, reply: SongUrlReply, provider: ServiceKey): void {
  // Reached only once the track sounds, so the listening session, the lyrics and the preparation
  // of the next track never begin for a failed start.
  const { song, token, opts, handoff } = start;
  forcePlaybackControlsInteractive();
  if (reply.sourceMatch && provider === 'netease') {
    applyNeteaseSourceMatchMetadata(song, reply);
    updateControlTrackInfo(song);
  }
  // Told once per song. A launch or a quality switch doesn't set the mark, so the notice is still
  // due at the next ordinary start.
  if (reply.sourceMatch && !song.neteaseSourceMatchNotified && !opts.startupAutoplay && !opts.qualitySwitch) {
    song.neteaseSourceMatchNotified = true;
    showSourceFallbackNotice(
      '网易云已匹配可播音源',
      '已在网易云内切换到同一首歌的可播版本；歌词、封面、专辑和队列仍保持原曲。',
    );
  }
  // A mix hands over at whatever gain it had reached, say 0.6, and this carries it on to the
  // target volume.
  if (start.mixed) rampAudioOutputGain(targetVolume, ALBUM_GAPLESS_ADOPT_SLEW_MS);

  markPlayPhase(start, 'session-begin');
  safePlaybackStep('listen-session-begin', () => beginListenSession(song, activeRadioContext));

  markPlayPhase(start, 'lyrics-fetch');
  if (song.type === 'podcast') {
    showTitleLineAsLyrics();
  } else if (opts.qualitySwitch) {
    cancelPendingTrackFallbackLyrics();
    markStageLyricsPlaybackResume('quality-switch-lyrics-kept');
  } else {
    startTrackLyricFetch(start);
  }

  // Another quality changes neither the queue nor the place in it, so none of this needs redoing.
  if (!opts.qualitySwitch) {
    safeRenderQueuePanel('play-queue-at');
    scheduleShelfRebuild('play-queue-at', true);
    resumePlaylistQueueHydration(start.idx);
    scheduleQueueLyricPrefetch(start.idx, 2400);
    scheduleTamskethAutoMixPrepare(token, start.idx, tamskethAutoMixPostSwitchDelay(!!opts.tamskethAutoMix));
  }
  scheduleAlbumGaplessPreloadForCurrent(token, handoff ? 'album-gapless-handoff-started' : 'track-started');
  safePlaybackStep('shelf-preview-suppress-end', () => suppressShelfPreviewForPlaybackSwitch());
  completeSourceFallbackRecovery(sourceFallbackRecoveryFromOptions(opts));
}

/** There was a stream, but no sound: another copy, a lower quality, another service or the next item. */
async function replaceSilentTrack(
  start: TrackStart,
  reply: SongUrlReply,
  provider: ServiceKey,
  requestedQuality: string,
): Promise<boolean> {
  const { song, token, opts } = start;
  const retryOpts: PlayQueueOptions = { ...opts, resumeAt: newestStartSeconds };
  // Puts the silent stream to the fallback as a reply without an address. The retries within the
  // same service get the real reply instead.
  const refusal: SongUrlReply = { ...reply, url: '', reason: 'media_start_failed' };
  if (provider === 'netease' && reply.sourceMatch) {
    const plays =
      (await retryNeteaseSourceMatchPlayback(song, reply, start.idx, token, retryOpts, requestedQuality)) ??
      (await tryAutoPlaybackFallback(song, refusal, start.idx, token, retryOpts));
    if (!opts.suppressPlayFailureNotice) tellUntoldPlayFailure();
    if (plays !== null) return plays;
  }
  if (provider === 'qq') {
    const plays = await retryQQPlaybackWithCompatibleQuality(
      song,
      start.idx,
      token,
      retryOpts,
      reply,
      requestedQuality,
    );
    // False lets the general fallback below have its turn, unless another track has been started
    // meanwhile.
    if (plays || token !== trackSwitchToken) return plays;
  }
  const recovery = sourceFallbackRecoveryFromOptions(retryOpts);
  // What the user chose by hand isn't replaced here. A start at launch is replaced only as part of
  // a recovery, any other automatic start always.
  if (!opts.manual && (!opts.startupAutoplay || recovery)) {
    const plays = await tryAutoPlaybackFallback(song, refusal, start.idx, token, retryOpts);
    if (plays !== null) return plays;
    // A recovery that finds no other copy moves on to the next queue item instead of stopping at
    // this one.
    if (recovery) {
      const skipOpts = sourceFallbackRecoveryFailureOptions(retryOpts)!;
      return skipFailedQueueItem(start.idx, token, '当前歌曲无法启动播放，正在尝试队列里的下一首。', skipOpts);
    }
  }
  forcePlaybackControlsInteractive();
  // A launch that stays silent is left without a message; the track is loaded and the controls
  // work.
  if (opts.startupAutoplay && !recovery) return false;
  tellPlayFailure(opts, () => {
    if (opts.manual) showToast('播放启动失败，请重新选择歌曲');
    else showSourceFallbackNotice('歌曲已载入', '点击播放器中间的播放按钮继续播放。');
  });
  return false;
}
