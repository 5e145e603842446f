import type { DiagnosticRecord } from './diagnostic-record.ts';

/** A batch, its documents, and what carries a document on. */
const RELATION_STEPS = 3;

/** What belongs to the conversation that `trigger` is from; without one, to the same call. */
export function isOfSameConversation(record: DiagnosticRecord, trigger: DiagnosticRecord): boolean {
  if (trigger.session) return record.session === trigger.session && record.adapter === trigger.adapter;
  return trigger.traceId !== undefined && record.traceId === trigger.traceId;
}

/** Of one conversation, the part that concerns the jobs around `trigger`, with the calls that touched them. */
export function relatedRecords(records: DiagnosticRecord[], trigger: DiagnosticRecord): DiagnosticRecord[] {
  const { jobId, parentJobId, traceId } = trigger;
  if (!jobId) return traceId ? records.filter((record) => record.traceId === traceId) : records;
  const jobs = new Set<string | undefined>(parentJobId ? [jobId, parentJobId] : [jobId]);
  for (let step = 0; step < RELATION_STEPS; step += 1) {
    for (const record of records) {
      if (!jobs.has(record.jobId) && !jobs.has(record.parentJobId)) continue;
      if (record.jobId) jobs.add(record.jobId);
      if (record.parentJobId) jobs.add(record.parentJobId);
    }
  }
  const ofJobs = records.filter((record) => jobs.has(record.jobId));
  const traces = new Set(ofJobs.flatMap((record) => record.traceId ?? []));
  return records.filter(
    (record) => jobs.has(record.jobId) || (record.traceId !== undefined && traces.has(record.traceId)),
  );
}
