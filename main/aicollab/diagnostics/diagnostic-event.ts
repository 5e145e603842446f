/**
 * What happened, as its witness tells it. Nothing here is trusted: a value that isn't of the expected form stays out
 * of the journal, and of a job, a request or an error only a few harmless facts are kept. So hand them over whole.
 */
export interface DiagnosticEvent {
  /** One of AI_COLLAB_DIAG_AREAS; "request" without it. */
  stage?: string;
  /** One of AI_COLLAB_DIAG_OUTCOMES; "failed" without it. */
  outcome?: string;
  /** The caller's adapter id. */
  adapter?: string;
  sessionId?: string;
  /** Joins what one call of a tool has set off in both programs. */
  traceId?: unknown;
  requestId?: unknown;
  jobId?: unknown;
  parentJobId?: unknown;
  roundId?: unknown;
  /** Of the gateway. */
  method?: unknown;
  /** Of the adapter. */
  tool?: unknown;
  /** Of the job. */
  state?: unknown;
  durationMs?: number;
  /** Goes before the code of the error. */
  code?: string;
  error?: unknown;
  /** A job, the parameters of a request, a result. */
  details?: unknown;
  /** What the adapter tells of the assistant's program and model. */
  client?: unknown;
  /** Places in the code, where the error itself isn't at hand. */
  frames?: unknown;
}
