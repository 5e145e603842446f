/*
 * Cells and a body text go in, exclusions with places in that body come out, and matches placed by
 * hand are then filtered against them. A cell is found in the body only as whole lines or as a
 * stretch between tabs, so the bodies here are laid out that way. An exclusion alone drops
 * nothing: the type, place and source of a match decide as well.
 */
import { expect, test } from 'vitest';
import { tableOf } from '#tests/helpers/documents/tables.ts';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { detectDocxNonAmountNumericCells, dropAmountsInsideExclusions } from './amount-exclusions.ts';

test('numbers of a table that are no money take no amount of the text chain', () => {
  // The first 12,000 is a part of a sum.
  const body = '总价3,612,000元\n品名\t数量\n钢板\t12,000\n铁板\t13,000';
  // The body lacks 99,999, so that cell has no place and gives no exclusion; the rows after it are
  // still found.
  const cells = tableOf([
    ['品名', '数量'],
    ['不在正文', '99,999'],
    ['钢板', '12,000'],
    ['铁板', '13,000'],
  ]);
  const exclusions = detectDocxNonAmountNumericCells(cells, body);
  const numbers = exclusions.filter(({ type }) => type === 'contract_amount');
  expect(numbers.map(({ position }) => position.start)).toEqual([
    body.lastIndexOf('12,000'),
    body.indexOf('13,000'),
  ]);
  // The last amount lies on an excluded cell too, and stays because of its source alone.
  const amounts = [
    matchAt('contract_amount', '3,612,000元', 2),
    matchAt('contract_amount', '12,000', body.lastIndexOf('12,000')),
    matchAt('contract_amount', '13,000', body.indexOf('13,000'), { source: 'table_financial_amount_docx' }),
  ];
  expect(dropAmountsInsideExclusions(amounts, exclusions)).toEqual([amounts[0], amounts[2]]);
  // Nobody is called 钢板 where goods are listed.
  const names = [
    matchAt('name_cn', '钢板', body.indexOf('钢板')),
    matchAt('name_cn', '品名', body.indexOf('品名')),
  ];
  expect(dropAmountsInsideExclusions(names, exclusions)).toEqual([names[1]]);
});

test('the heading of another table excludes nothing', () => {
  const body = '海棠\t35,000';
  // Borrowed headings are removed before the search for exclusions, so 数量 can't turn 35,000 into a
  // mere quantity.
  const headingsAbove = tableOf([['品名', '数量']]).map((cell) => ({ ...cell, rowIndex: -1 }));
  const cells = tableOf([['海棠', '35,000']]).map((cell) => ({ ...cell, headingsAbove }));
  expect(detectDocxNonAmountNumericCells(cells, body)).toEqual([]);
});

test('words that a column lists are neither people nor firms', () => {
  const rows = [
    ['姓名', '爱好', '职务'],
    ['沈青', '跑步 游泳 美剧', '设计院院长，教授级高工'],
    ['李知秋', '青禾合唱团领唱', '北大教授'],
    ['莫远山', '和石磊下棋', '经理'],
  ];
  const body = rows.flat().join('\n');
  // Listed words are judged by heading and cell text, not by the type of the match: of 14 matches
  // six stay.
  const found = ['游泳', '美剧', '设计院', '高工', '青禾合唱团', '北大', '石磊'].flatMap((text) =>
    ['name_cn', 'org_name'].map((type) => matchAt(type, text, body.indexOf(text))),
  );
  const kept = dropAmountsInsideExclusions(found, detectDocxNonAmountNumericCells(tableOf(rows), body));
  expect(kept.map(({ type, original }) => `${type} ${original}`)).toEqual([
    'name_cn 青禾合唱团',
    'org_name 青禾合唱团',
    // Somebody may be called as a school is.
    'name_cn 北大',
    'org_name 北大',
    'name_cn 石磊',
    'org_name 石磊',
  ]);
});
