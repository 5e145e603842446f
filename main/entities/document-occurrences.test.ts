import { describe, expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  addedDocumentEntityOccurrences,
  completeDocumentEntityOccurrences,
  type DocumentEntityRegistry,
  findEmailOccurrenceForPosition,
  remapDocumentEntityReplacesSpans,
  translateDocumentEntityReplacesSpans,
} from './document-occurrences.ts';

function match(type: string, text: string, original: string, extra: Partial<PIIMatch> = {}): PIIMatch {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return {
    type,
    original,
    masked: '**',
    position,
    confidence: 0.95,
    meta: { source: 'role_line' },
    ...extra,
  };
}

function added(text: string, seeds: PIIMatch[]): string[] {
  const completed = completeDocumentEntityOccurrences(text, seeds);
  expect(completed.every(({ meta }) => meta.documentOccurrenceReconciled)).toBe(true);
  return addedDocumentEntityOccurrences(seeds, completed).map(({ original }) => original);
}

describe('completeDocumentEntityOccurrences', () => {
  it('hides an entity wherever its text stands whole', () => {
    const cases: [type: string, seed: string, text: string, ...added: string[]][] = [
      ['org_name', '某某有限公司', '某某有限公司，某某有\n  限公司，某某有     限公司', '某某有\n  限公司'],
      // The end of a page, which two short texts may have between them by chance.
      ['address', '文三路188号', '文三路188号，住文三路\n\n188号'],
      ['address', '杭州市文三路188号', '杭州市文三路188号，住杭州市文三\n\n路188号', '杭州市文三\n\n路188号'],
      ['phone', '87654321', '87654321，187654321，876543210，87654321', '87654321'],
      ['uscc', '91420100MA4K1XYZ0A', '91420100MA4K1XYZ0A，91420100MA4K1XYZ0A11', '91420100MA4K1XYZ0A'],
      ['bank_card', '(2023)', '储蓄卡(2023)，(2023)京0105民初1号，申请执行(2023)，借记卡 (2023)', '(2023)'],
      ['website_url', 'example.com', 'example.com，example.com/a，a.example.com'],
      ['contract_amount', '5000', '5000。5000。合计：5000。5000万元。15000。5000.5元', '5000', '5000'],
      [
        'org_name',
        '某某银行',
        `某某银行，《某某银行借款合同》，《某某银行史》${'。'.repeat(36)}示范文本某某银行`,
        '某某银行',
      ],
      // The full name of a firm is never only quoted.
      [
        'org_name',
        '青禾贸易有限公司',
        '青禾贸易有限公司，《青禾贸易有限公司史》，邮政编码：315000青禾贸易有限公司',
        '青禾贸易有限公司',
        '青禾贸易有限公司',
      ],
      ['name_cn', 'Moss-Rey, S.', 'Moss-Rey, S.采用此法。\n[1] Moss-Rey, S., On Sieves', 'Moss-Rey, S.'],
      ['name_cn', '张三', '张三，张三', '张三'],
      [
        'name_cn',
        '沈岚',
        '沈岚。这份材料由经办人员整理以后统一交给公司，代表又要求沈\n\n岚等人签收。沈\n\n岚山',
        '沈\n\n岚',
      ],
      ['name_cn', '高峰', '高峰，随后高峰到公司，早高峰，高峰期，高峰县', '高峰'],
      ['name_cn', '方可', '方可，签字后方可生效，甲方可续租，经双方同意，方可转让，随后方可离开', '方可'],
      ['name_cn', '章程', '章程，按公司章程办理，由章程签收', '章程'],
      // A text that speaks of the person throughout, and one that mostly has the word
      ['name_cn', '江山', '江山，江山称已付，江山说不欠，显然江山是房主', '江山', '江山', '江山'],
      ['name_cn', '方向', '方向，由方向签字，投资方向是，河流方向是', '方向'],
      ['gender', '男性', '男性，男性'],
    ];
    for (const [type, seed, text, ...expected] of cases) {
      expect(added(text, [match(type, text, seed)]), text).toEqual(expected);
    }
  });

  it('hides the whole name of a branch where only its company was found', () => {
    const text = '由澜川公司木渎店签收。为澜川公司木渎店定制，澜川公司门店数量不变。';
    const branch = match('org_name', text, '澜川公司木渎店', {
      confidence: 0.84,
      meta: { source: 'ner_direct' },
    });
    const start = text.lastIndexOf('澜川公司木');
    const company = { ...match('org_name', text, '澜川公司'), position: { start, end: start + 4 } };
    expect(added(text, [branch, company])).toContain('澜川公司木渎店');
  });

  it('hides the full name of a firm also where a sure finding covers its beginning', () => {
    const text = '青禾贸易有限公司，见南山青禾贸易有限公司';
    const ner = { type: 'org_name', score: 0.99 };
    const crossing = match('org_name', text, '南山青禾', { meta: { source: 'ner_direct', ner } });
    expect(added(text, [match('org_name', text, '青禾贸易有限公司'), crossing])).toEqual([
      '青禾贸易有限公司',
    ]);
  });

  it('hides a person whose name is a word of every contract where the text introduces him', () => {
    const text = '甲方：计划，男。项目按计划进行。\n甲方：计划\n乙方：李四';
    const byModel = (introduced: boolean) =>
      match('name_cn', text, '计划', { meta: { source: 'ner_direct', ner: { introduced } } });
    expect(added(text, [byModel(true)])).toEqual(['计划']);
    expect(added(text, [byModel(false)])).toEqual([]);
  });

  it('hides a short name of a firm that is also a word, except where nothing but the word is meant', () => {
    const text = '大地供货。甲方收到大地的货物，以大地的发票入账，春回大地。非常大地。';
    const firm = (original: string) =>
      match('org_name', text, original, {
        meta: { source: 'ner_direct', ner: { type: 'org_name', score: 0.92 } },
      });
    expect(added(text, [firm('大地')])).toHaveLength(3);
    expect(added('苏州供货，苏州市场', [{ ...firm('大地'), original: '苏州' }])).toEqual([]);
    // The model took a part of a word for a firm.
    expect(added('苏州方，苏州方言', [firm('苏州方')])).toEqual(['苏州方']);
  });

  it('replaces shorter finds of the same kind and nothing else', () => {
    const text = '张三丰。张三丰。';
    const seed = match('name_cn', text, '张三丰');
    const inner = match('name_cn', text, '张三', { position: { start: 4, end: 6 } });
    const completed = completeDocumentEntityOccurrences(text, [seed, inner]);
    expect(completed.map(({ position }) => position)).toEqual([seed.position, { start: 4, end: 7 }]);
    expect(completed[1].meta.replacesSpans).toEqual([{ start: 4, end: 6, original: '张三' }]);

    const inTable = { ...inner, meta: { visualTable: true } };
    const [, kept] = completeDocumentEntityOccurrences(text, [seed, inTable]);
    expect(kept.meta.supersededBy).toEqual({ start: 4, end: 7, original: '张三丰' });

    const byHand = { ...inner, confidence: 1, meta: { operationSource: 'manual' } };
    expect(added(text, [seed, byHand, byHand])).toEqual([]);
    expect(completeDocumentEntityOccurrences(text, [seed, byHand, { ...byHand }])).toHaveLength(3);
    expect(completeDocumentEntityOccurrences(text, [seed, { ...seed }])).toHaveLength(2);
  });

  it('leaves no part of a known name readable beside a guess that cuts it', () => {
    const text = '千惠说。大嫂千惠说。';
    const guess = match('org_name', text, '大嫂千', { confidence: 0.6, meta: { source: 'ner_direct' } });
    const completed = completeDocumentEntityOccurrences(text, [match('name_cn', text, '千惠'), guess]);
    expect(completed.map(({ original }) => original)).toEqual(['千惠', '大嫂千', '千惠']);
  });

  it('takes no piece of a longer number for a room', () => {
    const text = '3-1102。13-1102，3-11025，3-1102室';
    const completed = completeDocumentEntityOccurrences(text, [match('address', text, '3-1102')]);
    expect(completed.map(({ position }) => position.start)).toEqual([0, text.lastIndexOf('3-1102')]);
  });

  it('brings a seed with stale offsets back to where its text stands', () => {
    const text = '第一行。张三丰';
    const stale = match('name_cn', text, '张三丰', { position: { start: 0, end: 3 } });
    const completed = completeDocumentEntityOccurrences(text, [stale]);
    expect(completed.map(({ position }) => position)).toEqual([{ start: 4, end: 7 }]);
  });

  it('carries seeds from page to page', () => {
    const registry: DocumentEntityRegistry = new Map();
    const first = '张三丰';
    completeDocumentEntityOccurrences(first, [match('name_cn', first, first, { pageNumber: 1 })], {
      registry,
    });
    const [found] = completeDocumentEntityOccurrences('见张三丰', [], { registry, pageNumber: 7 });
    expect(found).toMatchObject({ pageNumber: 7, meta: { seedPageNumber: 1, seedSource: 'role_line' } });
    const canPropagateSpan = () => false;
    expect(completeDocumentEntityOccurrences('见张三丰', [], { registry, canPropagateSpan })).toEqual([]);
  });
});

