/*
 * Runs the table client against real worker threads and real files. The first test sends the same
 * bytes down two roads, the package held in memory and the worker, and expects equal cells,
 * findings and output files. The others follow a session through its life: paging, restoring,
 * stopping and resuming a recognition, losing the worker, and closing. Temporary folders are
 * redirected for each test, so an empty folder at the end proves that nothing was left behind.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { Worker } from 'node:worker_threads';
import { deflateRawSync } from 'node:zlib';
import iconv from 'iconv-lite';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { removeOwnWorkFolders } from '#main/base/work-folders.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { buildExcelAuditState } from '#shared/tables/cell-audit.ts';
import { collectExcelSearchMatches } from '#shared/tables/cell-search.ts';
import { maskedPlacesOf } from '#shared/tables/readable-cells.ts';
import type { ExcelRecognitionProgress } from '#shared/tables/recognition-progress.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { SheetCell } from '#shared/tables/workbook.ts';
import { markOn, savedByOffice, workbookOf } from '#tests/helpers/documents/xlsx-fixtures.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { writeTableOutput } from '../output/write-output.ts';
import { detectExcelEntities, type Recognize } from '../recognition/detect-table.ts';
import { analyzeExcelSheetStructure } from '../recognition/sheet-structure.ts';
import { openTablePackage } from '../table-package.ts';
import { tableTokenCounts } from '../token-counts.ts';
import { TableWorkerClient } from './table-worker-client.ts';

/**
 * Sheet row numbers 2 to 331, since row 1 is the header. They also make the values distinct: row 2
 * gets the phone number 13812340002.
 */
const ROWS = Array.from({ length: 330 }, (_, index) => index + 2);
const TYPES = ['name_cn', 'phone'];
const textCell = (ref: string, text: string) => `<c r="${ref}" t="inlineStr"><is><t>${text}</t></is></c>`;
/** Several blocks of cells, and more than one page of strings. */
const WORKBOOK = workbookOf({
  strings: ROWS.map((row) =>
    row === 2 ? '<r><t>由张</t></r><r><rPr><b/></rPr><t>三签收</t></r>' : `<t>第${row}笔由张三经办</t>`,
  ),
  rows: `<row r="1">${textCell('A1', '备注')}${textCell('B1', '手机号')}${textCell('C1', '日期')}</row>${ROWS.map(
    (row) =>
      `<row r="${row}"><c r="A${row}" t="s"><v>${row - 2}</v></c>${textCell(`B${row}`, String(13_812_340_000 + row))}` +
      `<c r="C${row}" s="1"><v>45292</v></c><c r="D${row}" t="str"><f>A${row}&amp;"!"</f><v>张三!</v></c></row>`,
  ).join('')}`,
  after:
    '<mergeCells><mergeCell ref="C1:D1"/></mergeCells><headerFooter><oddHeader>张三</oddHeader></headerFooter>',
});
/**
 * The first field holds the delimiter inside quotes, the last is written as ="…", and the encoding
 * is not UTF-8. The client is told neither delimiter nor encoding, so the opening has to work out
 * both.
 */
const CSV = iconv.encode(
  `备注;手机号;姓名\r\n${ROWS.map((row) => `"由张三;经办";${13_812_340_000 + row};="陈国华"\r\n`).join('')}`,
  'gb18030',
);

/**
 * Stands in for the detection engine and depends on the text alone, so both roads must get equal
 * answers. `end` is exclusive: in 由张三 the match runs from 1 to 3.
 */
const recognize: Recognize = async (text) => ({
  matches: [...text.matchAll(/张三/g)].map(
    ({ index }) =>
      ({
        type: 'name_cn',
        original: '张三',
        position: { start: index, end: index + 2 },
        confidence: 0.99,
      }) as PIIMatch,
  ),
});

/** Ids are drawn at random. */
const withoutIds = (entities: TableEntity[]) => entities.map(({ id, ...entity }) => entity);

