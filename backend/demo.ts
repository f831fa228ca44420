// The page at /demo/: what happens outside the player with the services, to be brought about by hand. It also takes
// the reports that a service would take, and says whether an update is out.
import type { FastifyInstance } from 'fastify';
import { version } from '../package.json';
import {
  accountWords,
  allClients,
  authoriseSpotify,
  chooseQrEnding,
  qrEndings,
  services,
  setMembership,
  signOut,
  type Membership,
  type Service,
} from './accounts';
import { moodOf, moods, setMood, moodWords } from './moods';

/**
 * Version 1.4.2 gives major 1 and minor 4, so the next version is 1.5.0. Number is needed here:
 * with text, minor + 1 would join to '41'.
 */
const [major, minor] = version.split('.').map(Number);
const nextVersion = `${major}.${minor + 1}.0`;
/**
 * Each key is at once a button on the page, a value that the 'update' action takes, and the lookup
 * for /api/update/latest, so a new case needs only an entry here. The download pages mix labelled
 * objects with bare addresses.
 */
const updates: Record<string, object> = {
  none: { latestVersion: version, updateAvailable: false },
  preview: { latestVersion: `${nextVersion}-beta.1`, updateAvailable: false, preview: true },
  available: {
    latestVersion: nextVersion,
    updateAvailable: true,
    release: {
      version: nextVersion,
      summary: '更安静的启动，更稳的歌词。',
      notes: ['启动更快', '歌词跟得更紧', '歌单架支持拖动', '修复耳机切换后无声', '其他改进'],
      downloadPages: [
        { label: '主站下载', url: 'https://example.com/vorlane' },
        { label: '镜像下载', url: 'https://example.org/vorlane' },
        'https://example.net/vorlane',
        'http://example.com/dropped',
      ],
    },
    externalUrl: 'https://example.com/drive/vorlane',
  },
};
/**
 * Key into updates. One value for the whole server, back to 'none' after a restart.
 */
let update = 'none';

// The last things that the player reported, newest first.
const journal: { at: number; what: string; body: unknown }[] = [];
/**
 * Puts a report in front and drops the oldest beyond 30. Math.min matters while the journal is
 * short: three entries stay three, where a plain length of 30 would pad the array with empty
 * places.
 */
export function note(what: string, body: unknown) {
  journal.unshift({ at: Date.now(), what, body });
  journal.length = Math.min(journal.length, 30);
}

/**
 * Sent to the page for its buttons and checked again in act, so both go by the same list.
 */
const levels = ['none', 'vip', 'svip'];

// One posted record a click. JSON only, which no other site can post here.
function act(body: unknown) {
  // A missing body, null or plain text becomes an empty record, so the destructuring can't throw
  // and the action ends as UNKNOWN_ACTION. The cast checks nothing: the fields may hold other
  // types.
  const {
    action,
    client = '',
    service,
    value,
  } = (typeof body === 'object' && body ? body : {}) as Record<string, string>;
  // Returned as it is, so the caller gets the answer of the authorisation and not the plain ok
  // below.
  if (action === 'spotify') return authoriseSpotify(client);
  if (action === 'qr') chooseQrEnding(value);
  else if (action === 'mood' && services.includes(service as Service) && moods.some(mood => mood === value)) {
    // Service and mood were both looked up in their lists just above, which is what the two casts
    // rest on.
    setMood(service as Service, value as (typeof moods)[number]);
  } else if (action === 'update' && value in updates) update = value;
  else if (action === 'end' && services.includes(service as Service)) signOut(client, service as Service);
  else if (action === 'level' && levels.includes(value)) setMembership(client, service as Service, value as Membership);
  else return { ok: false, error: 'UNKNOWN_ACTION' };
  return { ok: true };
}

/**
 * The script sits in a template literal, so it joins text with + and has to do without backticks
 * and dollar braces, which the server would evaluate on loading. A click waits for its POST before
 * draw reads the state again and rebuilds the whole box. Nothing polls, so a new report shows
 * after the next click or reload. Text goes in through textContent, so markup in a report is
 * shown, not parsed.
 */
const page = `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>沃澜声 · 演示台</title>
<style>body{font:15px/1.7 system-ui;max-width:760px;margin:40px auto;padding:0 20px;background:#0c0f14;color:#dfe4ea}
button{font:inherit;margin:2px;padding:4px 12px;border:1px solid #394150;border-radius:8px;background:#171c25;color:inherit}
button:hover{background:#232b38}h2{font-size:17px;margin:28px 0 6px}pre{white-space:pre-wrap;color:#98a3b3;font-size:12px}</style>
<h1>演示台</h1><div id="page"></div><script type="module">
const box = document.querySelector('#page');
const add = (tag, text, parent = box) => Object.assign(parent.appendChild(document.createElement(tag)), { textContent: text });
const button = (text, body, parent) => (add('button', text, parent).onclick = async () => {
  await fetch('/demo/', { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) });
  draw();
});
async function draw() {
  const state = await (await fetch('/demo/state')).json();
  box.replaceChildren();
  for (const { id, accounts } of state.clients) {
    add('h2', id ? '手机 ' + id : '这台电脑');
    for (const [service, account] of Object.entries(accounts)) {
      const row = add('div', service + ' · ' + account.userId + ' · ' + account.level + ' ');
      for (const value of state.levels) button(value, { action: 'level', client: id, service, value }, row);
      button('结束会话', { action: 'end', client: id, service }, row);
    }
    button('完成 Spotify 授权', { action: 'spotify', client: id });
  }
  add('h2', '扫码的结果');
  for (const value of state.qrEndings) button(value, { action: 'qr', value });
  add('h2', '服务今天的状态');
  for (const [service, mood] of Object.entries(state.moods)) {
    const row = add('div', service + ' · ' + mood + ' ');
    for (const value of state.moodChoices) button(value, { action: 'mood', service, value }, row);
  }
  add('p', '搜索这些词也行：' + state.moodWords.join(' · '));
  add('h2', '更新');
  for (const value of state.updates) button(value, { action: 'update', value });
  add('h2', '登录时可写进 Cookie、Token 或 Client ID 的词');
  add('p', state.words.join(' · '));
  add('h2', '播放器的报告');
  for (const { at, what, body } of state.journal) add('pre', new Date(at).toLocaleTimeString() + ' ' + what + ' ' + JSON.stringify(body));
}
draw();
</script></html>`;

export function demoRoutes(server: FastifyInstance) {
  server.get('/demo/', (_, reply) => reply.type('text/html; charset=utf-8').send(page));
  // Built anew for each request, since moods, clients and journal change between clicks. The
  // choices come from the keys of the same objects that the server looks them up in.
  server.get('/demo/state', () => ({
    clients: allClients(),
    levels,
    qrEndings: Object.keys(qrEndings),
    updates: Object.keys(updates),
    words: Object.keys(accountWords),
    moods: Object.fromEntries(services.map(service => [service, moodOf(service)])),
    moodChoices: moods,
    moodWords: Object.keys(moodWords),
    journal,
  }));
  server.post('/demo/', request => act(request.body));

  // The chosen entry is spread over the two fixed fields; none of the entries has a key that would
  // replace them.
  server.get('/api/update/latest', () => ({ configured: true, currentVersion: version, ...updates[update] }));
  server.post('/api/listen/report', request => {
    note('听歌记录', request.body);
    return { ok: true };
  });
}
