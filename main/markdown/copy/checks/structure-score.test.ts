/*
 * Builds small documents and candidates in memory and checks what scoreMarkdownStructure finds
 * missing, counts and marks down. The helpers make a document from lines, a layout block from unit
 * ids and a candidate whose page spans fit its Markdown; each test then changes the one thing it
 * is about. Units are named by their place, so "unit-0" is index 0 in the lists of missing units.
 * Expected scores are written as sums of points where several parts add up.
 */
import { expect, test } from 'vitest';
import { documentOfLines, type TextLine } from '#tests/helpers/documents/canonical-lines.ts';
import type { MarkdownRenderCandidate, RenderedBlock } from '../records/render-candidate.ts';
import type { StructureBlockKind, StructureLayoutBlock } from '../records/structure-layout.ts';
import { scoreMarkdownStructure } from './structure-score.ts';

const documentOf = (...lines: (string | TextLine)[]) => documentOfLines(lines);

const blockOf = (kind: StructureBlockKind, ...unitIds: string[]): StructureLayoutBlock => ({
  blockId: `block-${unitIds[0]}`,
  pageNumber: 1,
  kind,
  unitIds,
});

/** Pages stand in one string each. */
function candidateOf(pages: string | string[], fields: Partial<MarkdownRenderCandidate> = {}) {
  const texts = [pages].flat();
  let start = 0;
  const pageSpans = texts.map((text, index) => {
    const span = { pageNumber: index + 1, start, end: start + text.length };
    // The 2 is the length of the blank line that joins the pages below. "共计100元" and "共计" get the
    // spans 0 to 6 and 8 to 10.
    start = span.end + 2;
    return span;
  });
  return {
    renderer: 'canonical-v2' as const,
    sourceKind: 'text-pdf' as const,
    markdown: texts.join('\n\n'),
    pageNumbers: [],
    nonBlankPageNumbers: [],
    pageSpans,
    warnings: [],
    durationMs: 0,
    ...fields,
  };
}

const FOUR = documentOf('甲方应当付款', '乙方应当交货', '双方应当保密', '争议提交仲裁');

test('a text that is missing costs its share', () => {
  const score = scoreMarkdownStructure(
    candidateOf('甲方应当付款\n\n乙方应当交货\n\n争议提交**仲裁**'),
    FOUR,
    [],
  );
  // Three of four texts are kept: 60 × 0.75 = 45. The empty layout expects no headings, tables or
  // lists, so these add nothing, and the emphasis around "仲裁" doesn't hide it.
  expect(score).toMatchObject({ score: 45, unitCoverage: 0.75, missingUnitIndexes: [2] });
  // A document without units misses nothing, so its coverage is 1, but there is nothing to score
  // either.
  expect(scoreMarkdownStructure(candidateOf('正文'), documentOf(), [])).toMatchObject({
    score: 0,
    unitCoverage: 1,
  });
});

test.each([
  [
    'columns are written line by line',
    documentOf({ text: '甲', x: 0, y: 0 }, { text: '丙', x: 0, y: 40 }, { text: '乙', x: 90, y: 0 }),
    '甲 乙\n\n丙',
  ],
  [
    'the order is nobody’s',
    documentOf('甲方付款', '乙方交货', '双方保密'),
    '双方保密\n\n乙方交货\n\n甲方付款',
  ],
])('nothing is missing when %s', (_, document, markdown) => {
  expect(scoreMarkdownStructure(candidateOf(markdown), document, []).unitCoverage).toBe(1);
});

test('a text counts once, on its own page, and not inside another', () => {
  const repeated = documentOf('共计100元', '共计100元', { text: '100元', page: 2 });
  // The page has "共计100元" once for two units, so the second one is missing. "100元" belongs to page
  // 2 and isn't looked for on page 1.
  expect(scoreMarkdownStructure(candidateOf(['共计100元', '共计']), repeated, []).missingUnitIndexes).toEqual(
    [1, 2],
  );
  const nested = documentOf('甲方付款', '付款');
  // The only "付款" is already used up by the longer text around it.
  expect(scoreMarkdownStructure(candidateOf('甲方付款'), nested, []).missingUnitIndexes).toEqual([1]);
});

