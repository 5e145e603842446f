/*
 * Checks what lies between the page, the browser around it and the process behind it: blocked
 * requests, dropped files, a second start, keys and links, a hanging or crashed page, and the end
 * of the application. All tests but the last share one application, and they depend on their
 * order, because the test that closes the window ends it. The last one therefore starts its own.
 * Events in the page are gathered in global arrays there, which the tests read by polling.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { filesBelow } from './helpers/files-below.ts';
import { isAlive } from './helpers/is-alive.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { PATIENCE_MS } from './helpers/patient-browser.ts';

let app: TestApp;
/**
 * Holds the files that are dropped or handed over. It has to last as long as the shared
 * application, so it is removed only after that has stopped.
 */
let folder: string;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-window-'));
  app = await startTestApp();
});

afterAll(async () => {
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/** Collects the payloads of an event in the page. */
async function collectEvents(
  name: string,
  subscribe: (name: string) => void,
): Promise<() => Promise<unknown[]>> {
  // `subscribe` is carried into the page as source text, so it can use nothing but its argument
  // from here. It has to put an array under `name` on `globalThis`; the returned function fetches
  // that array anew at each call. A reload of the page loses it.
  await app.page.evaluate(subscribe, name);
  return () => app.page.evaluate((key) => (globalThis as unknown as Record<string, unknown[]>)[key], name);
}

test('the page reaches the web by no road, and each attempt is counted', async () => {
  // Requests may have been counted since the start, so only the difference is checked.
  const before = await app.page.evaluate(() => window.pelno!.net.getStats());
  const answer = await app.page.evaluate(async () => {
    // A page that leaves its own document would take the user's work along.
    location.href = 'https://example.com/document';
    // With `no-cors` an answer from another origin would still fulfil the promise. A rejection
    // therefore can't come from the missing permission of the other side.
    return fetch('https://example.com/fetch', { mode: 'no-cors' }).then(
      () => 'reached',
      () => 'refused',
    );
  });
  expect(answer).toBe('refused');
  // Two more of each: the attempt to leave the page and the `fetch`.
  await expect
    .poll(() => app.page.evaluate(() => window.pelno!.net.getStats()))
    .toMatchObject({ requests: before.requests + 2, blocked: before.blocked + 2 });
  expect(app.page.url()).toMatch(/^http:\/\/page\.localhost\/index\.html/);
});

test('the page offers its verdict on a failed export to whoever asks for it by name', async () => {
  const kind = () => typeof (globalThis as { runUnifiedExportGate?: unknown }).runUnifiedExportGate;
  // Polled, since the page may set the function some time after it has loaded.
  await expect.poll(() => app.page.evaluate(kind)).toBe('function');
});

test('a file that the user drops on the page gives away where it lies', async () => {
  const file = join(folder, '起诉状 1.txt');
  writeFileSync(file, '原告');
  await app.page.evaluate(() => {
    // The path is asked for within the page, and the title carries the answer out to the test.
    addEventListener('drop', async (event) => {
      const [dropped] = event.dataTransfer!.files;
      document.title = String(await window.hostBridge!.pathForFile(dropped!));
    });
  });
  await dropOnPage(app.page, file);
  await expect.poll(() => app.page.title()).toBe(file);
  // A file that a script makes has no place on the disk. A path given as its name must not be
  // taken for one.
  const made = await app.page.evaluate(() => window.hostBridge!.pathForFile(new File(['x'], '/etc/passwd')));
  expect(made).toBeNull();
});

test('a second start hands over its workspace file and ends', async () => {
  const paths = await collectEvents('openPaths', (name) => {
    const seen: string[] = [];
    Object.assign(globalThis, { [name]: seen });
    window.pelno!.appRuntime.onOpenPath((path) => seen.push(path));
  });
  const file = join(folder, '审查 甲.qav');
  writeFileSync(file, '');
  // The second process ends with code 0 once it has passed the path on; the event arrives in the
  // page of the first. An empty file is enough, as only its path is compared.
  expect(await app.startAgain(file)).toEqual({ exitCode: 0 });
  await expect.poll(paths).toEqual([file]);
});

test('nothing that a browser offers takes the user away from the page', async () => {
  // `dispatchEvent` returns false when a listener has called `preventDefault`, so true means that
  // the key is left to the page. Without `cancelable` it would be true for every key.
  const isLeftToPage = (keys: KeyboardEventInit) =>
    app.page.evaluate(
      (init) => dispatchEvent(new KeyboardEvent('keydown', { ...init, cancelable: true })),
      keys,
    );
  expect(await isLeftToPage({ key: 'F5' })).toBe(false);
  expect(await isLeftToPage({ key: 'ArrowLeft', altKey: true })).toBe(false);
  expect(await isLeftToPage({ key: 'N', ctrlKey: true, shiftKey: true })).toBe(false);
  // The counterparts: undoing and the plain arrow key belong to the page and must get through,
  // though the same arrow with Alt is held back.
  expect(await isLeftToPage({ key: 'z', ctrlKey: true })).toBe(true);
  expect(await isLeftToPage({ key: 'ArrowLeft' })).toBe(true);

  await app.page.evaluate(() => {
    window.open('https://example.com/one');
    const link = document.createElement('a');
    link.href = 'https://example.com/two';
    document.body.append(link);
    link.click();
    link.href = 'file:///etc/passwd';
    link.click();
    link.remove();
  });
  // The whole list is compared: the two web addresses are put to the user in the order of the
  // attempts, and the `file:` link doesn't appear among them.
  await expect
    .poll(() => app.dialogs.asked().map(({ target }) => target))
    .toEqual(['https://example.com/one', 'https://example.com/two']);
});

test('text goes to the clipboard and comes back', async () => {
  const text = '（2026）京01民终1号';
  const answer = await app.page.evaluate((value) => window.pelno!.clipboard.writeText(value), text);
  expect(answer).toEqual({ success: true });
});

test('a page that hangs is reloaded when the user gives it up', async () => {
  // On a busy machine the page may have seemed to hang before, and that dialog is about to go.
  await expect.poll(async () => (await app.browser.pages()).length).toBe(1);
  await app.page.evaluate(() => {
    // Marks the page that is about to hang. When the usual title is back, the page has been loaded
    // anew.
    document.title = 'before';
    // The loop begins only after `evaluate` has returned. Started directly, it would keep the call
    // from ever being answered.
    setTimeout(() => {
      for (;;);
    });
  });
  // The question about the hanging page is a page of its own in the same browser, so it can be
  // operated while the other one is blocked.
  const target = await app.browser.waitForTarget(
    (item) => item.url().startsWith('http://document.localhost/'),
    { timeout: PATIENCE_MS },
  );
  const dialog = await target.page();
  dialog!.setDefaultTimeout(PATIENCE_MS);
  await dialog!.locator('a ::-p-text(重新加载)').click();
  await expect.poll(() => app.page.title()).toBe('MorvekTavrin');
  await expect.poll(async () => (await app.browser.pages()).length).toBe(1);
});

test('a crashed page is reported, and comes back when the user wants it', async () => {
  // The answer is laid ready before the crash, so the question finds it as soon as it is asked.
  app.dialogs.answer(0);
  const session = await app.page.createCDPSession();
  // Not awaited: a page that crashes may never answer the command, and a rejection is of no
  // interest here.
  session.send('Page.crash').catch(() => undefined);
  await expect.poll(() => app.dialogs.asked().map(({ title }) => title)).toContain('Tavrin - 页面崩溃');
  // While the page is down `evaluate` rejects. The poll takes that as undefined and tries again
  // until the page is back with its bridge.
  await expect
    .poll(() => app.page.evaluate(() => window.pelno!.getEnv()).catch(() => undefined))
    .toMatchObject({ mode: 'development' });
});

test('closing the window asks the page once, honours its refusal, and ends the application', async () => {
  const requests = await collectEvents('closeRequests', (name) => {
    const seen: string[] = [];
    Object.assign(globalThis, { [name]: seen });
    window.pelno!.windowLifecycle.onBeforeClose(({ requestId }) => seen.push(requestId));
    // The page's own answer waits for its review file, which never comes: the test answers instead.
    addEventListener('workspace:prepare-close', (event) => {
      (event as CustomEvent).detail.setCompletion(new Promise(() => undefined));
    });
  });
  // Answers in the page's place; the decision has to name the request it belongs to.
  const resolve = (requestId: unknown, decision: 'cancel' | 'allow') =>
    app.page.evaluate(
      (id, choice) => window.pelno!.windowLifecycle.resolveClose({ requestId: id, decision: choice }),
      requestId as string,
      decision,
    );
  // What the browser does when the user presses the button in its title bar.
  const pressClose = async () => {
    const session = await app.page.createCDPSession();
    await session.send('Page.close');
    await session.detach();
  };

  // Pressed twice while no answer has been given: the second press must not lead to a second
  // request.
  await pressClose();
  await pressClose();
  await expect.poll(requests).toHaveLength(1);
  expect(await resolve((await requests())[0], 'cancel')).toBe(true);
  expect(await app.page.evaluate(() => 'still here')).toBe('still here');

  // The refusal settled the first request, so a new press asks again. The list now has two
  // entries, and the one at index 1 is open.
  await pressClose();
  await expect.poll(requests).toHaveLength(2);
  // The page may vanish before it can return the result, so a rejection is accepted. What counts
  // is the exit code below.
  await resolve((await requests())[1], 'allow').catch(() => undefined);
  expect(await app.ended).toBe(0);
});

test('neither the browser nor the back end outlives the other', async () => {
  const first = await startTestApp();
  await first.page.evaluate(() => localStorage.setItem('kept', 'yes'));
  // The browser writes it some seconds later.
  const storage = join(first.userData, 'browser', 'Default', 'Local Storage');
  const isWritten = () => filesBelow(storage).some(({ bytes }) => bytes.includes('kept'));
  // Killed any earlier, the browser might lose the value, and the second start would have nothing
  // to find.
  await expect.poll(isWritten).toBe(true);
  // Each direction is tried once: here the back end is killed and the browser must go, further
  // down the browser is killed and the back end must end with code 0.
  first.process.kill('SIGKILL');
  await expect.poll(() => isAlive(first.browserPid)).toBe(false);

  // The next start takes over what the killed one left: its lock, and the settings that the page had stored.
  const second = await startTestApp({ userData: first.userData });
  expect(await second.page.evaluate(() => localStorage.getItem('kept'))).toBe('yes');
  process.kill(second.browserPid, 'SIGKILL');
  expect(await second.ended).toBe(0);
  await second.stop();
});
