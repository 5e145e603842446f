import { expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { joinTokens, layoutToken } from '#tests/helpers/documents/layout-tokens.ts';
import type { LayoutToken } from '../layout/layout-tokens.ts';
import { dedupeRelationDiagramMatchesByBox, detectRelationDiagramEntities } from './equity-diagrams.ts';

/** Two shareholders above a company, each with its share below it. */
const DIAGRAM = [
  layoutToken('张三', 100, 150),
  layoutToken('乙投资中心（有限合伙）', 300, 150),
  layoutToken('60%', 102, 180),
  layoutToken('40.00%', 340, 180),
  layoutToken('深圳市甲科技', 180, 220),
  layoutToken('有限公司', 243, 220),
  layoutToken('自然人', 500, 150),
  layoutToken('10%', 505, 180),
  layoutToken('李四', 700, 150),
];

function namesIn(tokens: readonly LayoutToken[]): string[] {
  const joined = joinTokens(tokens);
  return detectRelationDiagramEntities(joined.tokens, joined.fullText, 'pdf_native').map(
    ({ type, original }) => `${type} ${original}`,
  );
}

const FOUND = ['name_cn 张三', 'org_name 乙投资中心（有限合伙）', 'org_name 深圳市甲科技有限公司'];

it.each([
  ['in one piece', [layoutToken('发行人股权结构图如下', 50, 100)]],
  ['in two pieces', [layoutToken('发行人股权', 50, 100), layoutToken('结构图', 105, 101)]],
])('reads the diagram below a title %s', (_name, title) => {
  expect(namesIn([...title, ...DIAGRAM])).toEqual(FOUND);
});

it('takes 高测股份 for a company, although it has the surname and the length of a person', () => {
  const diagram = DIAGRAM.map((token) =>
    token.text === '自然人' ? layoutToken('高测股份', 500, 150) : token,
  );
  expect(namesIn([layoutToken('股权结构', 50, 100), ...diagram])).toContain('org_name 高测股份');
});

it.each([
  ['no title', []],
  ['a title in pieces that stand apart', [layoutToken('股权', 50, 100), layoutToken('结构', 105, 100)]],
])('reads nothing with %s', (_name, title) => {
  expect(namesIn([...title, ...DIAGRAM])).toEqual([]);
});

it('reads nothing with a single share, or after the heading of the next section', () => {
  const title = layoutToken('股权结构', 50, 100);
  const isShare = ({ text }: LayoutToken) => text.endsWith('%');
  expect(
    namesIn([title, ...DIAGRAM.filter((token) => !isShare(token)), layoutToken('60%', 102, 180)]),
  ).toEqual([]);
  const next = layoutToken('三、历史沿革', 50, 205);
  expect(namesIn([title, ...DIAGRAM, next])).toEqual(FOUND.slice(0, 2));
});

it('recognises a diagram without a title by its row of shares', () => {
  const row = [0, 1, 2, 3, 4].flatMap((index) => [
    layoutToken(`第${'甲乙丙丁戊'[index]}科技公司`, 50 + index * 90, 150),
    layoutToken('20%', 70 + index * 90, 180),
  ]);
  const { tokens, fullText } = joinTokens(row);
  const matches = detectRelationDiagramEntities(tokens, fullText, 'image');
  expect(matches).toHaveLength(5);
  expect(matches[0].meta).toMatchObject({ heading: '股权关系图', source: 'visual_relation_diagram_image' });
  const narrow = row.map((token) => ({ ...token, bbox: { ...token.bbox, x: token.bbox.x / 3 } }));
  expect(namesIn(narrow)).toEqual([]);
});

it('places each name in the scanned text', () => {
  const { tokens, fullText } = joinTokens([layoutToken('控制关系', 50, 100), ...DIAGRAM]);
  const shifted = tokens.map((token) => ({ ...token, globalTextStart: token.globalTextStart! + 3 }));
  const unplaced = tokens.map(({ globalTextStart, globalTextEnd, ...token }): LayoutToken => token);
  for (const variant of [tokens, shifted, unplaced]) {
    const matches = detectRelationDiagramEntities(variant, fullText, 'pdf_ocr');
    expect(matches.map(({ position: { start, end } }) => fullText.slice(start, end))).toEqual([
      '张三',
      '乙投资中心（有限合伙）',
      '深圳市甲科技\n有限公司',
    ]);
    expect(matches.map(({ meta }) => meta.textAnchorStatus)).toEqual(['exact', 'exact', 'normalized']);
  }
  const [lost] = detectRelationDiagramEntities(tokens, '', 'pdf_ocr');
  expect(lost).toMatchObject({ position: { start: 0, end: 0 }, meta: { textAnchorStatus: 'bbox-only' } });
});

it('leaves one of two readings of a box', () => {
  const reading = (original: string, textAnchorStatus: string, confidence: number, x = 10): PIIMatch => ({
    type: 'org_name',
    original,
    masked: '*',
    position: { start: 0, end: 0 },
    confidence,
    pageNumber: 1,
    bbox: { x, y: 10, width: 50, height: 10 },
    meta: { textAnchorStatus },
  });
  const kept = dedupeRelationDiagramMatchesByBox([
    reading('甲公司', 'bbox-only', 0.99),
    reading('甲公可', 'normalized', 0.97),
    reading('甲公司', 'exact', 0.9, 10.2),
    reading('乙公司', 'bbox-only', 0.8, 90),
    reading('乙 公司', 'bbox-only', 0.9, 90),
    reading('丙公司', 'bbox-only', 0.8, 200),
    reading('丙公可', 'invalid', 0.8, 200),
  ]);
  expect(kept.map(({ original, confidence }) => [original, confidence])).toEqual([
    ['甲公司', 0.9],
    ['乙 公司', 0.9],
  ]);
});
