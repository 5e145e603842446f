// What becomes of errors that nobody caught: they are recorded by code, shown, and survived twice.

import { appendCrashLog, crashLogCode, isBrokenPipeError } from '#main/base/crash-log.ts';
import { app } from '#platform/app.ts';
import { showBlockingMessageBox } from '#platform/dialogs.ts';
import type { MessageBoxOptions, ProcessGone } from '#platform/types.ts';

const EXCEPTIONS_BEFORE_RESTART = 3;

const SURVIVED_BOX: MessageBoxOptions = {
  type: 'error',
  title: 'Tavrin - 发生内部错误',
  message: '程序遇到异常，但已阻止闪退。',
  detail: '如果功能异常，请先保存可保存的审查进度，再重启软件；如问题持续出现，请联系支持人员。',
  buttons: ['确定'],
};

const RESTART_BOX: MessageBoxOptions = {
  type: 'error',
  title: 'Tavrin - 严重错误',
  message: '程序遇到连续异常，需要重启。',
  detail: '请重启软件；如问题持续出现，请联系支持人员并说明发生时间。',
  buttons: ['重启'],
};

let uncaughtExceptionCount = 0;

/** Whether an unexpected error has already happened in this run. For callers outside the application. */
export function getMainProcessDegraded(): boolean {
  return uncaughtExceptionCount > 0;
}

export interface ExceptionActions {
  showBox(options: MessageBoxOptions): void;
  relaunch(): void;
  exit(code: number): void;
}

export function handleUncaughtException(error: unknown, actions: ExceptionActions): void {
  if (isBrokenPipeError(error)) return;
  uncaughtExceptionCount += 1;
  appendCrashLog(`uncaughtException #${uncaughtExceptionCount} code=${crashLogCode(error)}`, { ruler: true });
  const isLast = uncaughtExceptionCount >= EXCEPTIONS_BEFORE_RESTART;
  let shown = true;
  try {
    actions.showBox(isLast ? RESTART_BOX : SURVIVED_BOX);
  } catch {
    shown = false;
  }
  if (!isLast) return;
  // Without a user who agreed to it, a start that always fails would restart itself for ever.
  if (shown) actions.relaunch();
  actions.exit(1);
}

function describeGoneProcess({ type, reason, exitCode }: ProcessGone): string {
  return `CHILD PROCESS GONE\n子进程崩溃: type=${type}, reason=${reason}, exitCode=${exitCode}`;
}

export function installProcessGuards(): void {
  for (const stream of [process.stdout, process.stderr]) {
    stream.on('error', (error) => {
      if (!isBrokenPipeError(error)) appendCrashLog(`console stream error code=${crashLogCode(error)}`);
    });
  }
  process.on('uncaughtException', (error) => {
    handleUncaughtException(error, {
      showBox: (options) => void showBlockingMessageBox(options),
      relaunch: () => app.relaunch(),
      exit: (code) => app.exit(code),
    });
  });
  process.on('unhandledRejection', (error) => {
    appendCrashLog(`unhandledRejection code=${crashLogCode(error)}`);
  });
  app.on('child-process-gone', (details) => {
    if (details.reason !== 'clean-exit') appendCrashLog(describeGoneProcess(details), { ruler: true });
  });
}
