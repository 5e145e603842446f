/*
 * Builds documents in memory, hands each to the masking program together with its entities and
 * flags, and checks the file written, the exit status, the statistics and the progress reports. A
 * document goes through makeDocx or packDocx into mask, which runs the program and reads back its
 * output; masked adds that the run succeeded and that the package got no new faults. Tests that
 * expect a refusal call mask directly, since masked would fail on them. The runs write to one
 * folder, made before the first test and removed after the last. Further helpers forge sizes and
 * names straight in the bytes of an archive, for packages that no honest writer would make.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { linePlacesOf } from '#main/office/masking/line-places.ts';
import { type MaskingRequest, packMaskingRequest } from '#main/office/masking/masking-request.ts';
import { extractDocxText } from '#main/office/reading/docx-text.ts';
import type { DocxMaskEntity, ReplacementOccurrence } from '#shared/docx/masking-run.ts';
import {
  bold,
  commented,
  contentControl,
  type DocxContent,
  deleted,
  endnoteMark,
  entriesWith,
  field,
  footnoteMark,
  hyperlink,
  inserted,
  makeDocx,
  PICTURE,
  packageFaults,
  packDocx,
  paragraph,
  picture,
  printDocx,
  readDocx,
  run,
  runningOn,
  table,
  textBox,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { runMaskingProgram, startMaskingProgram } from '#tests/helpers/masking-program.ts';

/**
 * Three characters, so that the fixtures can cut the name over two or three runs, over sectors of
 * a file or into a percent-encoded link. The printing test reads the pseudonym from here too.
 */
const NAME: DocxMaskEntity = { text: '张三丰', pseudonym: '【姓名001】', type: 'name_cn' };

/**
 * Shared by all tests: mask writes each outcome to the same out.docx in it, so two runs must not
 * overlap.
 */
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'redact-docx-'));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Changes the unpacked size that the directory of a ZIP archive states for an entry. The directory
 * stands after the data, so the last occurrence of the name is the one in it. There the name
 * begins 46 bytes into the record and the size 24 bytes in, hence 22 bytes before the name. The
 * buffer is changed in place and returned only for convenience.
 */
function forgedSize(archive: Buffer, name: string, size: number): Buffer {
  archive.writeUInt32LE(size, archive.lastIndexOf(name) - 22);
  return archive;
}

/**
 * What one run of the program leaves behind: its exit status, the JSON it printed, its progress
 * lines and its file.
 */
interface Outcome {
  status: number | null;
  result: { success: boolean; stats: Record<string, number>; [field: string]: unknown };
  progress: { percent: number; exportProgress: Record<string, unknown> }[];
  /** The bytes written; null when there is no output. */
  output: Buffer | null;
}

/** A flag of the program, or more of what it is given. */
type Option = string | Pick<MaskingRequest, 'keptPlaces' | 'markedPlaces' | 'pictures'>;

/**
 * Runs the program once and collects the outcome without judging it, so that refused documents can
 * be looked at as well. Strings among the options go to the program as flags, objects become
 * fields of the request.
 */
function mask(document: Buffer, entities: DocxMaskEntity[], ...options: Option[]): Outcome {
  const outputFile = join(folder, 'out.docx');
  // The output of the test before would otherwise pass for that of a run that wrote nothing, and
  // every check for a null output would be worthless.
  rmSync(outputFile, { force: true });
  const flags = options.filter((option) => typeof option === 'string');
  const lists = options.filter((option) => typeof option === 'object');
  // Merged into a new object, in order: of two options with the same field the later one counts.
  const request = Object.assign({ document, entities }, ...lists);
  const { status, stdout, stderr } = runMaskingProgram(request, outputFile, ...flags);
  // The result is the last line of the standard output; with no output at all the text is empty,
  // and 'null' is parsed in its place instead of failing on an empty string. Progress comes on the
  // error stream, one JSON object a line, among which lines that don't begin with a brace are
  // passed over.
  return {
    status,
    result: JSON.parse(stdout.trim().split('\n').pop() || 'null'),
    progress: stderr
      .split('\n')
      .filter((line) => line.startsWith('{'))
      .map((line) => JSON.parse(line)),
    output: existsSync(outputFile) ? readFileSync(outputFile) : null,
  };
}

/** The masked document, when it is the outcome. */
function masked(content: DocxContent, entities: DocxMaskEntity[], ...options: Option[]) {
  // The success is checked first: after a refused run the output is null, and reading it would
  // hide the real reason behind another failure.
  const { result, output } = mask(makeDocx(content), entities, ...options);
  expect(result).toMatchObject({ success: true });
  // Some fixtures are faulty from the start, for instance with relationships to parts that they
  // lack. Only faults that the input did not have count against the program.
  const faults = packageFaults(makeDocx(content));
  expect(packageFaults(output!).filter((fault) => !faults.includes(fault))).toEqual([]);
  return { ...readDocx(output!), result, stats: result.stats, output: output! };
}

/** The text of each paragraph of a part, with the runs marked off from each other. */
function paragraphs(xml: string): string[] {
  // Splits at the end of each paragraph and joins the text elements within by "|". The space or
  // ">" after "<w:t" keeps out tags such as w:tbl and w:tab. An element that was emptied but left
  // in place still shows as an empty piece, as in "甲|", while a paragraph without any text drops
  // out of the list.
  return xml
    .split('</w:p>')
    .map((part) => [...part.matchAll(/<w:t[ >][^<]*/g)].map(([t]) => t.slice(t.indexOf('>') + 1)).join('|'))
    .filter((text) => text !== '');
}

/**
 * The name stands here in two ways: cut over two runs of one drawing paragraph, 张三 and 丰持股, and
 * whole in the cached label of a point. A search of single text elements would find only the
 * second.
 */
const CHART =
  '<c:chartSpace xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main">' +
  '<a:p><a:r><a:t>张三</a:t></a:r><a:r><a:t>丰持股</a:t></a:r></a:p>' +
  '<c:strCache><c:pt idx="0"><c:v>张三丰</c:v></c:pt></c:strCache></c:chartSpace>';

/**
 * The namespace is declared without a prefix, and the name is cut after its first character, so it
 * is found only where the runs of one shared string are read together.
 */
const SHEET_TEXTS =
  '<sst xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><si><r><t>张</t></r><r><t>三丰</t></r></si></sst>';

/** An old object: one sector of text in the middle of a compound file. */
function compoundFile(text: string): Buffer {
  // One block of 512 bytes for the header and eleven sectors, numbered 0 to 10. Sector n therefore
  // starts at (n + 1) * 512.
  const file = Buffer.alloc(512 * 12);
  Buffer.from('d0cf11e0a1b11ae1', 'hex').copy(file);
  // Sector sizes are written as powers of two: 9 gives 512 bytes, and 6 gives 64 for the small
  // sectors.
  file.writeUInt16LE(9, 30);
  file.writeUInt16LE(6, 32);
  file.writeUInt32LE(1, 48); // the directory
  // Streams shorter than this are kept in small sectors. The stream below has exactly 4096 bytes,
  // so it lies in ordinary ones.
  file.writeUInt32LE(4096, 56);
  file.fill(0xff, 60, 512);
  file.writeUInt32LE(0, 72);
  file.writeUInt32LE(0, 76); // the allocation table
  // Sector 0 is the allocation table: for every sector it names the one that follows in the same
  // chain. Whatever isn't set below stays marked as free.
  const next = file.subarray(512, 1024).fill(0xff);
  // Sector 0 is marked as part of the table itself, and the directory in sector 1 as a chain that
  // ends at once.
  next.writeUInt32LE(0xfffffffd, 0);
  next.writeUInt32LE(0xfffffffe, 4);
  // A stream whose second sector lies before the first: the text goes over the cut.
  const chain = [4, 3, 5, 6, 7, 8, 9, 10];
  // Sector 4 points to 3, 3 to 5, and so on up to 10, where the chain ends. Eight sectors of 512
  // bytes make the 4096 of the stream.
  chain.forEach((sector, index) => {
    next.writeUInt32LE(chain[index + 1] ?? 0xfffffffe, sector * 4);
  });
  // The first entry of the directory, 128 bytes long. It describes the stream: its name, its kind,
  // its first sector and its size.
  const entry = file.subarray(1024, 1152);
  entry.write('Contents', 'utf16le');
  // The length of the name in bytes with its closing zero: eight letters and one zero, two bytes
  // each.
  entry.writeUInt16LE(18, 64);
  entry[66] = 2;
  entry.writeUInt32LE(4, 116);
  entry.writeUInt32LE(4096, 120);
  const data = Buffer.from(text, 'utf16le');
  // The first two characters fill the last four bytes of sector 4, and the rest goes to the start
  // of sector 3. In the file the end of the name thus lies before its beginning, and only who
  // follows the chain reads it in one piece.
  data.copy(file, 5 * 512 + 512 - 4, 0, 4);
  data.copy(file, 4 * 512, 4);
  return file;
}

