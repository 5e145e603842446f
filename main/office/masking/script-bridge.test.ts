/*
 * Tests the way from the bridge for masking and restoring down to a single child process, mostly
 * with real programs: either those the bridge finds by itself or small scripts that a test writes
 * into a shared folder. That folder is made before the first test, with TMPDIR pointing to a
 * folder inside it so that leftovers can be seen, and both are undone after the last one. The
 * final three tests start no program and call the output check, the trimming of picture lines and
 * the time limits directly.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { taskPowerState } from '#main/base/task-power-state.ts';
import { type DocxContent, makeDocx, readDocx, run, table } from '#tests/helpers/documents/docx-fixtures.ts';
import { failure, prepareScript, runDocumentScript, type ScriptProgress } from './document-script.ts';
import { trimImageOcrInfo } from './image-lines.ts';
import { validatePreservedDocxOutput } from './output-check.ts';
import { computeRunTimeouts, DocxFormatPreserver, prepareMasking } from './script-bridge.ts';

let folder: string;
let temporary: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'docx-bridge-'));
  // Lies within the other folder, so that removing that one takes it along.
  temporary = await mkdtemp(join(folder, 'temp-'));
  vi.stubEnv('TMPDIR', temporary);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Shared by scripts and documents, so no two files of a run get the same name.
 */
let scriptCount = 0;
async function script(code: string): Promise<string> {
  // The ending .mjs makes Node read the file as a module, which the imports and the top-level
  // await in the scripts need.
  const path = join(folder, `script-${scriptCount++}.mjs`);
  await writeFile(path, code);
  return path;
}

async function inputFile(content: DocxContent): Promise<string> {
  const path = join(folder, `input-${scriptCount++}.docx`);
  await writeFile(path, makeDocx(content));
  return path;
}

describe('a masking run', () => {
  // Both ways of starting have to give the same result: a program started for the run, and one
  // that was loaded before and gets its command line later.
  test.each([
    ['whose program starts with it', () => {}],
    ['whose program has been waiting', prepareMasking],
  ])('%s writes a tested copy and leaves nothing of the names behind', async (_case, prepare) => {
    prepare();
    // The name is split between two runs in the paragraph, 张 and 三, and stands whole in the table
    // cell, so a search run by run would miss the first one.
    const input = makeDocx({ body: [`<w:p>${run('甲方张')}${run('三签字')}</w:p>`, table(['张三'])] });
    const progress: ScriptProgress[] = [];
    const entity = { text: '张三', pseudonym: '【姓名001】', type: 'name_cn', region: 'body' };
    const result = await new DocxFormatPreserver().redact(
      input,
      join(folder, 'new', 'output.docx'),
      [entity],
      (update) => progress.push(update),
      { replacementsReport: true },
    );
    // The arrays have to agree in length as well, so the two places of the name must make a single
    // entry in the report.
    expect(result).toMatchObject({
      success: true,
      validation: { ok: true },
      replacements: [{ token: '【姓名001】', original: '张三' }],
      timeoutPolicy: { idleMs: expect.any(Number) },
    });
    const text = readDocx(result.outputBuffer!).text('word/document.xml');
    expect(text).toContain('【姓名001】');
    expect(progress.at(-1)).toMatchObject({ percent: 100, message: '文档脱敏完成' });
    // Reads the folder that TMPDIR names: a temporary file that outlived the run would be listed
    // here.
    expect(await readdir(temporary)).toEqual([]);
  });

  // Both programs report success themselves. The failure has to come from what the bridge finds in
  // the output or in the rest of the record.
  test.each<[string, string, object]>([
    [
      'that loses a part of the layout',
      `import { copyFileSync } from 'node:fs';
       const at = (name) => process.argv[process.argv.indexOf(name) + 1];
       copyFileSync(process.env.TEST_LOSSY_DOCX, at('--output'));
       console.log(JSON.stringify({ success: true, outputPath: at('--output') }));`,
      {
        success: false,
        error_type: 'OUTPUT_VALIDATION_FAILED',
        error: expect.stringMatching(/w:tbl .*1 -> 0/),
      },
    ],
    [
      'that had to skip a picture',
      `console.log(JSON.stringify({ success: true, ocrFallback: { unavailable: true, failedImages: 2 } }));`,
      {
        success: false,
        error_type: 'DOCX_IMAGE_OCR_UNAVAILABLE',
        error: expect.stringContaining('2 张图片'),
      },
    ],
  ])('%s fails', async (_case, code, expected) => {
    // The first script copies this document without a table over the output. As the input has one
    // table, the check has to report 1 -> 0.
    process.env.TEST_LOSSY_DOCX = await inputFile({ body: ['没有表格'] });
    const bridge = new DocxFormatPreserver({ maskingScript: await script(code), isPackaged: true });
    const result = await bridge.redact(makeDocx({ body: [table(['甲'])] }), join(folder, 'o.docx'), []);
    expect(result).toMatchObject(expected);
  });

  test('answers what is missing instead of starting', async () => {
    const bridge = new DocxFormatPreserver({ maskingScript: join(folder, 'none.js') });
    const output = join(folder, 'never.docx');
    // Aborted before the run begins, so the answer must be the cancellation and not a result.
    const cancelSignal = AbortSignal.abort();
    expect(await bridge.checkDependency()).toMatchObject({ available: false });
    const document = makeDocx({ body: ['正文'] });
    expect(await bridge.redact(document, output, [])).toMatchObject({ error_type: 'SCRIPT_NOT_FOUND' });
    // This bridge has its usual program, so a missing script can't be what ends the run.
    const whole = new DocxFormatPreserver();
    expect(await whole.redact(document, output, [], undefined, { cancelSignal })).toMatchObject({
      error_type: 'CANCELLED',
    });
  });
});

