/*
 * Plays the restart for an update with the real UpdateRestart and the real close confirmation,
 * around a fake window, a fake updater and fake timers. restart() shows a notice, waits and closes
 * the window; the confirmation then asks the page, and decide() answers with the id of the last
 * question. The notice is a FakeWindow, too, collected in notices through the mocked createWindow.
 * The shared variable phase is what the fake updater reports, so a test sets it before it
 * restarts.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { SoftwareUpdateAnswer, SoftwareUpdatePhase } from '#bridge/contract/software-update.ts';
import { Emitter, PreventableEvent } from '#platform/emitter.ts';
import type { DesktopWindow, WindowEvents, WindowOptions } from '#platform/types.ts';
import { confirmClose, resolveClose } from '../window/close-confirmation.ts';
import { UpdateRestart } from './software-update-channels.ts';
import type { SoftwareUpdater } from './software-updater.ts';
import { closeUpdateProgressWindow, isUpdateProgressWindowOpen } from './update-progress-window.ts';

/**
 * close() can be prevented by a listener, as the close confirmation does while it waits for the
 * page; destroy() asks nobody. isClosed is set before 'closed' is emitted, so listeners see the
 * final state.
 */
class FakeWindow extends Emitter<WindowEvents> {
  isClosed = false;
  document = '';
  asked: string[] = [];
  /**
   * Keeps the id of each question, since an answer has to name the question it belongs to.
   */
  page = { send: (_channel: string, { requestId }: { requestId: string }) => this.asked.push(requestId) };
  setNewWindowHandler = vi.fn();
  options?: WindowOptions;

  async loadDocument(html: string): Promise<void> {
    this.document = html;
  }

  close(): void {
    const event = new PreventableEvent();
    this.emit('close', event);
    if (!event.defaultPrevented) this.destroy();
  }

  destroy(): void {
    this.isClosed = true;
    this.emit('closed');
  }
}

/**
 * Hoisted because vi.mock is moved above the module's other code. FakeWindow may be used in the
 * factory, as it is touched only when createWindow is called.
 */
const notices = vi.hoisted(() => [] as FakeWindow[]);
vi.mock('#platform/windows.ts', () => ({
  createWindow: (options: WindowOptions) => {
    notices.push(Object.assign(new FakeWindow(), { options }));
    return notices.at(-1);
  },
  workArea: async () => ({ x: 100, y: 0, width: 1920, height: 1040 }),
}));

let phase: SoftwareUpdatePhase;
let window: FakeWindow & DesktopWindow;
let restart: UpdateRestart;
const answer = (success: boolean) => ({ success, state: { phase } }) as SoftwareUpdateAnswer;
const updater = {
  snapshot: () => ({ phase }),
  isReadyToInstall: () => phase === 'ready',
  downloadUpdate: vi.fn(async () => answer(true)),
  quitAndInstall: vi.fn(async () => answer(true)),
};
/**
 * Built anew for each call, so that it holds the UpdateRestart of the current test.
 */
const services = () => ({ updates: restart, cancelBackgroundTasks: vi.fn(() => 0), markSessionClean: null });
const decide = (decision: 'allow' | 'cancel') =>
  resolveClose(window, { requestId: window.asked.at(-1)!, decision }, services());

/** Restarts without waiting for the user to read the notice. */
async function restartNow(): Promise<SoftwareUpdateAnswer> {
  const result = restart.restart(window);
  await vi.runAllTimersAsync();
  return result;
}

beforeEach(() => {
  vi.useFakeTimers();
  // The notice is state of its module. Left open by one test, it would make restart() in the next
  // one answer at once without doing anything.
  closeUpdateProgressWindow();
  notices.length = 0;
  updater.quitAndInstall.mockClear();
  restart = new UpdateRestart(updater as unknown as SoftwareUpdater);
  window = new FakeWindow() as unknown as FakeWindow & DesktopWindow;
  // Attaches the question to the window's close; without it close() would destroy the window
  // straight away.
  confirmClose(window, services());
  return () => vi.useRealTimers();
});

test('the page agrees to the close, and the installer takes over', async () => {
  phase = 'available';
  updater.downloadUpdate.mockImplementationOnce(async () => {
    expect(notices[0].document).toContain('正在下载更新…');
    // Has to change during the download, because restart() asks again afterwards whether the
    // installer is ready.
    phase = 'ready';
    return answer(true);
  });
  const first = restart.restart(window);
  // The notice of the first call is already open, so the second is accepted without another
  // download or notice.
  expect(await restart.restart(window)).toMatchObject({ success: true });
  await vi.runAllTimersAsync();
  expect(await first).toMatchObject({ success: true });
  expect(notices).toHaveLength(1);
  // The work area ends at x = 2020 and y = 1040. A notice of 320 by 120 with a margin of 16 starts
  // at 2020 - 336 = 1684 and 1040 - 136 = 904.
  expect(notices[0].options).toMatchObject({ x: 100 + 1920 - 336, y: 1040 - 136, width: 320, height: 120 });
  expect(notices[0].document).toContain('正在自动更新');
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  await decide('allow');
  expect(updater.quitAndInstall).toHaveBeenCalledOnce();
  // The installer is started while the window is still open. From then on a close goes through
  // without a question.
  expect([window.isClosed, restart.isInstalling()]).toEqual([false, true]);
  window.close();
  expect(window.isClosed).toBe(true);
});

test('the application stays when the page refuses or is loaded anew, or the installer fails', async () => {
  phase = 'ready';
  for (const refuse of [() => decide('cancel'), () => window.emit('load-finished', '')]) {
    await restartNow();
    await refuse();
    expect(isUpdateProgressWindowOpen()).toBe(false);
    expect(restart.isClosingForUpdate(window)).toBe(false);
  }

  updater.quitAndInstall.mockResolvedValueOnce(answer(false));
  await restartNow();
  await decide('allow');
  // Lets the failed answer of quitAndInstall arrive, which takes back the installing state and
  // closes the notice.
  await vi.runAllTimersAsync();
  expect([restart.isInstalling(), isUpdateProgressWindowOpen(), window.isClosed]).toEqual([
    false,
    false,
    false,
  ]);
  // The next close is one like any other.
  window.close();
  await decide('allow');
  expect(window.isClosed).toBe(true);
});

test('without a new version there is no restart', async () => {
  phase = 'idle';
  expect(await restartNow()).toMatchObject({ error: { code: 'UPDATE_NOT_READY' } });
  expect(notices).toHaveLength(0);
  phase = 'available';
  updater.downloadUpdate.mockResolvedValueOnce(answer(false));
  expect(await restartNow()).toMatchObject({ success: false });
  expect(isUpdateProgressWindowOpen()).toBe(false);
  window.destroy();
  expect(await restartNow()).toMatchObject({ error: { code: 'WINDOW_NOT_FOUND' } });
});

test('a notice doesn’t outlive the window that it speaks about', async () => {
  phase = 'ready';
  const result = restart.restart(window);
  // Far less than the reading time, so the window disappears while restart() is still waiting.
  await vi.advanceTimersByTimeAsync(10);
  window.destroy();
  await vi.runAllTimersAsync();
  expect(await result).toMatchObject({ error: { code: 'WINDOW_NOT_FOUND' } });
  expect(notices[0].isClosed).toBe(true);
});
