/*
 * Exercises the round trip of rule lists through workbooks. One part writes a list and the
 * template, has an office program convert them, and compares the results with the entries that
 * went in. The others build small ZIP files by hand, often with nothing but the first sheet's XML,
 * to check how filled-in cells become rules or errors by row, and which files are refused. The
 * tests share one temporary folder, and the hand-made workbooks also share one file name in it, so
 * each has to be read before the next is written.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { ENTITY_TYPE_CHOICES } from '#renderer/workbench/documents/entity-choices.ts';
import type { RuleEntryV1 } from '#shared/user-rules/rule-set.ts';
import { convertWithOffice } from '#tests/helpers/documents/docx-fixtures.ts';
import {
  createRuleTemplate,
  createRuleWorkbook,
  readRuleWorkbook,
  workbookFileName,
} from './rule-set-workbook.ts';

const DETECT = '黑名单（强制脱敏）';
const SHEET = 'xl/worksheets/sheet1.xml';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'workbook-'));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const entry = (pattern: string, fields: Partial<RuleEntryV1> = {}) =>
  ({ pattern, entityType: 'name_cn', kind: 'forceDetect', enabled: true, ...fields }) as RuleEntryV1;

/**
 * A workbook of one part is enough, because the reader finds the first sheet by its path and
 * doesn't consult xl/workbook.xml.
 */
function writeZip(parts: Record<string, string>): string {
  const file = join(folder, 'made.xlsx');
  const content = Object.entries(parts).map(([name, text]) => [name, strToU8(text)]);
  writeFileSync(file, zipSync(Object.fromEntries(content)));
  return file;
}

/** Reads rows that are given as the XML of their cells. */
const readSheet = (data: string, others: Record<string, string> = {}) =>
  readRuleWorkbook(writeZip({ [SHEET]: `<worksheet><sheetData>${data}</sheetData></worksheet>`, ...others }));

/**
 * Texts go into the XML as they are, so a caller writes entities itself, such as &#10; for a line
 * end. The letters reach to E, which is the furthest column that a rule uses.
 */
const textRow = (row: number, ...texts: string[]) => {
  const cells = texts.map((text, column) => `<c r="${'ABCDE'[column]}${row}" t="str"><v>${text}</v></c>`);
  return `<row r="${row}">${cells.join('')}</row>`;
};

test('a spreadsheet program opens a list as text, and what it saves is read back', async () => {
  // Each text breaks if a step handles it carelessly: a formula, a number, XML's own characters, a
  // literal that looks like an escape, and a control character that XML can't hold.
  const patterns = ['=1+1', '13800138000', 'a<b>&"c"', '_x000D_ 字面', '末尾\u0001控制符'];
  const entries = [
    ...patterns.map((pattern) => entry(pattern)),
    entry('某某科技有限公司', { entityType: 'org_name', kind: 'forceSkip', enabled: false }),
    entry('甲'.repeat(300), { entityType: 'other' }),
  ];
  writeFileSync(join(folder, 'list.xlsx'), await createRuleWorkbook({ name: '客户', entries }));
  writeFileSync(join(folder, 'template.xlsx'), await createRuleTemplate());
  // The result keeps the base name but goes to "out", so the workbook that was written first stays
  // beside it.
  const convert = (format: string, file: string) =>
    convertWithOffice(folder, file, format, join(folder, 'out'));

  await convert('csv:Text - txt - csv (StarCalc):44,34,76', 'list.xlsx');
  // Index 0 is the heading and 1 to 5 are the five patterns, so the company stands at index 6.
  // Splitting at line ends works because no pattern contains one.
  const lines = readFileSync(join(folder, 'out', 'list.csv'), 'utf8').split('\n');
  // Other versions know a type only by the word that it was first written with.
  expect(lines[6]).toBe('某某科技有限公司,机构,白名单（强制跳过）,停用');
  // A cell taken for a formula would show 2 here instead of =1+1.
  expect(lines.slice(0, 3)).toEqual([
    '敏感信息内容,实体类型,名单类型,状态',
    `=1+1,姓名,${DETECT},启用`,
    `13800138000,姓名,${DETECT},启用`,
  ]);

  // Saving as xlsx again puts the file into the form that another program gives it, which is what
  // the reader meets in practice.
  await convert('xlsx', 'list.xlsx');
  await convert('xlsx', 'template.xlsx');
  const { rows, errors } = await readRuleWorkbook(join(folder, 'out', 'list.xlsx'));
  expect(errors).toEqual([]);
  // Row 1 is the heading, so entry 0 comes back as row 2.
  expect(rows).toEqual(
    entries.map(({ pattern, entityType, kind, enabled }, index) => ({
      row: index + 2,
      pattern,
      entityType,
      kind,
      enabled,
      matchMode: 'exact',
    })),
  );
  // The choice lists have to survive the conversion too: one for the types in column B and one for
  // the kinds in column C.
  const template = unzipSync(readFileSync(join(folder, 'out', 'template.xlsx')));
  const choices = strFromU8(template[SHEET]).match(
    /<dataValidation [^>]*sqref="[BC]2:[BC]1000".*?<\/formula1>/g,
  );
  expect(choices).toEqual([expect.stringContaining('姓名,机构,身份证,'), expect.stringContaining(DETECT)]);
});