let temporary: string;
beforeEach(async () => {
  temporary = await temporaryFolder();
  // Node takes its temporary directory from TMPDIR on POSIX systems and from TEMP on Windows.
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, temporary);
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => vi.unstubAllEnvs();
});

/**
 * Registers the disposal so that a failing test also ends its worker. A test may dispose earlier
 * itself, because a second call returns the same promise.
 */
async function streamed(fileName: string, bytes: Uint8Array): Promise<TableWorkerClient> {
  const client = await TableWorkerClient.openStream(fileName, Readable.from([bytes]), bytes.length);
  onTestFinished(() => client.dispose());
  return client;
}

test.each([
  ['a workbook', 'xlsx', async () => WORKBOOK],
  ['a workbook from LibreOffice', 'xlsx', () => savedByOffice(WORKBOOK, 'xlsx')],
  ['a CSV file', 'csv', async () => CSV],
] as const)('%s gives the same cells, findings and outputs on both roads', async (_, own, make) => {
  const bytes = await make();
  const [small, large] = [await openTablePackage(`a.${own}`, bytes), await streamed(`a.${own}`, bytes)];
  const [sheet, ...beside] = small.book.sheets;
  const cells: SheetCell[] = [];
  let cursor: unknown;
  // The first round has no cursor; the loop ends with the page that brings no next one.
  do {
    const page = await large.read({ pageSize: 250, cursor });
    cells.push(...page.sheets[0].cells);
    cursor = page.nextCursor;
  } while (cursor);
  expect(cells).toEqual(sheet.cells);
  // The opened book holds just the first cells of the sheet, yet its structure must equal the one
  // worked out from the whole sheet.
  expect(large.book.sheets).toEqual([
    { ...sheet, cells: cells.filter(({ row }) => row < 32), structure: analyzeExcelSheetStructure(sheet) },
    ...beside,
  ]);

  // A learned text that is one character longer than what `recognize` finds, so in column A the
  // two findings overlap.
  const learned = { pattern: '由张三', entityType: 'name_cn', matchMode: 'exact', enabled: true };
  const context = { workspaceCorrections: [{ kind: 'forceDetect' as const, ...learned }] };
  const found = await large.detect(TYPES, recognize, undefined, context);
  expect(found.length).toBeGreaterThanOrEqual(3 * ROWS.length);
  // The shorter finding stays in the list but unselected. Its start is the length of the text
  // before it: 1 in 由张三签收, and 5 in row 10, after 第10笔由.
  const covered = found.filter(({ selected, cellRef }) => !selected && cellRef.startsWith('A'));
  expect(covered.map(({ text, start }) => `${text} ${start}`)).toEqual(
    ROWS.map((row) => `张三 ${own === 'csv' || row === 2 ? 1 : `第${row}笔由`.length}`),
  );
  expect(withoutIds(found)).toEqual(
    withoutIds(await detectExcelEntities(small.book, TYPES, recognize, undefined, context)),
  );
  const marks = ROWS.map((row) => markOn(small.book, `A${row}`, '张三', '【姓名1】'));
  // In the workbook 姓名 stands in no cell, just in the replacement 【姓名1】 of the marks.
  expect(await large.search(marks, '姓名', true)).toEqual(
    collectExcelSearchMatches(small.book, marks, '姓名', true),
  );
  // The range begins and ends inside the 331 rows, so cells on both sides of it have to be left
  // out.
  const scope = { ranges: [{ r1: 90, r2: 210, c1: 0, c2: 3 }] };
  expect(await large.audit(marks, '张三', 'name_cn', scope)).toEqual(
    buildExcelAuditState(small.book, { entities: marks }, '张三', 'name_cn', scope),
  );

  const known = [{ type: 'name_cn', text: '张三' }];
  // Without the first two marks, those of rows 2 and 3, the name in A2 and A3 counts as still
  // readable.
  const readable = await large.findReadable(maskedPlacesOf(marks.slice(2)), known);
  // Column D of the workbook also shows 张三, as the stored result of a formula, and would add a hit
  // in each data row.
  const missed = readable.sheets[0].cells.filter(({ formula }) => formula === undefined);
  expect(missed.map(({ ref }) => ref)).toEqual(['A2', 'A3']);

  const out = await temporaryFolder();
  for (const format of [own, 'values', 'md'] as const) {
    const [one, other] = [join(out, `small.${format}`), join(out, format)];
    expect(await large.writeOutput(other, marks, format, true)).toEqual(
      await writeTableOutput(small, one, marks, format, true),
    );
    // Compared byte by byte, so the worker's way of writing may not show in the file.
    expect((await readFile(other)).equals(await readFile(one))).toBe(true);
  }
  const masked = await readFile(join(out, own));
  // A second program has to be able to open the masked workbook. Row 331 carries the phone number
  // 13812340000 + 331.
  if (own === 'xlsx')
    expect(String(await savedByOffice(masked, 'csv'))).toContain('第331笔由【姓名1】经办,13812340331');
  // The masked file is opened as a new table, so the restore works from the file alone and knows
  // nothing of the marks.
  const counts = await (await streamed(`a.${own}`, masked)).writeRestore(join(out, 'back'), {
    '【姓名1】': '张三',
  });
  expect(counts.replacements).toBeGreaterThanOrEqual(ROWS.length);
  const back = await openTablePackage(`a.${own}`, await readFile(join(out, 'back')));
  const firstColumn = (list: SheetCell[]) => list.filter(({ col }) => col === 0).map(({ text }) => text);
  // The marks stood in column A alone, so that is where the original text has to come back.
  expect(firstColumn(back.book.sheets[0].cells)).toEqual(firstColumn(cells));
});

