import type { DiagnosticRecord } from './diagnostic-record.ts';

const QUIET_MS = 30_000;
const REMEMBERED = 256;
/** Assistants ask these again and again while they wait. */
const POLL = /wait_|get_review_status|gateway_ping/;

/** Answers a test for answers to polls that say what was written a moment ago. */
export function repeatedPolls(): (record: DiagnosticRecord) => boolean {
  /** When each was written, the earliest first. */
  const written = new Map<string, number>();
  return (record) => {
    const { adapter, session, stage, outcome, jobId, method, tool, state, code, details } = record;
    const isAnswer = outcome === 'waiting' || outcome === 'succeeded';
    if (!isAnswer || !method || !POLL.test(method)) return false;
    const key = JSON.stringify([adapter, session, stage, outcome, jobId, method, tool, state, code, details]);
    const now = Date.now();
    if (now - (written.get(key) ?? Number.NEGATIVE_INFINITY) < QUIET_MS) return true;
    written.delete(key);
    written.set(key, now);
    if (written.size > REMEMBERED) written.delete(written.keys().next().value!);
    return false;
  };
}
