/*
 * Calls the interfaces for updates, profiles and rule sets from within the page and checks the
 * form of their answers. Both tests share one application, whose page is loaded a second time
 * while its console is listened to.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';

let app: TestApp;
const warnings: string[] = [];

beforeAll(async () => {
  app = await startTestApp();
  // The page is already there when the listener is attached. Only the reload lets `warnings` hold
  // what is reported during a start.
  app.page.on('console', (message) => {
    if (message.type() === 'warn' || message.type() === 'error') warnings.push(message.text());
  });
  await app.page.reload();
  // After the reload `window.pelno` may not be there at once, and both tests use it without
  // asking.
  await app.page.waitForFunction(() => !!window.pelno);
});

afterAll(() => app?.stop());

test('where the application can’t update itself, it says so and the page starts in peace', async () => {
  const [state, check, restart] = await app.page.evaluate(async () => {
    const { softwareUpdate } = window.pelno!;
    return [
      await softwareUpdate.getState(),
      await softwareUpdate.check(),
      await softwareUpdate.restartAndInstall(),
    ] as const;
  });
  expect(state).toMatchObject({ supported: false, phase: 'unavailable', currentVersion: '0.6.1' });
  expect(check).toMatchObject({ success: false, error: { message: '当前系统暂不支持应用内更新。' } });
  expect(restart).toMatchObject({ success: false, error: { code: 'UPDATE_NOT_READY' } });
  // An unsupported update must be told through the answers alone, with neither a warning nor a
  // dialog.
  expect(warnings).toEqual([]);
  expect(await app.page.$('dialog[open], [role="dialog"]')).toBeNull();
});

test('profiles and lists answer the page', async () => {
  const [profiles, lists] = await app.page.evaluate(async () => {
    const { profiles, rulesets } = window.pelno!;
    return [await profiles.list(), await rulesets.list()] as const;
  });
  expect(profiles).toMatchObject({ success: true, data: { items: [{ name: '系统默认' }] } });
  expect(lists).toMatchObject({ success: true, data: { activeRuleSetId: null } });
});
