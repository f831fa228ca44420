// What the listener sees of automix: its switch with the present state, and after each transition a card that asks how it
// was.

const TAMSKETH_AUTOMIX_STORE_KEY = 'vorlane-tamsketh-automix-v1';
const TAMSKETH_FEEDBACK_MS = 30000;

/** The user's switch for mixing each song into the next. */
var tamskethAutoMixEnabled = readTamskethAutoMixPreference();
var tamskethFeedbackState = {
  context: null as AutoMixFeedbackContext | null,
  timer: 0,
  /** The transition has been rated, or its rating is on the way. */
  submitted: false,
};

function readTamskethAutoMixPreference(): boolean {
  return readPreferenceText(TAMSKETH_AUTOMIX_STORE_KEY) === '1';
}

function saveTamskethAutoMixPreference(): void {
  savePreferenceText(TAMSKETH_AUTOMIX_STORE_KEY, tamskethAutoMixEnabled ? '1' : '0');
}

// ---- The switch ----

function toggleTamskethAutoMix(): void {
  tamskethAutoMixEnabled = !tamskethAutoMixEnabled;
  saveTamskethAutoMixPreference();
  initTamskethAutoMix().setEnabled(tamskethAutoMixEnabled);
  if (!tamskethAutoMixEnabled) {
    resetTamskethAutoMix('disabled');
    showToast('Tamsketh AutoMix 已关闭');
    return;
  }
  updateTamskethAutoMixUi('waiting');
  showToast('Tamsketh AutoMix 已开启：只在当前队列自动过渡');
  scheduleTamskethAutoMixPrepare(trackSwitchToken, currentIdx, 720);
}

/** Without a status, the engine's last one is told. */
function updateTamskethAutoMixUi(status?: string): void {
  const button = document.getElementById('tamsketh-automix-btn');
  if (!button) return;
  const snapshot = tamskethAutoMix?.snapshot();
  const isReady = tamskethAutoMixEnabled && !!snapshot?.pending;
  button.classList.toggle('tamsketh-automix-on', tamskethAutoMixEnabled);
  button.classList.toggle('tamsketh-automix-ready', isReady);
  button.setAttribute('aria-pressed', String(tamskethAutoMixEnabled));
  const text = tamskethAutoMixStatusText(isReady ? 'ready' : status || snapshot?.lastStatus);
  button.title = tamskethAutoMixEnabled ? `Tamsketh AutoMix · ${text}` : 'Tamsketh AutoMix（实验功能，默认关闭）';
}

function tamskethAutoMixStatusText(status?: string): string {
  const texts: Record<string, string> = {
    disabled: '已关闭',
    waiting: '等待播放',
    preparing: '正在分析下一首',
    'waiting-beatmap': '正在准备节拍图',
    'missing-audio': '下一首暂不可用',
    fallback: '本组歌曲暂不适合混音',
    ready: '过渡已准备',
    handoff: '正在自动过渡',
    error: '准备失败',
  };
  return status ? (texts[status] ?? status) : '待命';
}

// ---- The rating ----

function showTamskethFeedback(context?: AutoMixFeedbackContext | null): void {
  if (!context) return;
  const state = tamskethFeedbackState;
  state.context = context;
  state.submitted = false;
  const { fromTitle, toTitle } = context.pair;
  const meta = document.getElementById('tamsketh-feedback-meta');
  if (meta) meta.textContent = `${fromTitle || '当前歌曲'} → ${toTitle || '下一首'}`;
  document.getElementById('tamsketh-feedback')?.classList.add('show');
  clearTimeout(state.timer);
  state.timer = window.setTimeout(hideTamskethFeedback, TAMSKETH_FEEDBACK_MS);
}

function hideTamskethFeedback(): void {
  clearTimeout(tamskethFeedbackState.timer);
  tamskethFeedbackState.timer = 0;
  document.getElementById('tamsketh-feedback')?.classList.remove('show');
}

/** 1 smooth, 2 rough, 3 not sure. Each transition is rated once. */
async function submitTamskethFeedback(rating: number): Promise<void> {
  const state = tamskethFeedbackState;
  const { context } = state;
  const score = Number(rating);
  if (!(score >= 1 && score <= 3) || !context || state.submitted) return;
  state.submitted = true;
  try {
    const reply = await postTamskethJson('/api/tamsketh/feedback', { rating: score, ...context });
    if (reply?.ok === false || reply?.error) throw new Error(reply.error);
    showToast('Tamsketh 评分已保存');
    if (state.context === context) hideTamskethFeedback();
  } catch {
    showToast('Tamsketh 评分保存失败');
    // By now the card may ask about another transition.
    if (state.context === context) state.submitted = false;
  }
}

initTamskethAutoMix();
updateTamskethAutoMixUi(tamskethAutoMixEnabled ? 'waiting' : 'disabled');
