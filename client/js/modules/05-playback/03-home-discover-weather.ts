// What the signed-in user's services suggest for today: one request fills `homeDiscoverState`, and the home screen draws it.

/** Draws the home screen after a change of what it shows. Tools replace it to hear of such changes. */
function renderHomeDiscover(): void {
  renderHomeDashboard();
}

/** Loads the day's songs, playlists and podcasts, once unless forced. Never fails: `homeDiscoverState.error` tells. */
async function loadHomeDiscover(force?: boolean): Promise<void> {
  const state = homeDiscoverState;
  if (state.loading || (state.loaded && !force)) return;
  const token = ++homeDiscoverToken;
  state.loading = true;
  state.error = '';
  renderHomeDiscover();
  try {
    const reply = await apiJson(`/api/discover/home?t=${Date.now()}`);
    if (token !== homeDiscoverToken) return;
    takeHomeDiscoverReply(reply);
  } catch (error) {
    console.warn('home discover failed:', error);
    if (token === homeDiscoverToken) state.error = 'DISCOVER_FAILED';
  } finally {
    if (token === homeDiscoverToken) {
      state.loading = false;
      renderHomeDiscover();
    }
  }
}

/** What somebody is offered who is signed in nowhere. */
function resetHomeDiscover(): void {
  const starter = { loading: false, loaded: true, loggedIn: false, mode: 'starter', error: '', updatedAt: 0 };
  Object.assign(homeDiscoverState, starter, { songs: [], playlists: [], podcasts: [] });
}

// Fills `homeDiscoverState`. A service that the page knows to be signed in counts, whatever the backend says.
function takeHomeDiscoverReply(reply: any): void {
  const listOf = (value: unknown): any[] => (Array.isArray(value) ? value.filter(Boolean) : []);
  const loggedIn = !!reply.loggedIn || hasAnyPlatformLogin();
  const playlists = listOf(reply.playlists);
  Object.assign(homeDiscoverState, {
    loggedIn,
    mode: reply.mode || (loggedIn ? 'member' : 'starter'),
    songs: loggedIn ? listOf(reply.dailySongs).map(cloneSong) : [],
    playlists: !loggedIn ? [] : playlists.length ? playlists : userPlaylists.slice(0, 10),
    podcasts: loggedIn ? listOf(reply.podcasts) : [],
    updatedAt: Number(reply.updatedAt) || Date.now(),
    loaded: true,
  });
}
