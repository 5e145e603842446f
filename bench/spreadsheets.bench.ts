// Large workbooks through the table worker, in processor time. Each runs in a process of its own, for its peak memory. Every
// table has a thread of its own too, whose code isn't compiled yet, so what an opening is compared with reads in new processes.
import { execFileSync, spawnSync } from 'node:child_process';
import { createReadStream } from 'node:fs';
import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { readXmlStream } from '#main/base/xml/xml-reader.ts';
import { withZipFile } from '#main/base/zip/ranged-zip.ts';
import { TableWorkerClient } from '#main/tables/worker/table-worker-client.ts';
import { median } from '#shared/numbers.ts';
import { markOn, workbookOf } from '#tests/helpers/documents/xlsx-fixtures.ts';
import { processorTime, reportRatio } from './report.ts';

const ROWS = 200_000;
const MARK_EVERY = 20;
const CLIENTS = 40_000;
const ROUNDS = 3;

function ledger(count: number): Uint8Array {
  const numbers = Array.from({ length: count }, (_, index) => index + 1);
  return workbookOf({
    strings: ['<t>已付</t>', ...numbers.map((row) => `<t>张三的第${row}笔货款</t>`)],
    rows: numbers
      .map(
        (row) =>
          `<row r="${row}"><c r="A${row}" t="s"><v>${row}</v></c><c r="B${row}"><v>${13_800_000_000 + row * 7}</v></c>` +
          `<c r="C${row}" s="1"><v>${45_000 + (row % 700)}</v></c><c r="D${row}"><v>${row / 4}</v></c><c r="E${row}" t="s"><v>0</v></c></row>`,
      )
      .join(''),
  });
}

/** Each client and remark comes back all over the list. The strings are too many for a small part of them to serve most rows. */
function clientList(): Uint8Array {
  const clients = Array.from({ length: CLIENTS }, (_, index) => index);
  const cell = (ref: string, string: number) => `<c r="${ref}" t="s"><v>${string}</v></c>`;
  return workbookOf({
    strings: clients.flatMap((client) => [
      `<t>青禾${client}号商贸有限公司</t>`,
      `<t>北京市朝阳区建国路${client}号院2号楼3层</t>`,
      `<t>第${client}号合同的尾款待财务复核后支付</t>`,
    ]),
    rows: Array.from({ length: ROWS }, (_, index) => {
      const row = index + 1;
      const client = 3 * ((row * 7919) % CLIENTS);
      const remark = 3 * ((row * 104_729) % CLIENTS) + 2;
      return `<row r="${row}">${cell(`A${row}`, client)}${cell(`B${row}`, client + 1)}${cell(`C${row}`, remark)}</row>`;
    }).join(''),
  });
}

async function open(path: string) {
  const { size } = await stat(path);
  let opened: TableWorkerClient | undefined;
  const opening = await processorTime(async () => {
    opened = await TableWorkerClient.openStream(path, createReadStream(path), size);
  });
  return { opening, table: opened as TableWorkerClient };
}

function tokenise(path: string): Promise<void> {
  return withZipFile(path, {}, async (zip) => {
    for (const entry of zip.entries.values()) await readXmlStream(zip.stream(entry), {});
  });
}

async function openAndExport(path: string) {
  const { opening, table } = await open(path);
  const mark = markOn(table.book, 'A1', '张三', '【姓名1】');
  const marks = Array.from({ length: table.book.sheets[0].rows / MARK_EVERY }, (_, index) => ({
    ...mark,
    id: String(index),
    cellRef: `A${index * MARK_EVERY + 1}`,
  }));
  const exporting = await processorTime(() => table.writeOutput(`${path}.masked`, marks, 'xlsx', true));
  await table.dispose();
  await rm(`${path}.masked`);
  return { opening, exporting };
}

/** What each task answers in a process of its own. */
const TASKS = {
  async open(path: string): Promise<number> {
    const { opening, table } = await open(path);
    await table.dispose();
    return opening;
  },
  tokenise: (path: string) => processorTime(() => tokenise(path)),
  async openAndExport(path: string) {
    let peak = 0;
    // The system's own figure would start from that of the parent process.
    setInterval(() => {
      peak = Math.max(peak, process.memoryUsage.rss());
    }, 20).unref();
    return { ...(await openAndExport(path)), peak };
  },
};
type Tasks = typeof TASKS;

function inNewProcess<Task extends keyof Tasks>(task: Task, path: string): Awaited<ReturnType<Tasks[Task]>> {
  return JSON.parse(String(execFileSync(process.execPath, [process.argv[1], task, path])));
}

/** A single run says little: when garbage is collected changes its time and its peak. */
function openAndExportRounds(path: string) {
  const runs = Array.from({ length: ROUNDS }, () => inNewProcess('openAndExport', path));
  const medianOf = (key: keyof (typeof runs)[number]) => median(runs.map((run) => run[key]));
  return { opening: medianOf('opening'), exporting: medianOf('exporting'), peak: medianOf('peak') };
}

function reportOpening(name: string, path: string, aim: number): void {
  const ratios = Array.from(
    { length: ROUNDS },
    () => inNewProcess('open', path) / inNewProcess('tokenise', path),
  );
  reportRatio(`opening ${name} against inflating and tokenising them`, median(ratios), aim);
}

async function compare(folder: string): Promise<void> {
  const ledgerOf = async (rows: number) => {
    const path = join(folder, `${rows}.xlsx`);
    await writeFile(path, ledger(rows));
    return path;
  };
  const short = openAndExportRounds(await ledgerOf(ROWS / 10));
  const longPath = await ledgerOf(ROWS);
  const long = openAndExportRounds(longPath);
  const clientPath = join(folder, 'clients.xlsx');
  await writeFile(clientPath, clientList());
  const profile = `-env:UserInstallation=${pathToFileURL(join(folder, 'profile'))}`;
  const resave = (rows: number) => {
    const command = `time soffice "${profile}" --headless --convert-to xlsx --outdir out ${rows}.xlsx >&2`;
    const { stderr } = spawnSync('bash', ['-c', command], {
      cwd: folder,
      env: { ...process.env, TIMEFORMAT: 'took %U %S' },
    });
    const [, user, system] = /took (\S+) (\S+)/.exec(`${stderr}`) ?? [];
    return 1000 * (Number(user) + Number(system));
  };
  // Its first start builds the profile.
  resave(ROWS / 10);
  const office = median(Array.from({ length: ROUNDS }, () => resave(ROWS)));
  reportOpening(`${ROWS} rows`, longPath, 3);
  reportOpening(`${ROWS} rows of recurring clients`, clientPath, 5.5);
  reportRatio(
    'their masked export against LibreOffice loading and saving them',
    long.exporting / office,
    0.5,
  );
  reportRatio(
    'opening and exporting ten times the rows',
    (long.opening + long.exporting) / (short.opening + short.exporting),
    11,
  );
  reportRatio('peak memory for ten times the rows', long.peak / short.peak, 1.5);
}

const [, , task, path] = process.argv;
if (task) {
  console.log(JSON.stringify(await TASKS[task as keyof Tasks](path)));
} else {
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'));
  await compare(folder).finally(() => rm(folder, { recursive: true, force: true }));
}
