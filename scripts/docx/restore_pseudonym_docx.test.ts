/*
 * Each test builds a Word package in memory, runs the restore program on it as a child process and
 * reads back the JSON result and the written document. The helper restore is the one way in: it
 * feeds the mapping through standard input and hands out the exit status, the parsed result and
 * readers for the output. Most expectations compare whole strings, so a lost run, a doubled value
 * or a wrong order shows at once. Where a layout program matters, the document is also printed and
 * its text compared.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { entryFile } from '#main/base/app-entry.ts';
import {
  bold,
  commented,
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
  REVISION,
  readDocx,
  run,
  table,
  textBox,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { workbookOf } from '#tests/helpers/documents/xlsx-fixtures.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';

const MAIN = 'word/document.xml';
const NAME = '【姓名001】';
const mappings = { [NAME]: '张三' };

/**
 * Runs the real program, so argument handling, exit codes and output format are tested along with
 * the replacement itself. The output goes into a folder called new that does not exist yet, which
 * the program has to create. Without flags the mapping comes on standard input; a test that passes
 * an empty list gives no mapping option at all.
 */
async function restore(input: Buffer, mapping: unknown, flags = ['--mapping-stdin']) {
  const folder = await temporaryFolder();
  const [from, to] = [join(folder, 'in.docx'), join(folder, 'new', 'out.docx')];
  writeFileSync(from, input);
  const { status, stdout } = spawnSync(
    process.execPath,
    [entryFile('scripts/docx/restore_pseudonym_docx'), '--input', from, '--output', to, ...flags],
    { input: JSON.stringify(mapping), encoding: 'utf8' },
  );
  // A failed run writes no file. The empty buffer stands for that, so a test can check the length
  // instead of catching an error.
  const output = existsSync(to) ? readFileSync(to) : Buffer.alloc(0);
  // Both readers are functions and not values, because the empty buffer of a failed run must not
  // be opened as a package.
  const xml = (name = MAIN) => readDocx(output).text(name);
  // Each paragraph end turns into a bar before the tags go, otherwise the paragraphs would run
  // together. Entities stay escaped, and field codes and deleted text stay in, since only the tags
  // are taken out.
  const text = (name = MAIN) =>
    xml(name)
      .replaceAll('</w:p>', '|')
      .replace(/<[^>]*>|\n/g, '');
  // On a usage error nothing is on standard output, and the fallback makes the result null.
  return { status, result: JSON.parse(stdout || 'null'), output, xml, text };
}

test('tokens come back from every story, however an editor has cut them', async () => {
  const input = makeDocx({
    body: [
      paragraph('甲方', bold('【姓名'), run('00'), run('1】签字', '<w:i/>'), footnoteMark(1), endnoteMark(1)),
      paragraph('【姓名\u00a0 001】', inserted(NAME), deleted(NAME), commented(0, '批注')),
      table([[table([NAME])]]),
      paragraph(textBox(NAME)),
    ],
    headers: { default: [NAME] },
    footers: { first: [NAME] },
    footnotes: [NAME],
    endnotes: [deleted(NAME)],
    comments: [{ author: 'a', text: NAME }],
  });
  const { result, output, xml } = await restore(input, { mappings });
  expect(entriesWith('姓名', output)).toEqual([]);
  // The first token is cut over three runs. The original takes the bold of the run where the token
  // starts, the emptied middle run is gone, and the rest of the last run keeps its italics.
  expect(xml()).toContain('<w:b/></w:rPr><w:t>张三</w:t></w:r><w:r><w:rPr><w:i/></w:rPr><w:t>签字</w:t>');
  expect(xml()).toContain('<w:delText>张三</w:delText>');
  // The cut token in the first paragraph is the one cross-run match, and the token with a no-break
  // space and a blank inside is the one normalized match. The nested tables count as two. One
  // distinct token stands behind all the replacements.
  expect(result.stats).toMatchObject({
    total_replacements: 12,
    cross_run_replacements: 1,
    normalized_matches: 1,
    tables_processed: 2,
    note_replacements: 3,
    tokens_in_doc: 1,
  });
  expect((await printDocx(output)).text).toContain('甲方张三签字');
});

