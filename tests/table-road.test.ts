// Spreadsheets through the bridge of the running application: small ones in memory, large ones behind the worker.
import { createHash } from 'node:crypto';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { unzipSync } from 'fflate';
import iconv from 'iconv-lite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TableExportRequest, TableRecognitionEvent } from '#bridge/contract/excel.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { tablePseudonymMatches } from '#shared/tables/pseudonym-matches.ts';
import type { ExcelRecognitionProgress } from '#shared/tables/recognition-progress.ts';
import { mergeRecognitionProgress } from '#shared/tables/recognition-updates.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { ExcelReviewDraft } from '#shared/workspace/drafts.ts';
import { startTestApp, type TestApp } from './app.ts';
import { relationships, workbookOf } from './helpers/documents/xlsx-fixtures.ts';
import { registerFile } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';

type Excel = NonNullable<typeof window.pelno>['excel'];
/**
 * Members starting with "on" take a callback, which cannot cross from the test into the page, so
 * they are left out.
 */
type Call = Exclude<keyof Excel, `on${string}`>;

const PASSWORD = 'table-密码';
/**
 * Serial numbers and amounts belong to none of these types, so each row gives exactly three
 * entities.
 */
const enabledTypes = ['name_cn', 'phone', 'id_card'];
const PEOPLE = [
  ['王建国', '13812345678', '11010519491231002X'],
  ['李秀英', '13987654321', '440304199001011233'],
];

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp();
  // The password is set before any test because restoring later verifies it to get a token.
  await app.page.evaluate((text) => window.pelno!.auth.setPassword(text), PASSWORD);
});
afterAll(() => app.stop());

function ask<Name extends Call>(name: Name, request: Parameters<Excel[Name]>[0]) {
  // The function is sent to the page as text, so the name and the request travel as arguments. The
  // casts are needed because inside it the compiler can no longer tie a request to its member.
  const call = (member: string, sent: unknown) => window.pelno!.excel[member as Call](sent as never);
  return app.page.evaluate(call, name, request) as ReturnType<Excel[Name]>;
}

/** The answer of a call that has to succeed. */
async function get<Name extends Call>(name: Name, request: Parameters<Excel[Name]>[0]) {
  const answer: unknown = await ask(name, request);
  // The start of the answer serves as the message, so a failing call shows its own error and a
  // long answer does not flood the report.
  expect(answer, JSON.stringify(answer).slice(0, 300)).toMatchObject({ success: true });
  return answer as Exclude<Awaited<ReturnType<Excel[Name]>>, { success: false } | { canceled: true }>;
}

async function importFile(path: string) {
  const { documents, failures } = await get('import', { sourceRefs: [await registerFile(app.page, path)] });
  expect(failures).toEqual([]);
  return documents[0];
}

/** With amounts, which the engine is spared, of as many digits as make the file large. */
function rowsOf(isLarge: boolean): string[][] {
  // 500 bytes of hash make 1,000 hexadecimal digits, or about 1,200 decimal ones. They are the
  // same in each run, and they hardly compress beyond that, so a zipped workbook stays large as
  // well.
  const digitsOf = (row: number) =>
    createHash('shake256', { outputLength: 500 }).update(`${row}`).digest('hex');
  const amount = (row: number) => (isLarge ? BigInt(`0x${digitsOf(row)}`).toString() : '1200');
  // Odd and even rows alternate between the two people, so each person appears 160 times. The
  // serial numbers keep their leading zeros, such as 000 and 00319.
  const rows = Array.from({ length: 320 }, (_, row) => [`00${row}`, ...PEOPLE[row % 2], amount(row)]);
  return [['序号', '姓名', '联系电话', '身份证号', '金额'], ...rows];
}

/**
 * For each format, a way to build the file, a way to see all text in it, and a way to read its
 * cells as lines with commas. The last lets one test body compare both formats.
 */
const KINDS = {
  csv: {
    write: (rows: string[][]) => iconv.encode(rows.map((row) => `${row.join(',')}\r\n`).join(''), 'gb18030'),
    everything: (bytes: Buffer) => iconv.decode(bytes, 'gb18030'),
    cells: (bytes: Buffer) => iconv.decode(bytes, 'gb18030'),
  },
  xlsx: {
    write(rows: string[][]) {
      // The cells carry no address, so their place follows from their order in the row.
      const cell = (text: string) => `<c t="inlineStr"><is><t>${text}</t></is></c>`;
      const xml = rows.map((row) => `<row>${row.map(cell).join('')}</row>`).join('');
      return workbookOf({ rows: xml });
    },
    // The entries of a workbook are compressed, so a search of the raw bytes would miss a name.
    // They are unpacked and joined first.
    everything: (bytes: Buffer) => Buffer.concat(Object.values(unzipSync(bytes))).toString(),
    // What LibreOffice writes and reads is tested beside the writers; here each start of it would cost seconds.
    cells: (bytes: Buffer) =>
      Buffer.from(unzipSync(bytes)['xl/worksheets/sheet1.xml'])
        .toString()
        .replace(/<\/c>(?=<c)/g, ',')
        .replaceAll('</row>', '\n')
        .replace(/<[^>]*>/g, ''),
  },
};