test('reports no workbook as written that would not open', async () => {
  // Inside CDATA `</c>` is text and does not end the cell. The export of this cell is expected to
  // reject instead of answering with a result.
  const rows = '<row><c t="inlineStr"><is><t>张三<![CDATA[</c>]]></t></is></c></row>';
  const client = await streamed('a.xlsx', workbookOf({ rows }));
  const marks = [markOn(client.book, 'A1', '张三', '某')];
  await expect(client.writeOutput(join(temporary, 'out'), marks, 'xlsx', true)).rejects.toThrow('结构无效');
});

test('reads by reference, column and text', async () => {
  const client = await streamed('a.xlsx', WORKBOOK);
  // A9999 lies beyond the last row; a reference without a cell is left out of the page and is no
  // error.
  const refs = ['A2', 'B301', 'A9999'].map((cellRef) => ({ sheetId: '1', cellRef }));
  // The empty text must match nothing, or the whole column would come back. 1381 begins the phone
  // numbers of column 1 and so finds nothing in column 0.
  const pages = [await client.read({ refs }), await client.read({ col: 0, texts: ['', '第300笔', '1381'] })];
  expect(pages.map(({ sheets }) => sheets[0].cells.map(({ ref }) => ref))).toEqual([
    ['A2', 'B301'],
    ['A300'],
  ]);
  await expect(client.read({ cursor: '3' })).rejects.toThrow('读取分页位置无效');
});

test('knows the pseudonyms of its whole text', async () => {
  // The pseudonym stands after 9000 lines, outside the first page, and is still listed, with the
  // space inside it removed.
  const client = await streamed('a.csv', Buffer.from(`${'货物,已送达\n'.repeat(9000)}【姓名 001】已签收,`));
  expect(client.book.sheets[0].cells.length).toBeLessThan(9000);
  expect(client.book.tokensInText).toEqual(['【姓名001】']);
});

