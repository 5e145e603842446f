/*
 * Exports real documents through applyDocument and checks the answer, the written file and what is
 * left on disk. Before each test a new temporary folder, service state and set of export roads are
 * made, and the fake page collects the progress events. A test steps into a running export through
 * the onProgress hook or a spy, mostly to cancel it at a known moment. Refusals are checked by
 * their error code, often together with the proof that no output folder or file came into being.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import type { ApplyFailure, ApplySuccess, DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { exportPreflights } from '#main/base/export-hooks.ts';
import { setUserDataPath } from '#main/base/paths.ts';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import type { AppPage } from '#platform/types.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { makeDocx, readDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { makePdf } from '#tests/helpers/documents/pdf-fixtures.ts';
import { createTestTables } from '#tests/helpers/documents/pseudonym-tables.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import type { ServiceState } from '../service-state.ts';
import { SourceRegistry } from '../sources/source-registry.ts';
import { cancelRequest } from '../tasks/long-tasks.ts';
import { applyResultOf } from './apply-receipts.ts';
import { applyDocument } from './apply-request.ts';
import { type ExportRoads, exportRoads } from './export-roads.ts';
import { outputReceipts, sourceIdentityOf } from './output/output-receipts.ts';

const MAIN_PART = 'word/document.xml';

/**
 * These variables are filled anew before each test, so a test may replace the hook or a road
 * without a reset.
 */
let folder: string;
let outputDir: string;
let state: ServiceState;
let roads: ExportRoads;
let progress: DesensitizationProgressEvent[];
let onProgress: (event: DesensitizationProgressEvent) => void;

/**
 * Receipts belong to the id of the page that asked, so two ids stand for two pages that must not
 * see each other's exports.
 */
const pageWithId = (id: number) =>
  ({
    id,
    isGone: false,
    send: (_channel: string, event: DesensitizationProgressEvent) => {
      progress.push(event);
      // Runs inside the export's own send call, so a cancel from here takes effect in the very
      // stage that the event reports.
      onProgress(event);
    },
  }) as unknown as AppPage;