test('a restore gives the mapping through standard input', async () => {
  // Sends back what it read from standard input and its last argument, so the answer shows which
  // way the mapping went.
  const restoreScript = await script(`
    let text = '';
    for await (const chunk of process.stdin) text += chunk;
    console.log(JSON.stringify({ success: true, stats: { mapping: JSON.parse(text), args: process.argv.slice(-1) } }));`);
  const bridge = new DocxFormatPreserver({ restoreScript });
  const input = await inputFile({ body: ['【姓名001】'] });
  const mapping = { mappings: { '【姓名001】': '张三' } };
  expect(await bridge.restorePseudonym(input, join(folder, 'restored.docx'), mapping)).toEqual({
    success: true,
    stats: { mapping, args: ['--mapping-stdin'] },
  });
});

describe('a document program', () => {
  // Whatever a test passes in the second argument replaces the defaults, the hard limit of ten
  // seconds among them.
  const start = async (code: string, more: object = {}) =>
    runDocumentScript({
      script: await script(code),
      args: [],
      hardLimit: { milliseconds: 10_000, failure: failure('HARD', '') },
      title: '脚本',
      ...more,
    });
  // Reports progress every 50 ms and never ends, so a limit on silence can't stop it, just the
  // hard limit or a cancellation.
  const chatter = `setInterval(() => console.error('{"type":"progress","percent":1}'), 50);`;

  test('is read by its last line, with its progress between log lines', async () => {
    const progress: ScriptProgress[] = [];
    // The result is followed by an empty line and comes with exit code 1, and a JSON line stands
    // before it; still the last line with text counts. Among the progress records, a known phase
    // wins over the message, and a missing percent becomes 0.
    const code = `
      console.log('loading\\n{"not":"this"}');
      console.error('[INFO] x\\n{"type":"progress","percent":40,"message":"原文","exportProgress":{"phase":"word-body","completed":2,"total":5}}\\n{"type":"other"}\\n{"type":"progress","message":"二"}');
      console.log('{"success":true}\\n');
      process.exitCode = 1;`;
    expect(await start(code, { onProgress: (update: ScriptProgress) => progress.push(update) })).toEqual({
      success: true,
    });
    expect(progress.map(({ percent, message }) => [percent, message])).toEqual([
      [40, '正在处理正文段落 2/5'],
      [0, '二'],
    ]);
  });

  test('that was prepared is told its command line with its input', async () => {
    // Splits its input at the line break. Without one, text is undefined, and so is line, and JSON
    // leaves both out.
    const path = await script(`
      let input = '';
      for await (const chunk of process.stdin) input += chunk;
      const [line, text] = input.split('\\n');
      console.log(JSON.stringify({ own: process.argv.slice(2), line: text && JSON.parse(line), text }));`);
    const hardLimit = { milliseconds: 60_000, failure: failure('HARD', '') };
    const run = () =>
      runDocumentScript({ script: path, args: ['-a'], folder, input: '甲', hardLimit, title: '脚本' });
    // Nothing is waiting yet: the argument arrives on the real command line, and the input is just
    // the text.
    expect(await run()).toEqual({ own: ['-a'] });
    prepareScript(path);
    const line = { args: ['-a'], env: expect.objectContaining({ TMPDIR: folder }) };
    // The waiting program was started without arguments, so its own list is empty, and the packed
    // line brings them together with the environment.
    expect(await run()).toEqual({ own: [], line, text: '甲' });
    // The next one has been loading meanwhile.
    expect(await run()).toMatchObject({ own: [], text: '甲' });
  });

  test('that crashes shows the end of its errors', async () => {
    // The message keeps the last 500 characters: 497 times x, the two of 原因 and the line break.
    expect(await start(`console.error('x'.repeat(5000) + '原因'); process.exit(3);`)).toMatchObject({
      error_type: 'SCRIPT_ERROR',
      error: expect.stringMatching(/^脚本异常退出\(code=3\): x{497}原因\n$/),
    });
  });

  test('is ended when it is silent, too long at work, or no longer wanted', async () => {
    // Shorter than the hard limit, so the second program would end as IDLE if its reports didn't
    // restart the count of silence.
    const idleLimit = { milliseconds: 3000, failure: failure('IDLE', '') };
    const hardLimit = { milliseconds: 4000, failure: failure('HARD', '') };
    const cancelled = failure('CANCELLED', '');
    // The limits wait for the first report: a busy machine needs longer than them to start a program.
    taskPowerState.suspend();
    // Resumes the shared state even when no report ever came, so that it doesn't stay suspended
    // for later tests.
    onTestFinished(() => void taskPowerState.resume());
    const onProgress = () => void taskPowerState.resume();
    // The programs run side by side, and the first report of the second one sets the limits going
    // for all. The silent one has the default hard limit of ten seconds, so its three seconds of
    // silence come first.
    const results = await Promise.all([
      start('setInterval(() => {}, 50);', { idleLimit }),
      start(chatter, { idleLimit, hardLimit, onProgress }),
      start(chatter, { cancelled, cancelSignal: AbortSignal.timeout(300) }),
    ]);
    expect(results).toMatchObject([
      { error_type: 'IDLE' },
      { error_type: 'HARD' },
      { error_type: 'CANCELLED' },
    ]);
  });
});

