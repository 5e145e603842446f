// There and back: documents leave with pseudonyms, are edited elsewhere, and get their originals again. The application
// that a test steers has no keyring, so this is also the way of a machine without one.
import {
  copyFileSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ApplyAnswer, ApplySuccess } from '#bridge/contract/export.ts';
import type { BatchRestoreRequest, RestoreRequest } from '#bridge/contract/pseudonym.ts';
import { startTestApp, type TestApp } from './app.ts';
import {
  bold,
  convertWithOffice,
  editPart,
  entriesWith,
  footnoteMark,
  makeDocx,
  paragraph,
  printDocx,
  readDocx,
  table,
} from './helpers/documents/docx-fixtures.ts';
import { exportFileWithPseudonyms } from './helpers/pseudonym-export.ts';

const PASSWORD = '回填-password-1';
const MAIN = 'word/document.xml';
/**
 * The order matters: the e-mail address is fetched by its index when the printed text is checked.
 */
const SECRETS = ['覃玉梅', '欧阳建国', '18977102836', 'qinyumei@gxlaw.com.cn'];
const PLAINTIFF = '原告：覃玉梅，女，电话：18977102836。';
const DEFENDANT = '被告：欧阳建国，男，汉族。';
/** Detection reads it with other brackets and another dot. */
const AS_TYPED =
  '第三人：华砺（上海）钢铁有限公司，法定代表人：阿卜杜拉・买买提。案号：（2023）浙0108民初4417号。';
/**
 * Spreads the originals over a bold run, a footnote and a table, so that a restore that reads
 * plain paragraphs alone wouldn't do.
 */
const WORD = makeDocx({
  body: [
    '民事起诉状',
    paragraph('原告：', bold('覃玉梅'), '，女，电话：18977102836。', footnoteMark(1)),
    DEFENDANT,
    AS_TYPED,
    table(['邮箱', 'qinyumei@gxlaw.com.cn']),
  ],
  footnotes: ['原告覃玉梅已签字。'],
});
const MARKDOWN = ['# 民事起诉状', PLAINTIFF.replace('原告', '**原告**'), `> ${DEFENDANT}`];

let app: TestApp;
let folder: string;
/**
 * The first test fills both answers, and the later ones take the exported files and the paths of
 * the tables from them. They depend on running in order.
 */
let word: ApplySuccess;
let markdown: ApplySuccess;
const at = (...names: string[]) => join(folder, ...names);

async function exportWithPseudonyms(fileName: string, content: Buffer | string): Promise<ApplyAnswer> {
  writeFileSync(at(fileName), content);
  return exportFileWithPseudonyms(app.page, at(fileName), folder);
}

/**
 * Gives a new token at each call and also unlocks the application. A token is good for one
 * restore, so each request needs its own.
 */
async function prove(): Promise<string> {
  const answer = await app.page.evaluate((password) => window.pelno!.auth.verifyPassword(password), PASSWORD);
  if (!answer.success) throw new Error(answer.error);
  return answer.authToken;
}

async function restore(
  member: 'restoreDocx' | 'restoreDocxBatch' | 'restoreMarkdown' | 'restoreMarkdownBatch',
  { pseudonymMappingPath: mappingPath }: ApplySuccess,
  request: Partial<RestoreRequest & BatchRestoreRequest>,
): Promise<unknown> {
  // The request is spread last, so a test can put another table path or a token of its own in
  // place of the defaults. The password is checked only if no token is passed.
  return app.page.evaluate((name, all) => window.pelno!.pseudonym[name](all as never), member, {
    authToken: request.authToken ?? (await prove()),
    mappingPath,
    ...request,
  });
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-restore-'));
  app = await startTestApp();
});

