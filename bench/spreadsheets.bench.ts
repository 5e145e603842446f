// A large workbook through the table worker, in processor time. Each size runs in a process of its own, for its peak
// memory.
import { execFileSync, spawnSync } from 'node:child_process';
import { createReadStream } from 'node:fs';
import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { readXmlStream } from '#main/base/xml/xml-reader.ts';
import { withZipFile } from '#main/base/zip/ranged-zip.ts';
import { TableWorkerClient } from '#main/tables/worker/table-worker-client.ts';
import { markOn, workbookOf } from '#tests/helpers/xlsx-fixtures.ts';
import { processorTime, reportRatio } from './report.ts';

const ROWS = 200_000;
const MARK_EVERY = 20;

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

async function measure(path: string) {
  const { size } = await stat(path);
  let opened: TableWorkerClient | undefined;
  const opening = await processorTime(async () => {
    opened = await TableWorkerClient.openStream(path, createReadStream(path), size);
  });
  const table = opened as TableWorkerClient;
  const mark = markOn(table.book, 'A1', '张三', '【姓名1】');
  const marks = Array.from({ length: table.book.sheets[0].rows / MARK_EVERY }, (_, index) => ({
    ...mark,
    id: String(index),
    cellRef: `A${index * MARK_EVERY + 1}`,
  }));
  const exporting = await processorTime(() => table.writeOutput(`${path}.masked`, marks, 'xlsx', true));
  await table.dispose();
  return { opening, exporting };
}

async function compare(folder: string): Promise<void> {
  const measured = async (rows: number): Promise<Record<'opening' | 'exporting' | 'peak', number>> => {
    const path = join(folder, `${rows}.xlsx`);
    await writeFile(path, ledger(rows));
    return JSON.parse(String(execFileSync(process.execPath, [process.argv[1], path])));
  };
  const [short, long] = [await measured(ROWS / 10), await measured(ROWS)];
  const path = join(folder, `${ROWS}.xlsx`);
  const tokenise = () =>
    withZipFile(path, {}, async (zip) => {
      for (const entry of zip.entries.values()) await readXmlStream(zip.stream(entry), {});
    });
  await tokenise();
  const tokenising = await processorTime(tokenise);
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
  const office = resave(ROWS);
  reportRatio(`opening ${ROWS} rows against inflating and tokenising them`, long.opening / tokenising, 3);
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

if (process.argv[2]) {
  let peak = 0;
  // The system's own figure would start from that of the parent process.
  setInterval(() => {
    peak = Math.max(peak, process.memoryUsage.rss());
  }, 20).unref();
  console.log(JSON.stringify({ ...(await measure(process.argv[2])), peak }));
} else {
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'));
  await compare(folder).finally(() => rm(folder, { recursive: true, force: true }));
}
