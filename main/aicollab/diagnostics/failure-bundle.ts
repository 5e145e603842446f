// What the user can hand to support after a failure: everything that both programs know of it, in one archive.
import { randomBytes } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { moveOver, writeNewFile } from '#main/base/atomic-file.ts';
import { turnTaker } from '#main/base/long-work.ts';
import { sha256 } from '#main/base/sha256.ts';
import { type BundleFacts, bundleSummary } from './bundle-summary.ts';
import type { ClientFacts } from './client-facts.ts';
import { type DiagnosticRecord, storedRecord } from './diagnostic-record.ts';
import { type JournalFolders, journalNames, lookAt, PRIVATE_MODE } from './journal-folder.ts';
import { isOfSameConversation, relatedRecords } from './related-records.ts';

const LONGEST_FILE_BYTES = 1024 ** 2;
const LONGEST_HISTORY_BYTES = 10 * 1024 ** 2;
/**
 * The latest ones are kept: of 3500 related records the first 500 go.
 */
const MOST_RECORDS = 3000;
/** The archive tells nothing of the machine that wrote it. */
const NO_TIME = new Date(1980, 0, 1);

/** One for all failures of a job, or of a batch with its documents. */
export function diagnosticIdOf(record: DiagnosticRecord, writerId: string): string {
  // From the widest to the narrowest: a document is filed under its batch, and only a record
  // without any of these ids falls back to the writer. The adapter is hashed too, so the same key
  // under two adapters gives two ids.
  const key = record.parentJobId ?? record.jobId ?? record.traceId ?? record.session ?? writerId;
  return sha256(`${record.adapter}:${key}`).slice(0, 12);
}

export function bundlePath({ bundles }: JournalFolders, at: string, diagnosticId: string): string {
  // The date comes from the start of an ISO time, so it is the day in UTC:
  // "2025-06-18T23:30:00.000Z" gives 20250618. Another failure with the same id on that day leads
  // to the same path.
  return join(bundles, `AI协作失败_${at.slice(0, 10).replaceAll('-', '')}_${diagnosticId}.zip`);
}

/** Gathers what belongs to `trigger`. Nothing is written when none of it failed. */
export async function writeFailureBundle(
  path: string,
  folders: JournalFolders,
  trigger: DiagnosticRecord,
  diagnosticId: string,
): Promise<void> {
  const history = await readHistory(folders, trigger);
  // Records are gathered file by file, so they aren't in order of time yet. Both the cut below and
  // the summary depend on that order.
  const related = relatedRecords(history.records, trigger).sort(
    (a, b) => Date.parse(a.at) - Date.parse(b.at),
  );
  const records = related.slice(-MOST_RECORDS);
  // Looks at the records after the cut, which is what lets the summary count on a failure being
  // among them.
  if (!records.some(({ outcome }) => outcome === 'failed')) return;
  const archive = packBundle({
    diagnosticId,
    adapter: trigger.adapter,
    records,
    client: mergedClient(records),
    isTruncated: history.isTruncated || related.length > MOST_RECORDS,
  });
  if ((await lookAt(path)) === 'taken') return;
  // Beside the target, so that the move stays within one folder. The random part keeps two writers
  // from using the same temporary file.
  const temporary = `${path}.${randomBytes(8).toString('hex')}.tmp`;
  try {
    await writeNewFile(temporary, archive, PRIVATE_MODE);
    await moveOver(temporary, path);
  } finally {
    // After a successful move there is nothing left to remove, which `force` accepts. After a
    // failure this clears away the unfinished file.
    await rm(temporary, { force: true });
  }
}

async function readHistory(folders: JournalFolders, trigger: DiagnosticRecord) {
  // Awaited after each line, since several megabytes may be searched in one call.
  const letOthersIn = turnTaker();
  // Most lines are of other conversations: these are passed over unread.
  const mark = trigger.session ?? trigger.traceId;
  const records: DiagnosticRecord[] = [];
  let total = 0;
  // A trigger with neither session nor trace has nothing to search for: no journal is opened, and
  // no bundle comes of it.
  for (const name of mark ? await journalNames(folders) : []) {
    const path = join(folders.journals, name);
    const file = await lookAt(path);
    if (typeof file === 'string' || file.size > LONGEST_FILE_BYTES) continue;
    // Sizes are added up before reading, and the first file that would pass the limit ends the
    // search: after 9.5 MiB, one of 0.8 MiB is no longer read. What was found so far is still
    // used.
    if (total + file.size > LONGEST_HISTORY_BYTES) return { records, isTruncated: true };
    total += file.size;
    for (const line of (await readFile(path, 'utf8')).split('\n')) {
      // The text search spares parsing most lines. It proves little, as the mark may stand in any
      // field, so the parsed record is compared once more below.
      const record = line.includes(mark!) ? storedRecord(line) : undefined;
      if (record && isOfSameConversation(record, trigger)) records.push(record);
      await letOthersIn();
    }
  }
  return { records, isTruncated: false };
}

/** The later ones win, but nobody takes back what is known. */
function mergedClient(records: DiagnosticRecord[]): Partial<ClientFacts> {
  // Of pairs with the same name `Object.fromEntries` keeps the last. With 'unknown' taken out
  // first, a version "1.2" followed by 'unknown' stays "1.2".
  const known = records.flatMap(({ client }) =>
    Object.entries(client).filter(([, fact]) => fact !== 'unknown'),
  );
  return Object.fromEntries(known);
}

function packBundle(facts: BundleFacts): Uint8Array {
  const { diagnosticId, records, client, isTruncated } = facts;
  // Equal environments are separate objects, so their JSON text serves as the key. Usually few
  // remain, one for each program or version that wrote.
  const environments = new Map(
    records.map(({ environment }) => [JSON.stringify(environment), environment] as const),
  );
  // `client` has a `modelName` only if some record knew it, as unknown facts were removed on
  // merging.
  const environment = {
    schemaVersion: 1,
    diagnosticId,
    historyLimited: true,
    historyTruncated: isTruncated,
    environments: [...environments.values()],
    client,
    modelAvailability: client.modelName ? 'reported_not_independently_verified' : 'not_reported',
  };
  const texts = {
    '问题摘要.txt': bundleSummary(facts),
    '协作过程.jsonl': records.map((record) => `${JSON.stringify(record)}\n`).join(''),
    '环境信息.json': JSON.stringify(environment, null, 2),
  };
  const files = Object.entries(texts).map(([name, text]) => [name, Buffer.from(text)]);
  // Without a given time the archive's entries would carry the current one.
  return zipSync(Object.fromEntries(files), { mtime: NO_TIME });
}
