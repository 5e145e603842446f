import { handle, sendToAllPages } from '#main/base/channels.ts';
import { taskPowerState } from '#main/base/task-power-state.ts';
import { powerMonitor } from '#platform/power.ts';

/** Keeps the task timers and the page in step with the sleep of the computer. */
export function registerTaskPower(): void {
  handle('task-power:get-state', () => taskPowerState.snapshot());
  if (process.platform !== 'win32' && process.platform !== 'darwin') return;
  const report = (changed: boolean) => {
    if (changed) sendToAllPages('task-power:state', taskPowerState.snapshot());
  };
  powerMonitor.on('suspend', () => report(taskPowerState.suspend()));
  powerMonitor.on('resume', () => report(taskPowerState.resume()));
}
