/*
 * Masks known names and numbers in Markdown sources and checks what the writer makes of them. A
 * source is parsed, each place of a known text in its scan text becomes an operation, and the
 * writer gets the parsed document together with these. Most tests want the exact output and a
 * report that says the format was preserved; others only want that no masked text is left. The
 * last group builds its operations by hand, to try places that overlap, do not fit, or come from
 * an older review.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { randomMarkdown } from '#tests/helpers/documents/random-markdown.ts';
import { MarkdownInputAdapter, type MarkdownParseResult } from './markdown-input-adapter.ts';
import { MarkdownSourceWriter } from './markdown-source-writer.ts';
import type { MarkdownSourceOperation } from './reviewed-document.ts';
import { findOverlappingSpans } from './source-mapping.ts';

/**
 * Some keys overlap on purpose: 李四有限公司 begins with 李四, and 𠮷野家 ends with the character with which
 * 家乐坊 begins. Masks with a star need an escape in running text, but none in code.
 */
const MASKS: Record<string, string> = {
  张三: '张*',
  李四有限公司: '某公司',
  李四: '李*',
  '13800138000': '138****8000',
  𠮷野家: '【公司1】',
  家乐坊: '【公司2】',
};

function parse(source: string | Uint8Array): MarkdownParseResult {
  return new MarkdownInputAdapter().parse('合同.md', Buffer.from(source));
}

/** Masks every place of the known texts, as a review that accepts all findings does. */
function operationsFor({ scanText, sidecar }: MarkdownParseResult): MarkdownSourceOperation[] {
  const places = [...findPatternMatches(scanText, Object.keys(MASKS)).values()].flat();
  // A name that emphasis or a tag splits lies in several regions. The operation takes the kind of
  // the first.
  return places.map(({ pattern, start, end }, index) => ({
    operationId: `${index}`,
    original: pattern,
    replacement: MASKS[pattern],
    scanStart: start,
    scanEnd: end,
    region: findOverlappingSpans(sidecar.regions, { scanStart: start, scanEnd: end })[0].kind,
    entityType: pattern,
  }));
}

function mask(source: string | Uint8Array, options: { fullStar?: boolean } = {}) {
  const parsed = parse(source);
  // The parsed document is passed on whole, because the writer also needs the options with which
  // it was read.
  const result = new MarkdownSourceWriter().write({
    ...parsed,
    operations: operationsFor(parsed),
    ...options,
  });
  // The output is undefined when the writer refuses, so a comparison with expected text fails then
  // too.
  return { output: result.success ? result.source : undefined, ...result, report: result.report };
}

