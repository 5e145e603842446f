import { describe, expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import {
  clipMatchToTableCell,
  constrainMatchesToTableCells,
  isMatchInsideTableCell,
} from '../cells/cell-bounds.ts';
import { mergeVisualTableMatches } from './visual-merge.ts';
import type { VisualTableCell } from './visual-table-records.ts';

const box = (x: number, y = 100, width = 40, height = 10): Rect => ({ x, y, width, height });

function found(type: string, original: string, bbox?: Rect, fields: Partial<PIIMatch> = {}): PIIMatch {
  const { meta, ...own } = fields;
  return {
    type,
    original,
    masked: '*',
    position: { start: 10, end: 10 + original.length },
    confidence: 0.9,
    pageNumber: 1,
    ...(bbox && { bbox }),
    ...own,
    meta: { source: 'role_line', ...meta },
  };
}

const inTable = (type: string, original: string, bbox?: Rect, meta: PIIMatch['meta'] = {}) =>
  found(type, original, bbox, { meta: { source: 'table_engine_image', visualTable: true, ...meta } });

const merge = (text: PIIMatch[], matches: PIIMatch[], amountExclusions: PIIMatch[] = []) =>
  mergeVisualTableMatches(text, { matches, amountExclusions });

describe('merging text and table matches', () => {
  it('takes the place from the table and the origin from the text', () => {
    const text = found('contract_amount', '(1,000)', box(50), {
      confidence: 0.7,
      meta: {
        detectionSource: 'ner_direct',
        textAnchorStatus: 'exact',
        ner: { supported: true },
        bboxes: [box(50)],
      },
    });
    const table = inTable('contract_amount', '-1000', box(60), {
      textAnchorStatus: 'bbox-only',
      rowIndex: 4,
    });
    const { matches, suppressedCount } = merge([text], [table]);
    expect(suppressedCount).toBe(0);
    expect(matches).toEqual([
      {
        ...text,
        bbox: box(60),
        confidence: 0.9,
        meta: {
          source: 'ner_direct',
          detectionSource: 'ner_direct',
          textAnchorStatus: 'exact',
          ner: { supported: true },
          visualTable: true,
          rowIndex: 4,
          geometrySource: 'table_engine_image',
          duplicateSources: ['role_line', 'table_engine_image'],
        },
      },
    ]);
  });

  it.each<[string, PIIMatch, PIIMatch, number]>([
    ['boxes elsewhere', found('org_name', '甲公司', box(50)), inTable('org_name', '甲公司', box(200)), 2],
    [
      'another page',
      found('org_name', '甲公司', box(50), { pageNumber: 2 }),
      inTable('org_name', '甲公司', box(50)),
      2,
    ],
    ['another type', found('name_cn', '甲公司', box(50)), inTable('org_name', '甲公司', box(50)), 2],
    [
      'no box but one place in the text',
      found('org_name', '甲 公司'),
      inTable('org_name', '甲公司', box(50)),
      1,
    ],
  ])('with %s', (_name, text, table, count) => {
    expect(merge([text], [table]).matches).toHaveLength(count);
  });

  it.each([
    ['website_url', 'www.example.com', 'ionwww.example.com'],
    ['email', 'a@example.com', 'a@example.com\nNHK'],
    ['cert_no', '01234567', '01234567 2020'],
  ])('a %s %s that runs on in the table is none', (type, value, read) => {
    const text = found(type, value, box(50));
    expect(merge([text], [inTable(type, read, box(50))]).matches).toEqual([text]);
    expect(merge([], [inTable(type, read, box(50))]).matches).toHaveLength(1);
  });

  const defined = { glossaryEvidence: { confirmedByDefinition: true } };
  const address = { matchMode: 'explicit_address_field' };
  const registration = {
    exclusion: true,
    reason: 'registration_column',
    tableCellBBox: box(45, 95, 100, 20),
  };
  const area = { exclusion: true, reason: 'area_measurement', tableCellBBox: box(45, 95, 100, 20) };
  it.each<[string, PIIMatch, PIIMatch, boolean]>([
    [
      'a person in a defined company',
      found('name_cn', '张三', box(50)),
      inTable('org_name', '张三科技', box(45, 100, 90), defined),
      true,
    ],
    [
      'the same name elsewhere',
      found('name_cn', '张三', box(400)),
      inTable('org_name', '张三科技', box(45, 100, 90), defined),
      false,
    ],
    [
      'a person in a mere company',
      found('name_cn', '张三', box(50)),
      inTable('org_name', '张三科技', box(45, 100, 90)),
      false,
    ],
    [
      'an address that runs on',
      found('address', '深圳市一路1号张三', box(50)),
      inTable('address', '深圳市一路1号', box(50), address),
      true,
    ],
    [
      'an account in a patent number',
      found('bank_card', '201810123456', box(50)),
      inTable('patent_no', 'ZL201810123456.7', box(45, 100, 90)),
      true,
    ],
    [
      'an account in a register',
      found('bank_card', '20181012', box(60)),
      inTable('bank_card', '20181012', box(500), registration),
      true,
    ],
    [
      'an area taken for an amount',
      found('contract_amount', '1,200', box(60)),
      inTable('contract_amount', '1200', box(500), area),
      true,
    ],
    [
      'an amount like an area elsewhere',
      found('contract_amount', '1,200', box(600)),
      inTable('contract_amount', '1200', box(500), area),
      false,
    ],
    [
      'a part of a table amount',
      found('contract_amount', '200', box(60)),
      inTable('contract_amount', '1,200', box(500)),
      true,
    ],
  ])('judges %s by the table', (_name, text, table, isSuppressed) => {
    const result = table.meta.exclusion ? merge([text], [], [table]) : merge([text], [table]);
    expect(result.suppressedCount).toBe(isSuppressed ? 1 : 0);
  });

  it('keeps the unit of a sum covered that only this unit tells', () => {
    const text = found('contract_amount', '35.6 万元', box(50));
    const table = inTable('contract_amount', '35.6', box(50), { hasUnitBeside: true });
    expect(merge([text], [table]).matches).toEqual([text]);
    expect(merge([], [table]).matches).toEqual([table]);
  });

  it('takes one name on every page', () => {
    const many = Array.from({ length: 20_000 }, (_, index) =>
      found('org_name', '甲公司', box(50, (index % 20) * 20), { pageNumber: 1 + Math.floor(index / 20) }),
    );
    expect(merge(many, []).matches).toHaveLength(20_000);
  });
});

/** Two rows of cells, each 100 wide and 20 high. */
function cellsOf(texts: readonly string[], pageNumber = 1): VisualTableCell[] {
  return texts.map((text, index) => ({
    source: 'pdf-native',
    tableId: 0,
    pageNumber,
    rowIndex: index >> 1,
    colIndex: index % 2,
    rowSpan: 1,
    colSpan: 1,
    text,
    bbox: box((index % 2) * 100, (index >> 1) * 20, 100, 20),
    tokenIds: [],
    structureConfidence: 1,
  }));
}

describe('bounding matches by cells', () => {
  it.each<[string, Rect, boolean]>([
    ['a box in the cell', box(10, 5, 50), true],
    ['a box one unit into the cell', box(99, 5, 50), false],
    ['a box with hardly any of its area in the cell', box(98, 5, 500), false],
    ['a box mostly above the cell', box(10, -6, 50), false],
  ])('tells whether %s lies inside', (_name, rect, isInside) => {
    expect(isMatchInsideTableCell(rect, cellsOf(['甲'])[0])).toBe(isInside);
  });

  it('clips a match to the cell that holds its text', () => {
    const match = found('name_cn', '张三', box(60, 5, 80));
    const { matches, constrainedCount } = constrainMatchesToTableCells([match], cellsOf(['李四', '张 三']));
    expect(constrainedCount).toBe(1);
    expect(matches[0]).toMatchObject({
      bbox: box(100, 5),
      position: match.position,
      meta: {
        tableBoundaryStatus: 'constrained',
        tableCellBBox: { x: 100, pageNumber: 1 },
        bbox: box(100, 5),
      },
    });
    const twoLines = found('name_cn', '张三', undefined, { bboxes: [box(60, 5, 80), box(60, 25, 80)] });
    expect(
      clipMatchToTableCell(twoLines, { bbox: box(100, 0, 100, 40), pageNumber: 1 })!.bboxes,
    ).toHaveLength(2);
    expect(clipMatchToTableCell(match, { bbox: box(300, 0, 100, 40), pageNumber: 1 })).toBeUndefined();
  });

  it('keeps a match that no single cell holds, unless each cell has its part of it', () => {
    const [surname, name] = [found('name_cn', '张', box(85, 5, 15)), found('name_cn', '三', box(100, 5, 15))];
    const whole = found('name_cn', '张　三', box(85, 5, 30));
    const cells = cellsOf(['被告：张', '三，男']);
    const boundOf = (...matches: PIIMatch[]) => constrainMatchesToTableCells(matches, cells).matches;
    expect(boundOf(whole, surname)).toEqual([whole, surname]);
    expect(boundOf(whole, surname, name)).toEqual([surname, name]);

    const account = found('bank_card', '6222029083016613181', box(0, 5, 100));
    const intoRemark = found('bank_card', '6222029083016613181 已经', box(0, 5, 140));
    const row = cellsOf(['6222029083016613181', '已经核对']);
    expect(constrainMatchesToTableCells([account, intoRemark], row).matches).toEqual([account]);
  });

  it('keeps a name that wraps between two lines that were taken for cells', () => {
    const [first] = cellsOf(['本院查明，原告欧阳']);
    const second = {
      ...first,
      text: '建国已经到庭。',
      rowIndex: first.rowIndex + 1,
      bbox: box(0, 20, 100, 20),
    };
    const name = found('name_cn', '欧阳\n建国', undefined, { bboxes: [box(80, 5, 20), box(0, 25, 20)] });
    expect(constrainMatchesToTableCells([name], [first, second]).matches).toEqual([name]);
  });

  it('drops what a proven match or the kind of a company contradicts', () => {
    const cells = cellsOf(['住所', '深圳市南山区一路1号', '企业类型', '有限责任公司']);
    const whole = inTable('address', '深圳市南山区一路1号', box(105, 5, 90), {
      matchMode: 'explicit_address_field',
      tableCellBBox: { ...box(100, 0, 100, 20), pageNumber: 1 },
    });
    const company = inTable('org_name', '张三科技公司', box(105, 45, 90), {
      glossaryEvidence: { confirmedByDefinition: true },
    });
    const contradicted = [
      found('address', '深圳市南山区', box(105, 5, 50)),
      found('name_cn', '张三', box(105, 45, 20)),
      found('org_name', '有限责任公司', box(105, 25, 60)),
    ];
    const elsewhere = found('name_cn', '张三', box(305, 45, 20));
    const result = constrainMatchesToTableCells([whole, ...contradicted, company, elsewhere], cells);
    expect(result).toEqual({ matches: [whole, company, elsewhere], constrainedCount: 0, suppressedCount: 3 });
  });
});
