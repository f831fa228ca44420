/** Whether keys pressed there belong to a field and not to the player's shortcuts. */
function isTypingTarget(target?: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false;
  return (
    /^(input|textarea|select)$/i.test(target.tagName) ||
    target.isContentEditable ||
    !!target.closest('[contenteditable]:not([contenteditable="false"])')
  );
}