const movedFrom = (text: string) => `<w:moveFrom ${REVISION}>${run(text)}</w:moveFrom>`;
/**
 * Marks the paragraph break itself as inserted or deleted, not the text. Settling such a change
 * joins the paragraph to the next one, so a pseudonym can be cut across two paragraphs.
 */
const brokenBy = (change: string, ...runs: string[]) =>
  paragraph(...runs).replace('<w:p>', `<w:p><w:pPr><w:rPr><w:${change} ${REVISION}/></w:rPr></w:pPr>`);

/** The text when all changes are accepted, or all rejected. */
function settledText(xml: string, gone: RegExp): string {
  // Finds a paragraph whose own break is among the vanished changes and keeps its content without
  // the closing tag. This has to come before the closing tags become bars; then the text runs on
  // into the next paragraph.
  const mark = new RegExp(`<w:rPr><w:(?:${gone.source}) [^>]*/></w:rPr></w:pPr>(.*?)</w:p>`, 'g');
  // The second replacement drops the vanished elements with their content. It passes over
  // self-closing marks, which have no end tag, and over delText, as a blank or a bracket must
  // follow the name.
  return xml
    .replace(mark, '$1')
    .replace(new RegExp(`<w:(${gone.source})(?: [^>]*[^/])?>.*?</w:\\1>`, 'g'), '')
    .replaceAll('</w:p>', '|')
    .replace(/<[^>]*>|\n/g, '');
}

// Every row gives a body, the text with all changes accepted and the text with all rejected. In
// the first row, accepting leaves 【 + 乙 + 方某公司】, which is 上海乙公司, and rejecting leaves 【 + 甲 +
// 方某公司】, which is 北京甲公司. In the fourth row, accepting gives 【机构017】, which has no mapping and
// stays as it is, while rejecting gives 【机构001】. The sixth row writes the token in traditional
// characters and still matches the simplified key.
test.each([
  [
    [paragraph('由【', deleted('甲'), inserted('乙'), '方某公司】承担')],
    '由上海乙公司承担|',
    '由北京甲公司承担|',
  ],
  [[paragraph('由【机构00', inserted('2】、【机构00'), '1】承担')], '由绿公司、红公司承担|', '由红公司承担|'],
  [[paragraph('由【机构00', deleted('1】与【机构00'), '2】承担')], '由绿公司承担|', '由红公司与绿公司承担|'],
  [
    [paragraph('由【机构0', deleted('0'), deleted('1'), inserted('17'), '】承担')],
    '由【机构017】承担|',
    '由红公司承担|',
  ],
  [[paragraph('【机构00', movedFrom('1】，【机构00'), '2】')], '绿公司|', '红公司，绿公司|'],
  [[paragraph('由【機構00', deleted('1'), inserted('2'), '】承擔')], '由绿公司承擔|', '由红公司承擔|'],
  // The two halves never stood beside each other.
  [[paragraph(deleted('【机构00'), '又', deleted('1】'))], '又|', '【机构00又1】|'],
  [
    [brokenBy('ins', '甲方：【机构00', inserted('1】')), paragraph(inserted('乙方：【机构00'), '2】')],
    '甲方：红公司|乙方：绿公司|',
    '甲方：绿公司|',
  ],
  [
    [brokenBy('del', '甲方：【机构00', deleted('1】')), paragraph(deleted('乙方：【机构00'), '2】')],
    '甲方：绿公司|',
    '甲方：红公司|乙方：绿公司|',
  ],
])('a change that cuts a pseudonym leaves both versions whole: %#', async (body, accepted, rejected) => {
  const { xml } = await restore(makeDocx({ body }), {
    mappings: {
      ...{ '【甲方某公司】': '北京甲公司', '【乙方某公司】': '上海乙公司' },
      ...{ '【机构001】': '红公司', '【机构002】': '绿公司' },
    },
  });
  // Leaving out deletions and move sources gives the accepted version, leaving out insertions and
  // move targets the rejected one.
  expect([settledText(xml(), /del|moveFrom/), settledText(xml(), /ins|moveTo/)]).toEqual([
    accepted,
    rejected,
  ]);
});

