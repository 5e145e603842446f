import { AI_ADAPTERS, type AiCollabCaller } from '#shared/aicollab/adapters.ts';
import { SESSION_ID } from '#shared/aicollab/job-ids.ts';
import { fieldsOf, textOf } from '#shared/unknown-values.ts';
import { AiCollabError } from './job-error.ts';

/** Only the known assistants, each under its own name, with the id of one conversation. */
export function assertValidCaller(caller: unknown): asserts caller is AiCollabCaller {
  const { adapterId, displayName, sessionId } = fieldsOf(caller);
  const isKnown =
    typeof adapterId === 'string' &&
    Object.hasOwn(AI_ADAPTERS, adapterId) &&
    AI_ADAPTERS[adapterId as AiCollabCaller['adapterId']] === displayName;
  if (!isKnown || !SESSION_ID.test(textOf(sessionId))) {
    throw new AiCollabError('INVALID_CALLER', '调用方身份无效');
  }
}

export function isSameCaller(one: AiCollabCaller, other: AiCollabCaller): boolean {
  return (
    one.sessionId === other.sessionId &&
    one.adapterId === other.adapterId &&
    one.displayName === other.displayName
  );
}
