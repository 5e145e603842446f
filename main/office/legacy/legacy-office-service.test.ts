/*
 * Runs the conversions, queue and clean-up of the service against a scripted substitute for
 * PowerShell, and in one test against a shell script in place of LibreOffice. The plan given to
 * serviceWith sets the outcome of steps such as "import word"; a step that it doesn't name
 * succeeds. The calls made are logged, and their order shows which engines were tried and when
 * they were ended. After each test the folder for jobs must be empty.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { field, makeDocx, paragraph } from '#tests/helpers/documents/docx-fixtures.ts';
import { mountSmallDisk, unmountDisk } from '#tests/helpers/small-disk.ts';
import { COMPOUND_FILE_SIGNATURE } from '../reading/compound-file.ts';
import { openDocxParts } from './docx-parts.ts';
import type { LegacyOfficeExtension } from './legacy-extension.ts';
import { LegacyOfficeService, type LegacyOfficeSettings } from './legacy-office-service.ts';

const DOCX = makeDocx({ body: ['合同'], headers: { default: ['页眉'] } });
/**
 * The signature in front lets these bytes pass as a legacy file, and at the same time stops them
 * from passing as a DOCX.
 */
const DOC = Buffer.concat([COMPOUND_FILE_SIGNATURE, DOCX]);
/** Whenever it is converted. */
const CONVERTED = await openDocxParts(DOCX).repack(new Map());
const PAGES = [
  { pageNumber: 1, label: 'xiv', text: '合同' },
  { pageNumber: 2, label: null, text: '' },
];
const MISSING = { errorCode: 'CLIENT_MISSING' };
const FAILED = { errorCode: 'CONVERSION_FAILED' };
let folder: string;
let tempRoot: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'legacy-office-'));
  tempRoot = join(folder, 'jobs');
  mkdirSync(tempRoot);
});
afterEach(() => {
  // The listing is taken before the removal and checked after it, so a failed check still leaves
  // no folder behind.
  const left = readdirSync(tempRoot);
  rmSync(folder, { recursive: true, force: true });
  expect(left).toEqual([]);
});

function serviceWith(plan: object, settings: Partial<LegacyOfficeSettings> = {}): LegacyOfficeService {
  const scriptPath = join(folder, 'legacy_office_bridge.ps1');
  writeFileSync(scriptPath, '');
  writeFileSync(join(folder, 'plan.json'), JSON.stringify(plan));
  // The log must exist even if nothing is ever started, because calls() reads it to prove just
  // that.
  writeFileSync(join(folder, 'calls.jsonl'), '');
  // The service looks whether this path exists, and would turn to LibreOffice if it didn't. It is
  // resolved against the working directory, so the tests have to start in the root of the project.
  const powershellPath = resolve('tests/helpers/powershell-stand-in.mjs');
  return new LegacyOfficeService({ scriptPath, tempRoot, powershellPath, ...settings });
}

const calls = (): string[] =>
  readFileSync(join(folder, 'calls.jsonl'), 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line));

test('a file comes in with its pages, and goes out and is read back by the engine that worked', async () => {
  const service = serviceWith({ 'import word': MISSING, 'import wps': { pages: PAGES } });
  const imported = await service.importLegacyToDocx(DOC, 'a.doc', '.doc');
  expect(imported).toEqual({
    engine: 'wps',
    engineVersion: '16.0',
    durationMs: 7,
    buffer: CONVERTED,
    sourcePages: PAGES,
  });
  const exported = await service.exportDocxToLegacy(DOCX, 'a.doc', '.doc', { preferredEngine: 'wps' });
  expect(exported).toMatchObject({ engine: 'wps', buffer: DOC });
  // Word isn't asked for the export, since the preferred engine goes first. The last call is the
  // export being read back by the engine that wrote it.
  expect(calls()).toEqual(['import word', 'import wps', 'export wps', 'import wps']);
});

