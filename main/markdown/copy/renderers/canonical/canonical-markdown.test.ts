/*
 * Builds small documents from lines with a place, size and page, renders them and compares the
 * whole Markdown, so a lost blank or a wrong join shows up. Where a line starts and whether it
 * reaches the right margin decide much of what is joined, which is why the helpers pad and indent
 * texts exactly. Results are often split at the blank line between blocks. Tests that also look at
 * page spans, warnings or unit ids call the renderer directly instead of going through markdownOf.
 */
import { expect, test } from 'vitest';
import { splitUnitsAtColumns } from '#main/markdown/copy/layout/column-units.ts';
import type { StructureLayoutBlock } from '#main/markdown/copy/records/structure-layout.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import {
  documentOfLines,
  LINE_LENGTH,
  type TextLine,
  widthOfText,
} from '#tests/helpers/documents/canonical-lines.ts';
import { type CanonicalMarkdownOptions, renderCanonicalMarkdown } from './canonical-markdown.ts';

/**
 * Two characters of width 12 to the right of 72. For such a line full pads to two characters
 * fewer, so that it ends at the same margin as the others.
 */
const INDENTED = 96;
/** A line that reaches the right margin. */
const full = (text: string, x = 72) =>
  text.padEnd(LINE_LENGTH - (x - 72) / 12, '本合同项下各项约定对双方均具有约束力且不得擅自变更或者解除');

/**
 * Takes lines or a finished document, told apart by the units property. The reviewed texts come
 * last here, but second in the renderer.
 */
const markdownOf = (
  lines: readonly (string | TextLine)[] | CanonicalDocumentSidecar,
  options?: CanonicalMarkdownOptions,
  reviewed: string[] = [],
) => renderCanonicalMarkdown('units' in lines ? lines : documentOfLines(lines), reviewed, options).markdown;

const indented = (text: string): TextLine => ({ text: full(text, INDENTED), x: INDENTED });

test('a contract keeps its title, fields, headings, lists and paragraphs', () => {
  // All three reach the margin, so the short line after each of them is read as its continuation.
  const [opening, first, second] = [
    full('根据法律规定，双方', INDENTED),
    full('1.甲方应当', INDENTED),
    full('依照《民法典》', INDENTED),
  ];
  const lines: (string | TextLine)[] = [
    { text: '设备采购合同', x: 243, size: 18 },
    '合同编号：SK-2024',
    '甲方：苏州澜川精密机械有限公司',
    { text: opening, x: INDENTED },
    '订立本合同',
    { text: '第一条 合同标的', y: 230 },
    { text: first, x: INDENTED },
    '交付设备，租金为100元（大写：壹佰元）；',
    { text: '• 营业执照', x: INDENTED },
    { text: second, x: INDENTED },
    '第五百零九条的规定，约定如下：',
    { text: '二、乙方承担连带清偿责任。', x: INDENTED },
    { text: '（2024）苏0505民初4127号', x: INDENTED },
  ];
  // slice(2) takes off the "1." that the renderer writes again with a blank. The colon inside
  // "（大写：壹佰元）" makes no field, and "（2024）" at the start of a case number makes no list item.
  expect(markdownOf(lines).split('\n\n')).toEqual([
    '**设备采购合同**',
    '**合同编号：** SK-2024',
    '**甲方：** 苏州澜川精密机械有限公司',
    `${opening}订立本合同`,
    '## 第一条 合同标的',
    `1. ${first.slice(2)}交付设备，租金为100元（大写：壹佰元）；`,
    '- 营业执照',
    `${second}第五百零九条的规定，约定如下：`,
    '二、乙方承担连带清偿责任。',
    '（2024）苏0505民初4127号',
  ]);
});

test('the numbers of a judgment stay as they are, and its orders make no headings', () => {
  // All lines share one size, so none can pass for a heading by being larger.
  const large = (text: string, x = 72): TextLine => ({ text, x, size: 16 });
  const lines = [
    large('本院认为，用人单位应当按照劳动合同的约定和国家规定支付'),
    large('一、被告苏州澜川精密机械有限公司于本判决生效之日起', 104),
    large('十日内支付原告工资；'),
    large('3、驳回起诉。', 104),
    large('5、驳回反诉。', 104),
  ];
  // Markdown counts on from the first number of a list, so "5." after "3." would be shown as 4.
  // The 5 therefore keeps its own mark. The slice drops the opening paragraph, which isn't under
  // test.
  expect(markdownOf(lines).split('\n\n').slice(1)).toEqual([
    `${lines[1].text}${lines[2].text}`,
    '3. 驳回起诉。',
    '5、驳回反诉。',
  ]);
});

