// A browser of the test's own that gives a busy machine its time; the test itself has a limit.
import puppeteer, { type Browser, type BrowserContext, type Page, type Viewport } from 'puppeteer-core';
import { findBrowser } from '#platform/host/find-browser.ts';

export const PATIENCE_MS = 180_000;

export function openBrowser(defaultViewport?: Viewport): Promise<Browser> {
  return puppeteer.launch({
    executablePath: findBrowser(),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
    defaultViewport,
    timeout: PATIENCE_MS,
    protocolTimeout: 0,
  });
}

export async function openPage(where: Browser | BrowserContext): Promise<Page> {
  const page = await where.newPage();
  page.setDefaultTimeout(PATIENCE_MS);
  await markTextChanges(page);
  return page;
}

/**
 * `waitForSelector` and `locator` look again when an element comes, goes or gets an attribute, but not when only a text
 * changes, and would then wait in vain for what it says.
 */
export async function markTextChanges(page: Page): Promise<void> {
  const mark = () => {
    const note = () => document.documentElement.setAttribute('data-text-changed', '');
    new MutationObserver(note).observe(document, { characterData: true, subtree: true });
  };
  await page.evaluateOnNewDocument(mark);
  await page.evaluate(mark);
}