// The last column lists the failures in the order of the engines; a .wps file has only one engine
// to try. In the final row Word reports success but its output is no DOCX, so WPS isn't tried and
// no failure is listed.
test.each<[LegacyOfficeExtension, object, string, string, string[]]>([
  [
    '.wps',
    { 'import wps': MISSING },
    'CLIENT_MISSING',
    '处理 WPS 文档需要安装并可正常启动 WPS Office',
    ['CLIENT_MISSING'],
  ],
  [
    '.doc',
    { 'import word': MISSING, 'import wps': FAILED },
    'CONVERSION_FAILED',
    '无法读取该 DOC',
    ['CLIENT_MISSING', 'CONVERSION_FAILED'],
  ],
  [
    '.doc',
    { 'import word': { errorCode: 'CLIENT_ISOLATION_FAILED' }, 'import wps': MISSING },
    'CLIENT_ISOLATION_FAILED',
    '请关闭',
    ['CLIENT_ISOLATION_FAILED', 'CLIENT_MISSING'],
  ],
  ['.doc', { 'import word': { output: 'UEs=' } }, 'OUTPUT_INVALID', '中间文档无效', []],
])('an import of %s with %j fails as %s', async (extension, plan, code, text, failures) => {
  // toMatchObject compares the length of arrays too, so an extra failure would break the match.
  await expect(serviceWith(plan).importLegacyToDocx(DOC, 'a', extension)).rejects.toMatchObject({
    code: `LEGACY_OFFICE_${code}`,
    message: expect.stringContaining(text),
    failures: failures.map((failure) => ({ code: failure })),
  });
});

// The rows follow the stages of an export: the written file, its reopening, the comparison. A
// failed reopening isn't tried with WPS, because only the engine that wrote the file reads it
// back.
test.each<[string, string, object]>([
  ['OUTPUT_INVALID', '没有生成有效的 DOC 文件', { 'export word': { output: 'UEs=' } }],
  ['ROUNDTRIP_FAILED', '无法重新打开校验', { 'import word': FAILED }],
  [
    'CONTENT_MISMATCH',
    '不一致（页眉）',
    { 'import word': { output: makeDocx({ body: ['合同'] }).toString('base64') } },
  ],
])('an export is refused as %s', async (code, text, plan) => {
  await expect(serviceWith(plan).exportDocxToLegacy(DOCX, 'a.doc', '.doc')).rejects.toMatchObject({
    code: `LEGACY_OFFICE_${code}`,
    message: expect.stringContaining(text),
  });
});

test('what LibreOffice could not write back is refused before its review, or told where it can be left out', async () => {
  const converter = join(folder, 'soffice');
  // The loop leaves the last argument, the path of the input, in $input. So source.doc is answered
  // with source.docx, redacted.docx with redacted.doc, and redacted.doc, when read back, with
  // redacted.docx.
  const script =
    'for input; do :; done; name=$(basename "$input" | cut -d. -f1); case "$input" in *.docx) to=doc;; *) to=docx;; esac';
  writeFileSync(converter, `#!/bin/sh\n${script}\ncp "${folder}/$name.$to" libreoffice/\n`, { mode: 0o755 });
  // Here redacted.docx plays what is left after the trial export. The test rewrites it twice to
  // change what was lost.
  const files = { 'source.docx': DOCX, 'redacted.doc': DOC, 'redacted.docx': makeDocx({ body: ['合'] }) };
  for (const [name, bytes] of Object.entries(files)) writeFileSync(join(folder, name), bytes);
  const service = new LegacyOfficeService({ tempRoot, powershellPath: '', libreOfficePath: converter });
  const read = (isForReview: boolean) => service.importLegacyToDocx(DOC, 'a.doc', '.doc', { isForReview });
  // Both the body and the header differ. A body can't be left out, so the whole import is refused.
  await expect(read(true)).rejects.toThrow(/a\.doc .*无法存回 DOC 格式.*页眉.*另存为 \.docx/);
  // Without isForReview there is no trial export, so the same loss goes unnoticed here.
  expect(await read(false)).toMatchObject({ buffer: CONVERTED });
  // Now just the header differs, which the user can have removed, so the import succeeds with a
  // warning.
  writeFileSync(join(folder, 'redacted.docx'), makeDocx({ body: ['合同'] }));
  expect(await read(true)).toMatchObject({
    buffer: CONVERTED,
    warning: expect.stringMatching(/^页眉无法存回 DOC 格式.*勾选“页眉页脚”.*另存为 \.docx/),
  });
  writeFileSync(join(folder, 'redacted.docx'), DOCX);
  expect(await read(true)).not.toHaveProperty('warning');
});