it('moves the replaced spans along with their match', () => {
  const replacesSpans = [{ start: 1, end: 3, original: '张三' }];
  const found = match('name_cn', '张三丰', '张三丰', { meta: { replacesSpans } });
  expect(translateDocumentEntityReplacesSpans(found, 10).meta.replacesSpans).toEqual([
    { start: 11, end: 13, original: '张三' },
  ]);
  expect(translateDocumentEntityReplacesSpans(found, 0)).toBe(found);
  const remapped = remapDocumentEntityReplacesSpans(found, '见 张 三丰', '见张三丰', [0, 2, 4, 5]);
  expect(remapped.meta.replacesSpans).toEqual([{ start: 2, end: 5, original: '张 三' }]);
});

it('finds the e-mail address that covers a place on a line', () => {
  const line = '甲 a@b.com 乙 zha0 @ example.com，邮箱：li @ example.com';
  const found = (position: number, address?: string) => {
    const span = findEmailOccurrenceForPosition(line, position, address);
    return span && line.slice(span.start, span.end + 1);
  };
  expect(found(15, 'zhao@example.com')).toBe('zha0 @ example.com');
  expect(found(3, 'nobody@example.com')).toBe('a@b.com');
  expect(found(line.length - 3)).toBe('li @ example.com');
  expect(findEmailOccurrenceForPosition('甲乙', 0, null)).toBeNull();
});
