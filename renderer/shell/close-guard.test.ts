import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ref, shallowRef } from 'vue';
import type { CloseResolution } from '#bridge/contract/window.ts';
import { createCloseGuard, type GuardedWorkspace, type PrepareCloseDetail } from './close-guard.ts';

const guardedWorkspace = shallowRef<GuardedWorkspace | null>(null);
const answers: CloseResolution[] = [];

beforeEach(() => {
  answers.length = 0;
  vi.stubGlobal('window', new EventTarget());
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  guardedWorkspace.value = null;
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const newGuard = () =>
  createCloseGuard(
    async (resolution) => {
      answers.push(resolution);
      return true;
    },
    () => guardedWorkspace.value,
  );

function openWorkspace(changes: Partial<GuardedWorkspace> = {}): void {
  guardedWorkspace.value = {
    isDirty: true,
    needsSaving: true,
    unsavedText: '',
    lastError: null,
    save: async () => true,
    discardCurrentRecovery: async () => true,
    ...changes,
  };
}

test('without unsaved work the window may close, once the screens are ready', async () => {
  const guard = newGuard();
  await guard.onBeforeClose({ requestId: 'a' });
  expect(answers).toEqual([{ requestId: 'a', decision: 'allow' }]);

  // The screen's last edit reaches the review file only during the preparation.
  openWorkspace({ isDirty: false, needsSaving: false });
  window.addEventListener('workspace:prepare-close', (event) => {
    const { setCompletion } = (event as CustomEvent<PrepareCloseDetail>).detail;
    setCompletion(Promise.resolve().then(() => openWorkspace()));
  });
  await guard.onBeforeClose({ requestId: 'b' });
  expect(answers).toHaveLength(1);
  expect(guard.isShown.value).toBe(true);
});

test('a review that nobody has touched closes unasked, and is not offered for recovery', async () => {
  const discardCurrentRecovery = vi.fn(async () => true);
  openWorkspace({ needsSaving: false, discardCurrentRecovery });
  await newGuard().onBeforeClose({ requestId: 'a' });
  expect([answers, discardCurrentRecovery.mock.calls.length]).toEqual([
    [{ requestId: 'a', decision: 'allow' }],
    1,
  ]);
});

test('work that closing would break off is asked about, though everything is saved', async () => {
  const running = ref('正在导出');
  openWorkspace({ isDirty: false, needsSaving: false });
  window.addEventListener('workspace:prepare-close', (event) => {
    (event as CustomEvent<PrepareCloseDetail>).detail.setWarning(() => running.value);
  });
  const guard = newGuard();
  await guard.onBeforeClose({ requestId: 'a' });
  expect([answers, guard.isShown.value, guard.warningText.value]).toEqual([[], true, '正在导出']);
  // It ends before he has answered.
  running.value = '';
  expect(guard.warningText.value).toBe('');
});

test('a preparation that fails still gets the back end its answer', async () => {
  window.addEventListener('workspace:prepare-close', (event) => {
    (event as CustomEvent<PrepareCloseDetail>).detail.setCompletion(Promise.reject(new Error('disk full')));
  });
  await newGuard().onBeforeClose({ requestId: 'a' });
  expect(answers).toEqual([{ requestId: 'a', decision: 'allow' }]);
});

const LOCKED = { code: 'KEY_HIERARCHY_LOCKED' };

test.each<[string, Partial<GuardedWorkspace>, 'saveAndExit' | 'discardAndExit', string | null, string]>([
  ['saved', {}, 'saveAndExit', null, ''],
  ['discarded', {}, 'discardAndExit', null, ''],
  ['place not chosen', { save: async () => false }, 'saveAndExit', 'WORKSPACE_SAVE_FAILED', '请检查保存位置'],
  ['locked', { save: async () => false, lastError: LOCKED }, 'saveAndExit', LOCKED.code, '加密密码'],
  [
    'saved, but the recovery point stays',
    { discardCurrentRecovery: async () => false },
    'saveAndExit',
    'WORKSPACE_RECOVERY_DISCARD_FAILED',
    '正式审查文件已保存',
  ],
  [
    'recovery point stays',
    { discardCurrentRecovery: () => Promise.reject(new Error('busy')) },
    'discardAndExit',
    'WORKSPACE_RECOVERY_DISCARD_FAILED',
    '临时审查记录',
  ],
  [
    'the disk is full',
    { save: async () => false, lastError: { code: 'QAV_V3_DISK_SPACE_INSUFFICIENT' } },
    'saveAndExit',
    'QAV_V3_DISK_SPACE_INSUFFICIENT',
    '保存失败：磁盘空间不足',
  ],
  [
    'save throws',
    { save: () => Promise.reject(new Error()) },
    'saveAndExit',
    'WORKSPACE_SAVE_FAILED',
    '尚未确认',
  ],
])('leaving with unsaved work: %s', async (_, workspace, action, code, text) => {
  const guard = newGuard();
  openWorkspace(workspace);
  await guard.onBeforeClose({ requestId: 'a' });
  await guard[action]();

  expect(guard.isBusy.value).toBe(false);
  expect(guard.isShown.value).toBe(code !== null);
  expect(guard.errorText.value).toContain(text);
  expect(answers).toEqual([
    code
      ? { requestId: 'a', decision: 'failed', error: { code, message: guard.errorText.value } }
      : { requestId: 'a', decision: 'allow' },
  ]);

  // The failure is answered already; the next close asks anew and without the old text.
  guard.backToApplication();
  expect(answers).toHaveLength(1);
  await guard.onBeforeClose({ requestId: 'b' });
  expect(guard.errorText.value).toBe('');
  guard.cancel();
  expect(answers.at(-1)).toEqual({ requestId: 'b', decision: 'cancel' });
});