describe('a workbook that the user filled in', () => {
  test('kinds, types and states are read from many words', async () => {
    const words: [type: string, kind: string, state: string, expected: unknown[]][] = [
      ['姓名', '白名单（强制跳过）', '', ['name_cn', 'forceSkip', true]],
      ['单位/机构', '黑名单（不得跳过）', '启用', ['org_name', 'forceDetect', true]],
      ['人名', '白名单 · 强制跳过', '禁用', ['name_cn', 'forceSkip', false]],
      ['phone', 'FORCEskip', 'FALSE', ['phone', 'forceSkip', false]],
      ['身份证号', '脱敏', '不启用', ['id_card', 'forceDetect', false]],
      // Masked whatever it is.
      ['项目名称', '黑名单', '是', ['other', 'forceDetect', true]],
    ];
    // What is passed as `before` lands between kind and state. Without it the state stands in D,
    // with it in E.
    const rowsOf = (...before: string[]) =>
      words
        .map(([type, kind, state], index) => textRow(index + 2, '甲', type, kind, ...before, state))
        .join('');
    // In the second layout D holds 停用 in every row. If the reader took that for the state, the
    // enabled rows would come out disabled.
    for (const data of [
      textRow(1, '内容', '类型', '名单', '状态') + rowsOf(),
      textRow(1, '内容', '类型', '名单', '匹配方式', '状态') + rowsOf('停用'),
    ]) {
      const { rows } = await readSheet(data);
      const read = rows.map(({ entityType, kind, enabled }) => [entityType, kind, enabled]);
      expect(read).toEqual(words.map(([, , , expected]) => expected));
    }
  });

  // Each case spoils a single cell. 不在黑名单 contains 黑名单 but fails because the whole text has to
  // match, and 白名单（强制脱敏） contradicts itself.
  test.each([
    ['项目名称', '白名单', '', '实体类型“项目名称”'],
    ['姓名', '黑名单或白名单', '', '名单类型“黑名单或白名单”'],
    ['姓名', '不在黑名单', '', '名单类型“不在黑名单”'],
    ['姓名', '白名单（强制脱敏）', '', '名单类型“白名单（强制脱敏）”'],
    ['姓名', '白名单', '待定', '状态“待定”'],
  ])('%s, %s, %s is unclear, and no rule', async (type, kind, state, message) => {
    const { rows, errors } = await readSheet(textRow(2, '甲', type, kind, state));
    expect({ rows, errors }).toEqual({
      rows: [],
      errors: [{ row: 2, message: expect.stringContaining(message) }],
    });
  });

  test('every label of a type that a screen shows is understood, and that one showed earlier', async () => {
    const labels = [
      ...ENTITY_TYPE_CHOICES.map(({ label }) => label),
      '机构',
      '公司/机构',
      '身份证',
      '网站 URL',
    ];
    // The four labels taken out here are not put to the reader, so the test claims nothing about
    // them.
    const texts = labels.filter((label) => !['印章', '人脸', '手写签名', '二维码/条码'].includes(label));
    // The white list is the strict side: on the black list an unknown type would pass as "other"
    // and hide a label that isn't understood.
    const { errors } = await readSheet(
      texts.map((label, index) => textRow(index + 2, '甲', label, '白名单')).join(''),
    );
    expect(errors).toEqual([]);
  });

  test('what can’t be a rule is named by its row', async () => {
    // Two runs make up one string, 张三; the phonetic text beside them must not be added.
    const strings = '<sst><si><r><t>张</t></r><r><t>三</t></r><rPh><t>zhang</t></rPh></si></sst>';
    const rest = (row: number) =>
      `<c r="B${row}" t="str"><v>姓名</v></c><c r="C${row}" t="str"><v>黑名单</v></c>`;
    // Row 2 takes its text from the shared strings and its state from a boolean. Row 5 points to
    // string 7 of a list that has one. Row 8 is a formula, of which the stored result counts.
    const { rows, errors } = await readSheet(
      [
        '<row r="2"><c r="A2" t="s"><v>0</v></c>',
        rest(2),
        '<c r="D2" t="b"><v>0</v></c></row>',
        `<row r="3"><c r="A3" t="e"><f>甲!A1</f><v>#REF!</v></c>${rest(3)}</row>`,
        `<row r="4"><c r="A4"><v>6.22202123456789E+18</v></c>${rest(4)}</row>`,
        `<row r="5"><c r="A5" t="s"><v>7</v></c>${rest(5)}</row>`,
        '<row r="6"><c r="A6" s="1"/></row>',
        `<row><c r="A7"><v>无行号</v></c>${rest(7)}</row>`,
        `<row r="8"><c r="A8"><f>B1</f><v>13800138000</v></c>${rest(8)}</row>`,
        // As many programs write every number.
        `<row r="9"><c r="A9"><v>1.3800138001E10</v></c>${rest(9)}</row>`,
      ].join(''),
      { 'xl/sharedStrings.xml': strings },
    );
    // Row 6 has no text and the row after it has no number, so neither shows up here or among the
    // errors.
    expect(rows.map(({ row, pattern, enabled }) => [row, pattern, enabled])).toEqual([
      [2, '张三', false],
      [8, '13800138000', true],
      [9, '13800138001', true],
    ]);
    const invalid = '请填写敏感信息内容、实体类型和名单类型';
    expect(errors).toEqual([
      { row: 3, message: invalid },
      { row: 4, message: expect.stringContaining('末尾数字已丢失') },
      { row: 5, message: invalid },
    ]);
    // Row 0 stands for the workbook as a whole, since sheet rows count from 1.
    expect(await readRuleWorkbook(writeZip({ 'xl/workbook.xml': '<workbook/>' }))).toEqual({
      rows: [],
      errors: [{ row: 0, message: '未找到第一个工作表' }],
    });
  });

  test('each line of a cell is a rule, and a text that was found across a line end stays one', async () => {
    const texts = async (file: Promise<{ rows: { pattern: string }[] }>) =>
      (await file).rows.map(({ pattern }) => pattern);
    // The line end and the tab both separate texts, so one row gives three rules with the same
    // type and kind.
    expect(await texts(readSheet(textRow(2, '甲公司&#10;乙公司\t丙公司', '单位', '黑名单')))).toEqual([
      '甲公司',
      '乙公司',
      '丙公司',
    ]);
    const path = join(folder, 'wrapped.xlsx');
    // Writing turns the line end into a space; otherwise reading would split the name into two
    // rules.
    writeFileSync(path, await createRuleWorkbook({ name: '甲', entries: [entry('青禾贸易\n有限公司')] }));
    expect(await texts(readRuleWorkbook(path))).toEqual(['青禾贸易 有限公司']);
  });

  // A case holds the first row, the patterns expected and, where there are any, the rows with
  // errors. 名称 | 单位 | 黑/白名单 is a heading because the last cell names both lists, while 甲公司 | 单位 |
  // 黑名单 | 待定 is a rule with a mistake.
  test.each([
    [
      ['甲公司', '单位', '黑名单'],
      ['甲公司', '乙公司'],
    ],
    [
      ['星河计划', '项目名称', '脱敏', '启用'],
      ['星河计划', '乙公司'],
    ],
    [['内容', '类型', '黑名单'], ['乙公司']],
    [['内容', '分类', '黑名单'], ['乙公司']],
    [['关键词', '种类', '脱敏'], ['乙公司']],
    [['名称', '单位', '名单'], ['乙公司']],
    [['名称', '单位', '黑/白名单'], ['乙公司']],
    [['甲公司', '单位', '黑名单', '待定'], ['乙公司'], [1]],
    [['甲公司', '', '白名单'], ['乙公司'], [1]],
  ])('the first row counts where it is a rule: %s', async (first, expected, mistakes = []) => {
    const { rows, errors } = await readSheet(textRow(1, ...first) + textRow(2, '乙公司', '单位', '黑名单'));
    expect([rows.map(({ pattern }) => pattern), errors.map(({ row }) => row)]).toEqual([expected, mistakes]);
  });

  test('thousands of rows are read', async () => {
    const data = Array.from({ length: 20_000 }, (_, index) =>
      textRow(index + 2, `客户${index}`, '姓名', '黑名单'),
    );
    // Index 19999 stands in row 20001, as the data begins in row 2.
    expect((await readSheet(data.join(''))).rows.at(-1)).toMatchObject({ row: 20_001, pattern: '客户19999' });
  });
});

