// All jobs of this machine in one protected file. Each change replaces it whole and leaves the one before as a backup.
import { randomUUID } from 'node:crypto';
import { constants, copyFile, link, rm, stat } from 'node:fs/promises';
import { moveOver, temporaryBeside } from '#main/base/atomic-file.ts';
import { turnTaker } from '#main/base/long-work.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import type { ProtectedObjectStore } from '#main/storage/protected-object-store.ts';
import { AI_ADAPTER_IDS } from '#shared/aicollab/adapters.ts';
import type { AiJobIndexStatus } from '#shared/aicollab/connectors.ts';
import { JOB_ID, SESSION_ID } from '#shared/aicollab/job-ids.ts';
import {
  AI_COLLAB_JOB_STATES,
  type AiCollabJobState,
  STATES_WITH_RESULT,
} from '#shared/aicollab/job-states.ts';
import { CodedError, codeOf } from '#shared/errors.ts';
import { groupBy } from '#shared/group-by.ts';
import { fieldsOf, isOneOf, isRecord, textOf } from '#shared/unknown-values.ts';
import type { AiCollabJob } from './job.ts';

const OBJECT_TYPE = 'ai-collab-index';
const OBJECT_ID = 'ai-collab:jobs';
const CAPACITY_BYTES = 64 * 1024 ** 2;
/** Each change writes the whole list. Beyond this part of what it can hold, the oldest jobs that are over go. */
const KEPT_PART = 1 / 8;
/** Most assistants answer in their own window, and never say that they are done. */
const LEFT_ALONE_MS = 90 * 24 * 3600 * 1000;

const RECOVERY_REQUIRED = {
  code: 'AI_JOB_INDEX_RECOVERY_REQUIRED',
  message: '协作任务记录无法读取。原记录仍保留，可在本机隔离故障记录后继续；已有成果文件不受影响。',
} as const satisfies AiJobIndexStatus;
const BACKUP_RESTORED = {
  code: 'AI_JOB_INDEX_BACKUP_RESTORED',
  message: '已从上次有效记录恢复协作任务，原故障记录已完整备份。请核对最近生成的成果文件。',
} as const satisfies AiJobIndexStatus;

/** The file is there, and no later try will read it. After any other failure one may. */
const UNREADABLE_CODES = [
  'AI_JOB_INDEX_INVALID',
  'PROTECTED_OBJECT_TOO_LARGE',
  'SECURE_CONTAINER_INVALID_MAGIC',
  'SECURE_CONTAINER_INVALID_HEADER',
  'SECURE_CONTAINER_TRUNCATED',
  'SECURE_CONTAINER_AUTH_FAILED',
  'SECURE_CONTAINER_UNSUPPORTED_VERSION',
  'SECURE_CONTAINER_HEADER_TOO_LARGE',
  'SECURE_CONTAINER_LIMIT_EXCEEDED',
  'PROTECTED_OBJECT_MISMATCH',
  'PROTECTED_OBJECT_KEY_SLOT_INVALID',
  'KEY_HIERARCHY_AUTH_FAILED',
];
/** The key file was lost or replaced since. Nobody can repair that, so that it stops nothing. */
const KEY_IS_GONE = 'KEY_HIERARCHY_SLOT_INVALID';

const ENDED: readonly AiCollabJobState[] = ['cancelled_by_user', 'failed', 'completed'];
const FORGETTABLE: readonly AiCollabJobState[] = [...ENDED, 'round_completed'];

/** A job as its JSON: whoever asks gets a copy of his own, and a save turns only the changed jobs into text. */
interface StoredJob {
  jobId: string;
  state: AiCollabJobState;
  updatedAt: string;
  parentJobId?: string;
  json: Buffer;
}

/** By id, in the order of creation. */
type StoredJobs = ReadonlyMap<string, StoredJob>;

export class AiJobIndexStore {
  readonly #path: string;
  readonly #backupPath: string;
  readonly #objects: ProtectedObjectStore;
  readonly #capacityBytes: number;
  readonly #inTurn = oneAtATime();
  /** What the file held when it had this stamp. */
  #known: { stamp: string | undefined; jobs: StoredJobs } | undefined;
  #isRecoveryRequired = false;
  #isBackupRestored = false;

  constructor(path: string, objects: ProtectedObjectStore, capacityBytes = CAPACITY_BYTES) {
    this.#path = path;
    this.#backupPath = `${path}.backup`;
    this.#objects = objects;
    this.#capacityBytes = capacityBytes;
  }

  async create(job: AiCollabJob): Promise<void> {
    await this.createMany([job]);
  }