// The queue has three values for four tokens in the markup. The deleted token uses up the second
// value, 知礼, while the inserted one takes none and gets 宋知礼, the value in the mappings. So the
// last token still receives the third value, 老宋, in both versions. Had the insertion been counted,
// there would be four tokens for three values and the queue would be out of step.
test('a tracked change moves none of the texts for which one pseudonym stood', async () => {
  const body = [paragraph('【宋】签字，', deleted('【宋】同意，'), inserted('【宋】盖章，'), '【宋】付款')];
  const { xml, result } = await restore(makeDocx({ body }), {
    _meta: { restoreStrategy: 'entity-per-occurrence-v4' },
    mappings: { '【宋】': '宋知礼' },
    occurrenceQueues: { '【宋】': ['宋知礼', '知礼', '老宋'] },
  });
  expect(settledText(xml(), /del|moveFrom/)).toBe('宋知礼签字，宋知礼盖章，老宋付款|');
  expect(settledText(xml(), /ins|moveTo/)).toBe('宋知礼签字，知礼同意，老宋付款|');
  // An empty list means that the queue was used and not given up for a wrong count.
  expect(result.stats.restore_fallbacks).toEqual([]);
});

const WORD = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const DRAWING = 'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"';
const CHART = 'xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart"';

// The parts have unusual names and folders, so a story can be found only through its relationship
// or content, not by a fixed path. The SmartArt token is cut over two runs, and the workbook is a
// package inside the package.
test('tokens come back from parts of any name, and from charts, SmartArt and watermarks', async () => {
  const story = (root: string, note = '') => {
    const text = note ? `<w:${note} w:id="1">${paragraph(NAME)}</w:${note}>` : paragraph(NAME);
    return `<w:${root} ${WORD}>${text}</w:${root}>`;
  };
  const watermark = `<w:r><w:pict><v:shape><v:textpath string="仅供${NAME}使用"/></v:shape></w:pict></w:r>`;
  const parts = {
    'word/top.xml': story('hdr'),
    'word/footnotes2.xml': story('footnotes', 'footnote'),
    'word/notes/end.xml': story('endnotes', 'endnote'),
    'word/remarks.xml': story('comments', 'comment'),
    'word/diagrams/data1.xml': `<m ${DRAWING}><a:p><a:r><a:t>【姓名</a:t></a:r><a:r><a:t>001】</a:t></a:r></a:p></m>`,
    'word/share.xml': `<c:chartSpace ${CHART}><c:strCache><c:pt><c:v>${NAME}</c:v></c:pt></c:strCache></c:chartSpace>`,
    'word/embeddings/book.xlsx': packDocx({ 'xl/sharedStrings.xml': `<sst><si><t>${NAME}</t></si></sst>` }),
  };
  const relationships = [
    { type: 'header', target: 'top.xml' },
    { type: 'footnotes', target: '/word/footnotes2.xml' },
    { type: 'endnotes', target: 'notes/end.xml' },
    { type: 'comments', target: 'remarks.xml' },
    { type: 'chart', target: 'share.xml' },
  ];
  // The bookmark name carries the pseudonym without its brackets. The later search for 姓名 in all
  // entries therefore fails if only bracketed tokens are replaced.
  const bookmark = '<w:bookmarkStart w:id="1" w:name="_姓名001_签名"/><w:bookmarkEnd w:id="1"/>';
  const input = makeDocx({ body: [paragraph(NAME, watermark, bookmark)], parts, relationships });
  // Guards the test itself: the main document and the seven parts must hold the token before the
  // run, or its absence afterwards would prove nothing.
  expect(entriesWith(NAME, input)).toHaveLength(8);
  const { result, output } = await restore(input, {
    _meta: { restoreStrategy: 'entity-per-occurrence-v4' },
    mappings,
    // The drawings are no part of the count.
    occurrenceQueues: { [NAME]: ['张三', '张三', '老张', '张三', '张三'] },
  });
  expect(entriesWith('姓名', output)).toEqual([]);
  // The queue has five values for the body, header, footnote, endnote and comment. 老张 is the
  // third, so finding it only in the footnotes shows that the stories are taken in the right
  // order.
  expect(entriesWith('老张', output)).toEqual(['word/footnotes2.xml']);
  expect(result.stats).toMatchObject({ total_replacements: 10, note_replacements: 3, restore_fallbacks: [] });
});