/** A document with the name in every place that a document has for text. */
function everywhere(removed = deleted('张三丰')): DocxContent {
  // The name appears whole, cut over runs, spread out with spaces, percent-encoded in link
  // targets, in attributes, in names of parts and inside embedded files. The deleted text is a
  // parameter because the printing test leaves it out.
  return {
    body: [
      paragraph(bold('张'), run('三'), '丰诉称', footnoteMark(1), endnoteMark(1), commented(0, '张三丰')),
      paragraph(hyperlink('https://example.com/%E5%BC%A0%E4%B8%89%E4%B8%B0', '主页')),
      paragraph(field('HYPERLINK "mailto:张三丰@example.com"', '信箱'), inserted('张三丰'), removed),
      paragraph('<w:fldSimple w:instr="AUTHOR 张三丰"><w:r><w:t>张三丰</w:t></w:r></w:fldSimple>'),
      paragraph('<w:r><w:pict><v:shape ID="张三丰标识"><v:path/></v:shape></w:pict></w:r>'),
      '<w:altChunk r:id="rId9"/>',
      paragraph('<w:bookmarkStart w:id="7" w:name="张三丰签名"/><w:bookmarkEnd w:id="7"/>', '签名'),
      contentControl(paragraph('受托人：', '张三丰')),
      table(['甲方', ['张三丰', table(['张三', '内表张三丰'])]]),
      paragraph(textBox('框内张三丰'), picture('media/image1.png', '张三丰的照片')),
    ],
    headers: { default: ['张三丰案', paragraph(textBox('页眉框张三丰'))] },
    footers: { first: ['张 三 丰'] },
    footnotes: ['见张三丰的证言'],
    endnotes: [paragraph('张', bold('三丰')).replace(/^<w:p>|<\/w:p>$/g, '')],
    comments: [{ author: '张三丰', text: '张三丰是否到庭' }],
    properties: { title: '张三丰案', creator: '张三丰', keywords: '合同;张三丰' },
    relationships: [
      { type: 'chart', target: 'charts/chart1.xml' },
      { type: 'package', target: 'embeddings/book.xlsx' },
      { type: 'oleObject', target: 'embeddings/oleObject1.bin' },
      { type: 'image', target: 'media/image2.emf' },
      { type: 'image', target: 'media/%E5%BC%A0%E4%B8%89%E4%B8%B0%E7%AD%BE%E5%90%8D.png' },
      { type: 'aFChunk', target: 'import.html' },
    ],
    contentTypes: {
      '/word/charts/chart1.xml': 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml',
    },
    parts: {
      'word/media/image1.png': PICTURE,
      'word/media/张三丰签名.png': PICTURE,
      'word/import.html': '<p><b>张</b>三丰</p>',
      'word/media/image2.emf': Buffer.concat([Buffer.alloc(200, 1), Buffer.from('张三丰', 'utf16le')]),
      'word/charts/chart1.xml': CHART,
      'word/embeddings/book.xlsx': packDocx({
        'xl/sharedStrings.xml': SHEET_TEXTS,
        'xl/media/scan.jpg': Buffer.concat([PICTURE, Buffer.from('张三丰')]),
      }),
      'word/embeddings/oleObject1.bin': compoundFile('张三丰'),
      'customXml/item1.xml': '<案件 原告="张三丰"><代理人>张三丰</代理人></案件>',
      'docProps/thumbnail.jpeg': Buffer.from('张三丰'),
      'word/glossary/document.xml':
        '<w:glossaryDocument xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:p><w:r><w:t>张三</w:t></w:r><w:r><w:t>丰</w:t></w:r></w:p></w:glossaryDocument>',
    },
  };
}

// Different flags lead through different treatments of comments, headers and pictures, and the
// result has to hold for each of them.
test.each([[['--keep-comments']], [['--anonymize-comments']], [[]], [['--strip-headers', '--strip-images']]])(
  'no part of the masked file holds the masked text (%j)',
  (flags) => {
    const original = makeDocx(everywhere());
    // That nothing is found afterwards proves something only if the same search finds the name
    // beforehand. A new place in the fixture that adds an entry changes this number.
    expect(entriesWith('张三丰', original), 'the search sees every place').toHaveLength(17);
    // The pictures have no records here; the flag lets the run go on without them.
    const { result, output } = mask(original, [NAME], '--allow-ocr-fallback-skip', ...flags);
    expect(result).toMatchObject({ success: true });
    expect(entriesWith('张三丰', output!)).toEqual([]);
    // Looked at separately because the name doesn't stand in one piece in the bytes of this file.
    // The last four bytes of sector 4 held 张三; two asterisks show that the text was masked in
    // place, character for character, with the sectors left where they were.
    const object = readDocx(output!).bytes('word/embeddings/oleObject1.bin');
    expect(object.toString('utf16le', 6 * 512 - 4, 6 * 512), 'text cut in two by the sectors').toBe('**');
  },
);

test('an attached text is searched in its encoding, and emptied when it writes characters as numbers', () => {
  // Four ways of writing that a plain search in UTF-8 misses: UTF-16 with the high byte first and
  // no mark at the start, numbered characters in RTF and in HTML, and base64 in a mail. In the
  // HTML 3000 spaces push the name away from the beginning, so a look at the head alone doesn't
  // show it.
  const texts: Record<string, Buffer> = {
    'a.txt': Buffer.from('证人张三丰', 'utf16le').swap16(),
    'a.rtf': Buffer.from('{\\rtf1\\ansi \\u24352?\\u19977?\\u20016?}'),
    'a.html': Buffer.from(`<html><head>${' '.repeat(3000)}</head>&#24352;&#19977;&#20016;</html>`),
    'a.eml': Buffer.from(
      `Content-Transfer-Encoding: base64\r\n\r\n${Buffer.from('张三丰').toString('base64')}`,
    ),
  };
  const names = Object.keys(texts);
  const out = masked(
    {
      body: ['张三丰'],
      relationships: names.map((name) => ({ type: 'oleObject', target: `embeddings/${name}` })),
      parts: Object.fromEntries(names.map((name) => [`word/embeddings/${name}`, texts[name]])),
    },
    [NAME],
  );
  const left = names.map((name) => out.bytes(`word/embeddings/${name}`));
  // swap16 turns the bytes back for reading. One asterisk stands for each character, so the file
  // keeps its length, and 证人 before the name survives.
  expect(left[0].swap16().toString('utf16le')).toBe('证人***');
  // The other three remain as parts of the package but with no bytes in them; the UTF-16 text
  // isn't counted among the emptied files.
  expect(left.slice(1).map(({ length }) => length)).toEqual([0, 0, 0]);
  expect(out.stats).toMatchObject({ files_emptied: 3 });
});