const page = pageWithId(1);

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'apply-'));
  outputDir = join(folder, 'output');
  setUserDataPath(join(folder, 'data'));
  state = serviceStateWith({ registry: new SourceRegistry({ rootPath: join(folder, 'sources') }) });
  // These tables have no password, so storing a pseudonym table with them fails. Tests that need a
  // stored table put other tables into the roads.
  roads = exportRoads(state, (await createTestTables({ password: null })).tables);
  progress = [];
  onProgress = () => undefined;
  // Comes after the folder was made, because tmpdir() reads this variable. From here on, working
  // copies land where the test can count them.
  vi.stubEnv('TMPDIR', join(folder, 'temp'));
  await mkdir(join(folder, 'temp'));
});
afterEach(async () => {
  // Without this the next test would try to make its folder inside the one that is removed here.
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Takes the first occurrence and an exclusive end. In TEXT below, 张三 gets start 2 and end 4, and
 * 李四 gets 7 and 9. A text that doesn't occur would get start -1.
 */
function match(text: string, original: string, masked: string, meta: PIIMatch['meta'] = {}): PIIMatch {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type: 'name_cn', original, masked, position, confidence: 1, meta };
}

/**
 * Writes the source to disk before it is registered, and returns the path as well, so that tests
 * can compare, replace or delete the original.
 */
async function register(fileName: string, content: Uint8Array | string) {
  const filePath = join(folder, fileName);
  await writeFile(filePath, content);
  const { sourceRef } = await state.registry.register({ filePath });
  return { filePath, sourceRef };
}

const TEXT = '甲方张三与乙方李四签订本合同。';
const MATCHES = [match(TEXT, '张三', '张*'), match(TEXT, '李四', '李*')];

/**
 * The extension is in capitals on purpose for the expectations: the default output name has it in
 * small letters. What the caller passes comes last and overrides the defaults.
 */
async function wordRequest(more: Partial<DesensitizationApplyRequest> = {}) {
  const { filePath, sourceRef } = await register('合同.DOCX', makeDocx({ body: [TEXT] }));
  const request: DesensitizationApplyRequest = { sourceRef, matches: MATCHES, outputDir, ...more };
  return { filePath, request };
}

/**
 * Lists working folders that an export has left behind. An empty list after the answer means that
 * it has cleared up.
 */
const workFolders = async () =>
  (await readdir(join(folder, 'temp'))).filter((name) => name.startsWith('tavrin-work-'));

describe('exporting a Word document', () => {
  it('writes the masked copy beside the source, once for each request id', async () => {
    const { filePath, request } = await wordRequest({ requestId: 'r1' });
    const source = await readFile(filePath);
    // Not awaited, so that the second call with the same id meets the export while it is still
    // recorded as running.
    const running = applyDocument(page, request, state, roads);
    expect(await applyDocument(page, request, state, roads)).toMatchObject({
      errorCode: 'APPLY_ALREADY_RUNNING',
    });
    expect(applyResultOf('r1', page, state)).toEqual({ state: 'running' });

    const answer = (await running) as ApplySuccess;
    const outputPath = join(outputDir, '已脱敏', '合同_已脱敏.docx');
    expect(answer).toMatchObject({ success: true, outputPath, result: { _formatPreserved: true } });
    const output = await readFile(outputPath);
    expect(readDocx(output).text(MAIN_PART)).toContain('甲方张*与乙方李*签订本合同。');
    // The receipt ties three things together: the output path, the identity of the source and the
    // exact bytes written.
    expect(outputReceipts.verify(outputPath, sourceIdentityOf(filePath), output)).toBe(true);
    expect(await readFile(filePath)).toEqual(source);
    expect(await readdir(join(outputDir, '已脱敏'))).toHaveLength(1);
    expect(await workFolders()).toEqual([]);
    // The numbers have to run 1, 2, 3 and so on, without a gap or a repeat.
    expect(progress.map(({ sequence }) => sequence)).toEqual(progress.map((_event, index) => index + 1));

    // With the file gone, a second export would show itself by writing it again. The repeated
    // request has to return the very same answer object, and the file stays away.
    await rm(outputPath);
    expect(await applyDocument(page, request, state, roads)).toBe(answer);
    expect(applyResultOf('r1', page, state)).toEqual({ state: 'completed', receipt: answer });
    expect(existsSync(outputPath)).toBe(false);
    // A page with another id learns nothing about the export when it asks for the result, and
    // can't reuse the request id either.
    const otherPage = pageWithId(2);
    expect(applyResultOf('r1', otherPage, state)).toEqual({ state: 'unknown' });
    expect(await applyDocument(otherPage, request, state, roads)).toMatchObject({
      errorCode: 'APPLY_REQUEST_ID_CONFLICT',
    });
  });

  it('replaces only what the user has agreed to lose, and answers where the file is', async () => {
    // Only the last part of this name is expected in the file name; the part before the slash
    // makes no folder.
    const { request } = await wordRequest({ outputName: '一审/甲案.docx' });
    const written = async (more: Partial<DesensitizationApplyRequest> = {}) =>
      ((await applyDocument(page, { ...request, ...more }, state, roads)) as ApplySuccess).outputPath;
    const at = (name: string) => join(outputDir, '已脱敏', name);
    // Both exports start before either has ended and want the same name. Which one gets it is
    // open, so the paths are sorted, and the space in " (2)" sorts before the dot of the
    // extension.
    const first = [written(), written()];
    expect((await Promise.all(first)).sort()).toEqual([at('甲案_已脱敏 (2).docx'), at('甲案_已脱敏.docx')]);
    const outputPath = at('甲案_已脱敏.docx');
    // Naming an existing file isn't enough to replace it: without the flag the copy gets the next
    // free number, here 3. With the flag the path is kept, so three files remain after four
    // exports.
    expect(await written({ outputPath })).toBe(at('甲案_已脱敏 (3).docx'));
    expect(await written({ outputPath, replaceExisting: true })).toBe(outputPath);
    expect(await readdir(join(outputDir, '已脱敏'))).toHaveLength(3);
  });

  it('never writes over the source, and goes on when the source has gone', async () => {
    const { filePath, request } = await wordRequest();
    const source = await readFile(filePath);
    // Even the agreement to replace doesn't cover the source. The copy goes beside it under the
    // next free name and keeps the capitals of the chosen extension.
    const replacing = { ...request, outputPath: filePath, replaceExisting: true };
    const overSource = await applyDocument(page, replacing, state, roads);
    expect(overSource).toMatchObject({ success: true, outputPath: join(folder, '合同 (2).DOCX') });
    expect(await readFile(filePath)).toEqual(source);
    // From here on the export can't read the original path, so its success shows that it doesn't
    // depend on it.
    await rm(filePath);
    expect(await applyDocument(page, request, state, roads)).toMatchObject({ success: true });
  });

  // One stage lies before the output exists and one at its writing, and both have to end without a
  // file, a working folder or a running request.
  it.each(['mask', 'write'])('leaves nothing when it is cancelled in the stage "%s"', async (stage) => {
    const { request } = await wordRequest({ requestId: 'r1' });
    onProgress = (event) => {
      if (event.stage === stage) cancelRequest(state.requests, 'r1');
    };
    const answer = await applyDocument(page, request, state, roads);
    expect(answer).toEqual({ success: false, canceled: true, error: '已取消当前任务' });
    // The output folder may not exist yet when the cancel comes early, and that counts as empty.
    expect(await readdir(join(outputDir, '已脱敏')).catch(() => [])).toEqual([]);
    expect(await workFolders()).toEqual([]);
    expect(state.requests.size).toBe(0);
  });

  it('falls back to a plain document, but not for a format that would lose its layout', async () => {
    const { request } = await wordRequest();
    const built = process.env.MORVEK_DIST;
    // This folder holds no export script, so the road that preserves the format fails with
    // script-missing and the plain document takes its place.
    process.env.MORVEK_DIST = folder;
    try {
      const answer = await applyDocument(page, request, state, roads);
      expect(answer).toMatchObject({
        success: true,
        result: { _formatPreserved: false, _formatPreserveErrorType: 'script-missing' },
      });
      const output = await readFile((answer as ApplySuccess).outputPath);
      expect(readDocx(output).text(MAIN_PART)).toContain('甲方张*与乙方李*签订本合同。');

      // The whole file is parsed as one JSON value, so this has to happen while the log holds a
      // single entry, before the further exports below.
      const log = await readFile(join(folder, 'data', 'docx-export.log'), 'utf8');
      expect(JSON.parse(log)).toMatchObject({ status: 'degraded', reasonCode: 'script-missing' });

      // Header and comment carry texts that occur nowhere in the body, so that a trace of either
      // in the output can be told apart.
      const around = { headers: { default: ['内部编号'] }, comments: [{ author: '王', text: '底价十万' }] };
      const { sourceRef } = await register('附注.docx', makeDocx({ body: [TEXT], ...around }));
      const trimmed = {
        ...request,
        sourceRef,
        removeHeaderFooter: true,
        outputPath: join(folder, 'trimmed'),
      };
      // The path is taken from the answer, since the requested one has no extension.
      const { outputPath: trimmedPath } = (await applyDocument(page, trimmed, state, roads)) as ApplySuccess;
      const trimmedText = readDocx(await readFile(trimmedPath)).text(MAIN_PART);
      expect(trimmedText).toContain('甲方张*与乙方李*签订本合同。');
      expect(trimmedText).not.toMatch(/内部编号|底价十万|批注|页眉/);

      // Looks back at the first export, where both names were found: nothing unmasked means that
      // the field is absent, not an empty list.
      expect((answer as ApplySuccess).result.unmaskedFindings).toBeUndefined();
      // The plain text is cut by positions, and a finding that names none of it stays there.
      const matches = request.matches.map((match) => ({ ...match, position: { start: 900, end: 902 } }));
      const outputPath = join(folder, 'missed.docx');
      // TEXT has 15 characters, so 900 to 902 lies outside it. The export still succeeds, but each
      // of the two findings is reported with an entry of its own.
      expect(await applyDocument(page, { ...request, matches, outputPath }, state, roads)).toMatchObject({
        result: {
          unmaskedFindings: [
            { place: 'body', count: 1 },
            { place: 'body', count: 1 },
          ],
        },
      });

      // The content is the same as before and only the extension differs. For this kind the
      // fallback is refused instead of giving a document without its layout.
      const legacy = await register('合同.wps', makeDocx({ body: [TEXT] }));
      const refused = await applyDocument(page, { ...request, sourceRef: legacy.sourceRef }, state, roads);
      expect(refused).toMatchObject({ errorCode: 'LEGACY_OFFICE_FORMAT_PRESERVATION_REQUIRED' });
      // The other successful exports had paths of their own in the test folder, so the first copy
      // is alone here.
      expect(await readdir(join(outputDir, '已脱敏'))).toEqual(['合同_已脱敏.docx']);
    } finally {
      process.env.MORVEK_DIST = built;
    }
  });

  it('writes no lesser document when there is no room for its working copy', async () => {
    const { request } = await wordRequest();
    // A plain file takes the place of the temporary folder, so no working folder can be made below
    // it. That is a failure of the machine, not of the format, and must not lead to the plain
    // fallback.
    await writeFile(join(folder, 'no folder'), '');
    vi.stubEnv('TMPDIR', join(folder, 'no folder'));
    expect(await applyDocument(page, request, state, roads)).toMatchObject({ success: false });
    expect(await readdir(outputDir).catch(() => [])).toEqual([]);
  });

  it('makes no folder anew that its run has written to before', async () => {
    const { request } = await wordRequest();
    // The folder is named as one that exists, but nothing has made it. The export has to report it
    // as gone instead of making it again, and the answer names it for the user.
    const existingFolder = join(outputDir, '已脱敏');
    expect(await applyDocument(page, { ...request, existingFolder }, state, roads)).toMatchObject({
      errorCode: 'OUTPUT_DIRECTORY_UNAVAILABLE',
      targetFolder: existingFolder,
    });
    expect(existsSync(outputDir)).toBe(false);
  });
});

// None of the documents can be read, so an export that began with one would fail with that.
it.each<[string, Partial<DesensitizationApplyRequest>]>([
  ['合同.docx', {}],
  ['合同.docx', { _exportAsMarkdown: true }],
  ['合同.wps', {}],
  ['合同.pdf', {}],
  ['合同.pdf', { _exportAsDocx: true }],
  ['合同.pdf', { _exportAsMarkdown: true }],
  ['合同.png', {}],
  ['合同.png', { _exportAsMarkdown: true }],
  ['合同.md', {}],
])('looks at the place of %s with %j before any work', async (fileName, copy) => {
  const { sourceRef } = await register(fileName, 'content');
  const request = { sourceRef, matches: MATCHES, outputDir, ...copy };
  await mkdir(outputDir);
  // A file with the name of the output subfolder makes that folder impossible. The answer names
  // the parent as the folder in trouble.
  await writeFile(join(outputDir, '已脱敏'), '');
  const answer = (await applyDocument(page, request, state, roads)) as ApplyFailure;
  expect(answer).toMatchObject({ success: false, errorCode: 'ENOTDIR', targetFolder: outputDir });
  // The Markdown road words this failure differently, while the error code is the same for all
  // kinds.
  expect(answer.error).toContain(copy._exportAsMarkdown ? '保存位置暂不可用' : '不是文件夹');
  expect(await readdir(outputDir)).toEqual(['已脱敏']);
});

describe('a pseudonymised export', () => {
  const token = { pseudonym: true };
  // The replacements are tokens and the meta marks them as pseudonyms, so an export of these
  // matches needs a table that leads back to the names.
  const matches = [match(TEXT, '张三', '【姓名001】', token), match(TEXT, '李四', '【姓名002】', token)];
  const reviewed = {
    matches,
    reviewedPseudonymPlan: buildReviewedPseudonymPlan(matches, true),
    pseudonymExportMode: 'custom_pseudonym' as const,
  };

  it('stores a table that knows its tokens and counts the vague amounts', async () => {
    const { tables } = await createTestTables();
    roads.pseudonymTables = tables;
    // A vague amount can't be turned back, so it is counted in the meta of the table and gets no
    // mapping.
    const all = [...matches, match(TEXT, '本合同', '约数', { mixedAction: 'amount_fuzz' })];
    const reviewedPseudonymPlan = buildReviewedPseudonymPlan(all, true);
    const { request } = await wordRequest({ ...reviewed, matches: all, reviewedPseudonymPlan });
    const answer = (await applyDocument(page, request, state, roads)) as ApplySuccess;
    expect(readDocx(await readFile(answer.outputPath)).text(MAIN_PART)).toContain('甲方【姓名001】与');
    expect(await tables.readByPath(answer.pseudonymMappingPath!)).toMatchObject({
      _meta: { irreversibleAmountCount: 1 },
      mappings: { '【姓名001】': '张三', '【姓名002】': '李四' },
    });
  });

  it('leaves a table only where a copy is left that needs it', async () => {
    const { tables } = await createTestTables();
    roads.pseudonymTables = tables;
    const outputPath = join(folder, '副本.docx');
    const movedPath = join(folder, '发给对方.docx');
    // Replacing is agreed to for all three runs, but only the last one finds a file at this path.
    const { request } = await wordRequest({ ...reviewed, outputPath, replaceExisting: true });
    // Right after the file was written.
    const recording = vi.spyOn(outputReceipts, 'recordFile');
    // The order matters, since the runs share one path. The first copy is taken back, so no table
    // stays. The second has been moved away, and the third has replaced an earlier file; in both
    // cases a copy may be in use, so the path is reported and the table stays.
    for (const [requestId, leftPaths] of [
      ['new', undefined],
      ['moved', [outputPath]],
      ['replaced', [outputPath]],
    ] as const) {
      // Tables of earlier runs stay in the list, so each run is measured by the difference: 0,
      // then 1, then 1.
      const before = await tables.list();
      // Valid for one call, so each run sets its own step. The cancel comes after the file was
      // written and before the export has answered.
      recording.mockImplementationOnce(async () => {
        if (requestId === 'moved') await rename(outputPath, movedPath);
        cancelRequest(state.requests, requestId);
      });
      const answer = await applyDocument(page, { ...request, requestId }, state, roads);
      expect(answer).toMatchObject({ success: false, canceled: true });
      expect((answer as ApplyFailure).leftPaths).toEqual(leftPaths);
      expect((await tables.list()).length - before.length).toBe(leftPaths ? 1 : 0);
      // Puts a file at the path again, so that the last run really replaces something.
      if (requestId === 'moved') await writeFile(outputPath, 'an earlier copy');
    }
    recording.mockRestore();
    expect([outputPath, movedPath].map(existsSync)).toEqual([true, true]);
  });

  it('keeps its table for a draft that the user may finish by hand', async () => {
    const { tables } = await createTestTables();
    roads.pseudonymTables = tables;
    const report = { status: 'failed', diagnosticId: '', title: '', message: '' } as const;
    // The export fails but hands over a draft that already contains a token. Without the stored
    // table nobody could lead that token back to the name.
    vi.spyOn(state.markdownExport, 'export').mockResolvedValue({
      ...{ success: false, report, candidateFailures: [], durationMs: 0 },
      draftMarkdown: '甲方【姓名001】',
    });
    const markdown = { _exportAsMarkdown: true, _nonInteractiveSave: true, reviewDocumentText: TEXT };
    const { request } = await wordRequest({ ...reviewed, ...markdown, outputPath: join(folder, '副本.md') });
    const answer = await applyDocument(page, request, state, roads);
    expect(answer).toMatchObject({ success: false, markdownDraft: '甲方【姓名001】' });
    expect(await tables.list()).toHaveLength(1);
  });

  it('is not written when its table can not be stored', async () => {
    const { request } = await wordRequest(reviewed);
    // The tables made before each test have no password, so the refusal comes from the missing
    // key, before a document is written.
    const withoutPassword = await applyDocument(page, request, state, roads);
    expect(withoutPassword).toMatchObject({ success: false, errorCode: 'KEY_HIERARCHY_NOT_CONFIGURED' });
    roads.pseudonymTables = (await createTestTables()).tables;
    // The reason of the failed save has to appear at the end of the message that the user reads.
    vi.spyOn(roads.pseudonymTables, 'save').mockRejectedValue(new Error('磁盘已满'));
    expect(await applyDocument(page, request, state, roads)).toMatchObject({
      errorCode: 'PSEUDONYM_MAPPING_SAVE_FAILED',
      error: '假名表未能安全保存，已停止假名化导出：磁盘已满',
    });
    const { tables, tableFolder } = await createTestTables();
    // A file stands where the folder of the tables should be, so storing fails with an error of
    // the file system.
    await writeFile(tableFolder, '');
    roads.pseudonymTables = tables;
    // Not as a trouble with the place that the user has chosen.
    expect(await applyDocument(page, request, state, roads)).toMatchObject({
      error: expect.stringContaining('假名表未能安全保存'),
    });
    // Holds for all three attempts: the table comes first, and without it not even the output
    // folder is made.
    expect(existsSync(outputDir)).toBe(false);
  });
});

// Each row changes one thing about a request that is otherwise the same. The sources hold plain
// text, so the rows about PDF and picture bytes fail at reading, and the others have to be refused
// for the reason they name.
it.each<[string, string, Partial<DesensitizationApplyRequest>, string]>([
  ['合同.docx', 'no review', { matches: undefined }, 'REVIEW_CHANGED'],
  ['合同.docx', 'unseen pseudonyms', { enablePseudonymization: true }, 'PSEUDONYM_PREVIEW_REQUIRED'],
  ['合同.docx', 'a readable table', { exportMapping: true }, 'PLAINTEXT_PSEUDONYM_EXPORT_DISABLED'],
  ['合同.pdf', 'bytes that are no PDF', {}, 'PDF_UNREADABLE'],
  ['合同.png', 'bytes that are no picture', {}, 'PICTURE_UNREADABLE'],
  ['合同.txt', 'an unknown kind', {}, 'FORMAT_UNSUPPORTED'],
  ['合同.pdf', 'a name of another kind', { outputPath: '副本.docx' }, 'OUTPUT_EXTENSION_MISMATCH'],
  [
    '合同.wps',
    'a name of another kind',
    { outputPath: '副本.doc' },
    'LEGACY_OFFICE_OUTPUT_EXTENSION_MISMATCH',
  ],
  ['合同.docx', 'an unknown source', { sourceRef: { id: 'x', fileName: '' } }, 'SOURCE_REF_EXPIRED'],
])('refuses %s with %s and writes nothing', async (fileName, _reason, more, errorCode) => {
  const { sourceRef } = await register(fileName, 'content');
  // The row is spread last, so an undefined value takes the default matches away, and a row can
  // put an unknown source in place of the registered one.
  const request = { sourceRef, matches: MATCHES, outputDir, ...more } as DesensitizationApplyRequest;
  const answer = await applyDocument(page, request, state, roads);
  expect(answer).toMatchObject({ success: false, errorCode });
  // The message has to contain Chinese text, so that a bare code or an English error doesn't reach
  // the user.
  expect((answer as { error: string }).error).toMatch(/[\u4e00-\u9fa5]/);
  expect(existsSync(outputDir)).toBe(false);
});

it.each<[string, string, Partial<DesensitizationApplyRequest>]>([
  ['pdf', '合同.pdf', {}],
  ['markdown', '合同.docx', { _exportAsMarkdown: true, reviewDocumentText: TEXT }],
])('writes no %s against the word of a check, and passes on its reason', async (channel, fileName, copy) => {
  // The document is readable here, unlike in the tests above, so that the refusal can be put down
  // to the check alone.
  const bytes = channel === 'pdf' ? await makePdf(() => undefined) : makeDocx({ body: [TEXT] });
  const { sourceRef } = await register(fileName, bytes);
  // The matches made from TEXT have no boxes, and a PDF export with them would be refused before
  // the check has its say.
  const matches = channel === 'pdf' ? [] : MATCHES;
  exportPreflights.set(channel, () => ({ blocked: true, reason: '请先核对封面' }));
  // The checks are kept in a map that is shared by the whole module, so one left behind would
  // block the exports of later tests.
  onTestFinished(() => exportPreflights.clear());
  expect(await applyDocument(page, { sourceRef, matches, outputDir, ...copy }, state, roads)).toMatchObject({
    success: false,
    errorCode: 'EXPORT_PREFLIGHT_BLOCKED',
    error: '请先核对封面',
  });
  expect(await readdir(join(outputDir, '已脱敏')).catch(() => [])).toEqual([]);
});

describe('exporting pages and pictures', () => {
  const box = (pageNumber: number) => ({ x: 1, y: 2, width: 3, height: 4, pageNumber });
  // The same finding once on page 1 and once on page 2, so that deleting a page must drop exactly
  // one of them.
  const onPages = [1, 2].map((pageNumber) => ({
    ...match(TEXT, '张三', '张*', { bbox: box(pageNumber) }),
    pageNumber,
  }));

  it('masks the pages that are left of a PDF', async () => {
    const blank = () => undefined;
    const { sourceRef } = await register('合同.pdf', Buffer.from(await makePdf(blank, blank)));
    // Belongs to page 2 by its number but has a box on page 1 as well, as a name has that runs
    // over the page break.
    const wrapped = { ...match(TEXT, '李四', '李*', { bboxes: [box(2), box(1)] }), pageNumber: 2 };
    // Page 2 is named twice and still counts once: of two pages, one is left.
    const request = { sourceRef, matches: [...onPages, wrapped], outputDir, deletedPageNumbers: [2, 2] };
    const answer = await applyDocument(page, request, state, roads);
    // The finding on page 2 alone is dropped, while the wrapped one stays because of its box on
    // page 1.
    expect(answer).toMatchObject({ success: true, result: { matches: [onPages[0], wrapped] } });
    const output = await PDFDocument.load(await readFile(join(outputDir, '已脱敏', '合同_已脱敏.pdf')));
    expect(output.getPageCount()).toBe(1);
    // The page has those of its own request already.
    const whole = await applyDocument(page, { sourceRef, matches: onPages, outputDir }, state, roads);
    expect(whole).toMatchObject({ success: true });
    expect(whole).not.toHaveProperty('result.matches');

    // With both pages deleted nothing would be left, so the export stops and gives the reason
    // inside its general message.
    expect(await applyDocument(page, { ...request, deletedPageNumbers: [1, 2] }, state, roads)).toMatchObject(
      {
        error: expect.stringContaining(
          '安全 PDF 生成失败，已停止导出，未生成保留文本层的文件。原因：PDF 至少保留一页',
        ),
      },
    );
    // The box is there, but the match says that it covers its text incompletely. The message names
    // the page, so that the user knows where to calibrate.
    const guessed = match(TEXT, '李四', '李*', { bbox: box(1), ocrSpanCoverage: { complete: false } });
    expect(await applyDocument(page, { ...request, matches: [guessed] }, state, roads)).toMatchObject({
      error: 'PDF 第 1 页遮盖范围无法定位，请重新校准后再导出。',
    });
    // Three ways to have no usable place: a box without width, one good box beside one with page
    // number 0, and a picture width of 0.
    const noPlaces = [
      { bbox: { ...box(1), width: 0 } },
      { bboxes: [box(1), { ...box(1), pageNumber: 0 }] },
      { bbox: box(1), ocrImageWidth: 0 },
    ];
    for (const meta of noPlaces) {
      // The good matches come along to show that a single bad one stops the whole export.
      const matches = [...onPages, match(TEXT, '李四', '李*', meta)];
      expect(await applyDocument(page, { ...request, matches }, state, roads)).toMatchObject({
        errorCode: 'PDF_MASK_GEOMETRY_REQUIRED',
      });
    }
    // This box is well formed and merely lies outside the page, so it doesn't stop the export,
    // unlike the ones above.
    const besidePage = match(TEXT, '李四', '李*', { bbox: { ...box(1), x: 9000 } });
    expect(await applyDocument(page, { ...request, matches: [besidePage] }, state, roads)).toMatchObject({
      success: true,
    });
    // The match itself says that its text wasn't located, which has an error code of its own.
    const unlocated = match(TEXT, '李四', '李*', { anchorStatus: 'missing' });
    expect(await applyDocument(page, { ...request, matches: [unlocated] }, state, roads)).toMatchObject({
      errorCode: 'UNLOCATED_ENTITIES_BLOCK_EXPORT',
    });
  });

  it('writes the text of a PDF as a Word document', async () => {
    // These bytes are no PDF. The export succeeds because it takes its text from the reviewed
    // document in the request.
    const { sourceRef } = await register('合同.pdf', 'pdf');
    const unit = { unitId: 'u1', order: 0, text: TEXT, globalStart: 0, globalEnd: TEXT.length, anchors: [] };
    const request = {
      sourceRef,
      matches: onPages.slice(0, 1),
      outputDir,
      reviewDocumentText: TEXT,
      reviewCanonicalDocument: { text: TEXT, fileType: 'pdf', units: [unit] } as never,
      _exportAsDocx: true,
    };
    expect(await applyDocument(page, request, state, roads)).toMatchObject({ success: true });
    const output = await readFile(join(outputDir, '已脱敏', '合同_已脱敏.docx'));
    expect(readDocx(output).text(MAIN_PART)).toContain('甲方张*与乙方李四签订本合同。');
  });

  it.each([
    ['合同.JPG', '合同_已脱敏.jpg', 'jpeg'],
    ['合同.bmp', '合同_已脱敏.bmp.png', 'png'],
  ])('writes the picture %s in the kind that its name says', async (name, outputName, format) => {
    // Both rows start from PNG bytes, whatever the name says. The JPG has to be converted, while
    // the BMP stays PNG and gets a second extension that tells so.
    const png = sharp({ create: { width: 9, height: 9, channels: 3, background: 'white' } }).png();
    const { sourceRef } = await register(name, await png.toBuffer());
    const outputPath = join(outputDir, '已脱敏', outputName);
    const answer = await applyDocument(page, { sourceRef, matches: [onPages[0]], outputDir }, state, roads);
    expect(answer).toMatchObject({ success: true, outputPath });
    expect(await sharp(outputPath).metadata()).toMatchObject({ format });
  });
});

describe('exporting a Markdown file', () => {
  const markdown = `# 合同\n\n甲方张三与**乙方**李四。\n`;

  async function markdownRequest() {
    const { filePath, sourceRef } = await register('合同.md', markdown);
    // Positions count in the scan text and not in the Markdown source, so the matches are built
    // from the same parse that gives the hash.
    const { scanText, sidecar } = new MarkdownInputAdapter().parse('合同.md', Buffer.from(markdown));
    const request: DesensitizationApplyRequest = {
      sourceRef,
      outputDir,
      matches: [match(scanText, '张三', '张*'), match(scanText, '李四', '李*')],
      markdownScanTextSha256: sidecar.scanTextSha256,
      _nonInteractiveSave: true,
    };
    return { filePath, request };
  }

  it('changes the reviewed places only', async () => {
    const { request } = await markdownRequest();
    const answer = await applyDocument(page, request, state, roads);
    const outputPath = join(outputDir, '已脱敏', '合同_已脱敏.md');
    expect(answer).toMatchObject({
      success: true,
      outputPath,
      result: { markdownReport: { status: 'success' }, markdownSourceWriteReport: { passed: true } },
    });
    // The asterisk of the mask is escaped, so that it can't open an emphasis, and the bold mark of
    // the source stays as it was.
    expect(await readFile(outputPath, 'utf8')).toBe('# 合同\n\n甲方张\\*与**乙方**李\\*。\n');
    // Without the agreement to replace, this road refuses an existing file, where a Word export
    // would take the next free name.
    const again = await applyDocument(page, { ...request, outputPath }, state, roads);
    expect(again).toMatchObject({ success: false, errorCode: 'EEXIST', targetFolder: dirname(outputPath) });
  });

  it('takes the file back when it is cancelled right after the writing', async () => {
    const { request } = await markdownRequest();
    // This stage is reported after the file was written, so the export has to remove its own
    // output again. The folder itself may stay.
    onProgress = ({ stage }) => {
      if (stage === 'finalize') cancelRequest(state.requests, 'r1');
    };
    const answer = await applyDocument(page, { ...request, requestId: 'r1' }, state, roads);
    expect(answer).toMatchObject({ success: false, canceled: true });
    expect(await readdir(join(outputDir, '已脱敏'))).toEqual([]);
  });

  it('refuses matches of another version of the file', async () => {
    const { request } = await markdownRequest();
    // Stands for a hash of other text. The positions would then point at the wrong places, so the
    // export is refused before a folder is made.
    const other = { ...request, markdownScanTextSha256: '0'.repeat(64) };
    expect(await applyDocument(page, other, state, roads)).toMatchObject({
      errorCode: 'MARKDOWN_REVIEW_CHANGED',
    });
    expect(existsSync(outputDir)).toBe(false);
  });
});
