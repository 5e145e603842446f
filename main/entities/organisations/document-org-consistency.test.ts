import { describe, expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type ScannedOrgRegistry, supplementScannedOrgConsistency } from './document-org-consistency.ts';
import { collectOrgSurfaceTiers, orgPropagationContext } from './org-surface-tiers.ts';

function organisation(text: string, original: string, confidence: number, from = 0): PIIMatch {
  const start = text.indexOf(original, from);
  const position = { start, end: start + original.length };
  return { type: 'org_name', original, masked: '**', position, confidence, meta: { source: 'ner_direct' } };
}

/** Reads the pages one after another and answers what each page gained. */
function readPages(pages: { text: string; found?: [string, number][] }[]) {
  const registry: ScannedOrgRegistry = new Map();
  return pages.map(({ text, found = [] }, index) => {
    const matches = found.map(([original, confidence]) => organisation(text, original, confidence));
    const result = supplementScannedOrgConsistency(text, matches, registry, index + 1);
    return result.slice(matches.length).map(({ original, position }) => `${original}@${position.start}`);
  });
}

describe('supplementScannedOrgConsistency', () => {
  test('a full name spreads at once, its stem when a later page uses it', () => {
    const gained = readPages([
      { text: '青禾星河科技有限公司与青禾星河科技有限公司', found: [['青禾星河科技有限公司', 0.9]] },
      { text: '青禾星河科技发函' },
      { text: '青禾星河科技收函，青禾星河科技回函', found: [['青禾星河科技', 0.8]] },
      { text: '青禾星河科技未付款' },
    ]);
    expect(gained).toEqual([['青禾星河科技有限公司@11'], [], ['青禾星河科技@9'], ['青禾星河科技@0']]);
  });

  test('a short form needs two places before it spreads', () => {
    const gained = readPages([
      { text: '星河湾物流来函。星河湾物流回函', found: [['星河湾物流', 0.8]] },
      { text: '经星河湾物流确认，星河湾物流付款', found: [['星河湾物流', 0.8]] },
    ]);
    expect(gained).toEqual([[], ['星河湾物流@9']]);
  });

  test('the added match says where it comes from and seeds nothing itself', () => {
    const text = '青禾星河有限公司、青禾星河有限公司';
    const registry: ScannedOrgRegistry = new Map();
    const seed = organisation(text, '青禾星河有限公司', 0.99);
    const added = supplementScannedOrgConsistency(text, [seed], registry, 7)[1];
    expect(added).toEqual({
      type: 'org_name',
      original: '青禾星河有限公司',
      position: { start: 9, end: 17 },
      confidence: 0.95,
      pageNumber: 7,
      context: text,
      meta: {
        source: 'document_org_consistency',
        seedSource: 'ner_direct',
        seedPageNumber: 7,
        seedTier: 'full',
      },
    });
    expect(collectOrgSurfaceTiers([added]).full.size).toBe(0);
  });
});

test('the tiers tell full names, short forms and places apart', () => {
  const text = '青禾星河有限公司 某某市人民法院 青禾星河 上海浦东新区 青禾星河仓储部 本公司';
  const tiers = collectOrgSurfaceTiers([
    organisation(text, '青禾星河有限公司', 0.8),
    organisation(text, '某某市人民法院', 0.1),
    organisation(text, '青禾星河', 0.9, 20),
    organisation(text, '上海浦东新区', 0.9),
    organisation(text, '本公司', 0.9),
  ]);
  expect([...tiers.full.keys()]).toEqual(['青禾星河有限公司', '某某市人民法院']);
  expect([...tiers.directShort.keys()]).toEqual(['青禾星河']);
  expect([...tiers.derivedShort]).toEqual([['青禾星河', { confidence: 0.9, source: 'org_short_form' }]]);
});

test.each([
  ['《青禾公司买卖合同》', true],
  ['《青禾公司股东会决议》', true],
  ['《青禾公司管理办法》', false],
  ['《办法》青禾公司', true],
  ['《青禾公司', true],
  [`《${'长'.repeat(500)}青禾公司合同》`, true],
  [`请以示范文本为准${'。'.repeat(20)}青禾公司`, false],
  [`请以示范文本为准${'。'.repeat(40)}青禾公司`, true],
])('an organisation in %s may be spread: %s', (text, passes) => {
  const start = text.indexOf('青禾公司');
  expect(orgPropagationContext(text)(start, start + 4)).toBe(passes);
});