test('the masked file prints like the original', async () => {
  // Ninety more paragraphs, each with the name, make the text long enough to fill several pages.
  // The pseudonym has seven characters in place of three, so a change of layout would have many
  // chances to add a page.
  const more = Array.from({ length: 90 }, (_, index) => `第${index}条　张三丰应当按照约定支付价款。`);
  const content = everywhere('');
  const original = makeDocx({ ...content, body: [...content.body, ...more] });
  const before = await printDocx(original);
  const after = await printDocx(mask(original, [NAME], '--allow-ocr-fallback-skip').output!);
  // White space has to go first: only then does the name written with spaces in the footer become
  // 张三丰 and get its pseudonym. For the masked text the second step changes nothing, as no name is
  // left in it.
  const compact = (text: string): string => text.replace(/\s/g, '').replaceAll('张三丰', NAME.pseudonym!);
  // Without this a fixture that shrank to one page would make the comparison of page counts say
  // very little.
  expect(before.pages).toBeGreaterThan(2);
  expect(after.pages).toBe(before.pages);
  expect(compact(after.text)).toBe(compact(before.text));
});

// Each case is one paragraph of runs, its entities, the text expected and, if they matter, some
// statistics. In the expected text "|" parts the text elements, so it shows not only what is
// written but also which run took the replacement. Of the six spellings in the second case four
// contain a space, a tab or an invisible character, which gives the four normalized replacements;
// the plain one and the one in brackets match as they stand.
test.each<
  [why: string, runs: string[], entities: DocxMaskEntity[], text: string, stats?: Record<string, number>]
>([
  [
    'a text over several runs takes the format of the first, and the rest keeps its own',
    [bold('张'), '三是原告'],
    [{ text: '张三', pseudonym: '【姓名001】' }],
    '【姓名001】|是原告',
    { total_replacements: 1, cross_run_replacements: 1 },
  ],
  [
    'every occurrence is replaced, also those written differently',
    ['张三、张 三、张\u200b三、张　三、张\t三、(张三)'],
    [{ text: '张三', pseudonym: '甲' }],
    '甲、甲、甲、甲、甲、(甲)',
    { total_replacements: 6, normalized_replacements: 4, fuzzy_matches: 4 },
  ],
  [
    'a mark of punctuation is the same in both widths, but no sentence ends within a number',
    ['A Co.，Ltd.与B：C；D。E', '见附件3。5万元、附件3。 5万元与3.5万元'],
    [
      { text: 'A Co.,Ltd.', pseudonym: '甲' },
      { text: 'B:C;D.', pseudonym: '乙' },
      { text: '3.5万元', pseudonym: '丙' },
    ],
    '甲与乙。E|见附件3。5万元、附件3。 5万元与丙',
  ],
  [
    'a name that ends in a point leaves the sentence its full stop, a text with one of its own takes it along',
    ['由A Ltd。2023年由', bold('A Ltd。'), 'B Co。与B Co.的账户8899。2023年停用'],
    [
      { text: 'A Ltd.', pseudonym: '甲' },
      { text: 'B Co.', pseudonym: '乙' },
      { text: 'B Co', pseudonym: '丙' },
      { text: '账户8899。', pseudonym: '丁' },
    ],
    '由甲。2023年由|甲。|丙。与乙的丁2023年停用',
  ],
  [
    'a longer text comes first, and its mask shows no shorter one',
    ['小米汽车有限公司与小米'],
    [
      { text: '小米', masked: '小*' },
      { text: '小米汽车有限公司', masked: '小米***公司' },
    ],
    '小****公司与小*',
  ],
  [
    'of two texts that overlap no letter stays, and no mask shows what the other hides',
    ['由王建国于三月、李秀英确认收到，账号见附件'],
    [
      { text: '王建国', pseudonym: '【姓名001】' },
      { text: '国于', pseudonym: '【姓名002】' },
      { text: '李秀英确认', masked: '*****' },
      { text: '确认收到', masked: '确***' },
    ],
    '由【姓名001】【姓名002】三月、*******，账号见附件',
  ],
  [
    'nor does the mask that stays whole, a pseudonym, or one that lies around another',
    ['李秀英确认收到，王建国，北京小米公司'],
    [
      { text: '李秀英', masked: '李**' },
      { text: '英确认收到', masked: '英****' },
      ...['王建', '建国'].map((text) => ({ text, pseudonym: `【${text[0]}某1】` })),
      { text: '北京小米公司', masked: '北京**公司' },
      { text: '京小', masked: '**' },
    ],
    '*******，【王某1】【*某1】，北***公司',
  ],
  [
    'a token stays whole',
    ['姓名：张三'],
    [
      { text: '张三', pseudonym: '【姓名001】' },
      { text: '姓名', masked: '**' },
    ],
    '**：【姓名001】',
  ],
  [
    'a figure or a letter is replaced where it stands alone, and never in a mask',
    ['合计1元、7元，A同意；电话021-55501234，2017年1,700.7元，APP，第1.7条'],
    [
      ...['1', '7', 'A'].map((text) => ({ text, masked: '*' })),
      { text: '021-55501234', masked: '021-****7*1' },
    ],
    '合计*元、*元，*同意；电话021-****7*1，2017年1,700.7元，APP，第1.7条',
  ],
  [
    'the ends of two other words are no name, but one that is written apart is',
    ['Holland omits landom and l andom.'],
    [{ text: 'landom', masked: '甲' }],
    'Holland omits 甲 and 甲.',
  ],
  [
    'without pseudonym and mask the type decides',
    ['电话021-87654321，欧阳娜娜，证件110101199001011234'],
    [
      { text: '021-87654321', type: 'phone' },
      { text: '欧阳娜娜', type: 'name' },
      { text: '110101199001011234', type: 'id_card' },
    ],
    '电话021-****-4321，欧***，证件**************1234',
  ],
  [
    'a spread organisation name is kept in the title of a public document, not in that of a contract',
    ['《某某公司管理办法》《某某公司授权委托书》《某某公司'],
    [{ text: '某某公司', pseudonym: '甲', meta: { orgPropagationContextGuard: true } }],
    '《某某公司管理办法》《甲授权委托书》《甲',
  ],
  [
    'no context spares a name in the signatures of a court',
    ['审判长 《张三》'],
    [{ text: '张三', pseudonym: '甲', meta: { orgPropagationContextGuard: true } }],
    '审判长 《甲》',
  ],
  [
    'the reading above a name goes with it',
    [
      '<w:r><w:ruby><w:rt><w:r><w:t>zhāng</w:t></w:r></w:rt><w:rubyBase><w:r><w:t>张</w:t></w:r></w:rubyBase></w:ruby></w:r>',
      '三',
    ],
    [{ text: '张三', pseudonym: '甲' }],
    '甲',
  ],
  [
    'a name with the reading written above each character by a field',
    ['zhāng),张', 'sān),三'].map((text) =>
      field(`EQ \\* jc2 \\* "Font:宋体" \\* hps10 \\o\\ad(\\s\\up 9(${text})`, ''),
    ),
    [{ text: '张三', pseudonym: '甲' }],
    '甲|',
  ],
  [
    'a name that a field writes in two small lines',
    [field('EQ \\o(\\s\\up 5(李晓),\\s\\do 2(梅))', '')],
    [{ text: '李晓梅', pseudonym: '甲' }],
    '甲|',
  ],
  [
    'of a text in two forms only the reviewed one is left',
    [
      '<mc:AlternateContent><mc:Choice Requires="w14"><w:r><w:t>张三</w:t></w:r></mc:Choice>' +
        '<mc:Fallback><w:r><w:t>李四</w:t></w:r></mc:Fallback></mc:AlternateContent>',
    ],
    [{ text: '张三', pseudonym: '甲' }],
    '甲',
  ],
  [
    'text never moves over a page break',
    ['<w:r><w:t>张三</w:t><w:br w:type="page"/><w:t>第二页</w:t></w:r>'],
    [{ text: '张三', pseudonym: '甲' }],
    '甲|第二页',
  ],
])('%s', (_, runs, entities, text, stats = {}) => {
  // All entities of a case go into one run, since many cases are about their effect on each other.
  // So the mask 小米***公司 comes out as 小****公司: the entity 小米 with its mask 小* hides the second
  // character, and the longer mask must not show it again.
  const out = masked({ body: [paragraph(...runs)] }, entities);
  expect(paragraphs(out.text('word/document.xml'))).toEqual([text]);
  // Cases without statistics compare with an empty object, which matches whatever the program
  // reports.
  expect(out.stats).toMatchObject(stats);
});