test('lines stay apart where one ends a sentence, a paragraph begins or signatures stand', () => {
  // The full stop takes the place of the last character, so the line ends a sentence and still
  // fills its width.
  const sentence = `${full('乙方').slice(0, -1)}。`;
  // Each x is reckoned back from 528, so the three lines end at the same right edge and start at
  // different places.
  const signatures = ['审判长 郗文静', '人民陪审员 查敏', '二〇二三年十月二十日'].map((text) => ({
    text,
    x: 528 - widthOfText(text),
  }));
  const lines = [full('甲方'), indented('丙方'), sentence, sentence, '以上', ...signatures];
  const parts = markdownOf(lines).split('\n\n');
  // The indent parts the second paragraph from the full line above it. Both sentences still join
  // that paragraph, though the first ends with a full stop at the margin.
  expect(parts).toEqual([
    full('甲方'),
    full('丙方', INDENTED) + sentence + sentence,
    '以上',
    ...signatures.map(({ text }) => text),
  ]);
});

test('a signature and its date stay apart on a page with little else', () => {
  const lines = [
    '杭州市滨江区劳动人事争议仲裁委员会',
    { text: '申请人：皇甫静怡', x: 427 },
    { text: '2024年12月20日', x: 430 },
  ];
  // The two lines start only 3 apart, at 427 and 430, and yet the date must not become part of the
  // field's value.
  expect(markdownOf(lines).split('\n\n').slice(1)).toEqual(['**申请人：** 皇甫静怡', '2024年12月20日']);
});

test('below a short field a new text begins, and the bullets of Word make a list', () => {
  // The first line stops four characters short of the margin, and the fields below it are short
  // too.
  const lines = [
    full('鉴于').slice(0, -4),
    '收款人：沈丽华',
    '电子邮箱：legal.department@example-company.com.cn',
  ];
  // Word's symbol fonts draw their bullets with private-use characters such as these two. The
  // second one has no blank after it and must still be recognised.
  expect(
    markdownOf([...lines, '二〇二五年四月二日', '\uF0B7 验收', '\uF0D8付款'])
      .split('\n\n')
      .slice(1),
  ).toEqual([
    '**收款人：** 沈丽华',
    '**电子邮箱：** legal.department@example-company.com.cn',
    '二〇二五年四月二日',
    '- 验收',
    '- 付款',
  ]);
});

test('a field goes on with a word that had no place on its line', () => {
  // Ten characters are free at the end of this line, which is less than the long word needs. That
  // is why the line counts as broken and not as finished.
  const field = full('联系人：').slice(0, -10);
  const text = 'legal.department@example.com.cn';
  // The second round puts a short mask in the unit's text. The mask would have fitted on the line
  // above, but the word must still be joined to the field.
  for (const word of [text, { text, unit: { text: '【邮箱001】' } }])
    expect(markdownOf([full('鉴于'), field, word]).split('\n\n')).toHaveLength(2);
});

test('a line of a scan is no heading because its ink is a little higher', () => {
  const lines = [
    full('本院认为').replace(/.$/, '。'),
    { text: full('一、被告于本判决生效之日'), size: 13.2 },
    '内支付货款。',
  ];
  // Marks each line as read by OCR, where the size 13.2 of the middle line may be no more than
  // uneven ink.
  const quality = { source: 'ocr' as const };
  const read = lines.map((line) => ({
    ...(typeof line === 'string' ? { text: line } : line),
    unit: { quality },
  }));
  // The blank line before the text shows that it begins a block without "## ", and its end that
  // the next line was joined.
  expect(markdownOf(read)).toContain(`\n\n${full('一、被告于本判决生效之日')}内支付货款。`);
});

test('the end of an introduction is no field', () => {
  // The word "载明" is cut by the line break, so the second line begins like a label, "明：", though
  // it only carries on the sentence.
  const [first, second] = [full('双方签署对账单').replace(/.$/, '载'), '明：截至当日尚欠货款。'];
  expect(markdownOf([first, second])).toBe(first + second);
});

test('what would be markup in a text stays a text', () => {
  // Unescaped, these would turn into a heading, a rule, a quotation, a link text and a "<". The
  // steps of 60 between the lines keep each in a block of its own.
  const texts = ['# 甲*乙*', '---', '> 5', '甲方[1]', '甲&lt;乙'];
  expect(markdownOf(texts.map((text, index) => ({ text, y: 100 + 60 * index })))).toBe(
    ['\\# 甲\\*乙\\*', '\\---', '\\> 5', '甲方\\[1]', '甲&amp;lt;乙'].join('\n\n'),
  );
});

