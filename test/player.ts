import type { Page } from '@playwright/test';

interface PlayerOptions {
  // What the key-value storage holds before the first start; a reload keeps what the player has made of it.
  storage?: Record<string, string>;
  query?: string;
}

// Opens the player and waits until its program has started.
export async function openPlayer(page: Page, { storage = {}, query = '' }: PlayerOptions = {}) {
  await page.addInitScript(entries => {
    if (sessionStorage.getItem('storage-filled')) return;
    sessionStorage.setItem('storage-filled', '1');
    for (const [key, value] of Object.entries(entries)) localStorage.setItem(key, value);
  }, storage);
  await page.goto(`/app/${query}`);
}
