// Old Word and WPS files on their whole way, in the real application with the real LibreOffice.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { ApplySuccess } from '#bridge/contract/export.ts';
import { startTestApp, type TestApp } from './app.ts';
import {
  convertWithOffice,
  field,
  footnoteMark,
  hyperlink,
  makeDocx,
  PICTURE,
  paragraph,
  picture,
  table,
  textBox,
} from './helpers/documents/docx-fixtures.ts';
import { registerFile } from './helpers/page-calls.ts';

/**
 * Converts Word documents to the old binary format, lets the application detect and mask them, and
 * searches the bytes of the result. The tests share one application whose temporary folder is
 * `folder`, which also lets them see the work folders it creates and removes. The sweep at the
 * start is checked first, then the two documents run side by side, and the last test looks for
 * work folders left over.
 */
const CONTRACT = makeDocx({
  body: [
    '技术服务合同',
    paragraph('授权代表：慕容雪燕，电话：13766554433', footnoteMark(1)),
    table(['电子邮箱', [paragraph(hyperlink('mailto:murong@example.cn', 'murong@example.cn'))]]),
    paragraph(textBox('联系人：慕容雪燕'), '双方协商一致。'),
    paragraph(field('TITLE', '慕容雪燕的合同'), picture('media/image1.png', '慕容雪燕的签名')),
  ],
  headers: { default: ['电话：13766554433'] },
  footers: { default: [paragraph('第', field('PAGE', '1'), '页')] },
  footnotes: ['慕容雪燕于当日签字。'],
  properties: { title: '慕容雪燕的合同', creator: '慕容雪燕' },
  parts: { 'word/media/image1.png': PICTURE },
});
/**
 * The path is relative, so the tests have to run from the folder that contains `tests`.
 */
const stored = (name: string) => readFileSync(join('tests', 'documents', 'word', name));

/**
 * Carries the prefix tavrin-work-, which the last test also uses to recognise work folders.
 */
const KILLED = 'tavrin-work-99999999-killed';

let app: TestApp;
let folder: string;

beforeAll(async () => {
  // The abandoned folder must exist before the application starts, because the sweep belongs to
  // the start.
  folder = mkdtempSync(join(tmpdir(), 'tavrin-legacy-'));
  // What a back end that was killed has left.
  mkdirSync(join(folder, KILLED));
  writeFileSync(join(folder, KILLED, 'source.doc'), '慕容雪燕');
  app = await startTestApp({ env: { TMPDIR: folder } });
});

afterAll(async () => {
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test('the start sweeps the job of a killed back end', async () => {
  await expect.poll(() => readdirSync(folder)).not.toContain(KILLED);
});

/**
 * Text in these files can be stored with two bytes a character, so a search for the UTF-8 bytes
 * alone could miss a name that is still there.
 */
const holds = (bytes: Buffer, text: string): boolean =>
  bytes.includes(text) || bytes.includes(Buffer.from(text, 'utf16le'));

test.concurrent.for([
  {
    name: '合同',
    extension: '.doc',
    docx: CONTRACT,
    gone: ['慕容雪燕', '13766554433', 'murong@example.cn'],
    kept: '双方协商一致',
  },
  {
    name: '起诉状',
    extension: '.wps',
    docx: stored('起诉状.docx'),
    gone: ['覃玉梅', '欧阳建国', '18977102836', '450103198805061237'],
    kept: '诉讼请求',
  },
])('$name goes out as $extension without a trace of what was found', async (document) => {
  const { name, extension, docx, gone, kept } = document;
  // The two cases run at the same time and both use a.docx and a.doc, so they need separate
  // folders.
  const own = mkdtempSync(join(folder, 'case-'));
  writeFileSync(join(own, 'a.docx'), docx);
  await convertWithOffice(own, 'a.docx', 'doc', own);
  const original = readFileSync(join(own, 'a.doc'));
  // The same search must find all the texts in the original. Otherwise their absence from the
  // result would prove nothing.
  expect(gone.filter((text) => holds(original, text))).toEqual(gone);
  // Both cases get the bytes of a .doc; for the second one just the extension differs, giving
  // 起诉状.wps.
  writeFileSync(join(own, name + extension), original);

  const sourceRef = await registerFile(app.page, join(own, name + extension));
  expect(sourceRef.legacyOffice).toMatchObject({ extension, engine: 'libreoffice' });
  const { matches } = await app.page.evaluate(
    (request) => window.pelno!.desensitization.detectOnly(request) as Promise<DetectOnlyResult>,
    { sourceRef, enabledRules: [] },
  );
  const answer = await app.page.evaluate((request) => window.pelno!.desensitization.apply(request), {
    requestId: `apply ${sourceRef.id}`,
    sourceRef,
    matches,
    outputDir: own,
  });
  expect(answer).toMatchObject({
    success: true,
    outputPath: join(own, '已脱敏', `${name}_已脱敏${extension}`),
    result: { legacyOfficeExport: { extension, engine: 'libreoffice' } },
  });

  const masked = readFileSync((answer as ApplySuccess).outputPath);
  // The first eight bytes are the signature of the container. If they are equal, the result is
  // still an old Office file and not a newer format under the old extension.
  expect(masked.subarray(0, 8)).toEqual(original.subarray(0, 8));
  // Guards against an empty or unreadable result, which would pass the search below.
  expect(holds(masked, kept)).toBe(true);
  // Beyond the listed texts, whatever the detection itself found must be gone, and so must the
  // name of the work folder, which a converter could write into the file.
  const secrets = [...gone, ...matches.map((match) => match.original), 'tavrin-work'];
  expect(secrets.filter((text) => holds(masked, text))).toEqual([]);
});

test('no job is left', () => {
  expect(readdirSync(folder).filter((name) => name.startsWith('tavrin-work-'))).toEqual([]);
});
