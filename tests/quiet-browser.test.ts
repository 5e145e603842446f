// Nothing of the browser's own shows in a window. Its bars and bubbles are beyond a test's sight; their causes aren't.
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';

let app: TestApp;
let preferences: string;
let sessions: string[];
let dump: string;

beforeAll(async () => {
  // The profile is laid out before the application starts, so that the start finds what an earlier
  // one would have left.
  const userData = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
  const profile = join(userData, 'browser', 'Default');
  preferences = join(profile, 'Preferences');
  mkdirSync(profile, { recursive: true });
  sessions = ['Sessions', 'Sessions_Encrypted'].map((name) => join(profile, name));
  for (const folder of sessions) {
    mkdirSync(folder);
    // A name inside a file path, as a remembered tab could hold it. The same name goes into the
    // crash dump.
    writeFileSync(join(folder, 'Tabs_1'), '/案件/贺兰芝.qav');
  }
  dump = join(userData, 'browser', 'crashes', 'pending', 'a.dmp');
  mkdirSync(dirname(dump), { recursive: true });
  writeFileSync(dump, '贺兰芝');
  // One setting that has to be turned off, and one value that must survive, which shows that the
  // file is amended and not replaced.
  writeFileSync(preferences, JSON.stringify({ translate: { enabled: true }, autofill: { kept: 1 } }));
  app = await startTestApp({ userData });
});

afterAll(() => app?.stop());

test('the profile of an earlier version stops offering things, and keeps the rest', () => {
  expect(JSON.parse(readFileSync(preferences, 'utf8'))).toMatchObject({
    translate: { enabled: false },
    autofill: { profile_enabled: false, kept: 1 },
  });
});

test('what the fields of earlier pages held is gone, and the browser gets no place to keep more', () => {
  // Both paths were folders. Reading a folder as a file throws, so two empty strings prove that an
  // empty file now stands in the place of each, where no folder can be made.
  expect(sessions.map((path) => readFileSync(path, 'utf8'))).toEqual(['', '']);
  expect(existsSync(dump)).toBe(false);
});

// Each row has a key and whether the browser must be kept from it. Copying has to work on a
// Cyrillic layout as well, where the key differs but the code is still KeyC. Ctrl with Alt is how
// AltGr arrives on Windows, so refusing it would make characters such as @ impossible to type.
test.skipIf(process.platform === 'darwin').each([
  [{ key: 'f', ctrlKey: true }, true],
  [{ key: '+', ctrlKey: true }, true],
  [{ key: 'Delete', ctrlKey: true, shiftKey: true }, true],
  [{ key: 'F7' }, true],
  [{ key: 'c', ctrlKey: true }, false],
  [{ key: 'с', code: 'KeyC', ctrlKey: true }, false],
  [{ key: 'ArrowLeft', ctrlKey: true, shiftKey: true }, false],
  [{ key: '@', ctrlKey: true, altKey: true }, false],
  [{ key: 'F4', altKey: true }, false],
])('the page gets %o first, even one that stops it; refused to the browser: %s', async (keys, isRefused) => {
  const seen = await app.page.evaluate((init) => {
    const event = new KeyboardEvent('keydown', { ...init, bubbles: true, cancelable: true });
    let isUntouched = false;
    const stop = () => {
      // Reads the state when the event reaches the body, which shows that the page got it
      // unrefused. Stopping it there keeps bubbling listeners further up from running, so a
      // refusal that relied on them would fail here.
      isUntouched = !event.defaultPrevented;
      event.stopPropagation();
    };
    document.body.addEventListener('keydown', stop, { once: true });
    // Dispatching is synchronous: the listeners have run by the time the result is put together.
    document.querySelector('#app')!.dispatchEvent(event);
    return { isUntouched, isRefused: event.defaultPrevented };
  }, keys);
  expect(seen).toEqual({ isUntouched: true, isRefused });
});

test('Ctrl with the wheel is refused to the browser wherever the pointer is, and the wheel alone is not', async () => {
  const { page } = app;
  await page.evaluate(() => {
    // Each box is 100 pixels wide and high and starts 20 from the top, so their centres are at x
    // 70 and 270, and y 70.
    const boxes = ['20px', '220px'].map((left) => {
      const box = document.createElement('div');
      box.style.cssText = `position:fixed;z-index:9999;top:20px;left:${left};width:100px;height:100px`;
      return box;
    });
    document.body.append(...boxes);
    // The constant and the window's property are the same array, so what is pushed here can be
    // read by later calls into the page.
    const seen: boolean[] = Object.assign(window, { refusedWheels: [] }).refusedWheels;
    // Being passive, this listener can't refuse the wheel itself; it merely records what others
    // decided before the event came to the window.
    addEventListener('wheel', (event) => seen.push(event.defaultPrevented), { passive: true });
  });
  const turnAt = async (x: number, count: number) => {
    await page.mouse.move(x, 70);
    await page.mouse.wheel({ deltaY: 10 });
    const refused = () =>
      page.evaluate(() => (window as unknown as { refusedWheels: boolean[] }).refusedWheels);
    // The count is the total of turns so far. Waiting for it makes sure that the last entry
    // belongs to this turn and not to the one before.
    await expect.poll(async () => (await refused()).length).toBe(count);
    return (await refused()).at(-1);
  };
  expect(await turnAt(70, 1)).toBe(false);
  await page.keyboard.down('Control');
  // The elements are awaited from left to right, so the turns get the numbers 2 and 3.
  expect([await turnAt(70, 2), await turnAt(270, 3)]).toEqual([true, true]);
  await page.keyboard.up('Control');
  expect(await turnAt(270, 4)).toBe(false);
});
