// The three play modes and their button. "shuffle" reorders the queue itself.

function playModeLabel(mode: string): string {
  // A mode other than these two, "loop" included, gets the label of plain repeat. `cyclePlayMode`
  // treats it the same way when it has to choose the next mode.
  return mode === 'shuffle' ? '随机播放' : mode === 'single' ? '单曲循环' : '顺序循环';
}

function playModeIconMarkup(mode: string): string {
  const repeat =
    'M5 11V9.5a2.5 2.5 0 0 1 2.5-2.5H18M19 13v1.5a2.5 2.5 0 0 1-2.5 2.5H6M15.5 4.5 18 7l-2.5 2.5M8.5 14.5 6 17l2.5 2.5';
  const shuffle =
    'M4 7.5h2.2c1.9 0 3 .9 4 2.4M13.8 14.1c1 1.5 2.1 2.4 4 2.4H20M4 16.5h2.2c5.8 0 5.8-9 11.6-9H20M17.6 5 20 7.5 17.6 10M17.6 14l2.4 2.5-2.4 2.5';
  // "single" keeps the repeat arrows and adds one more stroke in their middle, a small figure 1.
  return `<path d="${mode === 'shuffle' ? shuffle : mode === 'single' ? `${repeat}M11 10.9l1.2-.9v4.2` : repeat}"/>`;
}

/**
 * Steps from loop to shuffle to single and back to loop.
 */
function cyclePlayMode(): void {
  const wasShuffled = playMode === 'shuffle';
  playMode = playMode === 'loop' ? 'shuffle' : playMode === 'shuffle' ? 'single' : 'loop';
  // The queue is reordered on entering shuffle only. Going on to "single" leaves it in its
  // shuffled order here. This has to come before the preload below, which is asked for again
  // because the song that follows may now be another.
  if (playMode === 'shuffle' && !wasShuffled)
    reorderQueueForShufflePlaybackOrder(currentIdx, { reason: 'play-mode-shuffle' });
  updatePlayModeButton(true);
  scheduleAlbumGaplessPreloadForCurrent(trackSwitchToken, 'play-mode');
  showToast(`播放模式: ${playModeLabel(playMode)}`);
}

function updatePlayModeButton(animate = false): void {
  const label = playModeLabel(playMode);
  const chip = document.getElementById('play-mode-chip');
  if (chip) chip.textContent = label;
  const icon = document.getElementById('play-mode-icon');
  if (icon) icon.innerHTML = playModeIconMarkup(playMode);
  const button = document.getElementById('play-mode-btn');
  // Label and icon have been brought up to date by now, so a missing button costs only its own
  // state and the animation.
  if (!button) return;
  button.dataset.mode = playMode;
  button.title = label;
  button.ariaLabel = label;
  button.classList.toggle('active', playMode !== 'loop');
  if (animate && icon) animatePlayModeButton(button, icon);
}

function animatePlayModeButton(button: HTMLElement, icon: HTMLElement): void {
  if (typeof gsap === 'undefined') {
    button.classList.remove('mode-switching');
    void button.offsetWidth; // restarts the style sheet's animation
    button.classList.add('mode-switching');
    setTimeout(() => button.classList.remove('mode-switching'), 460);
    return;
  }
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return;
  // A quick second press would otherwise leave two sets of tweens pulling at the same properties.
  gsap.killTweensOf([button, icon]);
  gsap
    .timeline()
    .fromTo(button, { scale: 0.86, rotation: -8 }, { scale: 1.12, rotation: 4, duration: 0.16, ease: 'power2.out' })
    .to(button, { scale: 1, rotation: 0, duration: 0.34, ease: 'back.out(2.2)', clearProps: 'transform' });
  // A ring that widens to 14 pixels while it fades. `clearProps` then drops the inline shadow, and
  // the style sheet's own applies again.
  gsap.fromTo(
    button,
    { boxShadow: '0 0 0 0px rgba(255, 255, 255, 0.34)' },
    { boxShadow: '0 0 0 14px rgba(255, 255, 255, 0)', duration: 0.58, ease: 'power2.out', clearProps: 'boxShadow' },
  );
  gsap.fromTo(
    icon,
    { y: 4, opacity: 0.32, rotation: -22, scale: 0.74, transformOrigin: '50% 50%' },
    { y: 0, opacity: 1, rotation: 0, scale: 1, duration: 0.42, ease: 'back.out(1.8)', clearProps: 'all' },
  );
}

// Shows the initial mode once at load, without the animation.
updatePlayModeButton();