test('a text over several paragraphs is replaced where they stand together', () => {
  // Blank lines in an entity stand for the breaks between paragraphs. The region limits it to
  // tables, so the same words in the body are left alone.
  const address = {
    text: '宁波市鄞州区\n\n中河街道1539号\n\n联合大厦',
    masked: '宁波市****',
    region: 'table',
  };
  // The first part has words of its own before it and the last a run of its own after it; both
  // must outlive the replacement.
  const halves = ['寄往宁波市鄞州区', '中河街道1539号', bold('联合大厦')];
  const out = masked(
    {
      body: [
        table(
          ['地址', [...halves.slice(0, 2), paragraph(halves[2], '收发室')]],
          ['电话', ['138001', '38000']],
        ),
        '中河街道1539号',
        '李',
        '四',
      ],
    },
    // The number was found elsewhere, in one piece.
    [address, { text: '李四', masked: '李*' }, { text: '13800138000', masked: '138****' }],
  );
  // The first paragraph takes the whole mask behind 寄往. The second is left without text and drops
  // out of the list, and the third keeps only 收发室. The two halves of the telephone number become
  // one mask in the same way, though its entity has no line break.
  expect(paragraphs(out.text('word/document.xml'))).toEqual([
    ...['地址', '寄往宁波市****', '收发室', '电话', '138****'],
    // Alone they are another place, and no name.
    ...['中河街道1539号', '李', '四'],
  ]);
  expect(out.stats).toMatchObject({ total_replacements: 2, cross_run_replacements: 2 });
});

test('a text over two text boxes goes from their drawings and from their copies for older programs', () => {
  const address = { text: '宁波市鄞州区\n\n中河街道1539号\n\n联合大厦', masked: '宁波市****' };
  // Each box writes its text twice in the XML, so whatever is expected of a box appears two times
  // below.
  const boxes = ['中河街道1539号', '联合大厦 收发室'].map((text) => paragraph(textBox(text)));
  const inBoxes = masked({ body: [paragraph(textBox('宁波市鄞州区')), ...boxes] }, [address]);
  // Three boxes give six texts. Both copies of the middle one are empty and drop out, which leaves
  // four.
  expect(paragraphs(inBoxes.text('word/document.xml'))).toEqual([
    ...['宁波市****', '宁波市****'],
    ...[' 收发室', ' 收发室'],
  ]);
  // Now the address begins in the body and goes on in the boxes, so the mask stands only once.
  const intoBoxes = masked({ body: ['宁波市鄞州区', ...boxes] }, [address]);
  expect(paragraphs(intoBoxes.text('word/document.xml'))).toEqual(['宁波市****', ' 收发室', ' 收发室']);
  // Emptying the second copy of a box doesn't add to the number of replacements.
  expect(intoBoxes.stats).toMatchObject({ total_replacements: 1 });
});

test('text runs on where the break between paragraphs was deleted', () => {
  const out = masked({ body: [runningOn('甲方张'), paragraph('三签字'), '正文'] }, [
    { text: '张三', pseudonym: '乙' },
  ]);
  // The two paragraphs come back as one entry, so no paragraph ends between them any more. Compare
  // 李 and 四 in the test of several paragraphs, where an ordinary break keeps a name from being put
  // together.
  expect(paragraphs(out.text('word/document.xml'))).toEqual(['甲方乙|签字', '正文']);
});