test('no join writes a reviewed text that stood in two pieces', () => {
  // Two characters make way for "王小", so the line stays full and the name runs over its end.
  const first = `${full('本合同由').slice(0, -2)}王小`;
  const beside = (text: string, x: number, y = 100) => ({ text, x, y });
  for (const [lines, joined] of [
    [[beside('王小', 72), beside('明', 96)], '王小明'],
    [[first, '明签署'], `${first}明签署`],
  ] as const) {
    // Without a reviewed text the pieces join directly. Once "王小明" is reviewed, a blank keeps the
    // join from spelling it out.
    expect(markdownOf(lines)).toBe(joined);
    expect(markdownOf(lines, {}, ['王小明'])).toBe(joined.replace('王小明', '王小 明'));
  }
  // The pieces touch on the page, as "PO" fills 72 to 84, but get a blank all the same. With a
  // globalStart of 2 the "7" follows "PO" directly in the source text too, and the blank goes.
  expect(markdownOf([beside('PO', 72), beside('7', 84)])).toBe('PO 7');
  expect(markdownOf([beside('PO', 72), { ...beside('7', 84), unit: { globalStart: 2 } }])).toBe('PO7');
  const masked = (text: string, x: number, mask: string) => ({ ...beside(text, x), unit: { text: mask } });
  // The first piece carries the whole mask and the second is empty. The empty one must leave no
  // blank behind.
  expect(markdownOf([masked('王', 72, '【王某】'), masked('小明', 84, ''), beside('签署', 108)])).toBe(
    '【王某】签署',
  );
});

test('a line that runs over several columns is taken apart for the table', () => {
  const columns = [72, 120, 220];
  const rows = [
    ['序号', '名称', '单价'],
    ['1', '数控转台', '1,250'],
    ['2', '伺服电机', '1,287'],
  ];
  // Each row is a single unit whose members keep the places of its columns; the joined text alone
  // doesn't show where a cell ends.
  const lines = rows.map((row, index): TextLine => {
    const y = 100 + 20 * index;
    const members = row.map((text, column) => ({
      text,
      x: columns[column],
      y,
      width: widthOfText(text),
      height: 12,
    }));
    // The text layer leaves out blanks beside Chinese text.
    return { text: row.join(''), y, unit: { structure: { pdf: { assemblyMembers: members } } } };
  });
  // The split has to come before the rendering, which would otherwise get each row as one unit.
  const document = splitUnitsAtColumns(documentOfLines(lines));
  expect(markdownOf(document)).toBe(
    [
      '| 序号 | 名称 | 单价 |',
      '| --- | --- | --- |',
      '| 1 | 数控转台 | 1,250 |',
      '| 2 | 伺服电机 | 1,287 |',
    ].join('\n'),
  );
  // After the split the offsets of each new unit must still cut exactly its own text out of the
  // document.
  for (const { text, globalStart, globalEnd } of document.units) {
    expect(document.text.slice(globalStart, globalEnd)).toBe(text);
  }
});

test('clauses with hanging numbers and a title are no rows of the table between them', () => {
  // Puts a clause's text 36 after its number, while the table's columns stand 150 apart.
  const row = (y: number, ...texts: string[]) =>
    texts.map((text, column) => ({ text, x: 72 + 36 * column, y }));
  const wide = (y: number, ...texts: string[]) =>
    texts.map((text, column) => ({ text, x: 72 + 150 * column, y }));
  // The places are chosen to mislead: the title starts at 222, just like the second column (72 +
  // 150), and the clauses follow at the table's own line step of 20.
  const lines = [
    { text: '采购合同', x: 222, y: 60, size: 18 },
    ...[wide(90, '名称', '数量', '单价'), wide(110, '机床', '2台', '5元'), wide(130, '电机', '3台', '7元')],
    ...[row(150, '1.1', '甲方应当按期付款。'), row(170, '1.2', '乙方应当按期交货。')],
  ].flat();
  expect(markdownOf(lines).split('\n\n')).toEqual([
    '**采购合同**',
    '| 名称 | 数量 | 单价 |\n| --- | --- | --- |\n| 机床 | 2台 | 5元 |\n| 电机 | 3台 | 7元 |',
    '1.1 甲方应当按期付款。',
    '1.2 乙方应当按期交货。',
  ]);
});

