/** Raises a number of a record to at least `amount` and lets it fall back to 0 over `duration` seconds. */
function pulseObjectValue<Key extends string>(
  target: { [K in Key]?: number } | null | undefined,
  key: Key,
  amount?: number,
  duration = 0.42,
) {
  if (!target) return;
  target[key] = Math.max(target[key] || 0, amount || 1);
  if (typeof gsap === 'undefined') {
    setTimeout(() => (target[key] = 0), duration * 1000);
    return;
  }
  stopValueTween(target, key);
  gsap.to(target, { [key]: 0, duration, ease: 'power3.out' });
}

/** Ends the tweens that move a value. `gsap.killTweensOf` with a key leaves one that hasn't begun yet in its timeline,
    where it tries to begin with every frame, for good. */
function stopValueTween(target: object, key: string): void {
  for (const tween of gsap.getTweensOf(target)) {
    if (key in tween.vars) tween.kill();
  }
}