test('an address takes its link along, in the body and in a note', () => {
  // The label around the address is cut over two runs, and the address stands in the link's target
  // as well. The note gets the same link, whose relationship is kept in a file of its own.
  const link = hyperlink('mailto:zhang@example.com', '写信给', bold('zhang@example.com'));
  const out = masked(
    {
      body: [paragraph(link), paragraph(hyperlink('https://law.cn', '主页'), '张三')],
      footnotes: [link],
    },
    [
      { text: 'zhang@example.com', masked: 'z***', type: 'email' },
      { text: '张三', masked: '张*', type: 'name' },
    ],
  );
  // The link that remains is 主页. The name beside it is masked, but stands outside its label.
  expect(out.text('word/document.xml').match(/<w:hyperlink/g)).toHaveLength(1);
  expect(out.text('word/footnotes.xml')).not.toContain('<w:hyperlink');
  expect(out.text('word/_rels/document.xml.rels').match(/hyperlink"/g)).toHaveLength(1);
  expect(out.text('word/_rels/footnotes.xml.rels')).not.toContain('hyperlink"');
  expect(out.stats).toMatchObject({ hyperlinks_removed: 1, note_replacements: 1 });
});

test('a link loses its target with a masked label or the host of a masked address; others stay', () => {
  const simple = (code: string, label: string) =>
    `<w:fldSimple w:instr="${code}">${run(label)}</w:fldSimple>`;
  // The first three have the name in their label, in three different forms of link. The next two
  // share only the host with the masked address, once with capitals and a port and once behind a
  // switch of the field. The last three have to keep their target, even 张三丰案, whose link leads to
  // a bookmark in the document itself.
  const links = [
    hyperlink('https://a.cn/secret', '张', bold('三丰简介')),
    field('HYPERLINK "https://a.cn/secret" \\o "提示"', '张三丰简介'),
    simple('HYPERLINK https://a.cn/secret', '张三丰简介'),
    hyperlink('http://Secret-jx.com:8080/b', '产品'),
    field('HYPERLINK \\t "_blank" "https://www.secret-jx.com/c"', '招聘'),
    hyperlink('https://law.cn/kept', '法条'),
    field('HYPERLINK "https://law.cn/kept"', '判例'),
    field('HYPERLINK \\l "_Toc1"', '张三丰案'),
  ];
  const out = masked(
    {
      body: ['www.secret-jx.com/a', ...links.map((link) => paragraph(link))],
      footnotes: [links[0], links[1]],
    },
    [NAME, { text: 'www.secret-jx.com/a', masked: '****', type: 'website_url' }],
  );
  // Looks through every entry of the package, because a target may be left in the relationships
  // after the link in the text is gone.
  expect(out.names.filter((name) => /secret/i.test(out.text(name)))).toEqual([]);
  const xml = out.text('word/document.xml');
  // What isn't part of an entity stays readable: 简介 three times, 产品 and 招聘 once each.
  expect(xml.match(/简介|产品|招聘/g)).toHaveLength(5);
  expect(xml.match(/<w:hyperlink|<w:fldSimple|law\.cn|_Toc1/g)).toEqual(['<w:hyperlink', 'law.cn', '_Toc1']);
  // A field has a mark for its beginning, its middle and its end. Two fields are left, which makes
  // six.
  expect(xml.match(/<w:fldChar /g)).toHaveLength(6);
  expect(out.text('word/_rels/document.xml.rels')).toContain('https://law.cn/kept');
});

test('a masked mailbox takes links to the site of its firm along, but none to a provider or to others', () => {
  // The first two belong to the firm of the first mailbox. The third shares only the ending
  // .com.cn with it, and the fourth is on the host of a provider where anybody may have a mailbox.
  const links = [
    'http://crm.some-firm.com.cn/login',
    'https://www.some-firm.com.cn',
    'https://other.com.cn/',
    'https://mail.163.com/',
  ].map((address, at) => paragraph(hyperlink(address, `网页${at}`)));
  const shape = `<w:r><w:pict><v:shape href="http://some-firm.com.cn/a"><v:imagedata/></v:shape></w:pict></w:r>`;
  const email = (text: string): DocxMaskEntity => ({ text, masked: '***', type: 'email' });
  // The first mailbox is on a subdomain: from oa.some-firm.com.cn it has to be concluded that crm
  // and www belong to the same firm, without taking all of .com.cn along.
  const mailboxes = ['li@oa.some-firm.com.cn', 'li@163.com'];
  const out = masked({ body: [...mailboxes, ...links, paragraph(shape)] }, mailboxes.map(email));
  expect(entriesWith('some-firm', out.output)).toEqual([]);
  const targets = out.text('word/_rels/document.xml.rels').match(/https?:[^"]+(?=" TargetMode)/g);
  expect(targets).toEqual(['https://other.com.cn/', 'https://mail.163.com/']);
  const xml = out.text('word/document.xml');
  // Only the target goes; the label names nobody and stays. The drawn shape likewise loses its
  // href but not its place.
  expect(paragraphs(xml)).toContain('网页0');
  expect(xml).toContain('<v:shape>');
});

test('the site behind a masked name is masked in other links too, but not where the name links to a case', () => {
  // The first link ties the name to some-firm.cn, which takes the page 团队 along. The firm's name
  // ties itself to jiangxia-tea.cn, which takes the shop along. The link to a case has the name in
  // its label too, yet other pages of law.cn must not suffer for it.
  const links = [
    hyperlink('mailto:san@some-firm.cn', '张三丰的邮箱'),
    hyperlink('https://www.some-firm.cn/team', '团队'),
    hyperlink('https://www.jiangxia-tea.cn/', '江夏茶业'),
    hyperlink('https://shop.jiangxia-tea.cn/', '网店'),
    hyperlink('https://law.cn/cases/1', '张三丰案'),
    hyperlink('https://law.cn/kept', '法条'),
  ];
  const org: DocxMaskEntity = { text: '江夏茶业', masked: '****', type: 'org_name' };
  const out = masked({ body: links.map((link) => paragraph(link)) }, [NAME, org]);
  const targets = out.text('word/_rels/document.xml.rels').match(/(?<=Target=")[^"]+(?=" TargetMode)/g);
  expect(targets).toEqual(['https://law.cn/kept']);
  // The link to the case is gone, but its site isn't treated as the person's own; it is reported
  // here instead.
  expect(out.stats).toMatchObject({ sites_linked: ['law.cn'] });
});

test('an entity stays in its story, and in its note', () => {
  // An entity for a single place in a single note. The index counts from 0, so inNote(2, 1) means
  // the second 张三 of note 2.
  const inNote = (noteId: number, noteOccurrenceIndex: number) => ({
    text: '张三',
    pseudonym: `注${noteId}`,
    meta: { region: 'footnote', noteId, noteOccurrenceIndex },
  });
  const out = masked(
    {
      body: ['张三', '李四', table(['张三李四'])],
      headers: { default: ['张三李四'] },
      footnotes: ['张三', '张三与张三'],
    },
    [inNote(2, 1), { text: '李四', pseudonym: '表', region: 'table' }],
  );
  // 李四 is limited to tables and stays in the body and in the header, also where it stands directly
  // behind the other name.
  expect(paragraphs(out.text('word/document.xml'))).toEqual(['张三', '李四', '张三表']);
  expect(paragraphs(out.text('word/header1.xml'))).toEqual(['张三李四']);
  expect(paragraphs(out.text('word/footnotes.xml'))).toEqual(['张三', '张三与注2']);
});

test('a kept place stays readable, unless the document has other lines than the review had', () => {
  // The page break within the paragraph makes a new line in the text for review, though the
  // paragraph goes on. The name with a space is shown without it there, so positions in that text
  // can't be used as positions in the document.
  const afterPageBreak = paragraph('续', '<w:r><w:br w:type="page"/></w:r>', '甲：张 三、张三');
  const content = { body: ['张三', table(['张三']), afterPageBreak, paragraph(textBox('乙：张三'))] };
  const reviewed = '张三\n\n张三\n\n续\n甲：张三、张三\n\n乙：张三';
  const run = (text: string) => {
    // The starts point to the name in the table (4), to the second one behind 甲 (15) and to the
    // one in the text box (21). linePlacesOf turns them into places by line before they are handed
    // over.
    const spans = [4, 15, 21].map((start) => ({ start, end: start + 2 }));
    const keptPlaces = linePlacesOf(text, spans);
    const out = masked(content, [{ text: '张三', masked: '某', region: 'main' }], { keptPlaces });
    return [
      paragraphs(out.text('word/document.xml'))
        .join(' ')
        .match(/某|张三/g),
      out.stats.kept_places_missed,
    ];
  };
  // The last is the box's copy for older programs.
  expect(run(reviewed)).toEqual([['某', '张三', '某', '张三', '张三', '某'], undefined]);
  // With one more line 张三 in the review the document has two such lines where three are expected,
  // so the place in the table can't be told for certain. It is masked and counted as missed. The
  // lines that begin with 甲 and 乙 are still recognised, and their places are kept.
  expect(run(`${reviewed}\n\n张三`)).toEqual([['某', '某', '某', '张三', '张三', '某'], 1]);
});

test('a piece of a number is masked in the line in which it was marked, also where a text box has the same', () => {
  // 38 is a piece of 1385. Without a mark it is left alone, since figures are replaced only where
  // they stand by themselves.
  const content = { body: ['账号1385', paragraph(textBox('账号1385'))] };
  const reviewed = '账号1385\n\n账号1385';
  const markedAt = (start: number) => {
    // Start 3 is the 38 in the body line, and start 11 the one in the text box, behind six
    // characters and two line breaks.
    const markedPlaces = linePlacesOf(reviewed, [{ start, end: start + 2 }]);
    const out = masked(content, [{ text: '38', masked: '某' }], { markedPlaces });
    return paragraphs(out.text('word/document.xml')).join(' ').match(/某|38/g);
  };
  // The same words in the box don't count as marked only because they read alike.
  expect(markedAt(3)).toEqual(['某', '38', '38']);
  // The last is the box's copy for older programs.
  expect(markedAt(11)).toEqual(['38', '某', '某']);
});

test('the report lists the replacements as the document is read', () => {
  const content = {
    body: ['一号', table(['二号']), '三 号', paragraph(textBox('四号'))],
    endnotes: ['五号'],
  };
  const entities = ['一号', '二号', '三号', '四号', '五号'].map((text) => ({
    text,
    pseudonym: `【${text}】`,
  }));
  const { result } = masked(content, entities, '--replacements-report');
  const replacements = result.replacements as ReplacementOccurrence[];
  // Ordered by place and not by entity or by kind of part. The original is given as it is written
  // in the document, 三 号 with its space, and not as the entity has it.
  expect(replacements.map(({ original }) => original)).toEqual(
    // A text box is written twice: the drawing, and its copy for older programs.
    ['一号', '二号', '三 号', '四号', '四号', '五号'],
  );
});

test('initials go with the masked name of who wrote a comment', () => {
  const comments = [
    { author: '张三丰', text: '请核对' },
    { author: '王五', text: '已核对' },
  ];
  const output = masked({ body: [paragraph(commented(0, '张三丰'))], comments }, [NAME], '--keep-comments');
  const written = output.text('word/comments.xml').match(/(?<=w:initials=")[^"]*/g);
  // The masked author loses the initials altogether, for they would still point to the person. The
  // other author is no entity, and his stay as they were.
  expect(written).toEqual(['', '王']);
});

test('comments are removed with all that belongs to them, or stay under no name', () => {
  const content: DocxContent = {
    body: [paragraph(commented(0, '正文'))],
    comments: [{ author: '王五', text: '批注' }],
    relationships: [{ type: 'people', target: 'people.xml' }],
    parts: { 'word/people.xml': '<people author="王五" userId="wang"/>' },
  };
  // Neither a flag nor an entity is given: removing the comments is what happens by default.
  const removed = masked(content, []);
  expect(removed.names).toContain('word/people.xml');
  // Names of entries are searched along with their contents. The pattern commentR catches both the
  // marks of a range and the reference in the body, which would point to nothing once the comments
  // are gone. The part with the people may stay, but without the person.
  const everything = removed.names.map((name) => name + removed.text(name)).join('');
  expect(everything).not.toMatch(/批注|comments|commentR|王五/);

  // The text of the comment and its reference in the body are kept here; only author, initials and
  // user id are replaced by fixed words.
  const anonymous = masked(content, [], '--keep-comments', '--anonymize-comments');
  expect(anonymous.text('word/comments.xml')).toMatch(/w:author="匿名用户" w:initials="匿名".*批注/);
  expect(anonymous.text('word/people.xml')).toContain('author="匿名用户" userId="anonymous"');
  expect(anonymous.text('word/document.xml')).toContain('commentReference');
});

/** A mark of who changed something. */
const REVIEWED = 'w:id="1" w:author="王五" w:initials="王五" w:date="2024-05-01T08:00:00Z"';
/**
 * Parts written by hand need the declaration: elements are known by their namespace, and without
 * it the prefix alone would not make them elements of a word processor.
 */
const WORD = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';

test.each([['--anonymize-comments'], [undefined]])('no reviewer is named in any part (%s)', (flag) => {
  // Changes to cells, to ranges and to formats each have elements of their own that carry an
  // author. A search for ordinary insertions and deletions would miss them.
  const cells = ['Ins', 'Del', 'Merge'].map((change) =>
    table(['甲']).replace('<w:tcPr>', `<w:tcPr><w:cell${change} ${REVIEWED}/>`),
  );
  const ranges = ['customXmlInsRange', 'customXmlMoveFromRange', 'moveToRange'].map(
    (range) => `<w:${range}Start ${REVIEWED}/><w:${range}End w:id="1"/>`,
  );
  const format = `<w:rPr><w:ins ${REVIEWED}/><w:rPrChange ${REVIEWED}><w:rPr/></w:rPrChange></w:rPr>`;
  // Two relationships have unusual types and the parts unusual names, so a part can't be
  // recognised by the name of its file. The workbook carries its author within a package of its
  // own.
  const content: DocxContent = {
    body: [...cells, paragraph('乙', ...ranges, '<w:permStart w:id="2" w:ed="王五"/><w:permEnd w:id="2"/>')],
    relationships: [
      ...['numbering', 'people', 'comments'].map((type) => ({ type, target: `${type}2.xml` })),
      { type: 'glossaryDocument', target: 'glossary/document.xml' },
      { type: 'x/relationships/commentsExtensible', target: 'reactions.xml' },
      { type: 'x/digital-signature/origin', target: 'signature.xml' },
      { type: 'package', target: 'embeddings/book.xlsx' },
    ],
    parts: {
      'word/styles.xml': `<w:styles ${WORD}><w:style w:styleId="a">${format}</w:style></w:styles>`,
      'word/numbering2.xml': `<w:numbering ${WORD}><w:lvl>${format}</w:lvl></w:numbering>`,
      'word/glossary/document.xml': `<w:glossaryDocument ${WORD}><w:p><w:del ${REVIEWED}/></w:p></w:glossaryDocument>`,
      'word/people2.xml': '<people><person author="王五" userId="S::王五"/></people>',
      'word/comments2.xml': `<w:comments ${WORD}><w:comment ${REVIEWED}>${paragraph('批注')}</w:comment></w:comments>`,
      'word/reactions.xml': '<reactions><user userId="S::王五" userName="王五"/></reactions>',
      'word/signature.xml': '<X509SubjectName>王五</X509SubjectName>',
      'word/embeddings/book.xlsx': packDocx({ 'docProps/core.xml': '<x><creator>王五</creator></x>' }),
    },
  };
  const places = entriesWith('王五', makeDocx(content));
  // One for the body, seven for the other XML parts and one for the workbook.
  expect(places, 'the search sees every place').toHaveLength(9);
  // The entity is somebody else, so 王五 can't vanish through a replacement. He has to go because of
  // the places in which he stands.
  const out = masked(content, [NAME], ...(flag ? [flag] : []));
  expect(entriesWith('王五', out.output)).toEqual([]);
  // The comments are kept when their authors are made anonymous, and removed when no flag is
  // given.
  expect(out.names.includes('word/comments2.xml')).toBe(flag !== undefined);
});

test('what programs keep beside the text is cleaned in whatever form it comes', () => {
  const number = '110101199001011234';
  // The number stands in a property of the wrapper, which no reader of the page sees; the text 甲
  // inside has to stay.
  const marked = (tag: string) =>
    `<w:${tag}><w:${tag}Pr><w:attr w:name="id" w:val="${number}"/></w:${tag}Pr>${run('甲')}</w:${tag}>`;
  // Base64 shows the number to no search for plain text. These two are therefore checked by the
  // names of the places that hold them, fldData and gfxdata.
  const data = Buffer.from(`<cite>${number}</cite>`).toString('base64');
  const packed = packDocx({ 'shape.xml': `<x>${number}</x>` }).toString('base64');
  const out = masked(
    {
      body: [
        paragraph(marked('smartTag'), marked('customXml'), field(`ADDIN CITE secret ${number}`, '见上')),
        paragraph(`<w:r><w:fldChar w:fldCharType="begin"><w:fldData>${data}</w:fldData></w:fldChar></w:r>`),
        paragraph(
          `<w:r><w:pict><v:shape href="mailto:secret@a.cn" o:gfxdata="${packed}"/></w:pict></w:r>`,
          `<w:r><w:object><o:OLEObject><o:FieldCodes>${number}</o:FieldCodes></o:OLEObject></w:object></w:r>`,
        ),
      ],
      parts: { 'word/addin.xml': `<!-- secret --><property value="{'id':'${number}'}"/>` },
    },
    [{ text: number, type: 'id_card' }],
  );
  // The word "secret" is no entity. It stands in a field code, a link and a comment of the XML,
  // which are cleaned regardless of what was found in the text.
  expect([...entriesWith(number, out.output), ...entriesWith('secret', out.output)]).toEqual([]);
  expect(out.text('word/document.xml')).not.toMatch(/gfxdata|fldData/);
  expect(paragraphs(out.text('word/document.xml'))).toEqual(['甲|甲|见上']);
});

test('what describes a picture or a table to no eye goes, whoever it names', () => {
  const shape = '<w:r><w:pict><v:shape alt="李四"><v:imagedata o:title="李四"/></v:shape></w:pict></w:r>';
  // Here the description is empty, but the name of the file that was inserted still tells of a
  // person.
  const fromFile = picture('media/image1.png', '').replace(
    '<pic:cNvPr id="1" name="图片 1"',
    '<pic:cNvPr id="1" name="李四.jpg"',
  );
  const described = table(['甲']).replace('<w:tblPr>', '<w:tblPr><w:tblDescription w:val="李四"/>');
  const out = masked(
    {
      body: [paragraph(picture('media/image1.png', '李四的护照'), fromFile, shape), described],
      parts: { 'word/media/image1.png': PICTURE },
    },
    [],
  );
  expect(entriesWith('李四', out.output)).toEqual([]);
  // Names that a program counts up, such as 图片 1, tell nothing and stay.
  expect(out.text('word/document.xml').match(/name="图片 1"/g)).toHaveLength(3);
  expect(out.stats.hidden_data_removed).toEqual(['descriptions']);
});

test('parts that need no change come out byte for byte', () => {
  const content = everywhere();
  const before = readDocx(makeDocx(content));
  // The entity occurs nowhere, so every difference comes from the cleaning that each run does, and
  // not from a replacement.
  const after = masked(
    content,
    [{ text: '查无此人', pseudonym: '甲' }],
    '--allow-ocr-fallback-skip',
    '--keep-comments',
  );
  // A part counts as changed when it is missing or when a single byte differs; the same content
  // written anew would be reported too.
  const changed = before.names.filter(
    (name) => !after.names.includes(name) || !after.bytes(name).equals(before.bytes(name)),
  );
  // The main part had revisions and an import, and the properties an author. The others hold what nobody has read.
  const gone = [
    ...['word/media/张三丰签名.png', 'word/import.html', 'docProps/thumbnail.jpeg'],
    ...['word/glossary/document.xml', 'customXml/item1.xml'],
  ];
  expect(new Set(changed)).toEqual(
    new Set([
      ...['word/document.xml', 'word/_rels/document.xml.rels', 'docProps/core.xml'],
      ...['word/embeddings/book.xlsx', ...gone],
    ]),
  );
  // The order of the entries is kept. The picture with a person's name in its path is no longer
  // listed under it, and file1.png comes at the end.
  expect(after.names).toEqual([
    ...before.names.filter((name) => !gone.includes(name)),
    'word/media/file1.png',
  ]);
});

test('stripped headers and pictures leave nothing behind', () => {
  const content: DocxContent = {
    body: [paragraph('正文', picture('media/image1.png'))],
    headers: {
      default: [paragraph('某某律师事务所', picture('media/logo.png'), hyperlink('https://a.cn', '网站'))],
    },
    parts: { 'word/media/image1.png': PICTURE, 'word/media/logo.png': PICTURE },
  };
  const cleared = masked(content, [], '--strip-headers');
  expect(paragraphs(cleared.text('word/header1.xml'))).toEqual([]);
  // The picture in the body isn't touched by clearing the headers, although both are stored in the
  // same folder.
  expect(cleared.bytes('word/media/image1.png')).toEqual(PICTURE);
  // The part stays in the package, but with fewer than a hundred bytes, far too few for the logo.
  expect(cleared.bytes('word/media/logo.png').length).toBeLessThan(100);

  const stripped = masked(content, [], '--strip-images');
  expect(stripped.names.filter((name) => name.startsWith('word/media/'))).toEqual([]);
  expect(stripped.text('word/document.xml')).not.toContain('<w:drawing');
  expect(stripped.text('word/_rels/document.xml.rels')).not.toContain('image');
  // Only pictures go with this flag: the header keeps its words and the label of its link.
  expect(paragraphs(stripped.text('word/header1.xml'))).toEqual(['某某律师事务所|网站']);
});

test('relationships to parts that are missing are dropped', () => {
  const broken = masked(
    {
      body: [
        '正文',
        '<w:p><w:pPr><w:sectPr><w:headerReference w:type="default" r:id="rId1"/></w:sectPr></w:pPr></w:p>',
      ],
      relationships: [
        { type: 'header', target: 'header9.xml' },
        { type: 'fontTable', target: 'fontTable.xml' },
      ],
      parts: {
        'word/fontTable.xml': '<w:fonts xmlns:w="w"/>',
        'word/_rels/fontTable.xml.rels':
          '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="x/font" Target="fonts/font3.odttf"/></Relationships>',
      },
    },
    [],
    '--heal-dangling-font-rels',
  );
  // These faults are in the input already, and masked passes over such faults. So their repair has
  // to be checked here one by one: the reference to the header, its relationship, and that of the
  // font.
  expect(broken.text('word/document.xml')).not.toContain('headerReference');
  expect(broken.text('word/_rels/document.xml.rels')).not.toContain('header9.xml');
  expect(broken.text('word/_rels/fontTable.xml.rels')).not.toContain('font3');
});

test('progress follows the paragraphs', () => {
  const { progress } = mask(makeDocx({ body: Array.from({ length: 200 }, () => '正文') }), []);
  const body = progress.filter(({ exportProgress }) => String(exportProgress.phase).startsWith('word-body'));
  // The reports are compared in the order in which they came. The last number is lower than those
  // before it, so they can't be tested for a steady rise.
  expect(body.map(({ percent }) => percent)).toEqual([23, 41, 60, 78, 40]);
  expect(progress.at(-1)).toEqual({
    type: 'progress',
    percent: 100,
    message: '文档脱敏完成',
    exportProgress: { phase: 'word-done' },
  });
});

test('pictures are covered by their records; one without stops the run', () => {
  const input = makeDocx({
    body: [paragraph(picture('media/image1.png'))],
    parts: { 'word/media/image1.png': PICTURE },
  });
  // A record that is only a path, without lines, is enough to have the picture covered.
  const covered = mask(input, [NAME], { pictures: ['/word/media/image1.png'] });
  expect(covered.result).toMatchObject({ success: true, stats: { image_redactions: 1 } });
  expect(readDocx(covered.output!).bytes('word/media/image1.png')).not.toEqual(PICTURE);

  // The same document without a record, and without the flag that allows pictures to be skipped:
  // the whole run fails and no file is left, instead of one with an unread picture.
  const refused = mask(input, [NAME]);
  expect(refused).toMatchObject({ status: 1, output: null });
  expect(refused.result).toMatchObject({
    error_type: 'DOCX_IMAGE_OCR_UNAVAILABLE',
    ocrFallback: { unavailable: true, failedImages: 1, reason: 'OFFLINE_MODEL_DIR_MISSING' },
  });
  // Files with a single letter in them are enough to get past the check for missing models, so the
  // failure comes later, at loading. Which of the two reasons is given then is left open.
  for (const file of ['det.onnx', 'rec.onnx', 'cls.onnx', 'charset.txt'])
    writeFileSync(join(folder, file), 'x');
  const { ocrFallback } = mask(input, [NAME], '--model-dir', folder).result;
  expect(ocrFallback).toMatchObject({ reason: expect.stringMatching(/^ONNX_(?:IMPORT|INIT)_FAILED$/) });
});

test('a cropped picture leaves without the rest of it, with its masks where they were drawn', async () => {
  const name = 'word/media/image1.png';
  // Grey, a shade that neither the white picture nor a black mask has, so that a remainder of the
  // hidden half would show at once.
  const rest = { create: { width: 100, height: 200, channels: 3, background: '#808080' } } as const;
  const data = await sharp(PICTURE)
    .composite([{ input: rest, left: 100, top: 0 }])
    .toBuffer();
  // The amount is given in thousandths of a percent: the right half is cut off, from x = 100 of
  // 200.
  const shown = picture('media/image1.png').replace('<a:stretch>', '<a:srcRect r="50000"/><a:stretch>');
  // The mask reaches from x 80 to 140 and from y 20 to 60, and so lies across the cut at 100.
  const lines = [{ bbox: { x: 80, y: 20, width: 60, height: 40 }, source: 'manual_input' }];
  const content = { body: [paragraph(shown)], parts: { [name]: data } };
  const out = masked(content, [], { pictures: [{ path: name, lines }] });
  // One byte for each pixel after this, so the pixel at x, y has the index y * 200 + x.
  const pixels = await sharp(out.bytes(name)).greyscale().raw().toBuffer();
  const shades = [40, 150].map((y) => [70, 90, 110, 190].map((x) => pixels[y * 200 + x]));
  // At y = 40 the picture is white at x = 70 and black from 90 on. At 190 it is black too, though
  // the mask ends at 140, and at y = 150 the former grey is white: beyond the cut each row carries
  // on the shade in which the shown part ends. The picture keeps its size, so the crop in the
  // document still fits.
  expect(shades).toEqual([
    [255, 0, 0, 0],
    [255, 255, 255, 255],
  ]);
  expect(out.stats.hidden_data_removed).toContain('cropped-pictures');
});

test('a drawing that shows what is covered on its stand-in goes; any other stays', () => {
  // Gives a picture a second form as a vector drawing. Newer programs show the drawing, older ones
  // the bitmap that stands in for it.
  const withOriginal = (number: number) =>
    picture(`media/image${number}.png`).replace(
      '"/><a:stretch>',
      `"><a:extLst><a:ext uri="{96DAC541}"><asvg:svgBlip xmlns:asvg="x" r:embed="image:media/image${number}.svg"/></a:ext></a:extLst></a:blip><a:stretch>`,
    );
  const drawing = (text: string) => `<svg><path id="${text}" d="M0 0"/></svg>`;
  // A line that was read in the picture but holds no entity, so nothing on the second picture is
  // covered.
  const line = { text: '无关', bbox: { x: 0, y: 0, width: 50, height: 20 } };
  const other = { path: 'word/media/image2.png', lines: [line] };
  const out = masked(
    {
      body: [paragraph(withOriginal(1), withOriginal(2))],
      parts: {
        ...{ 'word/media/image1.png': PICTURE, 'word/media/image1.svg': drawing('outlined') },
        ...{ 'word/media/image2.png': PICTURE, 'word/media/image2.svg': drawing('harmless') },
      },
    },
    [NAME],
    { pictures: [{ path: 'word/media/image1.png' }, other] },
  );
  // Letters drawn as outlines can't be found by a search for text. When the bitmap is covered as a
  // whole, its drawing has to go; here its id serves to recognise it.
  expect(entriesWith('outlined', out.output)).toEqual([]);
  expect(out.text('word/document.xml').match(/svgBlip/g)).toHaveLength(1);
  // The relationship goes with the drawing; otherwise the part would still be reachable from the
  // document.
  expect(out.text('word/_rels/document.xml.rels').match(/\w+\.svg/g)).toEqual(['image2.svg']);
  expect(out.text('word/media/image2.svg')).toBe(drawing('harmless'));
  expect(out.stats).toMatchObject({ images_unexamined: 0 });
});

/**
 * The smallest package that is opened as far as its main part, for contents that makeDocx wouldn't
 * write.
 */
const documentWith = (xml: string): Buffer =>
  packDocx({
    '[Content_Types].xml': '<Types/>',
    '_rels/.rels': '<Relationships/>',
    'word/document.xml': xml,
  });

// The data are given as functions, so each document is made only when its own case runs.
test.each<[what: string, data: () => Buffer, code: string]>([
  ['cut off', () => makeDocx({ body: ['正文'] }).subarray(0, -200), 'INVALID_PACKAGE'],
  ['no document', () => Buffer.from('正文'), 'INVALID_PACKAGE'],
  ['unfolding to more than fits', () => bomb(), 'PACKAGE_TOO_LARGE'],
  [
    'unfolding to more than fits, with an entry that nobody can read,',
    () => forgedSize(documentWithForeign('vendor/two', 'vendor/one'), '_rels/.rels', 200_000_000),
    'PACKAGE_TOO_LARGE',
  ],
  [
    'reaching for other files',
    () => documentWith('<!DOCTYPE d [<!ENTITY e SYSTEM "file:///etc/passwd">]><d>&e;</d>'),
    'XML_UNSAFE',
  ],
  ['damaged inside', () => documentWith('<w:document><w:body>'), 'XML_DAMAGED'],
  [
    'under a password',
    () => Buffer.concat([Buffer.from('d0cf11e0a1b11ae1', 'hex'), Buffer.from('EncryptedPackage', 'utf16le')]),
    'ENCRYPTED',
  ],
  ['without its main part', () => packDocx({ 'word/styles.xml': '<x/>' }), 'MAIN_PART_MISSING'],
  ['with a main part of another kind', () => documentWith('<html><body/></html>'), 'BODY_MISSING'],
])('a file %s is refused', (_, data, code) => {
  const { status, result, output } = mask(data(), [NAME]);
  expect(status).toBe(1);
  expect(result).toMatchObject({ success: false, error_type: 'PROCESSING_ERROR', error_code: code });
  // The message has to explain itself in Chinese: at least four Han characters in a row after the
  // fixed beginning.
  expect(result.error).toMatch(/^DOCX脱敏失败: .*\p{Script=Han}{4}/u);
  expect(output).toBeNull();
  // A refused run must not leave a half-written file beside the output either.
  expect(readdirSync(folder).filter((name) => name.endsWith('.tmp'))).toEqual([]);
});

/** A small file whose directory says that its main part unfolds to three gigabytes. */
function bomb(): Buffer {
  const data = makeDocx({ body: ['正文'] });
  // The first record of the directory; its unpacked size stands 24 bytes in. Three thousand
  // million still fits into the four bytes of that field.
  const entry = data.indexOf(Buffer.from('PK\x01\x02', 'latin1'));
  data.writeUInt32LE(3_000_000_000, entry + 24);
  return data;
}

/** A document with entries of another program, of whose names one was written over in the file. */
function documentWithForeign(entry: string, name: string, data = '张三丰'): Buffer {
  // The foreign entry gets its final name only after packing, because an object can't hold the
  // same key twice.
  const parts = { 'vendor/one': '张三丰', [entry]: data };
  const document = makeDocx({ body: ['原告张三丰'], headers: { default: ['张三丰案'] }, parts });
  // Writes over every occurrence, at the entry itself and in the directory. Both names must have
  // the same length, as vendor/two and ../../../a do; otherwise bytes behind the name would be
  // spoilt or a piece of the old one left. If they are equal, nothing changes, and the search
  // still moves on.
  for (let at = document.indexOf(entry); at >= 0; at = document.indexOf(entry, at + 1))
    document.write(name, at);
  return document;
}

test.each([
  ['twice under one name', documentWithForeign('vendor/two', 'vendor/one')],
  ['under a name that leads out of the file', documentWithForeign('vendor/two', '../../../a')],
  [
    'without the size that it says',
    forgedSize(documentWithForeign('vendor/two', 'vendor/two'), 'vendor/two', 999),
  ],
  ['as links that are none', documentWithForeign('vendor/_rels/a.rels', 'vendor/_rels/a.rels')],
])('what another program has put into the file %s goes, and the document is masked', async (_, document) => {
  // Reading the document for review has to put up with such entries just as masking does;
  // otherwise it would never get as far as being masked.
  expect((await extractDocxText(document)).text).toBe('原告张三丰');
  const { output } = mask(document, [NAME]);
  // The foreign entries are left out of the new package and not cleaned, whatever is in them.
  expect(readDocx(output!).names.filter((name) => /vendor|\.\./.test(name))).toEqual([]);
  expect(entriesWith('张三丰', output!)).toEqual([]);
});

test('a header that stands in the file twice is not passed over', async () => {
  // Unlike the foreign entries, a header is part of what people read. Of two with one name it
  // can't be said which one a program shows, so reading and masking both refuse the file.
  const document = documentWithForeign('word/header9.xml', 'word/header1.xml');
  await expect(extractDocxText(document)).rejects.toMatchObject({ code: 'INVALID_PACKAGE' });
  expect(mask(document, [NAME])).toMatchObject({ output: null, result: { error_code: 'INVALID_PACKAGE' } });
});

test('a run without a whole request writes nothing', () => {
  // A name that no other test uses, so the check at the end speaks for all the runs of this test.
  const output = join(folder, 'never.docx');
  const document = makeDocx({ body: ['正文'] });
  const request = { document, entities: [NAME] };
  // A flag that isn't known has an exit status of its own, and no result is printed that the
  // caller could mistake for an answer.
  expect(runMaskingProgram(request, output, '--unknown')).toMatchObject({ status: 2, stdout: '' });
  // The application was ended while it spoke.
  const halves = [packMaskingRequest(request).subarray(0, 20), packMaskingRequest(request).subarray(0, -500)];
  // The request is cut once near its beginning and once shortly before its end. In both cases the
  // caller still gets a result that it can parse.
  for (const input of halves) {
    const { status, stdout, stderr } = startMaskingProgram(input, output);
    expect(status).toBe(1);
    expect(JSON.parse(stdout)).toMatchObject({ success: false });
    // Neither stream may repeat a piece of what was received, as messages tend to end up in logs.
    expect(stdout + stderr).not.toContain('张三');
  }
  expect(existsSync(output)).toBe(false);
});

test('gives the copy as Markdown too when it is asked for', () => {
  const document = makeDocx({ body: ['甲方张三丰'] });
  const { converted } = mask(document, [NAME], '--as-markdown').result;
  expect(converted).toMatchObject({ markdown: '甲方【姓名001】\n' });
  // Without the flag the field is absent altogether, so a caller can tell by its presence whether
  // a conversion was made.
  expect(mask(document, [NAME]).result).not.toHaveProperty('converted');
});
