// The home screen's head: the clock and the day's quote, over a picture or the user's own video.

const HOME_DASHBOARD_REVIEWS_KEY = 'vorlane-daily-review-quotes-v1';
const HOME_DASHBOARD_REVIEW_DEFAULTS: readonly ReviewQuote[] = [
  { text: '有些歌不是突然好听，而是终于听懂了。', source: '每日热评' },
  { text: '慢一点没关系，重要的是一直在向喜欢的生活靠近。', source: '每日热评' },
  { text: '错过落日余晖，还会有满天星辰。', source: '每日热评' },
  { text: '保持热爱，奔赴下一场山海。', source: '每日热评' },
  { text: '答案在路上，自由在风里。', source: '每日热评' },
  { text: '让今天的声音，从你喜欢的地方开始。', source: 'Vorlane' },
];

interface ReviewQuote {
  text: string;
  source: string;
}

/** How often the user has asked for another quote. */
var homeDashboardReviewOffset = 0;
// What the hero shows now.
var homeDashboardHeroFingerprint = '';
// The hero as the page came with it, to build it anew from.
const homeDashboardHeroHtml = document.querySelector('#empty-home .home-hero')?.innerHTML ?? '';

// ---- The day's quote ----

/** The same number from one local midnight to the next. */
function homeDashboardDayNumber(): number {
  return Math.floor(new Date().setHours(0, 0, 0, 0) / 86_400_000);
}

/** The user's own quotes, else the built-in ones. */
function homeDashboardReadReviews(): ReviewQuote[] {
  const stored = readStoredJson(HOME_DASHBOARD_REVIEWS_KEY);
  const own = (Array.isArray(stored) ? stored : [])
    .map(item => ({
      text: String((typeof item === 'string' ? item : item?.text) ?? '').trim(),
      source: String(item?.source || '我的热评').trim(),
    }))
    .filter(({ text }) => text);
  return own.length ? own : [...HOME_DASHBOARD_REVIEW_DEFAULTS];
}

function homeDashboardSelectedReview(): ReviewQuote {
  const reviews = homeDashboardReadReviews();
  const turn = homeDashboardDayNumber() + homeDashboardReviewOffset;
  return reviews[((turn % reviews.length) + reviews.length) % reviews.length];
}

function homeDashboardNextReview(): void {
  homeDashboardReviewOffset++;
  renderHomeDashboardHero();
}

// ---- Drawing ----

function renderHomeDashboardHero(): void {
  const hero = document.querySelector('#empty-home .home-hero');
  if (!hero) return;
  const { text, source } = homeDashboardSelectedReview();
  const fingerprint = [homeDashboardDayNumber(), homeDashboardReviewOffset, text, source].join('|');
  const built = !hero.querySelector('.daily-review-card');
  if (built) {
    hero.innerHTML = homeDashboardHeroHtml;
    bindHomeDashboardVideoControls();
  }
  if (built || fingerprint !== homeDashboardHeroFingerprint) {
    homeDashboardHeroFingerprint = fingerprint;
    setText(hero.querySelector('.daily-review-quote'), `“${text}”`);
    setText(hero.querySelector('.daily-review-source'), `— ${source || '每日热评'}`);
  }
  homeDashboardRenderVideoActions();
  homeDashboardUpdateVideoPower();
  homeDashboardUpdateClock();
}

function homeDashboardUpdateClock(): void {
  const time = document.getElementById('daily-review-time');
  const date = document.getElementById('daily-review-date');
  if (!time || !date) return;
  const now = new Date();
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  setText(time, `${twoDigits(now.getHours())}:${twoDigits(now.getMinutes())}`);
  // The browser's own formatter takes 20 ms of the start.
  const day = `${now.getFullYear()}年${now.getMonth() + 1}月${now.getDate()}日`;
  setText(date, `${day}星期${'日一二三四五六'[now.getDay()]}`);
}