test('a table that is given and taken back as bytes', async () => {
  const client = await TableWorkerClient.open('a.csv', CSV);
  onTestFinished(() => client.dispose());
  // Offset 4 and length 6 give the bytes 4 to 9.
  expect(await client.sourceRange(4, 6)).toEqual(new Uint8Array(CSV.subarray(4, 10)));
  const { buffer: restored, replacements } = await client.restore({ 张三: '李四' });
  expect(replacements).toBe(ROWS.length);
  // Apart from the name the decoded text is unchanged, including quotes, delimiters and line ends.
  expect(iconv.decode(restored, 'gb18030')).toBe(iconv.decode(CSV, 'gb18030').replaceAll('张三', '李四'));

  const first = await client.call('stats', undefined);
  // Three columns in 330 data rows and the header make 993 cells.
  expect(first).toMatchObject({ blocks: expect.any(Number), storedCells: 3 * (ROWS.length + 1) });
  await client.detect(TYPES, recognize);
  const { heapPeak, heapUsed } = await client.call('stats', undefined);
  // The peak may not fall below an earlier peak, nor below what is in use now.
  expect(heapPeak).toBeGreaterThanOrEqual(Math.max(first.heapPeak, heapUsed));
  await client.dispose();
  expect(await readdir(temporary)).toEqual([]);
  // The range is read from the main thread's own source, so it fails with the source's message and
  // not with the session's code.
  await expect(client.sourceRange(0, 1)).rejects.toThrow('原件已关闭');
  await expect(client.recover()).rejects.toMatchObject({ code: 'TABLE_SESSION_CLOSED' });
});

test('its temporary files are noise, and go with it', async () => {
  const client = await streamed('a.csv', CSV);
  expect((await buffer(client.sourceStream())).equals(CSV)).toBe(true);
  const contents: Buffer[] = [];
  // Recursive, because the worker's index lies in a folder of its own below the work folder.
  for (const name of await readdir(temporary, { recursive: true }))
    if ((await stat(join(temporary, name))).isFile()) contents.push(await readFile(join(temporary, name)));
  expect(contents).toHaveLength(2);
  for (const content of contents) {
    expect(content.includes('1381234')).toBe(false);
    // Deflate cannot shrink random bytes and adds a little overhead. Content with readable
    // repetition would come out smaller.
    expect(deflateRawSync(content).length).toBeGreaterThan(content.length);
  }
  await client.dispose();
  expect(await readdir(temporary)).toEqual([]);
  await expect(client.read()).rejects.toMatchObject({ code: 'TABLE_SESSION_CLOSED' });
});

test('the files of a table that is still open go at quit', async () => {
  await streamed('a.csv', CSV);
  expect(await readdir(temporary)).toEqual([expect.stringContaining(`-${process.pid}-`)]);
  // Called without a disposal before it, as when the application quits with a table open.
  removeOwnWorkFolders();
  expect(await readdir(temporary)).toEqual([]);
});

test('a stopped recognition reports where it was, and the next one goes on from there', async () => {
  const client = await streamed('a.xlsx', WORKBOOK);
  const controller = new AbortController();
  let progress: ExcelRecognitionProgress | undefined;
  let calls = 0;
  // Answers two questions and stops at the third. While that one is open, a second recognition
  // must be refused.
  const stopping: Recognize = async (text) => {
    if (++calls < 3) return recognize(text);
    await expect(client.detect(TYPES, recognize)).rejects.toThrow('正在识别');
    // The abort closes the port, so the error thrown next no longer reaches the worker, and the
    // recognition ends as cancelled and not as failed.
    controller.abort();
    throw new Error('stopped');
  };
  await expect(
    client.detect(TYPES, stopping, controller.signal, {}, (update) => {
      progress = update as ExcelRecognitionProgress;
    }),
  ).rejects.toMatchObject({ code: 'TASK_CANCELLED' });
  expect(progress?.status).toBe('canceled');
  const [resumed, whole] = [vi.fn(recognize), vi.fn(recognize)];
  expect(withoutIds(await client.detect(TYPES, resumed, undefined, { resumeProgress: progress }))).toEqual(
    withoutIds(await client.detect(TYPES, whole)),
  );
  // The two answers given before the stop are carried by the progress and are not asked for again.
  expect(resumed).toHaveBeenCalledTimes(whole.mock.calls.length - 2);
  await expect(client.detect(TYPES, () => Promise.reject(new Error()))).rejects.toMatchObject({
    code: 'TABLE_MODEL_FAILED',
  });
});

