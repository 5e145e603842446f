import { expect, test } from 'vitest';
import { createBatchItem } from '#renderer/workbench/documents/batch-item.ts';
import type { TablePlan } from '#renderer/workbench/kinds/tables/table-plan.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import { createPartyFreeNames } from '../write/party-free-names.ts';
import { sheetNameMarksOf } from './sheet-names.ts';

const company = (original: string, masked: string) => ({
  ...{ type: 'org_name', original, masked, confidence: 1, position: { start: 0, end: 1 } },
  meta: { pseudonym: true },
});
const OWN = [company('上海恒锐机械有限公司', '【机构001】')];
const OF_OTHERS = [
  company('苏州远望贸易有限公司', '【机构001】'),
  company('8月', '【日期001】'),
  company('2024-08', '【日期002】'),
  company('138.1234.5678', '【机构001】'),
];
const TABS = ['恒锐8月工资', '远望往来', '138.1234.5678往来', '恒锐机械往来', '机械', '花名册', '2024-08'];

function itemWith(tabs: readonly string[]) {
  const item = createBatchItem({ name: 'a.xlsx', size: 1, type: '.xlsx' }, 'excel');
  const sheets = tabs.slice(1).map((name, id) => emptySheet(`${id}`, name, ''));
  const book = { sourceFingerprint: '', sheets, otherSheets: [tabs[0]], warnings: [], cellCount: 0 };
  const sourceRef = { id: 'a', fileName: 'a.xlsx' };
  Object.assign(item, { excelDocument: { sessionId: 's', fileName: 'a.xlsx', sourceRef, book } });
  return item;
}

test.each([
  [false, [], '＊＊往来', '＊＊往来'],
  [true, [], '【机构001】往来', '【机构001】往来'],
  [true, ['远望', '恒锐'], '远望往来', '【机构001】往来'],
])(
  'tabs get no pseudonym that leads elsewhere (shared table: %s), nor what stays readable: %j',
  (isShared, left, ...foreign) => {
    const item = itemWith(TABS);
    item.keptReadable = new Set(left.map((text) => `1:B2:value:0:2 ${text}`));
    const names = createPartyFreeNames([...OWN, ...OF_OTHERS]);
    const marks = sheetNameMarksOf(item, { matches: OWN } as unknown as TablePlan, names, isShared);
    const written = TABS.map((name) =>
      (marks[name] ?? []).reduceRight(
        (text, { start, end, replacement }) => text.slice(0, start) + replacement + text.slice(end),
        name,
      ),
    );
    expect(written).toEqual([
      '【机构001】8月工资',
      ...foreign,
      '【机构001】往来',
      '机械',
      '花名册',
      '2024-08',
    ]);
  },
);

test('stars for a name that several share may lead back, and not those that the user has chosen', () => {
  const matches = [
    company('上海星澜科技有限公司', '【机构001】'),
    company('苏州星澜贸易有限公司', '【机构002】'),
    company('上海恒锐机械有限公司', '【机构003】'),
    { ...company('苏州恒锐贸易有限公司', '苏州**有限公司'), meta: { pseudonym: false } },
  ];
  const names = createPartyFreeNames([...matches, company('苏州远望贸易有限公司', '【机构001】')]);
  const marks = sheetNameMarksOf(
    itemWith(['星澜8月工资', '恒锐8月工资', '远望往来']),
    { matches } as unknown as TablePlan,
    names,
    false,
  );
  const stars = { start: 0, end: 2, replacement: '＊＊' };
  expect(marks).toEqual({
    星澜8月工资: [{ ...stars, isRestorable: true }],
    恒锐8月工资: [{ ...stars, isRestorable: false }],
    远望往来: [{ ...stars, isRestorable: true }],
  });
});
