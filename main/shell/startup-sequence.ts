// The back end's services start one after another, because later ones build on earlier ones. A service that
// doesn't exist in this build has no step; the order of the others stays.

export interface StartupStep<Services> {
  name: string;
  /**
   * "background" goes on beside the next steps, "optional" may fail without ending the start. What neither is
   * must succeed.
   */
  mode?: 'background' | 'optional';
  run(services: Services): unknown;
}

export class StartupError extends Error {
  readonly step: string;

  constructor(step: string, cause: unknown) {
    super(`Start-up step failed: ${step}`, { cause });
    this.step = step;
  }
}

export async function runSteps<Services>(
  steps: readonly StartupStep<Services>[],
  services: Services,
): Promise<void> {
  for (const { name, mode, run } of steps) {
    const result = (async () => run(services))();
    if (mode === 'background') result.catch(() => undefined);
    else if (mode === 'optional') await result.catch(() => undefined);
    else {
      await result.catch((error: unknown) => {
        throw new StartupError(name, error);
      });
    }
  }
}