function pseudonymised(found: TableEntity[]): Pick<TableExportRequest, 'entities' | 'reviewedPseudonymPlan'> {
  // Equal texts share one number, given by first appearance: 王建国 is 0, his phone 1, his identity
  // number 2, and those of 李秀英 are 3 to 5. The plan is built from the same entities, because the
  // export refuses a plan that does not match them.
  const texts = [...new Set(found.map(({ text }) => text))];
  const entities = found.map((entity) => ({ ...entity, replacement: `[代号${texts.indexOf(entity.text)}]` }));
  return { entities, reviewedPseudonymPlan: buildReviewedPseudonymPlan(tablePseudonymMatches(entities)) };
}

/** Stops at the first finished range, and answers what the page then holds. */
async function recogniseAndStop(sessionId: string) {
  // Listening, starting and cancelling all happen inside the page, so the cancellation goes out as
  // soon as the event arrives, without a round trip to the test.
  const { answer, events } = await app.page.evaluate(
    async (request) => {
      const { excel } = window.pelno!;
      const events: TableRecognitionEvent[] = [];
      excel.onRecognitionProgress((update) => {
        events.push(update);
        // The first event with processed cells cancels. The flag is set right after, so later
        // events do not cancel again.
        if (update.progress.processedCells > 0 && !request.stopped) void excel.cancelDetection(request);
        request.stopped ||= update.progress.processedCells > 0;
      });
      const answer = await excel.detect(request);
      return { answer, events };
    },
    { sessionId, enabledTypes, stopped: false },
  );
  expect(answer).toMatchObject({ success: false, errorCode: 'TASK_CANCELLED' });
  // A cancelled call answers no entities, so the progress is put together from the events in the
  // order of their arrival, as a page would do it.
  let held: ExcelRecognitionProgress | undefined;
  for (const { progress } of events) held = mergeRecognitionProgress(held, progress);
  return held;
}

async function restore(mappingPath: string, inputPaths: string[], outputDir: string) {
  return app.page.evaluate(
    async (password, request) => {
      const { authToken } = (await window.pelno!.auth.verifyPassword(password)) as { authToken: string };
      const { restoreExcelBatch } = window.pelno!.pseudonym;
      // Both calls use one token on purpose: the second has to fail, which shows that a token is
      // good for one restoration.
      return [
        await restoreExcelBatch({ ...request, authToken }),
        await restoreExcelBatch({ ...request, authToken }),
      ];
    },
    PASSWORD,
    { mappingPath, inputPaths, outputDir },
  );
}

