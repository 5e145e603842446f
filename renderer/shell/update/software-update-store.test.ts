import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SoftwareUpdateState } from '#bridge/contract/software-update.ts';
import { useSoftwareUpdateStore } from './software-update-store.ts';
import { statusText, updateModeOf, updaterErrorText, versionText } from './update-texts.ts';

const IDLE: SoftwareUpdateState = {
  supported: true,
  configured: true,
  currentVersion: '0.6.1',
  phase: 'idle',
  preferences: {
    setupCompleted: true,
    checkAutomatically: false,
    downloadAutomatically: false,
    installAutomatically: false,
  },
};
const NEW = { version: '0.7.0', releaseNotes: [] };

const updater = {
  push: (_state: SoftwareUpdateState) => {},
  onState(listener: (state: SoftwareUpdateState) => void) {
    updater.push = listener;
    return () => {};
  },
  getState: vi.fn(async () => IDLE),
  check: vi.fn(),
  download: vi.fn(),
  acknowledgeWhatsNew: vi.fn(),
};

beforeEach(() => {
  vi.stubGlobal('navigator', { userAgent: 'Windows' });
  vi.stubGlobal('window', { pelno: { softwareUpdate: updater } });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  setActivePinia(createPinia());
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const dialog = (store: ReturnType<typeof useSoftwareUpdateStore>) =>
  store.dialogVisible ? store.dialogView : null;

test.each<[string, Partial<SoftwareUpdateState>, string | null]>([
  ['set up', {}, null],
  ['first start', { preferences: { ...IDLE.preferences, setupCompleted: false } }, 'settings'],
  [
    'first start where the application cannot update itself',
    { supported: false, preferences: { ...IDLE.preferences, setupCompleted: false } },
    null,
  ],
  ['after an update', { whatsNewRelease: NEW }, 'whats-new'],
])('what opens by itself: %s', async (_, changes, view) => {
  updater.getState.mockResolvedValueOnce({ ...IDLE, ...changes });
  const store = useSoftwareUpdateStore();
  await store.initialize();
  expect(dialog(store)).toBe(view);
});

test.each([
  [true, 'settings'],
  [false, null],
])('what follows the introduction, where updates are possible or not: %s', async (supported, view) => {
  const state = { ...IDLE, supported, preferences: { ...IDLE.preferences, setupCompleted: false } };
  updater.acknowledgeWhatsNew.mockResolvedValueOnce({ success: true, state });
  const store = useSoftwareUpdateStore();
  store.open('whats-new');
  await store.acknowledgeWhatsNew();
  expect(dialog(store)).toBe(view);
});

test('an updater that does not answer leaves an error and opens nothing', async () => {
  updater.getState.mockRejectedValueOnce(new Error('gone'));
  const store = useSoftwareUpdateStore();
  await store.initialize();
  expect(store.state).toMatchObject({ phase: 'error', error: { code: 'UPDATE_STATUS_UNKNOWN' } });
  expect(dialog(store)).toBeNull();
});

test('a late answer of a check does not take back what the pushes have told', async () => {
  const store = useSoftwareUpdateStore();
  await store.initialize();
  store.open();
  updater.check.mockImplementationOnce(async () => {
    updater.push({ ...IDLE, phase: 'checking' });
    updater.push({ ...IDLE, phase: 'available', availableRelease: NEW });
    expect(dialog(store)).toBe('details');
    return { success: true, state: { ...IDLE, phase: 'checking' } };
  });
  await store.check();
  expect(store.state.phase).toBe('available');
  expect(store.menuBadge).toBe('新版本');
  updater.push({ ...IDLE, phase: 'ready' });
  expect(dialog(store)).toBeNull();
  expect(store.menuBadge).toBe('重启更新');
});

test('a download runs without the dialog and brings it back when it fails', async () => {
  const store = useSoftwareUpdateStore();
  await store.initialize();
  store.open('details');
  updater.download.mockRejectedValueOnce(new Error('gone'));
  const done = store.download();
  expect(dialog(store)).toBeNull();
  await done;
  expect(dialog(store)).toBe('status');
  expect(updaterErrorText(store.state)).toContain('下载结果尚未确认');
});

test('preferences, versions and states in words', () => {
  const flags = { checkAutomatically: true, downloadAutomatically: false, installAutomatically: false };
  expect(updateModeOf(flags)).toBe('notify');
  expect(updateModeOf({ ...flags, installAutomatically: true })).toBe('custom');
  expect(['0.7.0', 'v0.7.0', undefined].map(versionText)).toEqual(['v0.7.0', 'v0.7.0', 'v0.0.0']);
  expect(statusText({ ...IDLE, lastCheckedAt: '2026-01-01', lastCheckFoundUpdate: false })).toBe(
    '已是最新版本',
  );
  expect(statusText(IDLE)).toContain('尚未检查');
  const error = { code: 'OTHER', message: 'internal' };
  expect(updaterErrorText({ ...IDLE, error })).toContain('联系支持人员');
  expect(updaterErrorText({ ...IDLE, configured: false, error })).toContain('从官网下载');
});
