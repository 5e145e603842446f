import type { CloseResolution } from '#bridge/contract/window.ts';
import { handle, sendToPage } from '#main/base/channels.ts';
import { taskPowerState } from '#main/base/task-power-state.ts';
import { showMessageBox } from '#platform/dialogs.ts';
import type { AppPage, DesktopWindow, Preventable } from '#platform/types.ts';
import { CloseRequestCoordinator } from './close-coordinator.ts';

/** After this long without an answer, a further attempt to close lets the user decide alone. */
const PAGE_ANSWER_TIME_MS = 10_000;

/** How a close hands over to the installer of a downloaded update. */
export interface UpdateHandover {
  isInstalling(): boolean;
  isClosingForUpdate(window: DesktopWindow): boolean;
  /** Starts the installer; a failed start leaves the window open and `isInstalling` false. */
  install(window: DesktopWindow): void;
  /** The page refused the close that the update needed. */
  cancel(window: DesktopWindow): void;
}

export interface CloseServices {
  cancelBackgroundTasks(page: AppPage | undefined, reason: string): number;
  updates: UpdateHandover;
  /** Tells the recovery store that this run ends in good order; null without a store. */
  markSessionClean: (() => Promise<void>) | null;
}

const closeCoordinators = new Map<DesktopWindow, CloseRequestCoordinator>();

function newRequestId(): string {
  return `close-${Date.now()}-${Math.random().toString(36).slice(2, 10)}`;
}

/** Makes every close of this window wait for its page's consent. */
export function confirmClose(window: DesktopWindow, services: CloseServices): void {
  const coordinator = new CloseRequestCoordinator();
  let askedAt = 0;
  let isAskingUser = false;
  closeCoordinators.set(window, coordinator);
  window.on('closed', () => closeCoordinators.delete(window));
  const forgetRequest = () => {
    // The update has waited for the same answer.
    if (coordinator.getState() === 'waiting-renderer') services.updates.cancel(window);
    coordinator.forgetRequest();
  };
  window.on('load-finished', forgetRequest);
  window.on('page-gone', forgetRequest);
  window.on('close', (event) => {
    if (services.updates.isInstalling()) return;
    const attempt = coordinator.onCloseAttempt(newRequestId);
    if (attempt.action === 'allow-close') {
      finishClose(window, event, services);
      return;
    }
    event.preventDefault();
    if (attempt.action === 'request-renderer') {
      askedAt = taskPowerState.awakeNow();
      sendToPage(window.page, 'window:before-close', { requestId: attempt.requestId });
      return;
    }
    if (window.isMinimized) window.restore();
    window.focus();
    if (!isAskingUser && taskPowerState.awakeNow() - askedAt >= PAGE_ANSWER_TIME_MS) {
      isAskingUser = true;
      void askUser(window, coordinator, attempt.requestId).finally(() => {
        isAskingUser = false;
      });
    }
  });
}

function finishClose(window: DesktopWindow, event: Preventable, services: CloseServices): void {
  if (services.updates.isClosingForUpdate(window)) {
    event.preventDefault();
    services.updates.install(window);
    return;
  }
  services.cancelBackgroundTasks(window.page, '窗口已关闭，已取消后台处理');
}

async function askUser(
  window: DesktopWindow,
  coordinator: CloseRequestCoordinator,
  requestId: string,
): Promise<void> {
  const choice = await showMessageBox({
    type: 'warning',
    title: 'Tavrin - 页面尚未确认关闭',
    message: '页面还没有回应关闭请求。',
    detail: '如果页面正在询问是否保存，请先在页面中选择。直接关闭可能丢失最近尚未保存的修改。',
    buttons: ['继续等待', '仍然关闭'],
    defaultId: 0,
    cancelId: 0,
    parent: window,
  });
  // The page may have answered while the question stood.
  if (choice !== 1 || window.isClosed || coordinator.getActiveRequestId() !== requestId) return;
  coordinator.allowWithoutPage();
  window.close();
}

/** Takes the page's answer; false when it answers no request that still stands. */
export async function resolveClose(
  window: DesktopWindow,
  resolution: CloseResolution | undefined,
  services: CloseServices,
): Promise<boolean> {
  const coordinator = closeCoordinators.get(window);
  if (!coordinator || typeof resolution?.requestId !== 'string') return false;
  const outcome = coordinator.resolve(resolution);
  if (resolution.decision !== 'allow') services.updates.cancel(window);
  if (outcome.action === 'retry-close') {
    await services.markSessionClean?.().catch(() => undefined);
    window.close();
  }
  return outcome.action !== 'ignore';
}

export function registerCloseChannel(services: CloseServices): void {
  handle('window:resolve-close', ({ window }, resolution) => resolveClose(window, resolution, services));
}
