/*
 * Checks the three ways in which the renderer writes pages: by their layout, by the reviewed text,
 * and unit by unit in fences. The requests are built from lines with a place on a page, so the
 * layout decides what is joined. Reviewed originals are given where they should change that
 * choice. Escaping is also tested alone.
 */
import { expect, test } from 'vitest';
import type { MarkdownExportRequest } from '#main/markdown/copy/records/export-request.ts';
import { documentOfLines, type TextLine } from '#tests/helpers/documents/canonical-lines.ts';
import { escapeSafeFlatText } from './flat-text.ts';
import { SafeFlatMarkdownRenderer } from './safe-flat-renderer.ts';

const renderer = new SafeFlatMarkdownRenderer();

/**
 * Each original becomes a match without a page number, so it counts on every page. The positions
 * are all 0.
 */
function requestOf(lines: TextLine[], originals: string[] = []): MarkdownExportRequest {
  const canonicalDocument = documentOfLines(lines);
  return {
    sourceKind: 'text-pdf',
    fileName: '合同.pdf',
    canonicalDocument,
    originalText: canonicalDocument.text.trimEnd(),
    matches: originals.map((original) => ({
      type: 'name_cn',
      original,
      masked: '某',
      position: { start: 0, end: 0 },
      confidence: 1,
      meta: {},
    })),
    preserveSourcePages: true,
    fullStar: false,
    allowExpandedRedaction: true,
    exemptedOriginals: [],
  };
}

// The four blanks before 乙 go, the vertical tab becomes a line break, and six breaks in a row
// shrink to three.
test('indentation makes no code, a bar no table, and empty lines are few', () => {
  expect(escapeSafeFlatText('甲\r\n\r\n    乙|\v丙\u00A0<丁\n\n\n\n\n\n戊')).toBe(
    '甲\n\n乙\\|\n丙 &lt;丁\n\n\n戊',
  );
});

// The first line is full and runs on into 费。, so the two are joined without a break. Page 2 has no
// lines and appears in neither list of pages.
test('a page is read as its layout shows it, its tables row by row', () => {
  const request = requestOf([
    { text: '甲方应当在本合同签订之日起三十日内向乙方支付全部价款并承担由此产生的税', y: 100 },
    { text: '费。', y: 115 },
    { text: '品名 | 数量', y: 160 },
    { text: '钢材* | 12', y: 180 },
    { text: '乙方交货。', page: 3 },
  ]);
  const { markdown, ...candidate } = renderer.render(request);
  expect(markdown).toBe(
    '甲方应当在本合同签订之日起三十日内向乙方支付全部价款并承担由此产生的税费。\n\n品名 \\| 数量\n钢材\\* \\| 12\n\n乙方交货。',
  );
  expect(candidate).toMatchObject({
    pageNumbers: [1, 3],
    nonBlankPageNumbers: [1, 3],
    warnings: ['safe-flat-compatible-output'],
  });
  expect(candidate.pageSpans.map(({ start, end }) => markdown.slice(start, end)).at(1)).toBe('乙方交货。');
});

// 张 and 三 stand side by side at the same height, so the layout reads them as one word. The
// reviewed text has them on two lines. With 张三 as an original the layout would show it once more
// than the reviewed text, and the page falls back to the latter.
test('the layout is dropped where it would join a reviewed text', () => {
  const lines = [
    { text: '本页由双方当事人签署确认，签署各方的姓名见本页所附表格的末行。', y: 100 },
    { text: '张', x: 72, y: 130 },
    { text: '三', x: 84, y: 130 },
  ];
  expect(renderer.render(requestOf(lines)).markdown).toContain('张三');
  expect(renderer.render(requestOf(lines, ['张三'])).markdown).toContain('张\n三');
});

// The header comes before any unit and goes with page 1, the note between the pages stays with
// page 1, and the footer goes with the last page.
test('without the layout, the reviewed text is cut where the pages begin', () => {
  const request = requestOf([{ text: '第一页' }, { text: '第二页', page: 2 }, { text: '末行', page: 2 }]);
  request.originalText = `页眉\n${request.originalText.replace('\n', '\n附注\n')}\n页脚`;
  expect(renderer.renderSourceLayout(request)).toMatchObject({
    markdown: '页眉\n第一页\n附注\n\n第二页\n末行\n页脚',
    warnings: ['safe-flat-source-layout'],
  });
});

// Five backticks in the text call for a fence of six. The NUL is gone from the output, and the
// blank page 2 gets no fence and no span.
test('the units stand in a fence that no text of theirs closes', () => {
  const { markdown, pageSpans } = renderer.renderReviewedUnits(
    requestOf([{ text: '甲`````' }, { text: '#\0 乙' }, { text: ' ', page: 2 }, { text: '丙', page: 3 }]),
  );
  expect(pageSpans.map(({ pageNumber, start, end }) => [pageNumber, markdown.slice(start, end)])).toEqual([
    [1, '``````text\n甲`````\n# 乙\n``````'],
    [3, '```text\n丙\n```'],
  ]);
});

// Without units the whole text is escaped as page 1, whichever method is called.
test('a document without units has its text, or nothing', () => {
  const request = { ...requestOf([]), originalText: '# 甲 ' };
  expect(renderer.renderReviewedUnits(request)).toMatchObject({ markdown: '\\# 甲', pageNumbers: [1] });
  const empty = { ...request, originalText: ' ' };
  expect(renderer.canRender(empty)).toBe(false);
  expect(renderer.render(empty)).toMatchObject({ markdown: '', pageNumbers: [], pageSpans: [] });
});