// The constant assertion keeps the format as one of two literals, so it can pick its entry in
// KINDS.
test.each([
  ['xlsx', false],
  ['xlsx', true],
  ['csv', false],
  ['csv', true],
] as const)(
  '%s, streamed: %s, is recognised, stopped, saved, resumed, exported and restored',
  async (format, isLarge) => {
    const { write, everything, cells } = KINDS[format];
    const folder = await temporaryFolder();
    const path = join(folder, `名单.${format}`);
    const rows = rowsOf(isLarge);
    await writeFile(path, write(rows));
    const first = await importFile(path);
    // The small file stays in memory and names no storage; the large one is kept on disk. This
    // makes sure that both ways are really taken.
    expect(first.book.storage).toBe(isLarge ? 'disk' : undefined);

    const stopped = await recogniseAndStop(first.sessionId);
    expect(stopped?.status).toBe('canceled');
    // At least one finished range is needed here, or the later count of reused ranges would
    // compare zero with zero.
    expect(stopped?.checkpoint?.chunks.length).toBeGreaterThan(0);
    // The draft has no entities of its own, so whatever is resumed must come from the saved
    // progress.
    const draft: ExcelReviewDraft = {
      schemaVersion: 1,
      kind: 'excel',
      entities: [],
      enabledTypes,
      pseudonymEntries: [],
      pseudonymStyle: 'default',
      automaticDetectionIncomplete: true,
      recognitionProgress: stopped,
    };
    app.dialogs.answer([join(folder, '进度')]);
    const { filePath } = await get('saveWorkspace', { documents: [{ sessionId: first.sessionId, draft }] });
    // The first session is closed before the file is opened, so the table that follows comes from
    // the saved review.
    await get('release', { sessionId: first.sessionId });
    app.dialogs.answer([filePath]);
    const opened = await get('openWorkspace', {});
    expect(opened.filePath).toBe(filePath);
    const [{ sessionId, draft: reopened }] = opened.documents;

    // Splitting gives one piece more than there are hits. The difference of two readings cancels
    // that, and also whatever earlier cases wrote to the same log.
    const reused = async () =>
      (await readFile(join(app.userData, 'ner-runtime.log'), 'utf8')).split('"cache":"checkpoint"').length;
    const reusedBefore = await reused();
    const found = await get('detect', {
      sessionId,
      enabledTypes,
      resumeProgress: reopened.recognitionProgress,
    });
    // One log entry for each range in the checkpoint: what was finished before the stop is taken
    // over and not recognised anew.
    expect((await reused()) - reusedBefore).toBe(stopped?.checkpoint?.chunks.length);
    // The heading and 320 rows with five columns each: 321 times 5 is 1,605 cells.
    expect(found.progress).toMatchObject({ status: 'complete', processedCells: 1605 });
    // The entities come row by row and from left to right, each row giving name, phone and
    // identity number, with none missing where the resumed part begins.
    expect(found.entities.map(({ text }) => text)).toEqual(rows.slice(1).flatMap((row) => row.slice(1, 4)));

    const marks = pseudonymised(found.entities);
    const { entities } = marks;
    expect((await get('search', { sessionId, entities, query: '王建国' })).matches).toHaveLength(160);
    expect(
      (await get('audit', { sessionId, entities, text: '李秀英', type: 'name_cn' })).state.sameTypeCount,
    ).toBe(160);

    // 320 rows with three entities each make the 960 replacements.
    const exported = await get('export', { sessionId, ...marks, outputDir: folder });
    expect(exported).toMatchObject({
      outputPath: join(folder, `名单_已脱敏.${format}`),
      replaced: 960,
      leftovers: [],
    });
    const masked = await readFile(exported.outputPath);
    for (const text of PEOPLE.flat()) expect(everything(masked)).not.toContain(text);
    // Number 5 is the identity number of 李秀英, the last of the six distinct texts.
    expect(cells(masked)).toContain('[代号5]');

    // The saved review is passed as a second input though it is no exported table. It has to count
    // as one failed file without keeping the real one from being restored.
    const [restored, again] = await restore(exported.mappingPath!, [exported.outputPath, filePath], folder);
    expect(restored).toMatchObject({ partial: true, stats: { total_replacements: 960, failed_files: 1 } });
    expect(again).toMatchObject({ error_type: 'AUTH_REQUIRED' });
    // The lines end differently in the two formats, so both kinds are split on, and the trim drops
    // the empty line at the end.
    const lines = cells(await readFile(join(folder, `名单_已脱敏_已回填.${format}`)))
      .trim()
      .split(/\r?\n/);
    expect(lines).toEqual(rows.map((row) => row.join(',')));
    // The source, the saved review, the masked file and the restored one. The mapping and any
    // working files must not be left in this folder.
    expect(await readdir(folder)).toHaveLength(4);
    await get('release', { sessionId });
  },
);

test('a second recognition takes the place of the first', async () => {
  const path = join(await temporaryFolder(), '名单.csv');
  // The large table keeps the first recognition busy long enough for the second to arrive while it
  // runs.
  await writeFile(path, KINDS.csv.write(rowsOf(true)));
  const { sessionId } = await importFile(path);
  const [first, second] = await app.page.evaluate(
    async (request) => {
      const { excel } = window.pelno!;
      // Resolves with the first progress event, so the second request is sent once the first has
      // truly begun.
      const isRunning = new Promise((resolve) => excel.onRecognitionProgress(resolve));
      const first = excel.detect(request);
      await isRunning;
      return Promise.all([first, excel.detect({ ...request, enabledTypes: ['phone'] })]);
    },
    { sessionId, enabledTypes },
  );
  expect(first).toMatchObject({ errorCode: 'TASK_CANCELLED' });
  // With phones alone there is one entity in each of the 320 rows.
  expect(second).toMatchObject({ progress: { status: 'complete' }, entities: { length: 320 } });
  await get('release', { sessionId });
});