test('bytes of the wrong kind start no word processor', async () => {
  const service = serviceWith({});
  await expect(service.importLegacyToDocx(DOCX, 'a.doc', '.doc')).rejects.toThrow(
    /a\.doc 不是有效的 DOC 文档.*另存为 \.docx/,
  );
  await expect(service.exportDocxToLegacy(DOC, 'a.doc', '.doc')).rejects.toThrow('内部 Word 文档校验失败');
  // This DOCX is valid, but shows no page numbers, so there is nothing to ask a word processor.
  expect(await service.readDocxSourcePages(DOCX)).toBeUndefined();
  expect(calls()).toEqual([]);
});

test.each([
  ['BRIDGE_INVALID_RESPONSE', { crash: 'last line' }, {}, 'last line'],
  ['TIMEOUT', { hang: true }, { importTimeoutMs: 200 }, '本机办公软件转换超时'],
])('the word processor is ended after %s', async (code, step, settings, message) => {
  // With WPS as the only engine for .wps, the list holds one failure and the clean-up is the last
  // call.
  await expect(
    serviceWith({ 'import wps': step }, settings).importLegacyToDocx(DOC, 'a.wps', '.wps'),
  ).rejects.toMatchObject({ failures: [{ engine: 'wps', code, message }] });
  expect(calls().at(-1)).toBe('cleanup office-process-wps.json');
});

test('jobs run in turn; a cancelled one leaves the queue at once or tries no further engine', async () => {
  const service = serviceWith({ 'import word': { hang: true } });
  const [running, waiting] = [new AbortController(), new AbortController()];
  const first = service.importLegacyToDocx(DOC, 'a.doc', '.doc', { signal: running.signal });
  const second = service.importLegacyToDocx(DOC, 'b.doc', '.doc', { signal: waiting.signal });
  const third = service.importLegacyToDocx(DOC, 'c.wps', '.wps');
  // The first job must really be running before anything is cancelled; until then it would merely
  // leave the queue like the second.
  await expect.poll(calls).toEqual(['import word']);
  waiting.abort();
  // This settles while the first job still hangs, which shows that a waiting job doesn't sit out
  // the one before it.
  await expect(second).rejects.toMatchObject({ name: 'AbortError' });
  running.abort();
  await expect(first).rejects.toMatchObject({ name: 'AbortError', code: 'TASK_CANCELLED' });
  await third;
  // The one "import wps" belongs to the third job: the cancelled first went on to no other engine,
  // and the second started none. The third begins only after the clean-up of the first.
  expect(calls()).toEqual(['import word', 'cleanup office-process-word.json', 'import wps']);
});

test.each([
  [PAGES, PAGES],
  [[{ ...PAGES[0], label: 'A' }], undefined],
  [[{ ...PAGES[0], label: '1234567' }], undefined],
  [[PAGES[1]], undefined],
])('the page map %j is taken whole or not at all', async (pages, expected) => {
  // The PAGE field is needed, since a document without page numbers is turned away before any
  // engine is asked.
  const numbered = makeDocx({ body: ['合同'], footers: { default: [paragraph(field('PAGE', '1'))] } });
  // Word fails first, so the map under test comes from the next engine.
  const service = serviceWith({ 'source-pages word': FAILED, 'source-pages wps': { pages } });
  expect(await service.readDocxSourcePages(numbered)).toEqual(expected);
});

test('the word processor of an abandoned job is ended before its folder goes', async () => {
  const abandoned = join(tempRoot, 'tavrin-work-99999999-a');
  mkdirSync(abandoned);
  // A clean-up is asked for only where such a state file exists, so Word gets one and WPS none.
  writeFileSync(join(abandoned, 'office-process-word.json'), '{}');
  await serviceWith({}).removeWorkOfEndedRuns();
  expect(calls()).toEqual(['cleanup office-process-word.json']);
  expect(existsSync(abandoned)).toBe(false);
});

test('a conversion that fails on a full disk says so', async ({ skip }) => {
  if (!mountSmallDisk(tempRoot)) return skip('Only an administrator can make a small disk.');
  try {
    // Neither engine mentions the disk. The service finds out by writing 4 MiB into the folder of
    // the failed job, and the error of that write replaces the one of the conversion.
    const service = serviceWith({ 'import word': FAILED, 'import wps': FAILED });
    await expect(service.importLegacyToDocx(DOC, 'a.doc', '.doc')).rejects.toMatchObject({
      code: 'DATA_DISK_FULL',
      message: expect.stringContaining(tempRoot),
    });
  } finally {
    // This has to happen before afterEach, which couldn't remove a folder that is still a mount
    // point.
    unmountDisk(tempRoot);
  }
});