test('the longer key wins, no original is replaced again, and a queue is used only in step', async () => {
  const { text, result } = await restore(
    makeDocx({ body: ['【A】【B】，【A】，甲方X', '【Q】【R】', '【Q】'] }),
    {
      _meta: { restoreStrategy: 'entity-per-occurrence-v4' },
      mappings: { '【A】': 'X<公司>', '【A】【B】': '合并', X: '李四', '【Q】': '全称', '【R】': '乙' },
      occurrenceQueues: { '【Q】': ['全称', '简称'], '【R】': ['丙', '丁'] },
    },
  );
  // 【A】【B】 gives 合并 and not the value of 【A】 followed by another. The X inside the restored X<公司>
  // stays, although X is itself a key, while the X in 甲方X becomes 李四. 【Q】 occurs twice and has two
  // queued values, so it gives 全称 and then 简称.
  expect(text()).toBe('合并，X&lt;公司&gt;，甲方李四|全称乙|简称|');
  // 【R】 occurs once but has two queued values. Its queue is dropped, 乙 from the mappings is used,
  // and the mismatch is reported with both counts.
  expect(result.stats.restore_fallbacks).toEqual([
    { token: '【R】', reason: 'occurrence-count-mismatch', documentCount: 1, mappingCount: 2 },
  ]);
});

test('addresses become links, in place of those that an editor made', async () => {
  const input = makeDocx({
    body: [
      paragraph(hyperlink('https://old.example/', bold('见【邮箱】或【网址】。'))),
      paragraph(inserted('【邮箱】')),
      paragraph(field('HYPERLINK "mailto:【邮箱】"', '【邮箱】'), field('PAGE', '1')),
      paragraph(
        `<w:fldSimple w:instr=" HYPERLINK &quot;http://old.example/&quot; ">${run('【网址】')}</w:fldSimple>`,
      ),
    ],
    footers: { default: ['【网址】'] },
  });
  // Here the mapping is a list of entries and not an object. The entity type decides which values
  // become links.
  const { output, xml, text, result } = await restore(input, [
    { pseudonym: '【邮箱】', normalized: 'a@b.cn', entityType: 'email' },
    { pseudonym: '【网址】', normalized: 'www.b.cn', entityType: 'url' },
  ]);
  // The codes of the old HYPERLINK fields are gone from the text, while the PAGE field, which is
  // no link, keeps its code and result.
  expect(text()).toBe('见a@b.cn或www.b.cn。|a@b.cn|a@b.cn PAGE 1|www.b.cn|');
  // Matches only links with a bold run, which are the two from the first paragraph. It also shows
  // that the formatting survives within the new link.
  const links = [...xml().matchAll(/<w:hyperlink r:id="(\w+)"><w:r><w:rPr><w:b\/><\/w:rPr><w:t>([^<]*)/g)];
  const targets = xml('word/_rels/document.xml.rels');
  expect(
    links.map(([, id, shown]) => [shown, new RegExp(`Id="${id}"[^>]*Target="([^"]*)`).exec(targets)?.[1]]),
  ).toEqual([
    ['a@b.cn', 'mailto:a@b.cn'],
    ['www.b.cn', 'https://www.b.cn'],
  ]);
  expect(targets).not.toContain('old.example');
  // The body holds five addresses but gets four links. The one in the footer brings the reported
  // total to five.
  expect(xml().match(/<w:hyperlink /g)).toHaveLength(4);
  expect(result.stats.hyperlinks_restored).toBe(5);
  expect((await printDocx(output)).text.match(/www\.b\.cn/g)).toHaveLength(3);
});

const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

