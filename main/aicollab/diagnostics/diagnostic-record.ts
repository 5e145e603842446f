/*
 * Builds the lines of the journal and reads them back. `diagnosticRecord` picks the known fields
 * of an event and puts each through a rule, so that an unexpected value is left out or replaced by
 * a default. `storedRecord` parses a line, insists on its version, id and time, and sends the rest
 * through `diagnosticRecord` again. Whatever is written must therefore survive the same rules a
 * second time.
 */
import { randomUUID } from 'node:crypto';
import { JOB_ID, ROUND_ID, SESSION_ID } from '#shared/aicollab/job-ids.ts';
import { AI_COLLAB_JOB_STATES } from '#shared/aicollab/job-states.ts';
import { GATEWAY_METHODS, MCP_TOOL_NAMES } from '#shared/aicollab/tool-names.ts';
import { isRecord, textOf } from '#shared/unknown-values.ts';
import { normalizeAiCollabErrorCode } from '../jobs/error-codes.ts';
import { clientFacts } from './client-facts.ts';
import { summarizeDiagnosticDetails } from './details-summary.ts';
import type { DiagnosticEvent } from './diagnostic-event.ts';
import { checkedEnvironment, type DiagnosticEnvironment } from './environment.ts';
import { stackFrames } from './stack-frames.ts';
import { choice, count, textOfForm, UUID } from './value-rules.ts';
import { AI_CLIENT_KINDS, AI_COLLAB_DIAG_AREAS, AI_COLLAB_DIAG_OUTCOMES } from './vocabulary.ts';

/** Which program writes: the application or the adapter. */
export type DiagnosticSide = 'morvek' | 'connector';

interface Writer {
  side: DiagnosticSide;
  environment: DiagnosticEnvironment;
}

/** A line of the journal. */
export type DiagnosticRecord = ReturnType<typeof diagnosticRecord>;

/** Field by field, so that nothing gets in that has no rule of its own. */
export function diagnosticRecord(
  event: DiagnosticEvent,
  { side, environment }: Writer,
  { at, eventId } = { at: new Date().toISOString(), eventId: randomUUID() as string },
) {
  // An empty code gives way to the error. With neither of them the record has no code, even when
  // its outcome is 'failed'.
  const failure = event.code || event.error;
  // Ids that don't fit become undefined and vanish when the record is turned into JSON. Stage,
  // outcome and adapter have defaults instead, so an event with an unknown outcome counts as a
  // failure.
  return {
    schemaVersion: 1,
    at,
    eventId,
    side,
    stage: choice(event.stage, AI_COLLAB_DIAG_AREAS) ?? 'request',
    outcome: choice(event.outcome, AI_COLLAB_DIAG_OUTCOMES) ?? 'failed',
    adapter: choice(event.adapter, AI_CLIENT_KINDS) ?? 'unknown',
    session: textOfForm(event.sessionId, SESSION_ID),
    traceId: textOfForm(event.traceId, UUID),
    requestId: textOfForm(event.requestId, UUID),
    jobId: textOfForm(event.jobId, JOB_ID),
    parentJobId: textOfForm(event.parentJobId, JOB_ID),
    roundId: textOfForm(event.roundId, ROUND_ID),
    method: choice(event.method, GATEWAY_METHODS),
    tool: choice(event.tool, MCP_TOOL_NAMES),
    state: choice(event.state, AI_COLLAB_JOB_STATES),
    durationMs: count(event.durationMs),
    code: failure ? normalizeAiCollabErrorCode(failure) : undefined,
    details: summarizeDiagnosticDetails(event.details),
    client: clientFacts(event.client),
    environment,
    frames: stackFrames(event.error, event.frames),
  };
}

/** Nothing for a line that isn't a record. Another program may have written it, so it is held to the same rules. */
export function storedRecord(line: string): DiagnosticRecord | undefined {
  const stored = parsed(line);
  if (!isRecord(stored) || stored.schemaVersion !== 1) return undefined;
  const eventId = textOfForm(stored.eventId, UUID);
  const time = Date.parse(textOf(stored.at));
  // These two can't be replaced by defaults: a new id or time would make an old line look like a
  // new event.
  if (!eventId || Number.isNaN(time)) return undefined;
  // The record's `session` has to go back to the event's name for it, or it would be lost. A side
  // other than 'morvek' is taken for the connector, so no foreign line passes as the application's
  // by mistake.
  return diagnosticRecord(
    { ...stored, sessionId: textOf(stored.session) },
    {
      side: stored.side === 'morvek' ? 'morvek' : 'connector',
      environment: checkedEnvironment(stored.environment),
    },
    { at: new Date(time).toISOString(), eventId },
  );
}

function parsed(line: string): unknown {
  try {
    // An empty or half-written line gives undefined, so one bad line doesn't end the reading of a
    // journal.
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}
