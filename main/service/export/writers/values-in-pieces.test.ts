// A value that blanks or a line end divide is hidden whole in every kind of file, in its text as in its tables. Each
// place has a file of its own, so that no finding helps another. The name model is the real one.
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { ApplySuccess } from '#bridge/contract/export.ts';
import { setUserDataPath } from '#main/base/paths.ts';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { DETECTION_RUNS, detectOnly } from '#main/service/detection/detect-request.ts';
import { SourceRegistry } from '#main/service/sources/source-registry.ts';
import { writeTableOutput } from '#main/tables/output/write-output.ts';
import { detectExcelEntities } from '#main/tables/recognition/detect-table.ts';
import { openTablePackage } from '#main/tables/table-package.ts';
import type { AppPage } from '#platform/types.ts';
import { entriesWith, makeDocx, paragraph, run, table } from '#tests/helpers/documents/docx-fixtures.ts';
import { createTestTables } from '#tests/helpers/documents/pseudonym-tables.ts';
import { workbookOf } from '#tests/helpers/documents/xlsx-fixtures.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { applyDocument } from '../apply-request.ts';
import { exportRoads } from '../export-roads.ts';

/** Each place writes the line ends in its own way. */
const VALUES = [
  { type: 'name_cn', label: '姓名', value: '詹　烁' },
  { type: 'id_card', label: '身份证号码', value: '360103 19840227 3515' },
  { type: 'phone', label: '联系电话', value: '13970\n846215' },
  { type: 'bank_card', label: '银行账号', value: '621700206\n0018473526' },
  { type: 'uscc', label: '统一社会信用代码', value: '91360103M\nA5K7R2H8L' },
  { type: 'plate_cn', label: '车牌号', value: '赣A·\n6K382' },
  { type: 'contract_amount', label: '借款金额', value: '柒万肆仟\n贰佰元叁角伍分' },
  { type: 'org_name', label: '开票单位', value: '南昌屹桦\n机械有限公司' },
];
/** Short ones: a value of which only a part was hidden has to show. */
const PIECES = VALUES.flatMap(({ value }) => value.match(/[A-Z\d]{4}|\p{Script=Han}{1,2}/gu)!);
const HARMLESS = '双方应当妥善保管材料。';
const SENTENCES = VALUES.map(({ label, value }) => `${label}：${value}，以上属实。`);
const ROWS = [['项目', '内容'], ...VALUES.map(({ label, value }) => [label, value]), ['备注', HARMLESS]];

afterAll(disposeNerService);

async function maskedDocument(fileName: string, content: string | Uint8Array): Promise<Buffer> {
  const folder = await temporaryFolder();
  setUserDataPath(join(folder, 'data'));
  const state = serviceStateWith({ registry: new SourceRegistry({ rootPath: join(folder, 'sources') }) });
  const page = { id: 1, send: () => undefined } as unknown as AppPage;
  const filePath = join(folder, fileName);
  await writeFile(filePath, content);
  const { sourceRef } = await state.registry.register({ filePath });
  const found = (await detectOnly(state, page, { sourceRef }, DETECTION_RUNS)) as DetectOnlyResult;
  const matches = found.matches.map((match) => ({ ...match, masked: '*'.repeat(match.original.length) }));
  const roads = exportRoads(state, (await createTestTables({ password: null })).tables);
  const request = { sourceRef, matches, outputDir: join(folder, 'output') };
  const answer = (await applyDocument(page, request, state, roads)) as ApplySuccess;
  expect(answer).toMatchObject({ success: true });
  return readFile(answer.outputPath);
}

async function maskedWorkbook(rows: string[][]): Promise<Buffer> {
  const cell = (text: string) => `<c t="inlineStr"><is><t>${text}</t></is></c>`;
  const xml = rows.map((row) => `<row>${row.map(cell).join('')}</row>`).join('');
  const source = await openTablePackage('a.xlsx', workbookOf({ rows: xml }));
  const engine = await serviceStateWith().engines.forTask();
  const types = VALUES.map(({ type }) => type);
  const found = await detectExcelEntities(source.book, types, (text) =>
    engine.processTextInput(text, 'a.xlsx'),
  );
  const path = join(await temporaryFolder(), 'out.xlsx');
  const marks = found.map((entity) => ({ ...entity, replacement: '***' }));
  await writeTableOutput(source, path, marks, 'xlsx', true);
  return readFile(path);
}

const maskedWord = (...body: string[]) => maskedDocument('a.docx', makeDocx({ body }));
const wordLines = (text: string) => paragraph(run(text).replace('\n', '</w:t><w:br/><w:t>'));
const wordCells = (row: string[]) => row.map((text) => text.split('\n'));
const maskedMarkdown = (...blocks: string[]) => maskedDocument('a.md', blocks.join('\n\n'));
const markdownRow = (row: string[]) => `| ${row.join(' | ').replace('\n', '<br>')} |`;
const MARKDOWN_TABLE = [ROWS[0], ['---', '---'], ...ROWS.slice(1)].map(markdownRow).join('\n');
const COLUMNS = [0, 1].map((column) => ROWS.map((row) => row[column]));

test.each([
  ['the text of a Word file', () => maskedWord(...SENTENCES.map(wordLines), HARMLESS)],
  ['the cells of a Word file', () => maskedWord(table(...ROWS.map(wordCells)))],
  ['the text of a Markdown file', () => maskedMarkdown(...SENTENCES, HARMLESS)],
  ['the cells of a Markdown file', () => maskedMarkdown(MARKDOWN_TABLE)],
  ['the columns of a spreadsheet', () => maskedWorkbook(COLUMNS)],
])('no piece of a value stays readable in %s', async (_, write) => {
  const written = await write();
  const isPackage = written.subarray(0, 2).toString() === 'PK';
  const holds = (text: string) =>
    isPackage ? entriesWith(text, written).length > 0 : written.includes(text);
  expect(PIECES.filter(holds)).toEqual([]);
  expect(holds(HARMLESS)).toBe(true);
});
