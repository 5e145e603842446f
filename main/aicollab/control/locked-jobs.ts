// On a new computer, and with a new or a locked keyring, the stored jobs open only with the password. An assistant's
// request then waits until the user has entered it.
import type { KeyHierarchy } from '#main/storage/keys/key-hierarchy.ts';
import { codeOf } from '#shared/errors.ts';
import { needsPassword } from '#shared/password-codes.ts';
import { sleep } from '#shared/sleep.ts';
import type { GatewayOperations } from '../gateway/dispatch.ts';
import { AiCollabError } from '../jobs/job-error.ts';

/** Assistants give up after a minute. */
const ANSWER_LIMIT_MS = 45_000;
const LOOK_AGAIN_MS = 250;

export interface PasswordQuestion {
  keys: Pick<KeyHierarchy, 'status'>;
  askPassword(): void;
}

/** @param recover The first reading of the jobs. */
export function createJobAccess({ keys, askPassword }: PasswordQuestion, recover: () => Promise<void>) {
  let opened: Promise<void> | undefined;

  function open(): Promise<void> {
    opened ??= recover().catch((error) => {
      // The user is asked to repair it; until then the service answers just that.
      if (codeOf(error) === 'AI_JOB_INDEX_RECOVERY_REQUIRED') return;
      opened = undefined;
      throw error;
    });
    return opened;
  }

  async function waitForPassword(): Promise<void> {
    askPassword();
    for (const end = Date.now() + ANSWER_LIMIT_MS; Date.now() < end; await sleep(LOOK_AGAIN_MS))
      if ((await keys.status()).unlocked) return;
    throw new AiCollabError(
      'SESSION_AUTHORIZATION_REQUIRED',
      '需要用户先在Tavrin窗口中输入加密密码。请提示用户，然后重试',
    );
  }

  async function withJobs<Result>(work: () => Promise<Result>): Promise<Result> {
    const run = () => open().then(work);
    return run().catch(async (error) => {
      if (!needsPassword(codeOf(error))) throw error;
      await waitForPassword();
      return run();
    });
  }

  const askingFirst = (operations: GatewayOperations) =>
    Object.fromEntries(
      Object.entries(operations).map(([method, operation]): [string, typeof operation] => [
        method,
        (caller, params) => withJobs(() => operation(caller, params)),
      ]),
    ) as GatewayOperations;

  return { open, askingFirst };
}
