import { timingSafeEqual } from 'node:crypto';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import { fieldsOf, textOf } from '#shared/unknown-values.ts';
import { assertValidCaller } from '../jobs/callers.ts';
import { AiCollabError } from '../jobs/job-error.ts';

/** The caller of a request, once it has shown the secret of this start. Whoever hasn't learns nothing else. */
export function authenticate(request: unknown, sessionSecret: string): AiCollabCaller {
  const { sessionSecret: given, caller } = fieldsOf(request);
  if (!isSameSecret(textOf(given), sessionSecret)) {
    throw new AiCollabError('UNAUTHORIZED', '本地安全网关认证失败');
  }
  assertValidCaller(caller);
  const { adapterId, displayName, sessionId } = caller;
  return { adapterId, displayName, sessionId };
}

/** Takes as long for a secret that is nearly right as for any other. */
function isSameSecret(given: string, secret: string): boolean {
  const [left, right] = [Buffer.from(given), Buffer.from(secret)];
  return left.length === right.length && timingSafeEqual(left, right);
}