test('each block is held to its own units', () => {
  const document = documentOf('三', '第三条', '付款');
  // The first "三" stands inside "第三条", yet "unit-0" must be found in the last character of the
  // block. The blocks are 0 to 4 and 6 to 8.
  const markdown = '第三条三\n\n某某';
  const block = (start: number, end: number, ...unitIds: string[]): RenderedBlock => ({
    ...blockOf('paragraph', ...unitIds),
    start,
    end,
  });
  const inOrder = candidateOf(markdown, { blocks: [block(0, 4, 'unit-0', 'unit-1'), block(6, 8, 'unit-2')] });
  expect(scoreMarkdownStructure(inOrder, document, [])).toMatchObject({
    missingUnitIndexes: [2],
    missingBlockUnitIndexes: [2],
  });
  // The first block now reaches to 7, into the second one, so what each block shows can't be told
  // and the field is left out.
  const overlapping = candidateOf(markdown, { blocks: [block(0, 7, 'unit-0'), block(6, 8, 'unit-2')] });
  expect(scoreMarkdownStructure(overlapping, document, [])).not.toHaveProperty('missingBlockUnitIndexes');
});

test('a list number may become a sign of the list, a page number may go', () => {
  const document = documentOf(
    '1、甲方付款',
    { text: '正文正文正文正文正文正文', x: 50, y: 300 },
    { text: '- 1 -', x: 290, y: 770 },
  );
  // Both lists also name "unit-1", which is neither a list item nor a page number. Being named
  // alone must not excuse a text, as the last case shows.
  const rewritten = {
    listMarkerReserializedUnitIds: ['unit-0', 'unit-1'],
    omittedPageNumberUnitIds: ['unit-1', 'unit-2'],
  };
  const markdown = '1. 甲方付款\n\n正文正文正文正文正文正文';
  const layout = [blockOf('list', 'unit-0')];
  expect(scoreMarkdownStructure(candidateOf(markdown, rewritten), document, layout)).toMatchObject({
    unitCoverage: 1,
    listCoverage: 1,
  });
  // Without the two lists "1、" must be found as it was, and the page number must be there.
  expect(scoreMarkdownStructure(candidateOf(markdown), document, layout).missingUnitIndexes).toEqual([0, 2]);
  const bars = documentOf('1. 电话 | 传真', '2. 邮箱 | 网址');
  const items = candidateOf('1. 电话 | 传真\n\n2. 邮箱 | 网址', rewritten);
  expect(scoreMarkdownStructure(items, bars, [blockOf('table', 'unit-0', 'unit-1')]).unitCoverage).toBe(1);
  const emptied = candidateOf('1. 甲方付款', rewritten);
  expect(scoreMarkdownStructure(emptied, document, layout).missingUnitIndexes).toEqual([1]);
});

// Escapes and entities must be read as the characters they show, or the title and the second
// heading would be lost.
test('headings, tables and lists count as far as the document has them', () => {
  const document = documentOf('A&B合同', '第一条 总则', '第二条 *附则*', '甲', '乙');
  const layout = [
    blockOf('heading', 'unit-1'),
    blockOf('heading', 'unit-2'),
    blockOf('table', 'unit-3', 'unit-4'),
    blockOf('list', 'unit-3'),
  ];
  const text = '**A&amp;B合同**\n\n## 第一条 总则\n\n## 第二条 \\*附则\\*\n\n';
  expect(
    scoreMarkdownStructure(candidateOf(`${text}| 甲 | 乙 |\n|---|---|\n\n- 丙`), document, layout),
  ).toMatchObject({
    score: 60 + 24 + 5 + 12 + 6,
    matchedHeadingCount: 2,
    penalties: [],
  });
  // Inside a code fence the signs of heading and list are plain text. The texts are still seen, so
  // the 60 points stay, while table and list are gone. The entry for the table count is a note
  // that takes off no points by itself.
  expect(
    scoreMarkdownStructure(candidateOf(`${text}\`\`\`\n# 甲\n- 乙\n\`\`\``), document, layout),
  ).toMatchObject({
    score: 60 + 24 + 5,
    tableCoverage: 0,
    listCoverage: 0,
    penalties: ['table-count:0/1'],
  });
});

test.each([
  ['## 第 3 页', 'visible-page-headings:1', -6],
  ['## 1.2 付款\n\n### （三）交货', 'false-clause-headings:2', -16],
  [Array(31).fill('甲方应当').join('\n'), 'hard-wrap-pairs:30', -30],
  ['甲方。\n12\n', 'standalone-page-number-like-lines:1', -2],
  ['| 第三条 | 付款 |\n|---|---|', 'table-heading-spill:1', -10],
])('%j is marked down', (added, penalty, change) => {
  // Each sentence ends with its full stop, so this text causes no penalty of its own.
  const text = '甲方应当付款。\n\n乙方应当交货。\n\n双方应当保密。\n\n争议提交仲裁。\n\n';
  expect(scoreMarkdownStructure(candidateOf(text + added), FOUR, [])).toMatchObject({
    penalties: [penalty],
    score: 60 + change,
  });
});
