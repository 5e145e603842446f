import { randomUUID } from 'node:crypto';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import { fieldsOf, textOf } from '#shared/unknown-values.ts';
import type { AiCollabDiagnostics } from '../diagnostics/ai-collab-diagnostics.ts';
import { summarizeDiagnosticDetails } from '../diagnostics/details-summary.ts';
import type { GatewayResponse } from './dispatch.ts';

/** Writes down that a request has begun; the answered function writes how it ended. */
export function journalRequest(
  diagnostics: Pick<AiCollabDiagnostics, 'record'>,
  { adapterId, sessionId }: AiCollabCaller,
  request: unknown,
): (response: GatewayResponse) => Promise<void> {
  const { id, method, params, diagnostics: given } = fieldsOf(request);
  const { traceId, client } = fieldsOf(given);
  const { jobId, roundId } = fieldsOf(params);
  const startedAt = performance.now();
  const event = {
    stage: 'gateway',
    adapter: adapterId,
    sessionId,
    traceId: textOf(traceId) || randomUUID(),
    requestId: id,
    method,
    jobId,
    roundId,
    client,
  };
  void diagnostics.record({ ...event, outcome: 'started', details: params });
  return (response) => {
    const result = fieldsOf(response.ok && response.result);
    const isWaiting = fieldsOf(result.wait).retry === true;
    return diagnostics.record({
      ...event,
      outcome: !response.ok ? 'failed' : isWaiting ? 'waiting' : 'succeeded',
      code: response.ok ? undefined : response.error.code,
      durationMs: performance.now() - startedAt,
      jobId: result.jobId ?? jobId,
      state: result.status,
      details: { ...summarizeDiagnosticDetails(params), ...summarizeDiagnosticDetails(result) },
    });
  };
}