afterAll(async () => {
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test('documents leave with pseudonyms once there is a password, and their tables outlive the start', async () => {
  expect(await exportWithPseudonyms('诉状.docx', WORD)).toMatchObject({
    errorCode: 'KEY_HIERARCHY_NOT_CONFIGURED',
  });
  // The refusal has to come before anything is written, so not even the output folder may exist.
  expect(existsSync(at('已脱敏'))).toBe(false);
  await app.page.evaluate((password) => window.pelno!.auth.setPassword(password), PASSWORD);
  expect(await app.page.evaluate(() => window.pelno!.auth.hasPassword())).toMatchObject({
    hasPassword: true,
    weakSecretStorage: true,
  });
  word = (await exportWithPseudonyms('诉状.docx', WORD)) as ApplySuccess;
  // The next export runs while the application is locked and still has to succeed.
  await app.page.evaluate(() => window.pelno!.auth.lock());
  markdown = (await exportWithPseudonyms('诉状.md', MARKDOWN.join('\n\n'))) as ApplySuccess;
  expect([word, markdown]).toMatchObject([{ result: { _formatPreserved: true } }, { success: true }]);

  const tables = join(app.userData, 'pseudonym-mappings');
  const files = [markdown.outputPath, ...readdirSync(tables).map((name) => join(tables, name))];
  for (const secret of SECRETS) {
    // A Word file is a compressed archive, in whose raw bytes a name wouldn't be found, so its
    // entries are searched. The Markdown file and the tables are searched as they are.
    expect(entriesWith(secret, readFileSync(word.outputPath))).toEqual([]);
    expect(files.filter((file) => readFileSync(file).includes(secret))).toEqual([]);
  }

  await app.stop({ keepData: true });
  app = await startTestApp({ userData: app.userData });
  // Looks up the variable at each call, and so asks the application that was just started.
  const list = () => app.page.evaluate(() => window.pelno!.pseudonym.listMappings());
  // A start on the same data begins locked: the list is empty and says why, and the password
  // brings the tables back.
  expect(await list()).toMatchObject({ code: 'KEY_HIERARCHY_LOCKED', records: [] });
  await prove();
  // The newest table comes first, so Markdown stands before Word although it was exported second.
  expect((await list()).records).toMatchObject([
    {
      filePath: markdown.pseudonymMappingPath,
      displayName: expect.stringMatching(/^诉状\.md_假名表_\d{8}_\d{4}$/),
    },
    { filePath: word.pseudonymMappingPath, sourceFiles: ['诉状.docx'] },
  ]);
});

test('a Word file comes back from another editor with its originals and its format', async () => {
  copyFileSync(word.outputPath, at('外发.docx'));
  // Saving through the office suite rewrites the document's XML, so the restore can't count on the
  // structure that the export wrote.
  await convertWithOffice(folder, '外发.docx', 'docx', at('saved'));
  // Skips the title, then swaps the two paragraphs after it. The token in the second is cut after
  // its first character: the rest goes into a run of its own, with a space in front. It can be
  // found only by reading across runs and ignoring that space, which is the one normalized match
  // expected below.
  const edited = editPart(readFileSync(at('saved', '外发.docx')), MAIN, (xml) => {
    const [, first, second] = xml.match(/<w:p[ >].*?<\/w:p>/gs)!;
    const split = second.replace(/【./, '$&</w:t></w:r><w:r><w:t xml:space="preserve"> ');
    return xml.replace(first + second, split + first);
  });
  writeFileSync(at('回件.docx'), edited);

  app.dialogs.answer([at('回件.docx')]);
  expect(await app.page.evaluate(() => window.pelno!.pseudonym.selectInputDocx())).toEqual({
    success: true,
    filePath: at('回件.docx'),
  });
  const inspected = await app.page.evaluate(
    (request) => window.pelno!.pseudonym.inspectRestoreMapping(request),
    {
      authToken: await prove(),
      mappingPath: word.pseudonymMappingPath!,
    },
  );
  if (!inspected.success) throw new Error(inspected.error);
  // Inspecting the table uses up its token and hands back another, with which the restore goes on.
  const request = { authToken: inspected.authToken, inputPath: at('回件.docx') };
  app.dialogs.answer([at('完成.docx')]);
  expect(await restore('restoreDocx', word, request)).toMatchObject({
    success: true,
    stats: {
      normalized_matches: 1,
      footnote_replacements: 1,
      hyperlinks_restored: 1,
    },
  });
  expect(app.dialogs.asked().at(-1)?.defaultPath).toBe(at('回件_已回填.docx'));
  // The same request again is refused, because its token was spent on the first restore.
  expect(await restore('restoreDocx', word, request)).toMatchObject({ error_type: 'AUTH_REQUIRED' });

  const restored = readFileSync(at('完成.docx'));
  // The name must follow directly on the properties of a bold run. Other empty properties may
  // stand in between, since the office suite may have added some.
  expect(readDocx(restored).text(MAIN)).toMatch(/<w:b\/>(?:<w:\w+[^>]*\/>)*<\/w:rPr><w:t>覃玉梅</);
  expect(
    readDocx(restored)
      .text(MAIN)
      .replace(/<[^>]+>/g, ''),
  ).toContain(AS_TYPED);
  // Line breaks on the printed page depend on the layout, so white space is removed before
  // comparing. The defendant directly before the plaintiff shows that the swap was kept.
  const printed = (await printDocx(restored)).text.replace(/\s/g, '');
  for (const line of [DEFENDANT + PLAINTIFF, SECRETS[3], '原告覃玉梅已签字。'])
    expect(printed).toContain(line);
});

test('a Word batch keeps each format, replaces no file and goes on past a broken one', async () => {
  await convertWithOffice(folder, '外发.docx', 'doc', folder);
  // WPS Office writes its own format in the layout of Word 97.
  copyFileSync(at('外发.doc'), at('回函.wps'));
  // Plain text under a Word extension, placed second so that the files after it show whether the
  // batch goes on.
  writeFileSync(at('损坏.docx'), 'no document');
  // Two inputs share name and extension, so one result is numbered. The one in the older format
  // has another extension and needs no number.
  const inputPaths = [
    at('外发.docx'),
    at('损坏.docx'),
    at('saved', '外发.docx'),
    at('外发.doc'),
    at('回函.wps'),
  ];
  // Four of five succeed, which counts as partial and not as success. The message has to name the
  // broken file.
  expect(await restore('restoreDocxBatch', word, { inputPaths, outputDir: at('批量') })).toMatchObject({
    success: false,
    partial: true,
    error: expect.stringMatching(/^4 份回填成功，1 份未完成。损坏\.docx：.*已损坏/),
    results: [{}, {}, {}, { legacyOffice: { extension: '.doc' } }, { legacyOffice: { extension: '.wps' } }],
    stats: { successful_files: 4, zero_replacement_files: 0 },
  });
  expect(readdirSync(at('批量')).sort()).toEqual([
    '回函_已回填.wps',
    '外发_已回填.doc',
    '外发_已回填.docx',
    '外发_已回填_2.docx',
  ]);
  // The older formats can't be read like the newer archives, so the office suite turns them into
  // text first.
  for (const name of ['外发_已回填.doc', '回函_已回填.wps']) {
    await convertWithOffice(folder, join('批量', name), 'txt:Text (encoded):UTF8', folder);
    const text = readFileSync(at(`${parse(name).name}.txt`), 'utf8');
    for (const secret of SECRETS) expect(text).toContain(secret);
  }
});

test('two Word batches at once replace no file of each other', async () => {
  const request = { inputPaths: [word.outputPath], outputDir: at('同时') };
  // Both tokens are fetched beforehand, so that the two batches really start together and compete
  // for the same file name.
  const tokens = [await prove(), await prove()];
  await Promise.all(tokens.map((authToken) => restore('restoreDocxBatch', word, { ...request, authToken })));
  expect(readdirSync(at('同时'))).toHaveLength(2);
});

test('Markdown comes back, alone and in a batch', async () => {
  const inputPath = at('回件.md');
  // Turning the order of the paragraphs round stands for an edit elsewhere: the tokens must be
  // found wherever they are.
  writeFileSync(
    inputPath,
    readFileSync(markdown.outputPath, 'utf8').trim().split('\n\n').reverse().join('\n\n'),
  );
  // The output is the input itself. With preserveExistingOutput a free name is taken instead, here
  // the one ending in _2.
  const single = { inputPath, outputPath: inputPath, preserveExistingOutput: true };
  expect(await restore('restoreMarkdown', markdown, single)).toMatchObject({ outputPath: at('回件_2.md') });
  expect(readFileSync(at('回件_2.md'), 'utf8')).toBe(MARKDOWN.toReversed().join('\n\n'));

  // Without an output path the application asks for one. An empty answer stands for a closed
  // dialog, which is reported as canceled and not as an error.
  app.dialogs.answer([]);
  expect(await restore('restoreMarkdown', markdown, { inputPath })).toEqual({
    success: false,
    canceled: true,
  });
  // The Markdown file is passed as the table, overriding the default. Such a path is thrown out
  // with an error, not answered with a failed result.
  await expect(restore('restoreMarkdown', markdown, { ...single, mappingPath: inputPath })).rejects.toThrow(
    '假名表路径不受信任',
  );

  await expect(restore('restoreMarkdown', markdown, { ...single, inputPath: at('没有.md') })).rejects.toThrow(
    '源文件或保存位置已不存在',
  );

  // Writing the result over the table would destroy the means of restoring, so this target has to
  // be refused.
  expect(
    await restore('restoreMarkdown', markdown, { inputPath, outputPath: markdown.pseudonymMappingPath }),
  ).toMatchObject({ success: false });

  // The same file comes twice with a missing one between: the second result gets a number, and the
  // gap doesn't end the batch.
  const batch = { inputPaths: [inputPath, at('没有.md'), inputPath], outputDir: at('md') };
  expect(await restore('restoreMarkdownBatch', markdown, batch)).toMatchObject({
    partial: true,
    error: '2 份已回填，1 份未完成。没有.md：无法读取输入文档或输出目录已不存在，请核对文件位置。',
  });
  expect(readdirSync(at('md')).sort()).toEqual(['回件_已回填.md', '回件_已回填_2.md']);
});

test('all tables can be reached, also those that share a name', async () => {
  // The names differ in case alone. On a file system that ignores case, files named after them
  // would be one, and the second table would replace the first.
  const records = await app.page.evaluate(async (matches) => {
    const { saveMapping, listMappings } = window.pelno!.pseudonym;
    for (const tableName of ['Case', 'case']) await saveMapping({ matches, tableName, scope: 'project' });
    return (await listMappings()).records;
  }, markdown.result.matches!);
  // The tables of the earlier exports are in the list as well, so it is narrowed to the scope used
  // here.
  const projects = records.filter(({ scope }) => scope === 'project');
  expect(projects.map(({ displayName }) => displayName).sort()).toEqual(['Case', 'case']);
});
