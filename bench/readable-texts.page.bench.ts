// The question before an export: what is masked in one of many documents is sought in all of them, a large table among them.
import { createReadStream } from 'node:fs';
import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createPinia, setActivePinia } from 'pinia';
import { createBridgeObjects } from '#bridge/bridge-object.ts';
import type { RequestArgs } from '#bridge/contract.ts';
import { findKnownNames } from '#main/engine/names/known/known-names.ts';
import { TableWorkerClient } from '#main/tables/worker/table-worker-client.ts';
import {
  type BatchItem,
  createBatchItem,
  type ReviewableKind,
} from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { findReadableTexts } from '#renderer/workbench/unified/audit/readable-texts.ts';
import type { KnownName } from '#shared/entities/known-names.ts';
import { doAtOnce } from '#shared/long-work.ts';
import { median } from '#shared/numbers.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { workbookOf } from '#tests/helpers/documents/xlsx-fixtures.ts';
import { processorTime, reportRatio } from './report.ts';

const DOCUMENTS = 40;
const PARTIES = 50;
const FILLER = '经审理查明，双方于上述日期签订合同，约定了付款期限、违约责任及争议的解决办法。'.repeat(12);
const ROWS = 200_000;
const CLIENTS = 20_000;
/** Detection has missed one in so many. */
const MISSED = 1009;
const ROUNDS = 5;

const SURNAMES = '赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨';

const nameOf = (number: number): string =>
  SURNAMES[number % SURNAMES.length] +
  String.fromCharCode(0x4e00 + (number % 5000), 0x5e00 + Math.floor(number / 5000));
const clientOf = (row: number): string => nameOf((row * 7919) % CLIENTS);

async function openLedger(): Promise<{ table: TableWorkerClient; opening: number }> {
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'));
  const path = join(folder, '台账.xlsx');
  const rows = Array.from({ length: ROWS }, (_, at) => {
    const text = (ref: string, content: string) =>
      `<c r="${ref}${at + 1}" t="inlineStr"><is><t>${content}</t></is></c>`;
    return `<row r="${at + 1}">${text('A', clientOf(at))}${text('B', `第${at}批货物已验收入库`)}<c r="C${at + 1}"><v>${at * 7}</v></c></row>`;
  });
  await writeFile(path, workbookOf({ rows: rows.join('') }));
  const { size } = await stat(path);
  let table: TableWorkerClient | undefined;
  const opening = await processorTime(async () => {
    table = await TableWorkerClient.openStream(path, createReadStream(path), size);
  });
  await rm(folder, { recursive: true });
  return { table: table!, opening };
}

const { table, opening } = await openLedger();

function playBackEnd(): void {
  const answers: Record<string, (request: never) => unknown> = {
    'desensitization:find-known-names': ({ texts, known }: { texts: string[]; known: KnownName[] }) =>
      doAtOnce(findKnownNames(texts, known)),
    'excel:find-readable': async ({ masked, texts }: RequestArgs<'excel:find-readable'>[0]) => ({
      success: true,
      book: await table.findReadable(masked, texts),
    }),
  };
  const bridge = createBridgeObjects({
    invoke: async (channel, request) => answers[channel](request as never),
    send: () => {},
    on: () => () => {},
    pathForFile: async () => null,
    windowFrame: () => 'system',
  });
  globalThis.window = Object.assign(new EventTarget(), bridge) as never;
}

function add(name: string, kind: ReviewableKind, fields: Partial<BatchItem>): BatchItem {
  const item = createBatchItem({ name, path: name, size: 1, type: '' }, kind);
  Object.assign(item, { detectStatus: 'ready' }, fields);
  useDocuments().add([item]);
  return item;
}

function addText(at: number): void {
  const parties = Array.from({ length: PARTIES }, (_, index) => nameOf(at * PARTIES + index));
  const documentText = parties.map((name) => `${name}到庭。${FILLER}`).join('\n');
  const item = add(`笔录${at}.docx`, 'docx', { documentText });
  const findings = parties.map((original) => {
    const start = documentText.indexOf(original);
    const position = { start, end: start + original.length };
    return { type: 'name_cn', original, masked: '', confidence: 0.9, position, meta: {} };
  });
  useActiveReview().takeFindings(item, findings, { isFinal: true });
}

function addLedger(): void {
  const item = add('台账.xlsx', 'excel', {
    excelDocument: { sessionId: 's', fileName: '台账.xlsx', book: table.book } as never,
  });
  const entities = Array.from({ length: ROWS }, (_, at): TableEntity => {
    const text = clientOf(at);
    return {
      ...{ id: `${at}`, sheetId: '1', cellRef: `A${at + 1}`, target: 'value', type: 'name_cn', text },
      ...{ start: 0, end: text.length, replacement: '【姓名】', action: 'pseudonym' },
      ...{ selected: true, deleted: false, manual: false },
    };
  }).filter((_, at) => at % MISSED > 0);
  useActiveReview().editSheet(item, (draft) => ({ ...draft, entities }));
}

playBackEnd();
setActivePinia(createPinia());
useDocuments().reviewing = true;
for (let at = 0; at < DOCUMENTS; at++) addText(at);
addLedger();

const times: number[] = [];
for (let round = 0; round < ROUNDS; round++)
  times.push(
    await processorTime(async () => {
      const readable = await findReadableTexts(useDocuments().batchItems);
      const count = readable.reduce((sum, { places }) => sum + places.length, 0);
      if (count !== Math.ceil(ROWS / MISSED)) throw new Error(`${count} places were asked about.`);
    }),
  );
await table.dispose();
reportRatio(
  `asking about ${DOCUMENTS} documents and a table of ${ROWS} rows against opening that table`,
  median(times) / opening,
  1.5,
);
process.exit();