describe('masked source', () => {
  it('keeps its form where the label of a footnote is a digit that a box has', () => {
    // The label of the footnote is not part of the scan text, so the first "1" found there is the
    // cell of the table. Masking it must not be mistaken for a leak because the label still shows
    // the same digit.
    const parsed = parse('电话[^1]\n\n|1|\n|-|\n\n[^1]: 甲\n');
    const scanStart = parsed.scanText.indexOf('1');
    const place = { scanStart, scanEnd: scanStart + 1, region: 'table' as const };
    const operations = [{ operationId: '1', original: '1', replacement: '*', entityType: 'phone', ...place }];
    const { report } = new MarkdownSourceWriter().write({ ...parsed, operations });
    expect(report).toMatchObject({ passed: true, format: 'preserved' });
  });

  it('names what no restore will bring back', () => {
    // The report names kinds of parts, each of which is lost for good: the picture, the comment
    // and the address behind the label.
    const removedIn = (source: string) => mask(source).report.removedParts;
    expect(removedIn('甲![乙](a.png)，[丙](b.md)<!-- 丁 -->')).toEqual(['image', 'html', 'address']);
    // Bare addresses stay readable as code and a break stays a break, so nothing is reported.
    expect(removedIn('**张三** https://a.cn <b@c.cn><br>甲')).toBeUndefined();
  });

  // Each row holds a name, the source and the exact output. Stars decide much here: in 甲**张\***乙
  // the closing marks follow punctuation and precede a letter, so Markdown would not close the
  // strong text, and the marks go. Before a comma or a line end they do close, and stay.
  it.each([
    [
      'all but the findings',
      '\t# 合同 _a_\r\n\r\n* 张三\r\n+ 乙\r\n',
      '\t# 合同 _a_\r\n\r\n* 张\\*\r\n+ 乙\r\n',
    ],
    ['emphasis around and inside a name', '甲**张三**乙，张**三**丙', '甲张\\*乙，张\\*丙'],
    [
      'emphasis that a mask can bear',
      '甲：**张三**，*李四*\n\n甲**张三**\n',
      '甲：**张\\***，*李\\**\n\n甲**张\\***\n',
    ],
    ['escapes and references', '甲\\*张&#19977;&amp;乙', '甲\\*张\\*&amp;乙'],
    ['a quote that goes on', '> 甲张三\n> 乙张三', '> 甲张\\*\n> 乙张\\*'],
    ['a name across table lines', '|甲|\n|-|\n|李四<br>张三|', '|甲|\n|-|\n|李\\*<br>张\\*|'],
    ['code', '`张三`\n\n```\n张三\n```', '`张*`\n\n```\n张*\n```'],
    [
      'front matter',
      '---\n作者: "张三"\n电话: 13800138000\n---\n甲',
      '---\n作者: "张*"\n电话: 138****8000\n---\n甲',
    ],
    ['links', '见[张三](https://张三.cn "张三")后', '见张\\*后'],
    ['references', '见[张三][李四]后\n\n[李四]: a.md "张三"\n', '见张\\*后\n\n\n'],
    [
      'addresses',
      '见 www.张三.cn/张三 或 a13800138000@b.cn',
      '见 ` www.张*.cn/张* ` 或 ` a138****8000@b.cn `',
    ],
    [
      'an address that runs into the sentence',
      '见 https://a.cn/b?c=1查询，由张三签署；又见 https://a.cn。张三',
      '见 ` https://a.cn/b?c=1 `查询，由张\\*签署；又见 ` https://a.cn `。张\\*',
    ],
    [
      'what a tag or a picture split',
      '甲张<span>三</span>，138![](a.png)0013**8000**',
      '甲张\\*，138\\*\\*\\*\\*8000',
    ],
    ['highlights', '甲==张三==、==**张**三==', '甲==张\\*==、==张\\*=='],
    ['pictures, comments and tags', '甲![张三](张三.png)<!-- 张三 --><b id="张三">乙</b>', '甲乙'],
    [
      'HTML tables',
      '<table class="张三"><caption>甲</caption><thead><tr><th colspan="2">"张三"<tbody><tr><td><b>乙</b><br>丙<td></table>',
      '<table><caption>甲</caption><thead><tr><th colspan="2">&quot;张*&quot;</th></tr></thead>' +
        '<tbody><tr><td>乙<br>丙</td><td></td></tr></tbody></table>',
    ],
    ['what stands beside the tag of a table', '张三，见<table>栏</table>\n\n- 乙', '张\\*，见栏\n\n- 乙'],
    // A mask ends in punctuation, beside which a mark may mean something else than beside a letter.
    ['strong text that a mask ends', '由**原告张三**起诉', '由**原告张**\\*起诉'],
    [
      'pseudonyms of overlapping names in one piece',
      '由**原告𠮷野家乐坊**起诉\n\n由**𠮷野家乐坊原告**起诉',
      '由**原告**【公司1】【公司2】起诉\n\n由【公司1】【公司2】**原告**起诉',
    ],
    ['marks that are text', '张三**（甲方）**，乙', '张\\*\\*\\*（甲方）\\*\\*，乙'],
    ['strong text before a line break', '**电话：**<br>13800138000', '**电话：**  \n138\\*\\*\\*\\*8000'],
    [
      'line breaks in lists, quotes and headings',
      '- 租金 3000<br>50元，张三<br/>1. 乙\n\n> 甲<br>乙\n\n# 甲<br>乙\n',
      '- 租金 3000  \n  50元，张\\*  \n  1\\. 乙\n\n> 甲  \n> 乙\n\n# 甲 乙\n',
    ],
    [
      'line ends in a table cell',
      '|甲|\n|-|\n|<p>张三</p><p>50<br>60</p>|',
      '|甲|\n|-|\n|张\\*<br>50<br>60|',
    ],
    [
      'the text of HTML blocks',
      '甲\n<p class="a">第一条 张三</p>\n<p>1. <b>乙</b>&amp;丙<br>丁</p><div hidden>戊</div>\n\n<center>己</center>',
      '甲\n\n第一条 张\\*\n\n1\\. 乙&amp;丙  \n丁\n\n己',
    ],
    ['words behind a fence', '```李四 张三\n甲\n```\n\n~~~ 张三\n~~~', '```李* 张*\n甲\n```\n\n~~~ 张*\n~~~'],
    [
      'comments and numbers of a front matter',
      '---\n# 张三\n甲: | # 李四\n  乙\n丙: 13800138000\n---\n',
      '---\n# 张*\n甲: | # 李*\n  乙\n丙: 138****8000\n---\n',
    ],
    [
      'notes and values with the names of others',
      '---\n甲: &张三 乙\n丙: &李四 丁\n戊: *张三\n---\n甲[^张三]乙[^李四]丙[^1]\n\n[^李四]: 丁\n[^张三]: 戊\n[^1]: 己',
      '---\n甲: &2 乙\n丙: &3 丁\n戊: *2\n---\n甲[^4]乙[^5]丙[^1]\n\n[^5]: 丁\n[^4]: 戊\n[^1]: 己',
    ],
    [
      'no titles of links without address',
      '见[甲](<> "张三")和[乙][李四]\n\n[李四]: <> "张三"\n[注]: <> (张三)',
      '见甲和乙\n\n\n',
    ],
    ['the number of an item', '13800138. 张三', '13800138. 张\\*'],
    [
      'code in a list',
      '- 甲\n\n  ```json\n  "张三",\n  "张三\\\\"\n  ```',
      '- 甲\n\n  ```json\n  "张*",\n  "张*\\\\"\n  ```',
    ],
    [
      'labels that read like Markdown',
      '- [1. 总则 a\\*b\\*c](#a)\n- 见[`张三`][1]\n- [![图](a.png)](b)后\n\n[1]: c\n',
      '- 1\\. 总则 a\\*b\\*c\n- 见张\\*\n- 后\n\n\n',
    ],
  ])('keeps %s', (_name, source, expected) => {
    const { output, report } = mask(source);
    // The format is checked as well as the text, so a fallback to plain text cannot pass
    // unnoticed.
    expect(report).toMatchObject({ passed: true, format: 'preserved', issues: [] });
    expect(output).toBe(expected);
  });

  it('keeps the Markdown of a document that was reviewed on an older reading', () => {
    // The reading option travels in the parsed document, so the writer can read its own output in
    // the same way.
    const parsed = new MarkdownInputAdapter().parse('a.md', Buffer.from('甲==张三==[乙](a)'), {
      joinsLines: true,
    });
    const result = new MarkdownSourceWriter().write({ ...parsed, operations: operationsFor(parsed) });
    expect(result).toMatchObject({ source: '甲==张\\*==乙', report: { format: 'preserved' } });
  });

  it('lets no masked name out of places that an older reading left out', () => {
    // The name stands four times: in a comment, in running text, in the title of a link without
    // address, and behind a fence. The older reading shows only the one in running text, so only
    // that one gets an operation.
    const source = '---\n甲: | # 张三\n  乙\n---\n张三[甲](<> "张三")\n\n```js 张三\n甲\n```\n\n**乙**';
    const parsed = new MarkdownInputAdapter().parse('a.md', Buffer.from(source), { shownOnly: true });
    const result = new MarkdownSourceWriter().write({ ...parsed, operations: operationsFor(parsed) });
    // The pattern allows no 三 anywhere, and wants the strong text at the end untouched.
    expect(result).toMatchObject({ success: true, source: expect.stringMatching(/^[^三]*\*\*乙\*\*$/) });
  });

  it('empties the places that were not read when the review was made', () => {
    const adapter = new MarkdownInputAdapter();
    const source = Buffer.from(
      '---\n# 王五\n金额: 380000 # 王五\n年: 2024\n---\n张三\n\n```js 王五\n甲\n```\n\n```王五\n乙\n```\n\n88886666. 丙\n',
    );
    // Only the hash of the older reading is used; the document to be written comes from the search
    // for that hash.
    const { sidecar } = adapter.parse('a.md', source, { shownOnly: true });
    const parsed = adapter.parseForScanHash('a.md', source, sidecar.scanTextSha256);
    // Two comments, the amount, the words behind two fences and the long item number make six. The
    // year 2024 is not among them and stays in the output.
    expect(parsed.unreadCount).toBe(6);
    const result = new MarkdownSourceWriter().write({ ...parsed, operations: operationsFor(parsed) });
    // Each place is emptied in a way that keeps the syntax whole: the amount becomes "~", which is
    // null in YAML, and the item number becomes 1. 张三 was reviewed and is masked as usual.
    expect(result).toMatchObject({
      source: '---\n# \n金额: ~ # \n年: 2024\n---\n张\\*\n\n```js \n甲\n```\n\n```\n乙\n```\n\n1. 丙\n',
      report: { format: 'preserved' },
    });
  });

  it('quotes what a front matter would read as a reference', () => {
    // A bare value that begins with a star is an alias in YAML, so the mask is put in quotes. In
    // the comment it means nothing and stays bare.
    const { output, report } = mask('---\n作者: 张三 # 张三\n---\n甲', { fullStar: true });
    expect([output, report.format]).toEqual(["---\n作者: '**' # **\n---\n甲", 'preserved']);
  });

  it('keeps the keys of a front matter apart', () => {
    // Full masks turn both names into two stars, and a map may not hold a key twice. The second
    // name gets "**2" and "**3" is already taken by the source. In the list 李四 is "**2" again,
    // though its map has no other key.
    const source = '---\n张三: 甲\n李四: 乙\n"**3": 丙\n丁:\n  - 张三: 1\n  - 李四: 2\n---\n';
    const { output, report } = mask(source, { fullStar: true });
    expect(report.format).toBe('preserved');
    expect(output).toBe(`---\n'**': 甲\n'**2': 乙\n"**3": 丙\n丁:\n  - '**': 1\n  - '**2': 2\n---\n`);
  });

  it('keeps the byte-order mark and counts characters in full masks', () => {
    // 𠮷 takes two UTF-16 code units. The name has three characters and gets three stars, where its
    // length would give four.
    const source = Buffer.concat([Buffer.from([0xef, 0xbb, 0xbf]), Buffer.from('甲𠮷野家')]);
    const result = mask(source, { fullStar: true });
    expect(result.success && Buffer.from(result.buffer).toString()).toBe('\uFEFF甲\\*\\*\\*');
  });

  it.each([
    ['a front matter that spells a name in escapes', '---\n作者: "\\u5f20三"\n---\n甲'],
    ['a link without label', '张三[](a.md)'],
  ])('makes plain text of no more than %s', (_name, source) => {
    const { output, report } = mask(`${source}\n\n- **乙**\n- 丙\n`);
    expect(report).toMatchObject({ passed: true, format: 'preserved', issues: [] });
    // Some block had to give up its form, and the report counts it while the document as a whole
    // still counts as preserved.
    expect(report.plainBlockCount).toBeGreaterThan(0);
    // The damage has to stay local: the list behind the difficult block keeps its marks to the
    // letter.
    expect(output).toMatch(/\n\n- \*\*乙\*\*\n- 丙\n$/);
    expect(output).not.toMatch(/张三|13800138000/);
  });

  it('holds no masked text, whatever the document', () => {
    let preserved = 0;
    for (let seed = 1; seed <= 120; seed++) {
      // The seed fixes the document, so a failure can be repeated from the number in its message.
      const source = randomMarkdown(seed);
      const { output, report } = mask(source);
      expect(report.issues, `seed ${seed}: ${JSON.stringify(source)}`).toEqual([]);
      for (const { original } of operationsFor(parse(source))) {
        // A refused document has no output, which gives undefined instead of false and fails here
        // as well.
        expect(output?.includes(original), `seed ${seed}: ${original} in ${output}`).toBe(false);
      }
      if (report.format === 'preserved') preserved++;
    }
    // Some of these documents are too wild to keep.
    expect(preserved).toBeGreaterThan(90);
  });
});