  /** All of them or none. Answers the ids of those that were forgotten for them. */
  async createMany(added: readonly AiCollabJob[]): Promise<string[]> {
    const stored = added.map(toStoredJob);
    let forgotten: string[] = [];
    await this.#change((jobs) => {
      forgotten = forgetOldest(jobs, this.#capacityBytes * KEPT_PART);
      for (const job of stored) {
        if (jobs.has(job.jobId)) throw new Error('JOB_ALREADY_EXISTS');
        jobs.set(job.jobId, job);
      }
    });
    return forgotten;
  }

  async get(jobId: string): Promise<AiCollabJob | undefined> {
    if (!JOB_ID.test(jobId)) return undefined;
    return (await this.getMany([jobId]))[0];
  }

  /** Those that exist, in the order of their ids here. */
  async getMany(jobIds: readonly string[]): Promise<AiCollabJob[]> {
    const jobs = await this.#inTurn(() => this.#read());
    return jobIds
      .map((jobId) => jobs.get(jobId))
      .filter((job) => job !== undefined)
      .map(toJob);
  }

  async update(job: AiCollabJob): Promise<void> {
    await this.updateMany([job]);
  }

  /** All of them or none. */
  async updateMany(changed: readonly AiCollabJob[]): Promise<void> {
    const stored = new Map(changed.map((job) => [job.jobId, toStoredJob(job)]));
    await this.#change((jobs) => {
      if (stored.size < changed.length) throw new Error('JOB_NOT_FOUND');
      for (const [jobId, job] of stored) {
        if (!jobs.has(jobId)) throw new Error('JOB_NOT_FOUND');
        jobs.set(jobId, job);
      }
    });
  }

  listPending(): Promise<AiCollabJob[]> {
    return this.#list((state) => !ENDED.includes(state));
  }

  listForRenderer(): Promise<AiCollabJob[]> {
    return this.#list((state) => state !== 'cancelled_by_user');
  }

  listForRestoration(): Promise<AiCollabJob[]> {
    return this.#list((state) => isOneOf(state, STATES_WITH_RESULT));
  }

  getRecoveryStatus(): AiJobIndexStatus | undefined {
    if (this.#isRecoveryRequired) return RECOVERY_REQUIRED;
    return this.#isBackupRestored ? BACKUP_RESTORED : undefined;
  }

  /** Sets a faulty index and its backup aside and starts an empty one. A readable index stays as it is. */
  async isolateUnreadableIndex(): Promise<void> {
    await this.#inTurn(async () => {
      try {
        await this.#read();
        return;
      } catch (error) {
        if (codeOf(error) !== RECOVERY_REQUIRED.code) throw error;
      }
      await preserve(this.#path);
      await preserve(this.#backupPath);
      await this.#write(new Map());
      this.#isRecoveryRequired = false;
      this.#isBackupRestored = false;
    });
  }

  async #list(isWanted: (state: AiCollabJobState) => boolean): Promise<AiCollabJob[]> {
    const jobs = await this.#inTurn(() => this.#read());
    return [...jobs.values()]
      .filter(({ state }) => isWanted(state))
      .sort(newestFirst)
      .map(toJob);
  }

  #change(apply: (jobs: Map<string, StoredJob>) => void): Promise<void> {
    return this.#inTurn(async () => {
      const jobs = new Map(await this.#read());
      apply(jobs);
      checkSize(jobs, this.#capacityBytes);
      await keepPrevious(this.#path, this.#backupPath);
      await this.#write(jobs);
    });
  }

  async #write(jobs: StoredJobs): Promise<void> {
    await this.#objects.write({
      filePath: this.#path,
      plaintext: indexJson(jobs),
      objectType: OBJECT_TYPE,
      objectId: OBJECT_ID,
    });
    this.#known = { stamp: await stampOf(this.#path), jobs };
  }

  async #read(): Promise<StoredJobs> {
    const stamp = await stampOf(this.#path);
    if (stamp && stamp === this.#known?.stamp) return this.#known.jobs;
    const index = await this.#readFile(this.#path);
    if (typeof index !== 'string') {
      this.#known = { stamp, jobs: index };
      this.#isRecoveryRequired = false;
      return index;
    }
    const backup = await this.#readFile(this.#backupPath);
    if (typeof backup !== 'string') {
      await this.#restoreBackup();
      return backup;
    }
    if (index !== 'unreadable' && backup !== 'unreadable') {
      for (const path of [this.#path, this.#backupPath]) await setAside(path);
      return new Map();
    }
    this.#isRecoveryRequired = true;
    throw new CodedError(RECOVERY_REQUIRED.code, RECOVERY_REQUIRED.message);
  }

  async #readFile(path: string): Promise<StoredJobs | 'missing' | 'keyless' | 'unreadable'> {
    if (!(await stampOf(path))) return 'missing';
    try {
      const bytes = await this.#objects.readBufferForProtectedWrite(
        path,
        OBJECT_TYPE,
        OBJECT_ID,
        this.#capacityBytes,
      );
      return await parseIndex(bytes);
    } catch (error) {
      if (codeOf(error) === KEY_IS_GONE) return 'keyless';
      if (isOneOf(codeOf(error), UNREADABLE_CODES)) return 'unreadable';
      throw error;
    }
  }

  async #restoreBackup(): Promise<void> {
    await preserve(this.#path);
    const copy = `${this.#path}.recover-${randomUUID()}`;
    try {
      await copyFile(this.#backupPath, copy, constants.COPYFILE_EXCL);
      await moveOver(copy, this.#path);
    } finally {
      await rm(copy, { force: true });
    }
    this.#isRecoveryRequired = false;
    this.#isBackupRestored = true;
  }
}

/** Changes whenever the file is replaced. None: there is no such file. */
async function stampOf(path: string): Promise<string | undefined> {
  try {
    const { ino, size, mtimeNs } = await stat(path, { bigint: true });
    return [ino, size, mtimeNs].join(' ');
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** The next write puts another file in the index's place, so that a link keeps this one whole without copying it. */
async function keepPrevious(path: string, backupPath: string): Promise<void> {
  const temporary = temporaryBeside(path);
  try {
    // Some drives have no links.
    await link(path, temporary).catch(() => copyFile(path, temporary));
    await moveOver(temporary, backupPath);
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error;
  } finally {
    await rm(temporary, { force: true });
  }
}

async function preserve(path: string): Promise<void> {
  try {
    await copyFile(path, `${path}.preserved-${randomUUID()}`, constants.COPYFILE_EXCL);
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error;
  }
}

async function setAside(path: string): Promise<void> {
  await preserve(path);
  await rm(path, { force: true });
}

function invalidIndex(): CodedError {
  return new CodedError('AI_JOB_INDEX_INVALID', '协作任务记录格式无效');
}

async function parseIndex(bytes: Buffer): Promise<StoredJobs> {
  const { schemaVersion, jobs } = fieldsOf(parseJson(bytes));
  if (schemaVersion !== 1 || !Array.isArray(jobs)) throw invalidIndex();
  const letOthersIn = turnTaker();
  const stored = new Map<string, StoredJob>();
  for (const job of jobs) {
    const entry = toStoredJob(job);
    stored.set(entry.jobId, entry);
    await letOthersIn();
  }
  if (stored.size < jobs.length) throw invalidIndex();
  return stored;
}

function parseJson(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString());
  } catch {
    throw invalidIndex();
  }
}

/** Also for what is about to be written: one faulty job would make the whole index unreadable. */
function toStoredJob(job: unknown): StoredJob {
  if (!isSoundJob(job)) throw invalidIndex();
  const { jobId, state, updatedAt, parentJobId } = job;
  return { jobId, state, updatedAt, parentJobId, json: Buffer.from(JSON.stringify(job)) };
}

function toJob({ json }: StoredJob): AiCollabJob {
  return JSON.parse(json.toString());
}

function isSoundJob(job: unknown): job is AiCollabJob {
  if (!isRecord(job)) return false;
  const caller = fieldsOf(job.caller);
  return (
    JOB_ID.test(textOf(job.jobId)) &&
    Array.isArray(job.rounds) &&
    isOneOf(job.state, AI_COLLAB_JOB_STATES) &&
    isOneOf(caller.adapterId, AI_ADAPTER_IDS) &&
    SESSION_ID.test(textOf(caller.sessionId)) &&
    typeof caller.displayName === 'string' &&
    !Number.isNaN(Date.parse(textOf(job.updatedAt)))
  );
}

const INDEX_START = Buffer.from('{"schemaVersion":1,"jobs":[');
const SEPARATOR = Buffer.from(',');
const INDEX_END = Buffer.from(']}');

function* indexJson(jobs: StoredJobs): Generator<Buffer> {
  yield INDEX_START;
  let isFirst = true;
  for (const { json } of jobs.values()) {
    if (!isFirst) yield SEPARATOR;
    isFirst = false;
    yield json;
  }
  yield INDEX_END;
}

function sizeOf(jobs: StoredJobs): number {
  let size = 0;
  for (const part of indexJson(jobs)) size += part.length;
  return size;
}

function isForgettable({ state, updatedAt }: StoredJob): boolean {
  return FORGETTABLE.includes(state) || Date.now() - Date.parse(updatedAt) > LEFT_ALONE_MS;
}

/** A batch goes with all its documents. */
function forgetOldest(jobs: Map<string, StoredJob>, keptBytes: number): string[] {
  let left = sizeOf(jobs) - keptBytes;
  if (left <= 0) return [];
  const batches = groupBy(
    [...jobs.values()].sort(newestFirst),
    ({ jobId, parentJobId = jobId }) => parentJobId,
  );
  const forgotten: string[] = [];
  for (const batch of [...batches.values()].reverse()) {
    if (left <= 0) break;
    if (!batch.every(isForgettable)) continue;
    for (const { jobId, json } of batch) {
      jobs.delete(jobId);
      forgotten.push(jobId);
      left -= json.length;
    }
  }
  return forgotten;
}

function checkSize(jobs: StoredJobs, capacityBytes: number): void {
  if (sizeOf(jobs) > capacityBytes) {
    throw new CodedError('AI_JOB_INDEX_FULL', '协作任务记录已达到容量上限，请联系支持处理；现有记录保留');
  }
}

function newestFirst(a: StoredJob, b: StoredJob): number {
  if (a.updatedAt === b.updatedAt) return 0;
  return a.updatedAt < b.updatedAt ? 1 : -1;
}