test('the output test tells what the masking was asked to remove from what it lost', () => {
  // The original has a header, a comment and a picture that the output lacks, while the table is
  // in both. With every removal asked for, nothing counts as lost; each check below takes back one
  // of them and must name the part that belongs to it.
  const before = makeDocx({
    body: [table(['甲'])],
    headers: { default: ['页眉'] },
    comments: [{ author: '王', text: '批注' }],
    parts: { 'word/media/image1.png': 'x' },
  });
  const after = makeDocx({ body: [table(['甲'])] });
  const keep = { stripHeaders: true, stripImages: true, commentMode: 'remove' as const };
  const check = (options: object) => validatePreservedDocxOutput(before, after, { ...keep, ...options });
  expect(check({})).toEqual({ ok: true });
  expect(check({ stripHeaders: false }).error).toMatch(/丢失原有版式部件: word\/header1\.xml$/);
  expect(check({ stripImages: false }).error).toMatch(/image1\.png$/);
  expect(check({ commentMode: 'anonymize' }).error).toMatch(/comments\.xml$/);
  // No bytes at all are answered before unpacking. A package cut off after 1500 bytes fails while
  // it is read, and the exception becomes the error.
  expect(validatePreservedDocxOutput(before, after.subarray(0, 0), keep).error).toMatch(/文件过小$/);
  expect(validatePreservedDocxOutput(before, after.subarray(0, 1500), keep).error).toMatch(/结构校验失败: /);
});

test('picture lines are cut to what the masking reads', () => {
  // Of the fields beside the lines, plain values such as the width stay and objects go. The number
  // of lines has no limit: 1 and 700 give 701.
  const info = trimImageOcrInfo({
    path: 'word/media/image1.png',
    width: 10,
    extra: {},
    lines: [
      {
        text: '甲'.repeat(600),
        imageAnnotationSource: 'manual_input',
        bbox: { x: 10, y: 20, width: 30, height: 40 },
        charBoxes: [1],
      },
      ...Array(700).fill({ text: '乙', bbox: [[1, 'x']], shape: 'circle', type: 'name_cn' }),
    ],
  });
  expect(info).toMatchObject({ path: 'word/media/image1.png', width: 10 });
  expect(info).not.toHaveProperty('extra');
  expect(info.lines).toHaveLength(701);
  // An exact comparison, so charBoxes must be gone. The box becomes its corners, with 10 + 30 = 40
  // on the right and 20 + 40 = 60 at the bottom; the missing confidence and shape become 0 and
  // rect.
  expect(info.lines[0]).toEqual({
    text: '甲'.repeat(500),
    confidence: 0,
    source: 'manual_input',
    bbox: [
      [10, 20],
      [40, 20],
      [40, 60],
      [10, 60],
    ],
    shape: 'rect',
  });
  // A box that comes as points keeps their number, and a coordinate that isn't a number becomes 0.
  expect(info.lines[1]).toMatchObject({
    source: 'auto_ocr',
    bbox: [[1, 0]],
    shape: 'circle',
    type: 'name_cn',
  });
});

test('time limits grow with the work, within bounds', () => {
  expect(computeRunTimeouts(2 * 1048576, 100, 0)).toEqual({ idleMs: 190_000, hardMs: 680_000 });
  expect(computeRunTimeouts(10 * 1048576, 400, 3)).toEqual({ idleMs: 290_000, hardMs: 1_130_000 });
  // Far beyond real work, to reach the upper bounds: ten minutes of silence and one hour in all.
  expect(computeRunTimeouts(1e12, 0, 0)).toEqual({ idleMs: 600_000, hardMs: 3_600_000 });
});
