// Recognition of a long ledger. The model takes most of its time, so that what it is asked to read is counted, and not how fast it
// reads here. All else is measured in processor time against opening the same table.
import { createReadStream } from 'node:fs';
import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setNerService } from '#main/engine/ner/ner-service.ts';
import type { NerEntityType } from '#main/engine/ner/protocol.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { TableWorkerClient } from '#main/tables/worker/table-worker-client.ts';
import { processorTime, reportRatio } from './report.ts';

const ROWS = 20_000;
const CLIENTS = 4000;
const TYPES = ['name_cn', 'org_name', 'address', 'phone', 'bank_card', 'contract_amount'];
const HEADER = '单号,日期,付款单位,收款人,联系电话,银行账号,收货地址,金额,备注';
const REMARKS = ['已付', '货款', '尾款待财务复核后支付', '请尽快安排发货'];
const SURNAMES = '赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨';
const GIVEN = '伟芳娜敏静丽强磊军洋勇艳杰娟涛明超秀霞平刚桂英';

const nth = (text: string, number: number): string => text[number % text.length];
const nameOf = (client: number): string =>
  nth(SURNAMES, client) + nth(GIVEN, Math.floor(client / 16)) + nth(GIVEN, Math.floor(client / 368));

function rowAt(row: number): string {
  const client = (row * 7919) % CLIENTS;
  return [
    `HT${20_310_000 + row}`,
    `2031-0${1 + (row % 9)}-1${row % 10}`,
    `青${nth(GIVEN, client)}${nth(GIVEN, Math.floor(client / 23))}商贸有限公司`,
    nameOf(client),
    13_800_000_000 + client * 7,
    `622202${1_000_000_000_000 + client * 7919}`,
    `深圳市南山区青禾路${1 + (client % 900)}号${1 + (client % 30)}栋${101 + client}室`,
    `${100 + (row % 90_000)}.50`,
    REMARKS[row % REMARKS.length],
  ].join();
}

/** As the model reads it: a name, a firm or an address behind its label. */
const LABELS: readonly [label: string, type: NerEntityType][] = [
  ['姓名：', 'name_cn'],
  ['机构名称：', 'org_name'],
  ['联系地址：', 'address'],
];
let read = 0;
setNerService({
  init: async () => true,
  isReady: () => true,
  waitForReady: async () => true,
  predictFull: async () => [],
  async predict(text) {
    read += text.length;
    const entities = LABELS.flatMap(([label, type]) =>
      [...text.matchAll(new RegExp(`(?<=${label})[^\\n]+`, 'g'))].map(({ 0: found, index }) => ({
        ...{ type, start: index, end: index + found.length, score: 0.95 },
      })),
    );
    return { entities, version: 'bench' };
  },
});

const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'));
const path = join(folder, '台账.csv');
await writeFile(path, [HEADER, ...Array.from({ length: ROWS }, (_, row) => rowAt(row))].join('\n'));
const { size } = await stat(path);
let table: TableWorkerClient | undefined;
const opening = await processorTime(async () => {
  table = await TableWorkerClient.openStream(path, createReadStream(path), size);
});
const engine = await new EngineFactory(null).forTask();
let characters = 0;
let found = 0;
const recognising = await processorTime(async () => {
  const entities = await table!.detect(
    TYPES,
    (text) => engine.processTextInput(text, path, { isTable: true }),
    undefined,
    { incrementalProgress: true },
    undefined,
    (timing) => {
      if (timing.phase === 'chunk') characters += timing.characters;
    },
  );
  found = entities.length;
});
await table!.dispose();
await rm(folder, { recursive: true });
if (found < 6 * ROWS) throw new Error(`Only ${found} findings`);
reportRatio(`what the model reads of a ledger of ${ROWS} rows`, read / characters, 0.15);
reportRatio('recognising the rest of it against opening it', recognising / opening, 25);
process.exit();
