/*
 * Opens the player with API requests answered by an empty JSON object, then logs the document's
 * animations three times, a second apart, for reading by eye.
 */
import { test } from '@playwright/test';
import { openPlayer } from './player';
test('x', async ({ page }) => {
  await page.route('**/api/**', route => route.fulfill({ contentType: 'application/json', body: '{}' }));
  await openPlayer(page, { storage: { 'vorlane-diy-player-mode-v1': '1' }, held: true });
  for (let i = 0; i < 3; i++) {
    await page.waitForTimeout(1000);
    // Transitions have no animationName, so transitionProperty names them instead. String keeps an
    // endless animation's end readable as Infinity.
    console.log(
      await page.evaluate(() =>
        document
          .getAnimations()
          .map(a =>
            [
              (a as any).animationName ?? (a as any).transitionProperty,
              a.playState,
              a.pending,
              a.currentTime,
              (a.effect as any).target?.id + '.' + (a.effect as any).target?.className,
              String(a.effect!.getComputedTiming().endTime),
            ].join(' '),
          )
          .join('\n'),
      ),
    );
  }
});
