import type { Failure } from '#bridge/contract/envelope.ts';
import { messageOf } from '#shared/errors.ts';
import { describeFileFailure } from './file-failure.ts';

export function failureText(error: unknown): string {
  return describeFileFailure(error) ?? messageOf(error, 'Unknown error');
}

/** Turns what an action throws into the answer that the page shows. */
export async function answerFailure<Answer>(
  action: () => Answer | Promise<Answer>,
): Promise<Answer | Failure> {
  try {
    return await action();
  } catch (error) {
    return { success: false, error: failureText(error) };
  }
}
