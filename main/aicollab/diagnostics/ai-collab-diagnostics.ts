import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { withBundleLock } from './bundle-lock.ts';
import type { DiagnosticEvent } from './diagnostic-event.ts';
import { type DiagnosticRecord, type DiagnosticSide, diagnosticRecord } from './diagnostic-record.ts';
import { currentEnvironment, type DiagnosticEnvironment, type WrittenProgram } from './environment.ts';
import { bundlePath, diagnosticIdOf, writeFailureBundle } from './failure-bundle.ts';
import {
  appendToJournal,
  type JournalFolders,
  type JournalLimits,
  journalFolders,
  lookAt,
  prepareFolders,
  pruneFolders,
} from './journal-folder.ts';
import { repeatedPolls } from './repeated-polls.ts';

const DAY_MS = 24 * 60 * 60_000;
const PRUNE_INTERVAL_MS = 60_000;

export interface DiagnosticsOptions extends WrittenProgram {
  side: DiagnosticSide;
  retentionDays?: number;
  maxBytes?: number;
}

/**
 * The journal of what outside assistants and this application do together. It never disturbs its callers: what can't
 * be written is dropped.
 */
export class AiCollabDiagnostics {
  readonly #side: DiagnosticSide;
  readonly #environment: DiagnosticEnvironment;
  readonly #folders: JournalFolders;
  readonly #limits: JournalLimits;
  /** Each writer has files of its own, so that no two ever write into one. */
  readonly #writerId = randomBytes(8).toString('hex');
  readonly #inOrder = oneAtATime();
  readonly #isRepeated = repeatedPolls();
  #prunedAt = 0;

  constructor(
    userData: string,
    { side, retentionDays = 30, maxBytes = 100 * 1024 ** 2, ...program }: DiagnosticsOptions,
  ) {
    this.#side = side;
    this.#environment = currentEnvironment(program);
    this.#folders = journalFolders(userData);
    this.#limits = { retentionMs: retentionDays * DAY_MS, maxBytes };
  }

  /** Resolves when this event and all earlier ones are written, and never fails. Nobody needs to wait for it. */
  record(event: DiagnosticEvent): Promise<void> {
    try {
      // At once: the caller may go on changing the job.
      const record = diagnosticRecord(event, { side: this.#side, environment: this.#environment });
      return this.#inOrder(() => this.#write(record)).catch(() => undefined);
    } catch {
      return this.flush();
    }
  }

  /** Resolves when all events so far are written. */
  flush(): Promise<void> {
    return this.#inOrder(async () => undefined);
  }

  async #write(record: DiagnosticRecord): Promise<void> {
    if (!(await prepareFolders(this.#folders))) return;
    if (Date.now() - this.#prunedAt > PRUNE_INTERVAL_MS) await this.#prune();
    if (this.#isRepeated(record)) return;
    const journal = join(this.#folders.journals, `${record.at.slice(0, 10)}_${this.#writerId}.jsonl`);
    if (!(await appendToJournal(journal, JSON.stringify(record)))) return;
    await this.#updateBundle(record).catch(() => undefined);
    await this.#prune();
  }

  /** From the first failure on, the bundle follows what happens to its job for the rest of the day. */
  async #updateBundle(record: DiagnosticRecord): Promise<void> {
    const diagnosticId = diagnosticIdOf(record, this.#writerId);
    const bundle = bundlePath(this.#folders, record.at, diagnosticId);
    if (record.outcome !== 'failed' && (await lookAt(bundle)) === 'free') return;
    await withBundleLock(bundle, () => writeFailureBundle(bundle, this.#folders, record, diagnosticId));
  }

  async #prune(): Promise<void> {
    this.#prunedAt = Date.now();
    await pruneFolders(this.#folders, this.#limits).catch(() => undefined);
  }
}