test('a workbook that means harm is refused with a sentence for the user', async () => {
  const entity = '<!DOCTYPE x [<!ENTITY e SYSTEM "file:///etc/passwd">]>';
  const sheetOf = (start: string) => `${start}<worksheet><sheetData/></worksheet>`;
  await expect(readRuleWorkbook(writeZip({ [SHEET]: sheetOf(entity) }))).rejects.toThrow('另存为 .xlsx');
  await expect(readRuleWorkbook(writeZip({ [SHEET]: '<worksheet><row>' }))).rejects.toThrow('另存为 .xlsx');

  // 65 MiB of spaces is just over the reader's limit of 64 MiB, yet packs into a small file. The
  // size in the directory is enough to refuse it.
  const bomb = writeZip({ [SHEET]: sheetOf(' '.repeat(65 * 1024 * 1024)) });
  await expect(readRuleWorkbook(bomb)).rejects.toThrow('异常庞大');
  // The same content under a size that it doesn't have: the reader stops there.
  const bytes = readFileSync(bomb);
  // In a ZIP directory record, which starts with this signature, the unpacked size stands at
  // offset 24. With 1000 there the check of the stated size passes, and the failure has to come
  // from unpacking.
  bytes.writeUInt32LE(1000, bytes.indexOf('PK\u0001\u0002') + 24);
  writeFileSync(bomb, bytes);
  await expect(readRuleWorkbook(bomb)).rejects.toThrow('另存为 .xlsx');

  // Plain text under the name of a workbook isn't a ZIP file at all.
  writeFileSync(bomb, '敏感信息内容,实体类型');
  await expect(readRuleWorkbook(bomb)).rejects.toThrow('另存为 .xlsx');
});

test('a list gives its workbook a name that every system takes', () => {
  // The second name consists of control characters only, so nothing is left and the default name
  // steps in.
  expect(['a/b:c', '\u0001\n', '客户 甲'].map(workbookFileName)).toEqual([
    'a_b_c.xlsx',
    '黑白名单.xlsx',
    '客户 甲.xlsx',
  ]);
});
