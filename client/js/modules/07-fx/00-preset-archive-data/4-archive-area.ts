// The archives in the console: a toolbar, a box for share codes and the text of files, and a card for each slot.

/** Draws the whole area anew. */
function renderUserFxArchives(): void {
  const area = document.getElementById('user-archive-grid');
  if (!area) return;
  // Has to be read before the markup is replaced, since the focused element leaves the page with
  // it.
  const focused = area.contains(document.activeElement) ? document.activeElement : null;
  area.innerHTML = [
    `<div class="archive-toolbar">
      <p>主入口使用 ${USER_FX_SHARE_PREFIX} 短代码复制/粘贴；旧 JSON 仍可拖拽或作为兼容备份导入。</p>
      ${userFxArchiveButton('新建', 'createUserFxArchive()')}
      ${userFxArchiveButton('粘贴码', 'importUserFxArchiveFromShareCodePrompt()')}
      ${userFxArchiveButton('导入 JSON', 'importUserFxArchiveFromDialog()')}
    </div>
    <textarea id="user-archive-share-input" spellcheck="false" aria-label="存档码"
      placeholder="把 ${USER_FX_SHARE_PREFIX} 短代码粘到这里，也兼容旧 JSON 存档"
      oninput="updateUserFxArchiveShareDraft(this.value)"
      onkeydown="handleUserFxArchiveShareInputKey(event)"></textarea>
    <div class="archive-actions">
      ${userFxArchiveButton('从剪贴板粘贴', 'pasteUserFxArchiveShareCodeToBox()')}
      ${userFxArchiveButton('导入短码', 'importUserFxArchiveShareCodeFromBox()')}
      ${userFxArchiveButton('清空', 'clearUserFxArchiveShareCodeBox()')}
    </div>`,
    ...userFxArchives.map(userFxArchiveCard),
    `<button class="archive-card is-new" onclick="createUserFxArchive()">
      <b>＋ 新建空白存档</b><small>可继续创建，不限制 4 个</small>
    </button>`,
  ].join('');
  // Set as a property, so the draft needs no escaping, and a redraw doesn't lose what was typed.
  userFxArchiveShareInput()!.value = userFxArchiveShareDraft;
  bindUserFxArchiveDrop();

  // A name being edited goes first. Otherwise focus is only restored if it was in the area, so a
  // redraw caused by another tab doesn't pull it away from elsewhere.
  if (userFxArchiveEditing >= 0) setTimeout(focusUserFxArchiveName);
  else if (focused) keepFocusInUserFxArchives(area, focused);
}

function userFxArchiveCard(slot: UserFxArchiveSlot, index: number): string {
  const { name, savedAt, snapshot } = slot;
  const isEditing = index === userFxArchiveEditing;
  // The old field is still in the page while this text is being built, so a half-typed name
  // survives the redraw. With ?? an emptied field stays empty; the stored name shows only when
  // there was no field yet.
  const title = isEditing
    ? `<input id="user-archive-input-${index}" type="text" maxlength="${USER_FX_ARCHIVE_NAME_LENGTH}" aria-label="存档名称"
        value="${escHtml(userFxArchiveNameField(index)?.value ?? name)}" onkeydown="handleUserFxArchiveRenameKey(event, ${index})">`
    : `<b>${escHtml(name)}</b>`;
  const buttons = isEditing
    ? [
        userFxArchiveButton('确定', `commitUserFxArchiveRename(${index})`),
        userFxArchiveButton('取消', 'cancelUserFxArchiveRename()'),
      ]
    : [
        userFxArchiveButton('应用', `applyUserFxArchive(${index})`, !snapshot),
        userFxArchiveButton('保存', `saveUserFxArchive(${index})`),
        userFxArchiveButton('复制码', `copyUserFxArchiveShareCode(${index})`, !snapshot),
        userFxArchiveButton('命名', `renameUserFxArchive(${index})`),
        userFxArchiveButton('文件', `exportUserFxArchive(${index})`, !snapshot),
        userFxArchiveButton('删除', `removeUserFxArchive(${index})`),
      ];
  // data-slot and tabindex are what keepFocusInUserFxArchives needs to find the card and focus it.
  return `<div class="archive-card ${snapshot ? 'has-save' : ''}" data-slot="${index}" title="${escHtml(name)}"
      role="group" tabindex="-1">
    ${title}
    <small>${snapshot ? formatUserArchiveTime(savedAt) : '空白存档，点击保存写入当前视觉'}</small>
    <div class="archive-actions">${buttons.join('')}</div>
  </div>`;
}

/**
 * Both texts go into the markup unescaped, so an action may hold no double quote. It runs as an
 * inline handler and can therefore call global functions only.
 */
function userFxArchiveButton(label: string, action: string, disabled = false): string {
  return `<button class="fx-mini-btn" onclick="${action}" ${disabled ? 'disabled' : ''}>${label}</button>`;
}

function formatUserArchiveTime(ts: number): string {
  const age = Date.now() - ts;
  // A time in the future gives a negative age and also reads as just saved. Minutes are rounded:
  // 90 seconds show as 2, and 59 minutes 40 seconds as 60.
  if (age < 60_000) return '刚刚保存';
  if (age < 3_600_000) return `${Math.round(age / 60_000)} 分钟前`;
  const date = new Date(ts);
  const [month, day, hour, minute] = [date.getMonth() + 1, date.getDate(), date.getHours(), date.getMinutes()].map(
    part => String(part).padStart(2, '0'),
  );
  return `${month}-${day} ${hour}:${minute}`;
}

/** Where the slot's new name is typed, while it's being renamed. */
function userFxArchiveNameField(index: number): HTMLInputElement | null {
  // An index of -1 matches no field, so callers may pass userFxArchiveEditing without checking it.
  return document.querySelector(`#user-archive-input-${index}`);
}

function focusUserFxArchiveName(): void {
  const field = userFxArchiveNameField(userFxArchiveEditing);
  field?.focus();
  field?.select();
}

// The pressed button is gone with the old cards. Its slot's card takes the focus and not the new button, as a key that is
// still held would press that, too.
function keepFocusInUserFxArchives(area: HTMLElement, pressed: Element): void {
  // The pressed element is out of the page by now but still inside its old card, so closest works.
  // Toolbar buttons have no slot and a removed last slot has no card; the area itself takes the
  // focus then.
  const slot = pressed.closest<HTMLElement>('[data-slot]')?.dataset.slot;
  const card = area.querySelector<HTMLElement>(`[data-slot="${slot}"]`);
  area.tabIndex = -1;
  (card ?? area).focus({ preventScroll: true });
}