test('an export spares the source and earlier files, runs once, and says what stays outside the cells', async () => {
  const folder = await temporaryFolder();
  const path = join(folder, '名单.xlsx');
  // The number stands inside the formula as a numeric value, where a pseudonym cannot take its
  // place without changing the calculation.
  const formula = '<c r="B1"><f>IF(C1=13812345678,1,0)</f><v>0</v></c>';
  const rows = `<row r="1"><c r="A1" t="inlineStr"><is><t>电话：13812345678</t></is></c>${formula}</row>`;
  await writeFile(
    path,
    workbookOf({
      rows,
      after: '<headerFooter><oddHeader>13812345678</oddHeader></headerFooter>',
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels': relationships(['image', '../media/image1.png']),
        'xl/media/image1.png': 'png',
      },
    }),
  );
  const { sessionId } = await importFile(path);
  const marks = pseudonymised((await get('detect', { sessionId, enabledTypes })).entities);
  const request = { sessionId, ...marks, outputDir: folder };

  // Three refusals: the output would overwrite the source, the reviewed plan is missing, or a
  // replacement differs from the plan. The folder listing further down shows that none of them
  // wrote a file.
  for (const [change, error] of [
    [{ outputPath: path }, '不能覆盖输入原件'],
    [{ reviewedPseudonymPlan: undefined }, '请先核对假名预览'],
    [{ entities: [{ ...marks.entities[0], replacement: '乙' }] }, '已经变化'],
  ] as [Partial<TableExportRequest>, string][]) {
    expect(await ask('export', { ...request, ...change })).toMatchObject({
      error: expect.stringContaining(error),
    });
  }
  const exported = await get('export', { ...request, requestId: 'once' });
  expect(exported).toMatchObject({
    leftovers: [{ texts: ['13812345678'] }],
    uncheckedImages: 1,
  });
  // The same request id returns the first receipt again and writes nothing. Without an id the same
  // request counts as a new export and gets the suffix _1, so the earlier file stays.
  expect(await ask('export', { ...request, requestId: 'once' })).toEqual(exported);
  expect(await ask('operationStatus', { requestId: 'once' })).toMatchObject({ receipt: exported });
  await get('export', request);
  expect((await readdir(folder)).sort()).toEqual(['名单.xlsx', '名单_已脱敏.xlsx', '名单_已脱敏_1.xlsx']);

  app.dialogs.answer([folder]);
  // The folder output, the export into it and the manifest run in one go inside the page, because
  // each step needs what the one before answered.
  const manifestPath = await app.page.evaluate(async (request) => {
    const { desensitization, excel } = window.pelno!;
    const output = await desensitization.createFolderOutput({ sourceRootName: '案卷' });
    if (!('exportSessionId' in output)) throw new Error(JSON.stringify(output));
    await excel.export({ ...request, outputDir: output.outputRoot });
    const entry = { sourceRelativePath: '名单.xlsx', outputRelativePath: '名单_已脱敏.xlsx' };
    // The entry reports success, yet the manifest must list the file for handling by hand, because
    // its export left one place unmasked.
    const list = await desensitization.writeFolderManifest({
      exportSessionId: output.exportSessionId,
      entries: [{ ...entry, status: 'success' }],
    });
    return list.success ? list.manifestPath : '';
  }, request);
  expect(await readFile(manifestPath, 'utf8')).toMatch(/待人工处理<.*仍有 1 处/);
});

test('a delimiter is asked for, a session takes only its own original, and ends with its page', async () => {
  const folder = await temporaryFolder();
  const [path, other, broken] = ['a.csv', 'b.csv', 'c.xlsx'].map((name) => join(folder, name));
  // Each line of the first file has one comma and one semicolon, so the delimiter is unclear. The
  // third is plain text under a workbook's name and cannot be opened.
  await Promise.all([
    writeFile(path, '甲,乙;丙\n1,2;3\n'),
    writeFile(other, '甲;乙\n'),
    writeFile(broken, '甲'),
  ]);
  // The first answer chooses the files and the second is the button for the semicolon. The broken
  // file comes first and must not stop the one after it.
  app.dialogs.answer([broken, path]);
  app.dialogs.answer(1);
  const { documents, failures } = await get('import', {});
  expect(failures).toMatchObject([{ fileName: 'c.xlsx' }]);
  const [{ sessionId, book }] = documents;
  expect(book.csvDelimiter).toBe(';');

  // Another file is refused as the source, and the session survives that: with its own original it
  // answers the same id and the same book.
  app.dialogs.answer([other]);
  expect(await ask('recover', { sessionId, rebind: true })).toMatchObject({
    errorCode: 'TABLE_SOURCE_CHANGED',
  });
  app.dialogs.answer([path]);
  expect(await ask('recover', { sessionId, rebind: true })).toMatchObject({ sessionId, book });
  // A reload ends the page that owned the session, so the id is no longer valid although the
  // application runs on.
  await app.page.reload();
  expect(await ask('readCells', { sessionId })).toMatchObject({ errorCode: 'TABLE_SESSION_CLOSED' });
});