test('bars make a table only of rows with the same number of parts', () => {
  const rows = ['姓名 | 职务 | 电话', '张三 | 经理 | 无', '李四 | 会计 | 无'];
  expect(markdownOf(rows)).toBe(
    '| 姓名 | 职务 | 电话 |\n| --- | --- | --- |\n| 张三 | 经理 | 无 |\n| 李四 | 会计 | 无 |',
  );
  // Three parts over four make no table, so no divider row may appear.
  expect(markdownOf([rows[0], '张三 | 经理 | 无 | 无'])).not.toContain('---');
  // A mask took a bar with it.
  const layout: StructureLayoutBlock[] = [
    { blockId: 'a', pageNumber: 1, kind: 'table', unitIds: ['unit-0', 'unit-1'], virtualColumnCount: 3 },
  ];
  // The layout still promises three columns, but the masked row has two parts. The block is
  // therefore written literally, marked as simplified and counted in the warning.
  expect(renderCanonicalMarkdown(documentOfLines([rows[0], '张三 | ███']), [], { layout })).toMatchObject({
    markdown: '```text\n姓名 | 职务 | 电话\n张三 | ███\n```',
    warnings: ['canonical-local-simplified:1'],
    blocks: [{ simplified: true }],
  });
});

// In the last case the numbers 12, 13 and 14 stand on pages 10, 11 and 12. They never equal the
// page, but stay two ahead of it throughout.
test.each([
  ['the number of the page', ['- 3 -'], [3]],
  ['the number among all pages', ['第 1 页 共 12 页', '共12页 第2页', '3/12'], [1, 2, 3]],
  ['numbers that count with the pages', ['12', '13', '14'], [10, 11, 12]],
])('%s is left out', (_, numbers, pages) => {
  // Each number is centred on 297 near the foot of its page, whatever its width.
  const lines = pages.flatMap((page, index) => [
    { text: '正文。', page },
    { text: numbers[index], x: 297 - widthOfText(numbers[index]) / 2, y: 790, page },
  ]);
  const { markdown, omittedPageNumberUnitIds } = renderCanonicalMarkdown(documentOfLines(lines), []);
  expect(markdown).toBe(pages.map(() => '正文。').join('\n\n'));
  expect(omittedPageNumberUnitIds).toHaveLength(pages.length);
});

test('the title at the top of every page is written once, and cuts no sentence', () => {
  const head = (page: number) => ({ text: '租赁合同 某公司', x: 240, y: 40, size: 9, page });
  const lines = [
    head(1),
    { text: full('乙方'), y: 780 },
    head(2),
    { text: '应当付款。', page: 2, y: 80 },
    head(3),
  ];
  // The header of page 2 stands between the halves of a sentence and is left out, so that they
  // join. The one on page 3 is written.
  expect(markdownOf(lines).split('\n\n')).toEqual([
    '租赁合同 某公司',
    `${full('乙方')}应当付款。`,
    '租赁合同 某公司',
  ]);
});

// The 2 does equal its page, but the 7 on page 1 is six ahead of its own. As the two don't count
// along with the pages, both are kept as content.
test('a number that may be content stays', () => {
  const foot = (text: string, page: number) => ({ text, x: 294, y: 790, page });
  expect(markdownOf(['正文。', foot('7', 1), foot('2', 2)])).toBe('正文。\n\n7\n\n2');
});

test('a paragraph goes on over the page', () => {
  const last = { text: `${full('乙方').slice(0, -2)}王小`, y: 780 };
  const lines = [last, { text: '明签署。', page: 2, y: 80 }];
  const note = '【系统定位说明：以下内容接续上一页，请结合上下页理解。】';
  expect(markdownOf(lines)).toBe(`${last.text}明签署。`);
  // The reviewed name is kept apart over the page break just as within a page.
  expect(markdownOf(lines, {}, ['王小明'])).toBe(`${last.text} 明签署。`);

  // With the pages preserved the paragraph isn't joined; a note tells the reader that it goes on.
  const kept = renderCanonicalMarkdown(documentOfLines(lines), [], { preserveSourcePages: true });
  expect(kept.markdown).toBe(`${last.text}\n\n${note}\n\n明签署。`);
  const [, page] = kept.pageSpans;
  expect(page.continuation).toBe('paragraph');
  // The span of the page includes the note, whereas the spans of the blocks below leave it out and
  // cover document text alone.
  expect(kept.markdown.slice(page.start, page.end)).toBe(`${note}\n\n明签署。`);
  expect(kept.blocks?.map(({ start, end }) => kept.markdown.slice(start, end))).toEqual([
    last.text,
    '明签署。',
  ]);
});

