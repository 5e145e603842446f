import { afterEach, expect, test } from 'vitest';
import { setNerService } from '#main/engine/ner/ner-service.ts';
import { tableOf, useNameModel, useNoNameModel } from '#tests/helpers/documents/tables.ts';
import { labelReader } from '../table-labels.ts';
import type { TableCell } from '../word/docx-tables.ts';
import { detectNerTableCellEntities, fixNerOrgSpanInCell, type NerCellOptions } from './ner-cells.ts';

afterEach(() => setNerService(undefined));

const detect = (cells: TableCell[], options?: NerCellOptions) =>
  detectNerTableCellEntities(cells, 'docx', labelReader(), options);

test('a row is read as a sentence, and what the model finds goes back to its cell', async () => {
  const readings = useNameModel({ name_cn: ['张三'], org_name: ['某某科技'] });
  const cells = tableOf([
    ['姓名', '张三', '电话', '13800138000'],
    ['公司名称', '某某科技有限公司（"乙方"）', '联系人', '董事'],
  ]);
  const progress: number[][] = [];
  const matches = await detect(cells, { onProgress: (done, total) => progress.push([done, total]) });
  expect(readings[0]).toBe('表格第1项，第1行：姓名：张三；电话：13800138000；');
  expect(progress).toEqual([
    [1, 2],
    [2, 2],
  ]);
  const common = {
    source: 'table_context_ner_docx',
    region: 'table',
    tableId: 0,
    colIndex: 1,
    cellTextStart: 0,
  };
  expect(matches).toMatchObject([
    {
      type: 'name_cn',
      original: '张三',
      confidence: 0.9,
      meta: { ...common, rowIndex: 0, cellTextEnd: 2, label: '姓名', contextId: 'table-0-row-0-part-0' },
    },
    // The model stopped before the legal form.
    { type: 'org_name', original: '某某科技有限公司', meta: { ...common, rowIndex: 1, cellTextEnd: 8 } },
  ]);
});

test('no name in Latin letters ends inside a word', async () => {
  useNameModel({ name_cn: ['Robert L'] });
  const [match] = await detect(tableOf([['姓名', '张三', '英文名', 'Robert Lin']]));
  expect(match.original).toBe('Robert Lin');
});

test('only rows that can hold a name are read, in pieces that the model can hold', async () => {
  const readings = useNameModel({});
  const header = ['姓名', '联系电话', '地址'];
  await detect(tableOf([header, ['张三', '1', '无']]), { confirmedSemanticCellKeys: new Set(['0:1:0']) });
  await detect(tableOf([['本公司', '指', '某某科技有限公司']]));
  await detect(tableOf([['数量', '12', '3套']]));
  expect(readings).toEqual([]);

  await detect(tableOf([['某某', '指', '某某科技有限公司']]));
  expect(readings.splice(0)).toEqual(['表格第1项，第1行：机构简称：某某；机构全称：某某科技有限公司；']);

  await detect(tableOf([Array.from({ length: 30 }, (_, index) => `第${index}某某科技股份有限公司`)]));
  expect(readings.length).toBeGreaterThan(1);
  expect(Math.max(...readings.map((text) => text.length))).toBeLessThanOrEqual(420);
  expect(readings.join('').match(/某某科技/g)).toHaveLength(30);
});

test('an address that goes on in the next row is found in both cells', async () => {
  useNameModel({ address: ['深圳市南山区深南大道某路1号'] });
  const cells = tableOf([
    ['名称', '住所'],
    ['甲', '深圳市南山区深南大道某路'],
    ['', '1号'],
  ]);
  const parts = (await detect(cells)).filter(({ meta }) => meta.continuationParts === 2);
  expect(parts.map(({ original, meta }) => [original, meta.rowIndex, meta.continuationPart])).toEqual([
    ['深圳市南山区深南大道某路', 1, 1],
    ['1号', 2, 2],
  ]);
});

test('a model that is missing or fails ends the detection', async () => {
  const rows = Array.from({ length: 20 }, (_, index) => ['姓名', index === 3 ? '李四' : '张三']);
  useNoNameModel();
  await expect(detect(tableOf(rows))).rejects.toThrow('NER');
  const readings = useNameModel({}, { failsOn: '李四' });
  await expect(detect(tableOf(rows))).rejects.toThrow('model failed');
  expect(readings.length).toBeLessThan(8);
});

test.each([
  ['某某有限公司(以下简称甲)', 0, 13, '某某有限公司'],
  ['乙方某某科技有限公司', 2, 6, '某某科技有限公司'],
  ['某某，科技有限公司', 0, 2, '某某'],
  [' 某某集团 ', 0, 6, '某某集团'],
  ['某某中心(有限合伙)、乙公司', 0, 4, '某某中心(有限合伙)'],
  ['某某中心(有限合伙)(以下简称甲)', 0, 17, '某某中心(有限合伙)'],
])('in %s the organisation at %i to %i is %s', (text, start, end, expected) => {
  const found = fixNerOrgSpanInCell(text, start, end);
  expect(found.text).toBe(expected);
  expect(text.slice(found.start, found.end)).toBe(expected);
});

test.each([
  [0.99, ['科瓦列夫斯基']],
  [0.9, []],
])('the shape of a name in a cell counts only where the model is unsure: %f', async (score, names) => {
  useNameModel({ name_cn: ['科瓦列夫斯基'] }, { score });
  const matches = await detect(tableOf([['公司名称', '远帆船务有限公司科瓦列夫斯基']]));
  expect(matches.map(({ original }) => original)).toEqual(names);
});
