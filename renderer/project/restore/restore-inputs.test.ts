import { expect, test } from 'vitest';
import type { ListedPseudonymTable } from '#shared/pseudonym-table.ts';
import { pickDefaultMappingTable, restoredPathIn } from './restore-inputs.ts';

const TABLES = [
  { filePath: 'old', tsForSort: 1, scope: 'single', sourceFiles: ['D:\\案\\合同.DOCX'] },
  { filePath: 'batch', tsForSort: 2, scope: 'project', sourceFiles: ['起诉状.docx', '假名化.md'] },
  { filePath: 'new', tsForSort: 3, scope: 'single', sourceFiles: ['合同2.docx'] },
] as ListedPseudonymTable[];

const renamed = (filePath: string, source: string, outputName: string) =>
  ({
    ...{ filePath, tsForSort: 0, scope: 'single', sourceFiles: [source] },
    meta: { outputNames: { [source]: outputName } },
  }) as unknown as ListedPseudonymTable;

test.each([
  [['/tmp/合同_已回填_遮罩假名化.docx'], 'old new batch', true],
  [['起诉状（修改稿）.md'], 'batch new old', true],
  [['判决书.docx'], 'new batch old', false],
  [['合同.docx', '合同2.docx'], 'batch', false],
])('the tables for %j', (paths, order, isMatched) => {
  const choice = pickDefaultMappingTable(TABLES, paths);
  expect(choice.candidates.map(({ filePath }) => filePath).join(' ')).toBe(order);
  expect(choice.isMatched).toBe(isMatched);
});

test('a copy that was not named after its source still leads to its table, unless it may be of several', () => {
  const tables = [
    renamed('wang', '王丽华意见.docx', '【姓名001】意见.docx'),
    renamed('li', '李敏意见.docx', '【姓名001】意见.docx'),
    renamed('zhao', '赵敏合同.docx', '赵＊＊合同.docx'),
  ];
  const choiceFor = (path: string) => pickDefaultMappingTable([...TABLES, ...tables], [path]);
  expect(choiceFor('赵＊＊合同_已脱敏 (2).docx')).toMatchObject({
    isMatched: true,
    candidates: [{ filePath: 'zhao' }, {}, {}, {}, {}, {}],
  });
  expect(choiceFor('【姓名001】意见_已脱敏.docx')).toMatchObject({ isMatched: false });
});

test.each([
  ['D:\\出\\', '报告.第二稿.docx', 'D:\\出\\报告.第二稿_已回填.docx'],
  ['/出', '.env', '/出/.env_已回填'],
])('in %s, %s comes back as %s', (folder, name, path) => {
  expect(restoredPathIn(folder, name)).toBe(path);
});
