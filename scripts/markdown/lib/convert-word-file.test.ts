/*
 * Builds small Word files in memory, converts them and compares the Markdown block by block. The
 * fixture builders supply the usual content. `styled`, `listed` and `numberingPart` write XML by
 * hand where a test needs a certain style id, list or level. Those ids only mean something
 * together with the `word/styles.xml` or `word/numbering.xml` that the same test passes under
 * `parts`, so the two must be changed together.
 */
import { expect, test } from 'vitest';
import {
  bold,
  commented,
  contentControl,
  type DocxContent,
  deleted,
  escapeXml,
  field,
  footnoteMark,
  hyperlink,
  inserted,
  makeDocx,
  paragraph,
  picture,
  run,
  table,
  textBox,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { convertWordFile } from './convert-word-file.ts';

const WORD = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';

/**
 * Splits at blank lines, so a list or a table, whose lines are joined by single newlines, stays
 * one entry. A note of four lines gives four entries, since its lines are set apart by blank ones.
 */
function convert(content: DocxContent): string[] {
  return convertWordFile(makeDocx(content)).trim().split('\n\n');
}

const styled = (style: string, text: string) =>
  `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr>${run(text)}</w:p>`;
const listed = (numbering: number, level: number, text: string) =>
  `<w:p><w:pPr><w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${numbering}"/></w:numPr></w:pPr>${run(text)}</w:p>`;

/**
 * The position of a definition gives its ids: the first gets abstractNumId 0 and numId 1, so
 * `listed(1, …)` points to it. The position of a level is its `ilvl`. `more` takes settings that
 * must stand between the format and the pattern.
 */
function numberingPart(...definitions: [format: string, pattern: string, more?: string][][]): string {
  const levels = definitions.map((levelsOf, id) => {
    const list = levelsOf.map(
      ([format, pattern, more = ''], level) =>
        `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="${format}"/>${more}` +
        `<w:lvlText w:val="${escapeXml(pattern)}"/></w:lvl>`,
    );
    return `<w:abstractNum w:abstractNumId="${id}">${list.join('')}</w:abstractNum>`;
  });
  // Counts from 1 because a `numId` of 0 means "no list" in WordprocessingML.
  const numberings = definitions.map(
    (_, id) => `<w:num w:numId="${id + 1}"><w:abstractNumId w:val="${id}"/></w:num>`,
  );
  return `<w:numbering ${WORD}>${levels.join('')}${numberings.join('')}</w:numbering>`;
}

test('text comes from every wrapper, once, and without what was deleted', () => {
  const blocks = convert({
    body: [
      paragraph(
        '见',
        field('REF a', '第三条'),
        `<w:fldSimple w:instr="REF b">${run('第二款')}</w:fldSimple>`,
      ),
      paragraph(
        inserted('新增'),
        deleted('旧文'),
        hyperlink('https://a.example', '网站'),
        contentControl('控件'),
      ),
      paragraph('附图', picture('media/image1.png'), textBox('框内甲', '框内乙')),
      paragraph('注', footnoteMark(1), commented(0, '此处'), '结束'),
    ],
    footnotes: ['脚注*文*'],
    comments: [{ author: '王律师', text: '请核实' }],
    headers: { default: ['内部资料'] },
    footers: { default: [paragraph('第 ', field('PAGE', '1'), ' 页')] },
    parts: { 'word/media/image1.png': new Uint8Array() },
  });
  // The footer "第 1 页" is missing because a header or footer that reads as a page number is
  // dropped whole, and the picture leaves nothing. Text boxes follow their paragraph as blocks of
  // their own. The footnote and the comment are both number 1, since each kind is counted by
  // itself, and the prefix 批注 keeps their names apart.
  expect(blocks).toEqual([
    '见第三条第二款',
    '新增网站控件',
    '附图',
    '框内甲',
    '框内乙',
    '注[^1]此处[^批注1]结束',
    '## 页眉和页脚',
    '内部资料',
    '[^1]: 脚注\\*文\\*',
    '[^批注1]: 请核实',
  ]);
});

test('clauses have the numbers that the word processor shows', () => {
  // With a restart of 0 the articles count on across chapters: the one under 第二章 is 第二条, not 第一条
  // again.
  const article = '<w:lvlRestart w:val="0"/>';
  // `isLgl` turns the Chinese number of the level above into digits, so the third level reads
  // "1.1" and not "一.1".
  const numbering = numberingPart(
    [
      ['chineseCounting', '第%1章'],
      ['chineseCountingThousand', '第%2条', article],
      ['decimal', '%2.%3', '<w:isLgl/>'],
    ],
    [['decimal', '%1.']],
    [
      ['bullet', ''],
      ['bullet', ''],
    ],
  );
  const blocks = convert({
    body: [
      listed(1, 0, '总则'),
      listed(1, 1, '目的'),
      listed(1, 2, '细目'),
      listed(1, 0, '交付'),
      listed(1, 1, '期限'),
      listed(1, 2, '细目'),
      listed(2, 0, '一项'),
      listed(2, 0, '二项'),
      '说明',
      listed(2, 0, '三项'),
      '3. 手写',
      '4、手写',
      table(['序号', '名称'], [[listed(2, 0, '')], '机床']),
      listed(3, 0, '甲'),
      listed(3, 1, '乙'),
      listed(3, 0, '丙'),
    ],
    parts: { 'word/numbering.xml': numbering },
  });
  // The paragraph 说明 doesn't interrupt the count of list 2. A typed "3." after the counted 3 isn't
  // the next number, so it stays text with an escaped dot. That block ends the list for the
  // writer, so "4、" may open one and becomes "4.". Typed numbers don't move the Word counter,
  // which is why the cell in the table is also 4. That cell has no text of its own and still keeps
  // its number.
  expect(blocks).toEqual([
    '## 第一章 总则',
    '## 第一条 目的',
    '1.1 细目',
    '## 第二章 交付',
    '## 第二条 期限',
    '2.1 细目',
    '1. 一项',
    '2. 二项',
    '说明',
    '3. 三项',
    '3\\. 手写',
    '4. 手写',
    '| 序号 | 名称 |\n| --- | --- |\n| 4. | 机床 |',
    '- 甲\n  - 乙\n- 丙',
  ]);
});

test('headings follow the built-in styles, whatever they are called', () => {
  const style = (id: string, name: string, more = '') =>
    `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/>${more}</w:style>`;
  // `own` is based on a style that is declared after it, and takes both the heading level and the
  // list from there. So the order of the styles must not matter, nor may the id or the local name
  // decide the level.
  const styles = [
    style('1', 'heading 1'),
    style('a3', 'Title'),
    style('own', '合同小标题', '<w:basedOn w:val="2"/>'),
    style('2', 'heading 2', '<w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr>'),
  ];
  const blocks = convert({
    body: [
      styled('a3', '采购合同'),
      styled('1', '总则'),
      styled('own', '付款'),
      paragraph(bold('甲方：'), '3~5天，7~9天'),
    ],
    parts: {
      'word/styles.xml': `<w:styles ${WORD}>${styles.join('')}</w:styles>`,
      'word/numbering.xml': numberingPart([['chineseCounting', '（%1）']]),
    },
  });
  // The tildes are escaped because a pair of them would strike out the text between. The colon was
  // bold in the source but stands outside the marks.
  expect(blocks).toEqual(['# 采购合同', '# 总则', '## （一）付款', '**甲方**：3\\~5天，7\\~9天']);
});

test('bold text keeps its brackets and pseudonyms in one piece', () => {
  const blocks = convert({
    body: [
      paragraph(bold('【机构001】')),
      paragraph(bold('甲方（盖章）：'), '【机构001】'),
      paragraph(bold('（一）'), '付款', bold('【金额001】'), '。'),
    ],
  });
  // In the second paragraph "）" meets the colon, so the marks hold. In the third they would stand
  // between a bracket and a letter, "）" before 付 and 款 before "【", where Markdown doesn't read
  // them as bold. Both texts are therefore written plain.
  expect(blocks).toEqual(['**【机构001】**', '**甲方（盖章）**：【机构001】', '（一）付款【金额001】。']);
});

test('signs, marks and line breaks are written as they are read', () => {
  const raised = '<w:vertAlign w:val="superscript"/>';
  const blocks = convert({
    body: [
      paragraph(run('原价', '<w:strike/>'), '12m', run('2', raised), bold('甲'), '<w:r/>', bold('乙')),
      paragraph('电话', run('【联系001】', raised)),
      '<w:p><w:pPr><w:tabs><w:tab w:pos="420"/></w:tabs></w:pPr><w:r><w:sym w:font="Wingdings" w:char="F0FE"/>' +
        '<w:t>同意</w:t><w:br/><w:t>编号</w:t><w:tab/><w:t>1</w:t><w:noBreakHyphen/><w:t>2</w:t><w:br w:type="page"/></w:r></w:p>',
    ],
  });
  // The empty run between 甲 and 乙 adds nothing, so the two share one pair of marks. A raised 2
  // becomes "²", but the digits of 【联系001】 stay, because that text has letters in it. The line
  // break starts a new block, the page break doesn't, and the tab becomes a blank.
  expect(blocks).toEqual(['~~原价~~12m²**甲乙**', '电话【联系001】', '🗹同意', '编号 1\u20112']);
});

test('tables keep their cells', () => {
  const merged = (text: string, properties: string) =>
    `<w:tc><w:tcPr>${properties}</w:tcPr>${paragraph(text)}</w:tc>`;
  const down = '<w:vMerge w:val="restart"/>';
  const on = '<w:vMerge/>';
  const right = '<w:trPr><w:gridBefore w:val="1"/></w:trPr>';
  // The second row only continues the cells above, so it ends up without cells and is dropped, and
  // their row span of 2 goes back to 1. The column span of 丙 remains, and that alone makes the
  // table HTML.
  const rows = [
    merged('甲', down) + merged('乙', down),
    merged('', on) + merged('', on),
    merged('丙', '<w:gridSpan w:val="2"/>'),
  ];
  const header = `<w:trPr><w:tblHeader/></w:trPr>${merged('表头', '<w:gridSpan w:val="2"/>')}`;
  const blocks = convert({
    body: [
      table(['姓名', '备注|说明'], [['张某', '李某'], [table(['内', '表'])]]),
      `<w:tbl>${rows.map((cells) => `<w:tr>${cells}</w:tr>`).join('')}</w:tbl>`,
      `<w:tbl>${[header, rows[0]].map((cells) => `<w:tr>${cells}</w:tr>`).join('')}</w:tbl>`,
      table([['框中第一段', '框中第二段']]),
      `<w:tbl>${[merged('甲', down) + merged('乙', ''), merged('旧文', on) + merged('丙', ''), right + merged('丁', '')].map((cells) => `<w:tr>${cells}</w:tr>`).join('')}</w:tbl>`,
    ],
  });
  // The last table stays Markdown although 旧文 stands in a continued cell: a cell with text left in
  // it is written as its own and spans nothing. The skipped grid column before 丁 becomes an empty
  // cell. A table of one cell vanishes and leaves its paragraphs.
  expect(blocks).toEqual([
    '| 姓名 | 备注\\|说明 |\n| --- | --- |\n| 张某<br/>李某 | 内 表 |',
    '<table><tbody><tr><td>甲</td><td>乙</td></tr><tr><td colspan="2">丙</td></tr></tbody></table>',
    '<table><thead><tr><th colspan="2">表头</th></tr></thead><tbody><tr><td>甲</td><td>乙</td></tr></tbody></table>',
    '框中第一段',
    '框中第二段',
    '| 甲 | 乙 |\n| --- | --- |\n| 旧文 | 丙 |\n|  | 丁 |',
  ]);
});

test('a note keeps all that stands in it', () => {
  const note = [styled('1', '标题'), listed(1, 0, '甲项'), listed(2, 0, '乙项'), table([['丙', '丁']])].join(
    '',
  );
  const blocks = convert({
    body: [paragraph('正文', footnoteMark(1))],
    footnotes: [''],
    parts: {
      'word/styles.xml': `<w:styles ${WORD}><w:style w:type="paragraph" w:styleId="1"><w:name w:val="heading 1"/></w:style></w:styles>`,
      'word/numbering.xml': numberingPart([['decimal', '%1.']], [['bullet', '']]),
      'word/footnotes.xml': `<w:footnotes ${WORD}><w:footnote w:id="1">${note}</w:footnote></w:footnotes>`,
    },
  });
  // In a note the heading loses its level and the bullet its sign, while the counted "1." stays.
  // The four blanks keep the later lines inside the footnote.
  expect(blocks.slice(1)).toEqual(['[^1]: 标题', '    1. 甲项', '    乙项', '    丙 丁']);
});

test('a note that the text leads to nowhere stands in the copy as it does in the review', () => {
  const blocks = convert({ body: [paragraph('原告称', footnoteMark(2))], footnotes: ['旧注', '新注'] });
  // Numbers follow the references in the text, not the ids: the note with id 2 is the first one
  // referred to and becomes 1. The notes themselves keep the order of their part, so the
  // unreferenced one comes first, under its own title.
  expect(blocks).toEqual(['原告称[^1]', '## 正文未引用的注释', '旧注', '[^1]: 新注']);
});
