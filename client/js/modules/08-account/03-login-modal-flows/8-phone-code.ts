// Signing in to NetEase on a phone, with a code that comes as a text message.

var neteasePhoneCaptchaBusy = false;
var neteasePhoneLoginBusy = false;
var neteasePhoneCaptchaTimer = 0;
/** Seconds until another code may be asked for. */
var neteasePhoneCaptchaLeft = 0;

function neteasePhoneInput(): HTMLInputElement | null {
  return document.querySelector('#netease-phone-input');
}

function neteaseCaptchaInput(): HTMLInputElement | null {
  return document.querySelector('#netease-phone-captcha-input');
}

function readNeteasePhoneForm(): { phone: string; captcha: string } {
  const digits = (input: HTMLInputElement | null) => input?.value.replace(/[^0-9]/g, '') ?? '';
  return { phone: digits(neteasePhoneInput()), captcha: digits(neteaseCaptchaInput()) };
}

function setNeteasePhoneNote(text: string): void {
  setText(document.getElementById('netease-phone-note'), text);
}

function updateNeteasePhoneButtons(): void {
  const code = document.querySelector<HTMLButtonElement>('#netease-phone-code-btn');
  if (code) {
    const wait = neteasePhoneCaptchaLeft ? `${neteasePhoneCaptchaLeft}s` : '获取验证码';
    setText(code, neteasePhoneCaptchaBusy ? '发送中...' : wait);
    code.disabled = neteasePhoneCaptchaBusy || neteasePhoneCaptchaLeft > 0;
  }
  const login = document.querySelector<HTMLButtonElement>('#netease-phone-login-btn');
  if (login) {
    setText(login, neteasePhoneLoginBusy ? '登录中...' : '手机号登录');
    login.disabled = neteasePhoneLoginBusy;
  }
}

// ---- The code ----

function startNeteasePhoneCooldown(): void {
  clearInterval(neteasePhoneCaptchaTimer);
  neteasePhoneCaptchaLeft = 60;
  updateNeteasePhoneButtons();
  neteasePhoneCaptchaTimer = window.setInterval(() => {
    neteasePhoneCaptchaLeft = Math.max(0, neteasePhoneCaptchaLeft - 1);
    if (!neteasePhoneCaptchaLeft) {
      clearInterval(neteasePhoneCaptchaTimer);
      neteasePhoneCaptchaTimer = 0;
    }
    updateNeteasePhoneButtons();
  }, 1000);
}

async function sendNeteasePhoneCaptcha(): Promise<void> {
  if (neteasePhoneCaptchaBusy || neteasePhoneCaptchaLeft) return;
  const { phone } = readNeteasePhoneForm();
  if (phone.length < 5) return askForNeteasePhone();
  neteasePhoneCaptchaBusy = true;
  updateNeteasePhoneButtons();
  setNeteasePhoneNote('正在发送验证码...');
  try {
    const reply = await postLogin('/api/login/phone/captcha', { phone, countrycode: '86' });
    if (!reply || reply.ok === false) throw new Error(loginRefusalText(reply, ''));
    setNeteasePhoneNote('验证码已发送，请查看短信。');
    setLoginStatus('验证码已发送', 'scan');
    startNeteasePhoneCooldown();
    setTimeout(() => neteaseCaptchaInput()?.focus({ preventScroll: true }), 80);
  } catch (error) {
    const text = loginErrorText(error, '验证码发送失败');
    setNeteasePhoneNote(text);
    setLoginStatus(text, 'fail');
  }
  neteasePhoneCaptchaBusy = false;
  updateNeteasePhoneButtons();
}

function askForNeteasePhone(): void {
  setNeteasePhoneNote('请先输入网易云绑定手机号');
  setLoginStatus('请先输入手机号', 'fail');
}

// ---- Signing in ----

async function submitNeteasePhoneLogin(): Promise<void> {
  if (neteasePhoneLoginBusy) return;
  const { phone, captcha } = readNeteasePhoneForm();
  if (phone.length < 5) return askForNeteasePhone();
  if (captcha.length < 4) {
    setNeteasePhoneNote('请输入短信验证码');
    return setLoginStatus('请输入短信验证码', 'fail');
  }
  neteasePhoneLoginBusy = true;
  updateNeteasePhoneButtons();
  setNeteasePhoneNote('正在登录网易云音乐...');
  setLoginStatus('正在登录网易云音乐...', 'preview');
  const shown = loginProvider;
  let outcome: [text: string, tone: LoginTone];
  try {
    const reply = await postLogin('/api/login/phone/login', { phone, captcha, countrycode: '86' });
    if (!reply?.loggedIn) throw new Error(loginRefusalText(reply, ''));
    takeLoginReply('netease', reply);
    for (const input of [neteasePhoneInput(), neteaseCaptchaInput()]) if (input) input.value = '';
    const isSynced = await syncLoginProviderLibraryAfterLogin('netease', loginStatusLine());
    outcome = isSynced ? ['歌单已同步', 'scan'] : [loginStatusLine()?.textContent ?? '', 'fail'];
    offerLoginCookieExport('netease', reply);
    setNeteasePhoneNote('登录成功');
    closeLoginModalSoon(shown, loginSuccessTexts('netease', reply, true)[1]);
  } catch (error) {
    outcome = [loginErrorText(error, '手机号登录失败'), 'fail'];
    setNeteasePhoneNote(outcome[0]);
  }
  neteasePhoneLoginBusy = false;
  updateNeteasePhoneButtons();
  updateLoginProviderUi();
  reportLogin(shown, ...outcome);
}

// ---- Fields in a phone's web view, where the layers around them may swallow a tap ----

function ensureNeteasePhoneInputsUsable(focusPhone = false): void {
  if (!isVorlaneMobileLoginSurface()) return;
  const phone = neteasePhoneInput();
  for (const input of [phone, neteaseCaptchaInput()]) {
    if (!input) continue;
    unlockNeteasePhoneInput(input);
    Object.assign(input.style, { pointerEvents: 'auto', userSelect: 'text' });
    bindNeteasePhoneInputFocus(input);
  }
  if (focusPhone && phone) setTimeout(() => focusNeteasePhoneInput(phone), 120);
}

function unlockNeteasePhoneInput(input: HTMLInputElement): void {
  input.readOnly = false;
  input.disabled = false;
}

function bindNeteasePhoneInputFocus(input?: HTMLInputElement | null): void {
  if (!input || input.dataset.vorlaneMobileInputBound === '1') return;
  input.dataset.vorlaneMobileInputBound = '1';
  for (const name of ['touchstart', 'touchend', 'pointerup', 'click']) {
    const listener = (event: Event) => {
      event.stopPropagation();
      setTimeout(() => focusNeteasePhoneInput(input), name === 'touchstart' ? 0 : 20);
    };
    input.addEventListener(name, listener, { passive: true });
  }
}

function focusNeteasePhoneInput(input?: HTMLInputElement | null): void {
  if (!input) return;
  unlockNeteasePhoneInput(input);
  input.focus({ preventScroll: true });
}
