/*
 * Lays out a small page of two columns and checks the order of its units, which are numbered title
 * first, then left column, then right. With reading places, upright or turned, the layout has to
 * find that order itself; without them it falls back to plain lines.
 */
import { expect, test } from 'vitest';
import { documentOfLines, type TextLine, widthOfText } from '#tests/helpers/documents/canonical-lines.ts';
import { renderCanonicalMarkdown } from '../renderers/canonical/canonical-markdown.ts';
import { withReadingPlaces } from './reading-places.ts';
import { buildCanonicalStructureLayout } from './structure-layout.ts';

const LEFT = [
  '出借人：欧阳建国，住杭州市。',
  '利息按年利率百分之十',
  '二计算，每季支付一次。',
  '逾期还款的另行协商。',
];
const RIGHT = [
  '借款汇入韦承志的账户。',
  '担保人承担连带责任。',
  '本合同一式两份，双方各',
  '执一份，签字后生效。',
];
const TITLE = { text: '双方经过友好协商，就借款事宜达成如下一致意见，并共同遵守执行。', x: 40, y: 60 };
const PAGE = 842;

const columnOf = (texts: string[], x: number) =>
  texts.map((text, row): TextLine => ({ text, x, y: 100 + 24 * row }));

/** The page is drawn from its bottom to its top. */
function onItsSide({ text, x = 0, y = 0 }: TextLine): TextLine {
  const width = widthOfText(text);
  // A line at x 40 starts 40 above the lower edge here: its box ends at 842 - 40 = 802 and reaches
  // up by the text's width.
  const rects = [{ x: y, y: PAGE - x - width, width: 12, height: width }];
  const anchors = [{ anchorId: text, status: 'ok' as const, coordinateSpace: 'pdf_text', rects }];
  return { text, unit: { anchors, structure: { pdf: { direction: [0, -1] } } } };
}

const lines = [TITLE, ...columnOf(LEFT, 40), ...columnOf(RIGHT, 320)];
const inOrder = lines.map((_, at) => `unit-${at}`);

test.each([
  ['columns are read one after the other', lines],
  ['a page on its side is read as if it were upright', lines.map(onItsSide)],
])('%s', (_, given) => {
  const layout = buildCanonicalStructureLayout(withReadingPlaces(documentOfLines(given)));
  expect(layout.flatMap(({ unitIds }) => unitIds)).toEqual(inOrder);
  // Plain lines in the reviewed order would list the same ids, so the check above can't tell them
  // from columns that were recognised.
  expect(layout.some(({ isReviewedLine, table }) => isReviewedLine || table)).toBe(false);
});

test('where the layout tells another order than the review, its lines are written plainly', () => {
  const document = documentOfLines(lines);
  // Read row by row, the ranks are 0, 1, 5, 2, 6, 3, 7, 4, 8: three steps back, where two are
  // still tolerated.
  const layout = buildCanonicalStructureLayout(document);
  expect(layout.map(({ unitIds, isReviewedLine }) => [unitIds, isReviewedLine])).toEqual(
    inOrder.map((unitId) => [[unitId], true]),
  );
  const { markdown, warnings } = renderCanonicalMarkdown(document, [], { layout });
  expect(markdown.split('\n\n')).toEqual(lines.map(({ text }) => text));
  expect(warnings).toContain('canonical-reviewed-order:1');
});