/**
 * Places an index in a grid of two columns: 3 gives row 1, column 1. The spans are spread last, so
 * they can replace any of the defaults.
 */
const cellOf = (index: number, spans = {}) => ({
  rowIndex: index >> 1,
  colIndex: index & 1,
  rowSpan: 1,
  colSpan: 1,
  unitIds: [`unit-${index}`],
  ...spans,
});

test('merged cells make an HTML table, and continued tables say so', () => {
  const tableOn = (page: number, first: number, more = {}): StructureLayoutBlock => ({
    blockId: `page-${page}`,
    pageNumber: page,
    kind: 'table',
    unitIds: [0, 1, 2, 3].map((index) => `unit-${first + index}`),
    table: {
      rowCount: 2,
      colCount: 2,
      cells: [0, 1, 2, 3].map((index) => ({ ...cellOf(index), unitIds: [`unit-${first + index}`] })),
    },
    ...more,
  });
  const texts = ['项目', '金额', '货款', '5|6'];
  const document = documentOfLines([1, 2, 3].flatMap((page) => texts.map((text) => ({ text, page }))));
  const sourceTableId = 'office-table-0';
  // Pages 1 and 2 share a table id, so the first note can speak of the same table and a divided
  // row. Page 3 has no id, only equal column titles, and gets the more careful note.
  const layout = [
    tableOn(1, 0, { sourceTableId }),
    tableOn(2, 4, { sourceTableId, repeatedHeader: true, splitTableRow: true }),
    tableOn(3, 8),
  ];
  const table = '| 项目 | 金额 |\n| --- | --- |\n| 货款 | 5\\|6 |';
  expect(markdownOf(document, { layout, preserveSourcePages: true }).split('\n\n')).toEqual([
    table,
    '【系统定位说明：接续上一页同一张表，含上一页同一行或单元格的后续内容。表头为重复展示，不代表新增数据。】',
    table,
    '【系统定位说明：本页表格与上一页表格的列标题一致，请结合上下页阅读；重复表头不代表新增数据。】',
    table,
  ]);

  // Cell 2 is missing because the first cell, two rows high, covers its place.
  const cells = [cellOf(0, { rowSpan: 2 }), cellOf(1), cellOf(3)];
  const merged = tableOn(1, 0, { table: { rowCount: 2, colCount: 2, cells } });
  // Pipe tables can't express a merged cell, hence the HTML. There the bar in "5|6" needs no
  // backslash.
  expect(markdownOf(document, { layout: [merged] })).toBe(
    '<table><tbody><tr><td rowspan="2">项目</td><td>金额</td></tr><tr><td>5|6</td></tr></tbody></table>',
  );
});

test('a block can be written literally', () => {
  const document = documentOfLines(['1、甲方', '## 乙方```']);
  // Blocks are counted from 0 on each page, so this is the second line.
  const literalBlockIds = new Set(['page-1-block-1']);
  const { markdown, blocks, warnings, listMarkerReserializedUnitIds } = renderCanonicalMarkdown(
    document,
    [],
    {
      literalBlockIds,
    },
  );
  // The text holds three backticks, so the fence needs four to stay open around it. The first
  // block keeps its usual list form.
  expect(markdown).toBe('1. 甲方\n\n````text\n## 乙方```\n````');
  expect(blocks?.map(({ simplified }) => simplified)).toEqual([undefined, true]);
  expect(warnings).toEqual(['canonical-local-simplified:1']);
  expect(listMarkerReserializedUnitIds).toEqual(['unit-0']);
});

test('a document without places or units is still written', () => {
  const long = '关于设备采购合同履行过程中相关问题的说明以及后续处理方案的通知';
  const placeless = documentOfLines([long, '各位股东'].map((text) => ({ text, hasRect: false })));
  // Without places the units follow their order, and the long first line isn't joined to the
  // second.
  expect(renderCanonicalMarkdown(placeless, [])).toMatchObject({
    markdown: `${long}\n\n各位股东`,
    warnings: ['canonical-unit-without-rect-fell-back-to-order'],
  });
  // With no units at all the raw text is used: its line ends are made uniform, its extra blank
  // lines go, and it counts as one page.
  const empty = documentOfLines([], { text: 'a\r\n\r\n\r\n\r\nb' });
  expect(renderCanonicalMarkdown(empty, [])).toMatchObject({
    markdown: 'a\n\nb',
    nonBlankPageNumbers: [1],
    warnings: ['canonical-document-empty'],
  });
});