describe('write', () => {
  const parsed = parse('甲张三');
  // The name lies at 1 to 3 of 甲张三, and its operation has the id "0". The tests below vary this
  // one operation.
  const [operation] = operationsFor(parsed);

  it('refuses what does not fit the document', () => {
    const writer = new MarkdownSourceWriter();
    // The text at 0 to 2 is 甲张, which is not the 张三 that the operation names. One such operation
    // makes the whole write fail, although the other one fits.
    const moved = { ...operation, scanStart: 0, scanEnd: 2 };
    expect(writer.write({ ...parsed, operations: [moved, operation] }).report).toMatchObject({
      passed: false,
      issues: [{ code: 'invalid-operation', operationId: '0' }],
    });
    // The sidecar still holds the hash of the old bytes, so operations made for another source are
    // refused before they can hit the wrong text.
    const changed = { ...parsed, sourceBuffer: Buffer.from('甲李四') };
    expect(writer.write({ ...changed, operations: [operation] }).report).toMatchObject({
      passed: false,
      issues: [{ code: 'source-hash-mismatch' }],
    });
  });

  it('takes a name from an older review that lacks the line end within it', () => {
    // The scan text has a line end between the two characters, so the place is 2 to 5 while the
    // original has only two letters. White space of this kind must not count as a mismatch.
    const wrapped = parse('见《张\n三》');
    const result = new MarkdownSourceWriter().write({
      ...wrapped,
      operations: [{ ...operation, scanStart: 2, scanEnd: 5 }],
    });
    expect(result).toMatchObject({ success: true, source: '见《张\\*》' });
  });

  it('counts operations that overlap or share an id, and shows no letter that one of them hides', () => {
    // The places 0 to 2 and 1 to 3 share the letter at 1, and one operation comes twice. Neither 甲
    // nor 三 may show in the output, and the repeated operation still counts among the three
    // applied.
    const { report, ...result } = new MarkdownSourceWriter().write({
      ...parsed,
      operations: [
        operation,
        operation,
        { ...operation, original: '甲张', scanStart: 0, scanEnd: 2, entityType: 'x' },
      ],
    });
    expect(report).toMatchObject({ passed: true, operationCount: 3, appliedOperationCount: 3 });
    expect(result).toMatchObject({ source: '张\\*\\*' });
  });

  it('masks a bare address where it was only reviewed as a target', () => {
    // A bare address stands once in the source but is read twice, as label and as target. Dropping
    // the operations on the label leaves only those on the target, which must be enough to mask
    // it.
    const address = parse('https://a.cn/张三?张三');
    const operations = operationsFor(address).filter(({ region }) => region === 'link_destination');
    const result = new MarkdownSourceWriter().write({ ...address, operations });
    expect(result).toMatchObject({ success: true, source: '` https://a.cn/张*?张* `' });
  });

  // The mark on the target covers the first 16 of 17 characters. "abc" at 8 to 11 lies within it
  // and adds nothing, so the last slash stays. "d/" at 15 to 17 reaches past its end and adds a
  // star of its own. A mark over all 17 takes the place of the shorter one.
  it.each([
    ['within it', 'abc', '\\*\\*\\*\\*/'],
    ['over its end', 'd/', '\\*\\*\\*\\*\\*'],
    ['over all of it', 'https://abc.cn/d/', '\\*'],
  ])('masks a bare address whole beside a mark %s', (_where, original, source) => {
    const address = parse('https://abc.cn/d/');
    const target = address.sidecar.regions.find(({ kind }) => kind === 'link_destination')!;
    const operationAt = (text: string, scanStart: number, replacement: string, region: string) => ({
      ...{ operationId: region, original: text, replacement, region, entityType: region },
      ...{ scanStart, scanEnd: scanStart + text.length },
    });
    const operations = [
      operationAt('https://abc.cn/d', target.scanStart, '****', 'link_destination'),
      operationAt(original, address.scanText.indexOf(original), '*', 'link_label'),
    ];
    const result = new MarkdownSourceWriter().write({ ...address, operations });
    expect(result).toMatchObject({ success: true, source });
    // The address is masked in place, without making its block plain.
    expect(result.report.plainBlockCount).toBeUndefined();
  });

  it('writes a file of the same kind', async () => {
    const folder = await mkdtemp(join(tmpdir(), 'markdown-writer-'));
    try {
      const writer = new MarkdownSourceWriter();
      const input = { ...parsed, operations: [operation] };
      // The document was read as .md, and a target with another extension rejects the promise
      // instead of giving a report.
      await expect(writer.writeFile(join(folder, 'a.txt'), input)).rejects.toThrow(
        'Markdown 输出必须保留原扩展名 .md',
      );
      const result = await writer.writeFile(join(folder, 'a.md'), input);
      expect(result).toMatchObject({ success: true, outputPath: join(folder, 'a.md') });
      expect(await readFile(join(folder, 'a.md'), 'utf8')).toBe('甲张\\*');
    } finally {
      // Runs after a failed expectation too, so no folder is left behind.
      await rm(folder, { recursive: true });
    }
  });
});
