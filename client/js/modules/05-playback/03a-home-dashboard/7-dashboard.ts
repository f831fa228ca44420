// The dashboard as a whole: what is drawn when. Every drawing of the home screen's data draws it, and while it's shown the
// clock and the figures are kept up to date.

const HOME_DASHBOARD_REFRESH_MS = 15_000;

var homeDashboardRefreshTimer = 0;

/** Draws the whole dashboard, and starts the timer that keeps clock and figures up to date. */
function renderHomeDashboard(): void {
  renderHomeDashboardHero();
  renderHomeDashboardQuickCards();
  renderHomeInsightDock();
  scheduleHomeDashboardRefresh();
}

function scheduleHomeDashboardRefresh(): void {
  clearTimeout(homeDashboardRefreshTimer);
  homeDashboardRefreshTimer = 0;
  const watched = () => emptyHomeActive && !document.hidden;
  if (!watched()) return;
  homeDashboardRefreshTimer = window.setTimeout(() => {
    homeDashboardRefreshTimer = 0;
    if (!watched()) return;
    homeDashboardUpdateClock();
    renderHomeInsightDock();
    scheduleHomeDashboardRefresh();
  }, HOME_DASHBOARD_REFRESH_MS);
}

document.addEventListener('visibilitychange', () => {
  if (!document.hidden && emptyHomeActive) renderHomeDashboard();
  else scheduleHomeDashboardRefresh();
  homeDashboardUpdateVideoPower();
});

bindHomeDashboardVideoControls();
bindHomePlatformRecommendationControls();
renderHomeDashboard();