test('a killed worker fails its recognition or export, repeats a read, and is replaced', async () => {
  const client = await streamed('a.xlsx', WORKBOOK);
  // The spy lets messages through and records the worker that each was sent from, which gives the
  // test a handle on a thread the client keeps private.
  const post = vi.spyOn(Worker.prototype, 'postMessage');
  onTestFinished(() => post.mockRestore());
  // The next message is swallowed and its worker terminated, so that request is lost while it is
  // open.
  const killAtNextRequest = () =>
    post.mockImplementationOnce(function (this: Worker) {
      void this.terminate();
    });
  const lost = { code: 'TABLE_WORKER_EXIT' };
  const killing: Recognize = async (text) => {
    await (post.mock.contexts.at(-1) as Worker).terminate();
    return recognize(text);
  };
  await expect(client.detect(TYPES, killing)).rejects.toMatchObject(lost);
  // The search needs no explicit recovery: `call` starts a new worker when the last one is gone.
  expect(await client.search([], '第300笔')).toHaveLength(1);
  killAtNextRequest();
  await expect(client.writeOutput(join(temporary, 'out'), [], 'md', true)).rejects.toMatchObject(lost);
  await client.restart();
  // This worker dies with no request open, so `recover` has to notice the loss by itself.
  await (post.mock.contexts.at(-1) as Worker).terminate();
  await client.recover();
  const requests = post.mock.calls.length;
  await client.recover();
  // With a living worker `recover` sends nothing.
  expect(post.mock.calls.length).toBe(requests);
  killAtNextRequest();
  // The read is lost once and repeated on a new worker: 330 phone numbers and the header.
  expect((await client.read({ col: 1 })).sheets[0].cells).toHaveLength(ROWS.length + 1);
});

// Each case builds its bytes inside the test and names a part of the message expected from the
// opening.
test.each([
  [
    'a ZIP bomb',
    'a.xlsx',
    () => workbookOf({ rows: `<row r="1">${' '.repeat(20_000_000)}</row>` }),
    '单行 XML 过大',
  ],
  [
    'a millionth column',
    'a.xlsx',
    () => workbookOf({ rows: '<row r="1"><c r="BDWGN1"/></row>' }),
    '单元格地址无效',
  ],
  [
    'a missing string',
    'a.xlsx',
    () => workbookOf({ rows: '<row r="1"><c r="A1" t="s"><v>7</v></c></row>' }),
    '索引无效',
  ],
  ['no archive', 'a.xlsx', () => Buffer.alloc(600, 0xd0), '未加密'],
  ['a million fields', 'a.csv', () => Buffer.from(','.repeat(1_000_000)), '16384 列'],
  ['a NUL byte', 'a.csv', () => Buffer.from('a,b\n1,\0\n'), '非文本'],
  ['an unclosed quote', 'a.csv', () => Buffer.from('a,b\n1,"2\n'), '引号未闭合'],
  ['two delimiters', 'a.csv', () => Buffer.from('a,b;c\n1,2;3\n'), '歧义'],
])('refuses %s and leaves nothing behind', async (_, fileName, make, text) => {
  await expect(streamed(fileName, make())).rejects.toThrow(text);
  // `streamed` registers no disposal when the opening fails, so the client has to clear its own
  // folder.
  expect(await readdir(temporary)).toEqual([]);
});

test('counts tokens in memory, and in the worker when the table is too large', async () => {
  // In 甲1,甲12甲1 the longer token must win where both fit: 甲1 counts twice per row and 甲12 once. A
  // token that is not found is reported as 0.
  for (const rows of [2, 50_001]) {
    const bytes = Buffer.from('甲1,甲12甲1,x,y\n'.repeat(rows));
    expect(await tableTokenCounts('csv', bytes, ['甲1', '甲12', '乙'])).toEqual({
      甲1: 2 * rows,
      甲12: rows,
      乙: 0,
    });
  }
  expect(await readdir(temporary)).toEqual([]);
});