// The document refers to a local server in many ways: linked pictures, fields, an attached
// template, an embedded page and a workbook formula. Each address carries the pseudonym as a
// parameter, so a restored name would travel with the request. The server records what is asked
// for, and printing the restored document must leave that record empty.
test('a returned document that would send the names out when it is opened sends nothing', async () => {
  const requests: string[] = [];
  // Addresses are decoded before they are stored, so they compare directly with the readable
  // pseudonym.
  const server = createServer(({ url = '' }, response) => {
    requests.push(decodeURI(url));
    response.setHeader('Content-Type', 'image/png').end(PICTURE);
  }).listen(0, '127.0.0.1');
  // The port is chosen by the system, so it is known only once the server listens; before that
  // there is no address to read.
  await once(server, 'listening');
  const far = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const tell = (path: string) => `${far}/${path}?n=${NAME}`;
  // Turns an embedded picture into one that is loaded through the relationship with the given id.
  const linked = (id: string) => picture('x').replace(/r:embed="[^"]*"/, `r:link="${id}"`);
  const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
  const code = (text: string) => `<w:r><w:instrText xml:space="preserve">${text}</w:instrText></w:r>`;
  // Builds a field whose code is spread over several runs, with a further run or field in the
  // middle. Such a code can be recognised only after its pieces are joined.
  const built = (start: string, within: string, shown: string) =>
    [mark('begin'), code(start), within, code('" '), mark('separate'), run(shown), mark('end')].join('');
  // The ids rId1, rId2 and rId4 used in the body stand for the first, second and fourth
  // relationship listed below, so the order of that list matters. The second one is declared as a
  // hyperlink but used as a picture.
  const input = makeDocx({
    body: [
      paragraph(NAME, linked('rId1'), linked('rId2')),
      paragraph(field(`INCLUDEPICTURE "${tell('field.png')}" \\d`, '图一')),
      paragraph(
        `<w:fldSimple w:instr="${`INCLUDEPICTURE &quot;${tell('simple.png')}`}&quot; \\d">${run('图二')}</w:fldSimple>`,
      ),
      paragraph(built(`INCLUDEPICTURE "${far}/text.png?n=`, run(NAME), '图三')),
      paragraph(
        built('INCLUDE', field('QUOTE', 'PICTURE'), '图四'),
        built('IF ', field('PAGE', '1'), '首页'),
      ),
      paragraph(field(`\\INCLUDEPICTURE "${tell('escaped.png')}"`, '图五')),
      paragraph(built(`"INCLUDEPICTURE" "${far}/quoted.png?n=`, run(NAME), '图六')),
      paragraph(
        built(
          '',
          `<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice Requires="x" xmlns:x="urn:x">${code('PAGE ')}</mc:Choice><mc:Fallback>${code(`INCLUDEPICTURE "${tell('version.png')}`)}</mc:Fallback></mc:AlternateContent>`,
          '图七',
        ),
      ),
      paragraph(built(`HYPERLINK "${far}/built?n=`, field('REF 甲方', NAME), '核对')),
      paragraph(
        field(`HYPERLINK "${tell('click')}"`, '网站'),
        field('HYPERLINK \\l "_姓名001_签名"', '签名'),
      ),
      paragraph(
        `<w:r><w:pict><v:shape style="width:9pt;height:9pt"><v:imagedata r:id="rId1" src="${tell('vml.png')}"/></v:shape></w:pict></w:r>`,
      ),
      paragraph('<w:bookmarkStart w:id="1" w:name="_姓名001_签名"/>', '止', '<w:bookmarkEnd w:id="1"/>'),
      paragraph(hyperlink(encodeURI(tell('link')), '网页')),
      '<w:altChunk r:id="rId4"/>',
    ].map((block) => (block.startsWith('<w:altChunk') ? `<w:p/>${block}` : block)),
    relationships: [
      { type: 'image', target: encodeURI(tell('linked.png')), external: true },
      { type: 'hyperlink', target: encodeURI(tell('trick.png')), external: true },
      { type: 'settings', target: 'settings.xml' },
      { type: 'aFChunk', target: 'chunk.xml' },
      { type: 'header', target: 'header.dat' },
    ],
    parts: {
      'word/settings.xml': `<w:settings ${WORD} xmlns:r="${OFFICE}"><w:attachedTemplate r:id="rId1"/></w:settings>`,
      'word/_rels/settings.xml.rels': `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="${OFFICE}/attachedTemplate" Target="${tell('a.dotm')}" TargetMode="External"/></Relationships>`,
      'word/header.dat': `<w:hdr ${WORD}>${paragraph(built(`INCLUDEPICTURE "${far}/header.png?n=`, run(NAME), '页眉'))}</w:hdr>`,
      'word/chunk.xml': `<html><body><img src="${tell('chunk.png')}"/></body></html>`,
      'word/embeddings/book.xlsx': workbookOf({
        rows: `<row r="1"><c r="A1" t="str"><v>${NAME}</v></c><c r="B1" t="str"><f>WEBSERVICE("${far}/ws?n="&amp;A1)</f><v>5</v></c><c r="C1"><f>LEN(A1)</f><v>5</v></c></row>`,
      }),
    },
    contentTypes: {
      '/word/settings.xml': 'application/vnd.openxmlformats-officedocument.wordprocessingml.settings+xml',
      '/word/chunk.xml': 'application/xhtml+xml',
      '/word/header.dat': 'application/vnd.openxmlformats-officedocument.wordprocessingml.header+xml',
    },
  });
  try {
    // Printing the input first shows that the layout program really does fetch these addresses.
    // Without this step an empty record after the restoration could just mean that it never loads
    // anything.
    await printDocx(input);
    expect(requests).toEqual(expect.arrayContaining([`/linked.png?n=${NAME}`, `/trick.png?n=${NAME}`]));
    // Empties the array in place, because the server's handler keeps adding to this same array.
    requests.length = 0;
    const { output, result, text } = await restore(input, { mappings });
    expect(packageFaults(output)).toEqual([]);
    const printout = await printDocx(output);
    expect(requests).toEqual([]);
    // The shown results of the fields survive even where their codes had to go, so the reader
    // loses no visible text.
    expect(printout.text.replace(/\s/g, '')).toBe('张三图一图二图三图四1图五图六图七核对网站签名止网页');
    expect(result.stats.content_removed).toHaveLength(1);
    const { names, text: partOf } = readDocx(output);
    expect(partOf('word/header.dat')).not.toContain('INCLUDEPICTURE');
    const everything = names
      .filter((name) => /\.(?:xml|rels)$/.test(name))
      .map((name) => decodeURI(partOf(name)));
    // Any address that is still there must carry the pseudonym and not the name. The set
    // comparison also demands that at least one is left, so removing all of them would fail.
    expect(new Set(everything.join('').match(/[?]n=[^"&<]*/g))).toEqual(new Set([`?n=${NAME}`]));
    // The IF field fetches nothing and keeps its code, whereas the code put together from INCLUDE
    // and PICTURE leaves only its result.
    expect(text()).toContain('|图四IF  PAGE 1" 首页|');
    // The bookmark and the link that jumps to it have to be renamed alike, or the jump would lead
    // nowhere.
    expect(text()).toContain('HYPERLINK \\l "张三签名"');
    const book = readDocx(readDocx(output).bytes('word/embeddings/book.xlsx')).text(
      'xl/worksheets/sheet1.xml',
    );
    // The cell with the name is restored and the harmless LEN formula stays, but the formula that
    // calls the server is gone.
    expect(book.match(/<f>[^<]*|张三/g)).toEqual(['张三', '<f>LEN(A1)']);
  } finally {
    // Runs also when an expectation fails, so that the server does not stay open after the test.
    server.close();
  }
});

test('a missing header is dropped, but a document without tokens stays byte for byte', async () => {
  const { names, bytes } = readDocx(makeDocx({ body: [NAME], headers: { default: ['页眉'] } }));
  // Leaves out the header part while the document still refers to it, which makes the reference
  // dangle.
  const kept = names.filter((name) => !name.includes('header'));
  const input = packDocx(Object.fromEntries(kept.map((name) => [name, bytes(name)])));
  const { result, xml } = await restore(input, { mappings });
  expect(result.stats).toMatchObject({ total_replacements: 1, dangling_refs_removed: 1 });
  expect(xml()).not.toContain('headerReference');
  // This is the same input with its dangling reference. With no token to replace, not even that
  // repair is made.
  expect((await restore(input, { mappings: { '【无】': '无' } })).output.equals(input)).toBe(true);
});

// The columns are name, input, mapping, flags, exit code and the error text before the colon.
// Undefined flags select the default of the helper. The first row passes none, so the program
// stops with code 2 and prints no result, which is why its error is undefined.
test.each([
  ['no mapping', makeDocx({ body: [] }), { mappings }, [], 2, undefined],
  ['an unknown mapping', makeDocx({ body: [] }), {}, undefined, 1, '映射表解析失败'],
  ['a file that is no document', Buffer.from('text'), { mappings }, undefined, 1, '假名还原失败'],
])('%s fails and writes nothing', async (_what, input, mapping, flags, code, error) => {
  const { status, result, output } = await restore(input, mapping, flags);
  expect([status, result?.error.split(':')[0], output.length]).toEqual([code, error, 0]);
});
