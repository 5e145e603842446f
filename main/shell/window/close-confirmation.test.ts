/*
 * Plays both sides of a close against a fake window: the user's attempts through close(), and the
 * page's replies through answer. The fake page only collects the request ids sent to it, and
 * answer takes the latest one unless a test passes another. A new window and new services are set
 * up for each test, while the message box mock is shared and just has its calls cleared.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { CloseResolution } from '#bridge/contract/window.ts';
import { Emitter, PreventableEvent } from '#platform/emitter.ts';
import type { DesktopWindow, WindowEvents } from '#platform/types.ts';
import { type CloseServices, confirmClose, resolveClose } from './close-confirmation.ts';

/**
 * Hoisted because vi.mock is lifted above the imports and its factory needs this function. The
 * default 0 is the button that keeps waiting.
 */
const showMessageBox = vi.hoisted(() => vi.fn(async (_options: { message: string }) => 0));
vi.mock('#platform/dialogs.ts', () => ({ showMessageBox }));

class FakeWindow extends Emitter<WindowEvents> {
  isClosed = false;
  isMinimized = true;
  asked: string[] = [];
  page = { send: (_channel: string, { requestId }: { requestId: string }) => this.asked.push(requestId) };
  focus = vi.fn();
  restore = vi.fn();

  close(): void {
    // Listeners prevent this event during emit, so the check below already sees their decision.
    const event = new PreventableEvent();
    this.emit('close', event);
    if (event.defaultPrevented) return;
    this.isClosed = true;
    this.emit('closed');
  }
}

let window: FakeWindow & DesktopWindow;
let services: CloseServices;
const answer = (decision: CloseResolution['decision'], requestId = window.asked.at(-1)!) =>
  resolveClose(window, { requestId, decision }, services);

beforeEach(() => {
  window = new FakeWindow() as unknown as FakeWindow & DesktopWindow;
  const updates = {
    isInstalling: () => false,
    isClosingForUpdate: () => false,
    install: vi.fn(),
    cancel: vi.fn(),
  };
  services = {
    updates,
    cancelBackgroundTasks: vi.fn(() => 0),
    markSessionClean: vi.fn(async () => undefined),
  };
  confirmClose(window, services);
  showMessageBox.mockClear();
});

it('closes once the page agrees, after ending its tasks', async () => {
  window.close();
  // The first request still stands, so this attempt sends no second one and only brings the window
  // forward.
  window.close();
  expect(window.asked).toHaveLength(1);
  expect(window.focus).toHaveBeenCalledOnce();
  expect(window.isClosed).toBe(false);
  // resolveClose closes the window again by itself after an allow, so the test makes no further
  // attempt.
  expect(await answer('allow')).toBe(true);
  expect(services.markSessionClean).toHaveBeenCalledOnce();
  expect(services.cancelBackgroundTasks).toHaveBeenCalledWith(window.page, '窗口已关闭，已取消后台处理');
  expect(window.isClosed).toBe(true);
});

it('stays open when the page refuses, and ignores answers to older requests', async () => {
  window.close();
  const [first] = window.asked;
  expect(await answer('failed')).toBe(true);
  window.close();
  expect(window.asked).toHaveLength(2);
  // The failed answer ended the first request, so its id no longer matches the active one, even
  // with an allow.
  expect(await answer('allow', first)).toBe(false);
  expect(window.isClosed).toBe(false);
  expect(await answer('cancel')).toBe(true);
  expect(await answer('cancel')).toBe(false);
});

it('asks the new page after a reload', () => {
  window.close();
  window.emit('load-finished', '');
  window.close();
  expect(new Set(window.asked).size).toBe(2);
});

it('lets the user decide when the page doesn’t answer in time', async () => {
  // Only Date is faked, as expect.poll and the setTimeout below need timers that really run.
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    window.close();
    // 9,999 ms stays one short of the 10,000 ms limit; the 1 ms added later reaches it exactly,
    // which is enough.
    vi.setSystemTime(Date.now() + 9_999);
    window.close();
    expect(showMessageBox).not.toHaveBeenCalled();
    vi.setSystemTime(Date.now() + 1);
    window.close();
    await expect.poll(() => showMessageBox).toHaveBeenCalledOnce();
    expect(window.isClosed).toBe(false);
    showMessageBox.mockResolvedValueOnce(1);
    // Lets the first question settle and clear isAskingUser; while that is set, another close asks
    // nothing.
    await new Promise((resolve) => setTimeout(resolve));
    window.close();
    await expect.poll(() => window.isClosed).toBe(true);
  } finally {
    vi.useRealTimers();
  }
});

it('hands a close that an update needs to its installer', async () => {
  let isInstalling = false;
  services.updates = {
    isInstalling: () => isInstalling,
    isClosingForUpdate: () => true,
    install: () => {
      isInstalling = true;
    },
    cancel: vi.fn(),
  };
  window.close();
  await answer('cancel');
  expect(services.updates.cancel).toHaveBeenCalledWith(window);
  window.close();
  await answer('allow');
  // The allowed close was prevented in favour of the installer, so the window is still open here.
  expect([isInstalling, window.isClosed]).toEqual([true, false]);
  // With isInstalling true the close handler returns at once, and nothing holds the window any
  // more.
  window.close();
  expect(window.isClosed).toBe(true);
});
