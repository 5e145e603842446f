// The back end's services start one after another, because later ones build on earlier ones. Each step has a name,
// by which a failure is logged.

import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { CodedError } from '#shared/errors.ts';

export class StartupError extends CodedError {
  override readonly name = 'StartupError';
  readonly step: string;

  constructor(step: string, cause: unknown) {
    super('STARTUP_STEP_FAILED', `Start-up step failed: ${step}`, { cause });
    this.step = step;
  }
}

export function logFailedStep(step: string, error: unknown): void {
  appendCrashLog(`startup step failed step=${step.replace(/ /g, '-')} code=${crashLogCode(error)}`);
}

/** Must succeed; answers what it has built. */
export async function step<Built>(name: string, run: () => Built | Promise<Built>): Promise<Built> {
  try {
    return await run();
  } catch (error) {
    throw new StartupError(name, error);
  }
}

/** May fail without ending the start, and then answers nothing. One that nobody awaits goes on beside the next steps. */
export async function optionalStep<Built>(
  name: string,
  run: () => Built | Promise<Built>,
): Promise<Built | undefined> {
  try {
    return await run();
  } catch (error) {
    logFailedStep(name, error);
    return undefined;
  }
}
