/*
 * Feeds small Markdown sources to the adapter and compares the scan text, the regions and the rest
 * of the sidecar with what is expected. One group pins the text itself, another the record of
 * blockers, tables and file traits. The offsets are checked by a walk over regions and segments,
 * which runs on seeded random documents and on sources whose numbers must stay apart. The later
 * groups find the text of an older reading again by its hash alone, and check the code with which
 * bad input is refused.
 */
import { describe, expect, it } from 'vitest';
import { sha256 } from '#main/base/sha256.ts';
import type { MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import { randomMarkdown } from '#tests/helpers/documents/random-markdown.ts';
import { MarkdownInputAdapter } from './markdown-input-adapter.ts';

const BOM = Uint8Array.of(0xef, 0xbb, 0xbf);
const parse = (source: string, options = {}) =>
  new MarkdownInputAdapter().parse('合同.md', Buffer.from(source), options);
/**
 * Cuts each region out of the scan text by its own offsets, so a wrong offset shows up as wrong
 * text. Line ends that only part two regions belong to neither and do not appear.
 */
const regionsOf = (source: string) => {
  const { scanText, sidecar } = parse(source);
  return sidecar.regions.map(({ kind, scanStart, scanEnd }) => [kind, scanText.slice(scanStart, scanEnd)]);
};

describe('scan text', () => {
  it.each([
    ['emphasis and escapes', '甲方**张三**和`a*b`，1\\*2&amp;3', '甲方张三和a*b，1*2&3'],
    ['highlights', '代表人：==张三==、==*李四*==，a==1', '代表人：张三、李四，a==1'],
    ['blocks', '# 合同\n\n- 张三\n- 李四\n\n> 王五', '合同\n张三\n李四\n王五'],
    ['a link and its address', '见[附件](a.md "标题")后', '见附件\na.md\n后'],
    ['a reference and its definition', '见[附件][x]。\n\n[x]: a.md "标题"', '见附件。\na.md'],
    ['a break behind a link', '[甲](a)  \n乙[丙](b)\n丁', '甲\na\n乙丙\nb\n丁'],
    ['a picture', '前![张三](a.png)后', '前\n张三\n后'],
    ['hard breaks', '张三  \n李四\\\n王五', '张三\n李四\n王五'],
    ['a pipe table', '| 姓名 | 地址 |\n|--|--|\n| 张三 | 甲<br>乙\\|丙 |', '姓名\n地址\n张三\n甲\n乙|丙'],
    ['raw HTML', '<div>张三<p>李<b>四</b></div><style>丁</style>\n\n甲<b>乙</b>', '张三\n李四\n甲乙'],
    ['references beside highlights', '&emsp;==张三==', '\u2003张三'],
    ['footnotes and tasks', '- [x] 甲[^1]\n\n[^1]: 注', '甲\n注'],
    ['front matter', '---\n作者: 张三\n年: 2024\n---\n正文', '作者\n张三\n年\n2024\n正文'],
    ['what stands beside values', '---\n# 甲\n乙: !a 3 # 戊\n己: true\n---\n', '甲\n乙\na\n3\n戊\n己'],
    [
      'words behind a fence',
      '```张三 &#26446;四\n甲\n```\n\n```text\n乙\n```\n\n~~~`丙`\n~~~',
      '张三\n李四\n甲\n乙\n`丙`',
    ],
    ['the number of an item', '1. 甲\n\n乙\n\n88886666. 丙', '甲\n乙\n88886666.\n丙'],
    ['broken front matter', '---\na: [1\n---\n', 'a: [1'],
    ['a mark in the text', '\uFEFF\uFEFF甲*乙*', '\uFEFF甲乙'],
    ['nothing', '', ''],
  ])('reads %s', (_name, source, expected) => {
    // The expected text is compared whole, line ends included, because these decide whether
    // neighbouring words are read as one.
    expect(parse(source).scanText).toBe(expected);
  });

  it('names the kind of each text', () => {
    expect(regionsOf('[甲](u) ![乙](v) `丙`\n\n|丁|\n|-|\n\n[^1]\n\n[^1]: 戊')).toEqual([
      ['link_label', '甲'],
      ['link_destination', 'u'],
      ['text', ' '],
      ['image_alt', '乙'],
      ['text', ' '],
      ['code', '丙'],
      ['table', '丁'],
      ['footnote', '戊'],
    ]);
  });

  it('places addresses that the parser splits off without a place', () => {
    // The first address stands twice, so looking it up from the start each time would give 3 for
    // both. The search has to go on behind the last find: 3, then 3 + 9 + 3 = 15, then 27.
    const source = '网址：www.a.com 和：www.a.com 或：www.b.com';
    const { sidecar } = parse(source);
    const labels = sidecar.regions.filter(({ kind }) => kind === 'link_label');
    expect(
      labels.map(({ sourceStart, sourceEnd }) => [sourceStart, source.slice(sourceStart, sourceEnd)]),
    ).toEqual([
      [3, 'www.a.com'],
      [15, 'www.a.com'],
      [27, 'www.b.com'],
    ]);
  });
});

describe('sidecar', () => {
  it('lists what the export removes, and the tables that it keeps', () => {
    // The table leaves out most end tags and holds another table in a cell, so its cells follow
    // from how HTML is parsed, not from pairs of tags.
    const source =
      '![张三](a.png)\n\n<table><caption>表</caption><tr><th rowspan=2>甲<th colspan=5000>乙&amp;丙' +
      '<tr><td>丁<br>戊<table><tr><td>己</table></table>\n<p>庚</p>\n\n|辛|\n|-|\n';
    const { scanText, sidecar } = parse(source);
    // The tags of the HTML table are not among the blockers, since the table is kept. The
    // paragraph behind it loses its two tags, the first together with the line end before it.
    expect(
      sidecar.blockers.map(({ kind, sourceStart, sourceEnd }) => [
        kind,
        source.slice(sourceStart, sourceEnd),
      ]),
    ).toEqual([
      ['image', '![张三](a.png)'],
      ['html', '\n<p>'],
      ['html', '</p>'],
    ]);
    const { altScanStart, altScanEnd } = sidecar.blockers[0];
    expect(scanText.slice(altScanStart, altScanEnd)).toBe('张三');
    const [html, gfm] = sidecar.tables;
    expect(html.caption?.text).toBe('表');
    // The first cell spans two rows, which moves the cell of the second row to column 1. The text
    // of the inner table becomes a line of the cell around it.
    expect(
      html.cells.map(({ text, rowIndex, colIndex, colSpan, header }) => [
        text,
        rowIndex,
        colIndex,
        colSpan,
        header,
      ]),
    ).toEqual([
      ['甲', 0, 0, 1, true],
      ['乙&丙', 0, 1, 1000, true],
      ['丁\n戊\n己', 1, 1, 1, false],
    ]);
    // HTML caps a column span at 1000, so 5000 counts as 1000 and the table has 1 + 1000 columns.
    expect(html).toMatchObject({ tableId: 0, rowCount: 2, colCount: 1001 });
    // Table ids run on across both formats. The delimiter line is no row, which leaves the head as
    // the only one.
    expect(gfm).toMatchObject({ tableId: 1, format: 'gfm', rowCount: 1, cells: [{ section: 'head' }] });
    // Five characters of source are read as one, so offsets within this segment cannot be carried
    // over one to one.
    const reference = sidecar.sourceMap.find(({ sourceStart }) => source.startsWith('&amp;', sourceStart));
    expect(reference).toMatchObject({ exact: false });
    expect(reference!.sourceEnd - reference!.sourceStart).toBe(5);
  });

  it('records the file', () => {
    // One CRLF and one lone LF make the line ends mixed. The length is 甲, CR, LF, 乙, LF = 5,
    // without the byte-order mark.
    const bytes = Buffer.concat([BOM, Buffer.from('甲\r\n乙\n')]);
    const { sidecar } = new MarkdownInputAdapter().parse('/x/合同.MARKDOWN', bytes);
    expect(sidecar).toMatchObject({
      hasBom: true,
      newline: 'mixed',
      trailingNewline: true,
      originalExtension: '.markdown',
      sourceLength: 5,
    });
  });

  it('leads back to the source from every place of any document', () => {
    for (let seed = 1; seed <= 200; seed++) {
      const source = randomMarkdown(seed);
      const { scanText, sidecar } = parse(source);
      const problems = mappingProblems(source, scanText, sidecar);
      expect(problems, `seed ${seed}: ${JSON.stringify(source)}`).toEqual([]);
      // A second parse must give the same record, with its fields in the same order, as JSON text
      // shows both.
      expect(JSON.stringify(parse(source).sidecar)).toBe(JSON.stringify(sidecar));
    }
  });
});

/**
 * Lists what breaks the chain from scan text to source. An empty list means that the segments of
 * each region join without gaps, that none is empty, and that exact ones equal their source.
 */
function mappingProblems(source: string, scanText: string, sidecar: MarkdownSourceSidecar): string[] {
  const problems: string[] = [];
  // The end of what has been accounted for so far in the scan text.
  let scanned = 0;
  for (const { scanStart, scanEnd, sourceMap } of sidecar.regions) {
    // Only white space may stand between two regions.
    if (scanText.slice(scanned, scanStart).trim()) problems.push(`text without region at ${scanned}`);
    scanned = scanStart;
    for (const segment of sourceMap) {
      if (segment.scanStart !== scanned) problems.push(`gap at ${scanned}`);
      scanned = segment.scanEnd;
      const written = source.slice(segment.sourceStart, segment.sourceEnd);
      const read = scanText.slice(segment.scanStart, segment.scanEnd);
      if (!written || !read) problems.push(`empty segment at ${scanned}`);
      // Segments that are not exact, such as a character reference, may differ from their source,
      // but still need a place there.
      if (segment.exact && written !== read) problems.push(`${read} is not ${written}`);
    }
    if (scanned !== scanEnd) problems.push(`region ends at ${scanEnd}, its segments at ${scanned}`);
  }
  // Behind the last region not even a line end is allowed.
  if (scanText.slice(scanned)) problems.push('text after the last region');
  // The pieces are joined with nothing between them, so a line end in the text of a cell has to
  // come from a segment too.
  for (const { text, segments } of sidecar.tables.flatMap(({ cells }) => cells)) {
    const read = segments.map(({ scanStart, scanEnd }) => scanText.slice(scanStart, scanEnd)).join('');
    if (read !== text) problems.push(`cell ${text}`);
  }
  return problems;
}

// A break or a raised digit must end a number: 13912345678 followed by a raised 1 may not become
// twelve digits. Emphasis and a span must not, or the phone number 138**0013**8000 would be
// missed.
it.each([
  ['王小明<br/>13812345678<br class="a">440304199001011237', '王小明\n13812345678\n440304199001011237'],
  ['张<span>三</span>，138**0013**8000', '张三，13800138000'],
  ['~~13812345678~~13912345678<sup>1</sup>', '13812345678\n13912345678\n1'],
  ['6222021234567890123[2](a)`1`3', '6222021234567890123\n2\na\n1\n3'],
  [
    '<table><tr><td><p>13812345678</p><p>13912345678</p></td><td><div>甲</div>乙</td></tr></table>',
    '13812345678\n13912345678\n甲\n乙',
  ],
  ['> <p>电话138001\n> 38000，a > b\n> > 甲&amp;乙</p>\n\n丙', '电话138001\n38000，a > b\n> 甲&乙\n丙'],
])('keeps the numbers of %s apart', (source, text) => {
  const { scanText, sidecar } = parse(source);
  expect(scanText).toBe(text);
  expect(mappingProblems(source, scanText, sidecar)).toEqual([]);
});

describe('parseForScanHash', () => {
  it('finds the text of an older review, and refuses a changed source', () => {
    const adapter = new MarkdownInputAdapter();
    const source = '[张三](a)甲  \n李四<br/>王五\n\n<p>赵六</p>\n\n~~~孙七';
    // The same source as four older readings gave it, with fewer and fewer line ends: after the
    // link, at the break tag, at the hard break.
    const older = ['a\n甲\n李四\n王五', 'a甲\n李四\n王五', 'a甲\n李四王五', 'a甲李四王五'].map(
      (text) => `张三\n${text}`,
    );
    for (const text of older) {
      expect(adapter.parseForScanHash('a.md', Buffer.from(source), sha256(text)).scanText).toBe(text);
    }
    // The number behind "updated" is missing from the expected text, as older readings left it
    // out.
    const note = Buffer.from('---\ntitle: 会谈\nupdated: 1768765610702\n---\n张三  \n李四');
    for (const body of ['张三\n李四', '张三李四']) {
      const text = `title\n会谈\nupdated\n${body}`;
      expect(adapter.parseForScanHash('a.md', note, sha256(text)).scanText).toBe(text);
    }
    const quoted = Buffer.from('> <p>张\n> 三<table><tr><td>李四<table><td>王五</table></table>');
    const nested = '张\n> 三\n李四王五';
    expect(adapter.parseForScanHash('a.md', quoted, sha256(nested)).scanText).toBe(nested);
    // The older text is first made with the option set, then has to be found through its hash
    // alone.
    const runOn = Buffer.from('见 https://a.cn/b查询，由张三签署');
    const asBefore = adapter.parse('a.md', runOn, { longAddresses: true }).scanText;
    expect(asBefore).toContain('\nhttps://a.cn/b查询，由张三签署');
    expect(adapter.parseForScanHash('a.md', runOn, sha256(asBefore)).scanText).toBe(asBefore);
    // The older reading took the drawn table as plain lines. The cells hold the same words, so
    // nothing counts as unread.
    const drawn = Buffer.from('甲  乙\n--  --\n丙  丁');
    expect(adapter.parseForScanHash('a.md', drawn, sha256('甲  乙\n丙  丁')).unreadCount).toBe(0);
    // No reading of this source gives the older text, so the search runs through its options and
    // fails.
    expect(() => adapter.parseForScanHash('a.md', Buffer.from('王五'), sha256(older[0]))).toThrow(
      expect.objectContaining({ code: 'MARKDOWN_REVIEW_CHANGED' }),
    );
  });
});

describe('input that is refused', () => {
  // The large file is one byte over the limit. 0xd5 opens a sequence of two bytes that 0xc5 cannot
  // continue. The 7000 quotes inside one another are valid Markdown, but too deep to be read.
  it.each([
    ['MARKDOWN_EXTENSION_UNSUPPORTED', 'a.txt', Buffer.from('')],
    ['MARKDOWN_TOO_LARGE', 'a.md', Buffer.alloc(10 * 1024 * 1024 + 1, 'a')],
    ['MARKDOWN_INVALID_UTF8', 'a.md', Buffer.from([0xd5, 0xc5])],
    ['MARKDOWN_NUL', 'a.md', Buffer.from('a\0b')],
    ['MARKDOWN_PARSE_FAILED', 'a.md', Buffer.from('>'.repeat(7000))],
  ])('fails with %s', (code, fileName, bytes) => {
    expect(() => new MarkdownInputAdapter().parse(fileName, bytes)).toThrow(
      expect.objectContaining({ code }),
    );
  });
});
