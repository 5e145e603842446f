// What a masked copy still holds where nobody looks, and what it does when somebody opens it.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import {
  type DocxContent,
  entriesWith,
  field,
  hyperlink,
  makeDocx,
  PICTURE,
  packageFaults,
  paragraph,
  picture,
  printDocx,
  readDocx,
  run,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { runMaskingProgram } from '#tests/helpers/masking-program.ts';

const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const WORD = `xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="${OFFICE}"`;
const SETTINGS = 'application/vnd.openxmlformats-officedocument.wordprocessingml.settings+xml';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'hidden-places-'));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Builds a document, runs the masking program on it and hands back the parsed copy, its bytes, the
 * original and the kinds of data removed. Every call writes the same out.docx, so the bytes are
 * read before returning.
 */
function mask(content: DocxContent, entities: DocxMaskEntity[] = []) {
  const output = join(folder, 'out.docx');
  const original = makeDocx(content);
  const request = { document: original, entities };
  const { stdout, stderr } = runMaskingProgram(request, output, '--allow-ocr-fallback-skip');
  // The result is the last line on standard output, whatever is printed before it. Silence becomes
  // null, which fails the match below with the program's stderr as the message.
  const result = JSON.parse(stdout.trim().split('\n').pop() || 'null');
  expect(result, stderr).toMatchObject({ success: true });
  const data = readFileSync(output);
  expect(packageFaults(data), 'the file opens without repair').toEqual([]);
  return { ...readDocx(data), data, original, removed: result.stats.hidden_data_removed as string[] };
}

const external = (id: number, type: string, target: string) =>
  `<Relationship Id="rId${id}" Type="${OFFICE}/${type}" Target="${target}" TargetMode="External"/>`;
const relationships = (...list: string[]) =>
  `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${list.join('')}</Relationships>`;

// The outside addresses lead to a local server that notes what is asked of it, so printing a
// document shows whether opening it causes a request.
test('a masked copy fetches nothing and starts nothing, and still shows what the original showed', async () => {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    requests.push(`${request.method} ${request.url}`);
    response.setHeader('Content-Type', 'image/png');
    response.end(PICTURE);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const far = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const linked = (attributes: string) => picture('x').replace(/r:embed="[^"]*"/, attributes);
  const shape = (inner: string) => `<v:shape id="o1" style="width:100pt;height:50pt">${inner}</v:shape>`;
  const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
  const code = (text: string) => `<w:r><w:instrText xml:space="preserve">${text}</w:instrText></w:r>`;
  const content: DocxContent = {
    body: [
      paragraph('甲方', linked('r:link="rId1"'), linked('r:link="rId2"')),
      paragraph(linked('r:embed="image:media/image1.png" r:link="rId1"')),
      paragraph(`<w:r><w:pict>${shape(`<v:imagedata r:id="rId1" o:href="${far}/vml.png"/>`)}</w:pict></w:r>`),
      paragraph(
        `<w:r><w:object>${shape('')}<o:OLEObject Type="Link" ProgID="htmlfile" ShapeID="o1" r:id="rId3" UpdateMode="Always"/></w:object></w:r>`,
        '<w:subDoc r:id="rId4"/>',
      ),
      paragraph(field(`INCLUDEPICTURE "${far}/field.png" \\d`, '图一')),
      // One code over two runs, with another field in it.
      paragraph(
        ...[mark('begin'), code('DDE'), code('AUTO cmd.exe "/k '), field('AUTHOR', '钱七'), code('"')],
        ...[mark('separate'), run('数据'), mark('end'), '止'],
      ),
      paragraph(hyperlink(`${far}/click`, '网站'), picture('media/image2.svg')),
    ],
    headers: { default: [paragraph('眉', linked('r:link="rId1"'))] },
    parts: {
      'word/_rels/header1.xml.rels': relationships(external(1, 'image', `${far}/header.png`)),
      'word/media/image2.svg':
        '<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width="9" height="9">' +
        `<image xlink:href="${far}/svg.png" width="9" height="9"/><path d="M0 0h9" style="fill:url(${far}/a.svg#b)"/></svg>`,
      'word/webSettings.xml': `<w:webSettings ${WORD}><w:frameset><w:frame><w:sourceFileName r:id="rId1"/></w:frame></w:frameset></w:webSettings>`,
      'word/_rels/webSettings.xml.rels': relationships(external(1, 'frame', `${far}/frame.html`)),
      'word/charts/chart1.xml': `<c:chartSpace xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart" xmlns:r="${OFFICE}"><c:externalData r:id="rId1"/></c:chartSpace>`,
      'word/charts/_rels/chart1.xml.rels': relationships(external(1, 'oleObject', `${far}/book.xlsx`)),
      'word/media/image1.png': PICTURE,
      'word/settings.xml': `<w:settings ${WORD}><w:attachedTemplate r:id="rId1"/><w:linkStyles/></w:settings>`,
      'word/_rels/settings.xml.rels': relationships(external(1, 'attachedTemplate', `${far}/template.dotm`)),
    },
    contentTypes: { '/word/settings.xml': SETTINGS, '/word/media/image2.svg': 'image/svg+xml' },
  };
  // The body names the first four by position, from rId1 for the image to rId4 for the
  // subdocument, so their order matters. The second is typed as a hyperlink although a picture
  // uses it: the type alone doesn't tell what gets fetched.
  const types: [string, string][] = [
    ['image', `${far}/linked.png`],
    ['hyperlink', `${far}/trick.png`],
    ['oleObject', `${far}/object.html`],
    ['subDocument', `${far}/sub.docx`],
    ...['settings', 'webSettings'].map((type): [string, string] => [type, `${type}.xml`]),
    ['chart', 'charts/chart1.xml'],
  ];
  content.relationships = types.map(([type, target]) => ({ type, target, external: target.startsWith(far) }));
  try {
    const { data, original, text, names, removed } = mask(content);
    // The original goes first because an empty list for the copy proves something only if this way
    // of printing does fetch.
    const before = await printDocx(original);
    expect(requests.length, 'the original does call').toBeGreaterThan(0);
    // Emptied in place, since the server's handler pushes to this very array.
    requests.length = 0;
    const after = await printDocx(data);
    expect(requests).toEqual([]);
    // White space and the header's 眉 are taken out, so line breaks and the place of the header
    // don't count. 数据 is the stored result of the field whose command is gone; 钱七, nested in that
    // command, doesn't show.
    for (const printout of [before, after])
      expect(printout.text.replace(/[\s眉]/g, '')).toBe('甲方图一数据止网站');
    // Looks through all entries of the copy, relationships and SVG included. Only the link that a
    // reader has to click may keep its address.
    const addresses = names.flatMap((name) => text(name).match(/http:\/\/127[^"<]*/g) ?? []);
    expect(addresses).toEqual([`${far}/click`]);
    expect(text('word/document.xml')).not.toMatch(/cmd\.exe|AUTHOR|OLEObject|subDoc/);
    expect(removed).toEqual(expect.arrayContaining(['linked-pictures', 'live-content']));
  } finally {
    server.close();
  }
});

/**
 * No entity list here contains this name. Where it disappears, the place was the reason and not
 * the name, unlike with NAME, which is passed as an entity.
 */
const SECRET = '欧阳建国';
const NAME = { text: '张三丰', pseudonym: '【姓名001】', type: 'name_cn' };

/** A drop-down field of a form, with the entry that it shows. */
function choice(entries: string[], chosen: number): string {
  const list = entries.map((entry) => `<w:listEntry w:val="${entry}"/>`).join('');
  // The result is a zero-based index: [SECRET, '张三丰'] with 1 shows 张三丰. The field has no separate
  // mark and no result run, so what a page shows is found only in this list.
  const data = `<w:ffData><w:name w:val="${SECRET}"/><w:ddList><w:result w:val="${chosen}"/>${list}</w:ddList></w:ffData>`;
  return (
    `<w:r><w:fldChar w:fldCharType="begin">${data}</w:fldChar></w:r>` +
    '<w:r><w:instrText> FORMDROPDOWN </w:instrText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r>'
  );
}

/** A text that nobody has reviewed, wherever a file has a place for it that no page shows. */
function hidden(): DocxContent {
  const part = (tag: string, content: string) => `<w:${tag} ${WORD}>${content}</w:${tag}>`;
  // A field without a result. XE and TA show nothing, whereas MACROBUTTON shows the prompt inside
  // its own code, so [点此输入] has to become ordinary text when the code goes.
  const code = (text: string) =>
    `<w:r><w:fldChar w:fldCharType="begin"/></w:r><w:r><w:instrText>${text}</w:instrText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r>`;
  const styled = (id: string) => `<w:p><w:pPr><w:pStyle w:val="${id}"/></w:pPr>${run('第一章')}</w:p>`;
  const font = (id: number) =>
    `<w:font w:name="宋体"><w:embedRegular r:id="rId${id}" w:fontKey="{00000000-0000-0000-0000-000000000000}"/></w:font>`;
  // Fields differ in what they show: IF keeps its result 正文, while SET shows nothing on a page, so
  // its stored result goes along with the code. The ruby keeps its base 张三丰, masked, and loses the
  // reading above it, which would give the name away.
  const content: DocxContent = {
    body: [
      paragraph('受托人：', choice([SECRET, '张三丰'], 1), choice(['甲', SECRET], 0)),
      paragraph(field(`IF 1 = 1 "${SECRET}" ""`, '正文'), code(`XE "${SECRET}"`), code(`TA \\l "${SECRET}"`)),
      paragraph(field(`SET 客户 ${SECRET}`, SECRET), code('MACROBUTTON NoMacro [点此输入]')),
      paragraph(
        `<w:bookmarkStart w:id="1" w:name="${SECRET}"/>标的<w:bookmarkEnd w:id="1"/>`,
        `<w:r><w:pict><v:rect id="shape_0" ID="${SECRET}" style="width:9pt;height:9pt"/></w:pict></w:r>`,
        field(`PAGEREF ${SECRET} \\h`, '1'),
      ),
      paragraph(`<w:hyperlink w:anchor="${SECRET}" w:tooltip="${SECRET}">${run('见上')}</w:hyperlink>`),
      paragraph(
        hyperlink(`证据/${SECRET}.pdf`, '证据一'),
        field(`HYPERLINK "C:\\\\案件\\\\${SECRET}.docx" \\o "${SECRET}"`, '证据二'),
        hyperlink(`https://oa.example/${encodeURI(SECRET)}?id=1`, '证据三'),
        field(`HYPERLINK "https://oa.example/?n=${SECRET}" \\l "${SECRET}的旧标签"`, '证据四'),
      ),
      paragraph(
        `<w:smartTag w:uri="x" w:element="${SECRET}">${run('图')}</w:smartTag>`,
        field(`SEQ ${SECRET} \\* ARABIC`, '1'),
        `<w:r><w:ruby><w:rt>${run('zhāng sān fēng')}</w:rt><w:rubyBase>${run('张三丰')}</w:rubyBase></w:ruby></w:r>`,
      ),
      paragraph(field('HYPERLINK \\l "_Toc1" \\h', '目')),
      paragraph(
        field(`PAGE \\* "${SECRET}" \\* MERGEFORMAT`, '1'),
        field(`DATE \\@ "yyyy年M月d日${SECRET}"`, '2024年5月6日'),
        field(`NUMPAGES ${SECRET} \\# "共0页"`, '共1页'),
        field(`=${SECRET}款-SUM(ABOVE) \\# "0.00"`, '5.00'),
      ),
      `<w:p xmlns:own="urn:${SECRET}" own:note="${SECRET}" mc:Ignorable="own"><own:data of="${SECRET}">${SECRET}</own:data>${run('末')}</w:p>`,
      styled(`${SECRET}标题`),
      field(`TOC \\t "${SECRET}标题,1"`, '第一章'),
    ],
    footnotes: ['注'],
    relationships: [
      ...[
        ['settings', 'settings.xml'],
        ['fontTable', 'fontTable.xml'],
        ['numbering', 'numbering.xml'],
        ['webSettings', 'webSettings.xml'],
      ],
      ...[
        ['glossaryDocument', 'glossary/document.xml'],
        ['customXml', 'ink/ink1.xml'],
      ],
    ].map(([type, target]) => ({ type, target })),
    parts: {
      '_rels/.rels': relationships(
        `<Relationship Id="rId1" Type="${OFFICE}/officeDocument" Target="word/document.xml"/>`,
        `<Relationship Id="rId2" Type="${OFFICE}/extended-properties" Target="docProps/app.xml"/>`,
        '<Relationship Id="rId3" Type="http://tool.example/notes" Target="notes.xml"/>',
      ),
      'notes.xml': `<notes>${SECRET}</notes>`,
      'word/webSettings.xml': part(
        'webSettings',
        `<w:frameset><w:frame><w:name w:val="${SECRET}"/><w:title w:val="${SECRET}"/></w:frame></w:frameset>`,
      ),
      'word/settings.xml': part('settings', `<w:captions><w:caption w:name="${SECRET}"/></w:captions>`),
      'word/numbering.xml': part(
        'numbering',
        `<w:abstractNum w:abstractNumId="1"><w:name w:val="${SECRET}"/><w:lvl w:ilvl="0"><w:lvlText w:val="张三丰证据%1"/></w:lvl></w:abstractNum>`,
      ),
      'word/styles.xml': part(
        'styles',
        `<w:style w:type="paragraph" w:customStyle="1" w:styleId="${SECRET}标题"><w:name w:val="${SECRET}标题"/></w:style>`,
      ),
      'word/fontTable.xml': part('fonts', font(1)),
      'word/_rels/fontTable.xml.rels': relationships(
        `<Relationship Id="rId1" Type="${OFFICE}/font" Target="fonts/font1.odttf"/>`,
      ),
      'word/fonts/font1.odttf': SECRET,
      'word/glossary/document.xml': part('glossaryDocument', paragraph(SECRET)),
      'word/glossary/_rels/document.xml.rels': relationships(
        `<Relationship Id="rId1" Type="${OFFICE}/styles" Target="styles.xml"/>`,
      ),
      'word/glossary/styles.xml': part('styles', `<w:style><w:name w:val="${SECRET}"/></w:style>`),
      'word/ink/ink1.xml':
        '<inkml:ink xmlns:inkml="http://www.w3.org/2003/InkML"><inkml:trace>1 2, 3 4</inkml:trace></inkml:ink>',
      'word/webextensions/webextension1.xml': `<we:property xmlns:we="x" value="${SECRET}"/>`,
      'customUI/customUI.xml': `<ui label="${SECRET}"/>`,
      'docMetadata/LabelInfo.xml': `<label name="${SECRET}"/>`,
      '[trash]/0000.dat': SECRET,
      'docProps/app.xml': `<Properties xmlns="http://schemas.openxmlformats.org/officeDocument/2006/extended-properties"><Template>${SECRET}.dotx</Template></Properties>`,
    },
    contentTypes: {
      '/word/settings.xml': SETTINGS,
      '/word/fonts/font1.odttf': 'application/vnd.openxmlformats-officedocument.obfuscatedFont',
      '/[trash]/0000.dat': 'application/octet-stream',
    },
  };
  return content;
}

test('what no page shows goes, whoever it names, and what a page shows stays', async () => {
  const { data, original, text, names, removed } = mask(hidden(), [NAME]);
  // Guards the empty list below, which a search that misses a place would also produce. Entries
  // are counted, not occurrences: thirteen of the parts listed in hidden, the document itself and
  // its relationships.
  expect(entriesWith(SECRET, original), 'the search sees every place').toHaveLength(15);
  expect(entriesWith(SECRET, data)).toEqual([]);
  expect(entriesWith('张三丰', data)).toEqual([]);
  // Field codes go with their content, then all other tags, so the text of runs remains. That is
  // how [点此输入] proves to have left its code.
  const shown = text('word/document.xml').replace(/<w:instrText.*?<\/w:instrText>|<[^>]*>/g, '');
  expect(shown.trim()).toBe(
    '受托人：【姓名001】甲正文[点此输入]标的1见上证据一证据二证据三证据四图1【姓名001】目12024年5月6日共1页5.00末第一章第一章',
  );
  // Of a web link only the origin stays; the path with the encoded name and the query are dropped.
  // The closing quote makes sure that nothing follows.
  expect(text('word/_rels/document.xml.rels')).toContain('"https://oa.example/"');
  expect(text('word/document.xml')).toContain('HYPERLINK \\l "_Toc1" \\h');
  // Removing an argument leaves the spaces around it, hence the two after PAGE and NUMPAGES. The
  // format switches stay, or an update of the field would change how its result looks; the date
  // picture loses only the name.
  for (const code of [
    'PAGE  \\* MERGEFORMAT',
    'DATE \\@ "yyyy年M月d日"',
    'NUMPAGES  \\# "共0页"',
    '-SUM(ABOVE) \\# "0.00"',
  ])
    expect(text('word/document.xml')).toContain(code);
  // The ink hangs on a customXml relationship, the kind that custom data uses too, so the kind of
  // relationship alone mustn't decide what goes.
  expect(text('word/ink/ink1.xml')).toContain('1 2, 3 4');
  // The neutral names still belong together.
  const [style] = /(?<=w:pStyle w:val=")[^"]*/.exec(text('word/document.xml'))!;
  expect(text('word/styles.xml')).toContain(`w:styleId="${style}"`);
  // The three are the bookmark itself, the PAGEREF field and the anchor of the link 见上, all under
  // one new name, so that the jump still works.
  expect(text('word/document.xml').match(/bookmark_1/g)).toHaveLength(3);
  expect(names).toContain('word/fontTable.xml');
  expect(removed).toEqual(
    expect.arrayContaining(['fonts', 'unshown-texts', 'local-paths', 'custom-data', 'properties']),
  );
  expect((await printDocx(data)).text).toContain('受托人');
});

test('names and targets that tell of nobody stay, and with them the references to a clause', async () => {
  const harmless = {
    names: ['合同条款内容', '付款条款', '附件一编号'],
    // The last file is shown by its label alone.
    targets: ['附件一.pdf', './附件一.pdf', './验收单一.pdf', 'mailto:service@example.com'],
  };
  const telling = {
    // An entity, a part of one, somebody else, a word that nobody knows, and firms that are called after things.
    names: ['张三丰条款', '星河条款', '李晓梅条款', '德恒条款', '大地合同编号', '希望标题'],
    targets: [
      ...['证据/张三丰.pdf', encodeURI('证据/张三丰.pdf'), '%D5%C5%C8%FD.pdf', '合同13812.pdf'],
      ...['明珠集团合同.docx', '高明借条.pdf', '验收单.docx', '138-1234-5678.pdf'],
      ...['C:\\Users\\zhang\\附件.pdf', 'mailto:zhang@example.com', 'tel:13800138000'],
    ],
  };
  const names = [...harmless.names, ...telling.names];
  // Each name serves a bookmark and a reference to it. The ids count from 0 over both lists:
  // harmless names take 0 to 2, telling ones 3 to 8.
  const clauses = names.map((name, id) =>
    paragraph(
      `<w:bookmarkStart w:id="${id}" w:name="${name}"/>第${id}条<w:bookmarkEnd w:id="${id}"/>`,
      field(`REF ${name} \\h`, `第${id}条`),
    ),
  );
  // Each target is used twice, as a relationship and inside a field code, because a document can
  // keep a link in either way.
  const links = [...harmless.targets, ...telling.targets].map((target) =>
    paragraph(hyperlink(target, '见此'), field(`HYPERLINK "${target}"`, '见此')),
  );
  const styles = names.map(
    (name) => `<w:style w:customStyle="1" w:styleId="${name}"><w:name w:val="${name}"/></w:style>`,
  );
  const { data, text } = mask(
    {
      body: [
        ...['张三丰，青州星河贸易有限公司', ...clauses, ...links],
        paragraph(hyperlink('mailto:service@example.com', '邮箱：service@example.com')),
        paragraph(hyperlink('./验收单一.pdf', '见验收单一')),
        paragraph(field('REF 无此书签 \\h', '第九条')),
      ],
      relationships: [{ type: 'styles', target: 'styles.xml' }],
      parts: { 'word/styles.xml': `<w:styles ${WORD}>${styles.join('')}</w:styles>` },
    },
    [NAME, { text: '青州星河贸易有限公司', pseudonym: '【机构001】', type: 'org_name' }],
  );
  for (const kept of [...harmless.names, ...harmless.targets])
    expect(entriesWith(kept, data), kept).not.toEqual([]);
  for (const gone of [...telling.names, ...telling.targets])
    expect(entriesWith(gone, data), gone).toEqual([]);
  // Takes the bookmark names out of the REF codes. Nine are expected: three unchanged and six
  // renamed, from bookmark_1 for 张三丰条款 to bookmark_6 for 希望标题. REF 无此书签 would make a tenth, so its
  // code must be gone.
  const references = text('word/document.xml').match(/(?<=REF )\S+(?= \\h)/g);
  expect(references).toEqual([...harmless.names, ...telling.names.map((_, at) => `bookmark_${at + 1}`)]);
  // The bookmark of this reference doesn't exist. The clauses are numbered with digits, so 第九条 can
  // come only from the stored result, which has to outlive its field code.
  expect((await printDocx(data)).text).toContain('第九条');
});

test('of styles and shapes with Latin names only those that a word processor gives keep them', () => {
  // No entities are passed in this test, so the names themselves have to decide. The first three
  // styles and the first two shapes must come through, and both names with Marlow must go.
  const styles = ['Style A', 'HTML Preformatted Char', 'Style Heading 1 + Times New Roman', 'Marlow Heading'];
  const shapes = ['WordPictureWatermark12', 'WordArt 3', 'Marlow Picture 1'];
  const drawn = shapes.map((name) => `<w:r><w:pict><v:rect id="${name}" style="width:9pt"/></w:pict></w:r>`);
  const given = styles.map(
    (name, id) => `<w:style w:customStyle="1" w:styleId="s${id}"><w:name w:val="${name}"/></w:style>`,
  );
  const { data } = mask({
    body: [paragraph('正文', ...drawn)],
    relationships: [{ type: 'styles', target: 'styles.xml' }],
    parts: { 'word/styles.xml': `<w:styles ${WORD}>${given.join('')}</w:styles>` },
  });
  const kept = [...styles, ...shapes].filter((name) => entriesWith(name, data).length > 0);
  expect(kept).toEqual([...styles.slice(0, 3), 'WordPictureWatermark12', 'WordArt 3']);
});

test('a check box can still be ticked, and other controls leave their text', async () => {
  const box =
    '<w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"><w14:checked w14:val="1"/></w14:checkbox>';
  // The alias and the binding name 李晓梅, who isn't in the entity list, so they have to go from both
  // controls, even where the control itself stays.
  const control = (kind: string, shown: string) =>
    `<w:sdt><w:sdtPr><w:alias w:val="李晓梅同意"/><w:dataBinding w:xpath="/李晓梅"/>${kind}</w:sdtPr><w:sdtContent>${run(shown)}</w:sdtContent></w:sdt>`;
  const { data, text } = mask(
    { body: [paragraph(control(box, '☒'), '同意，', control('<w:text/>', '张三丰'))] },
    [NAME],
  );
  expect(entriesWith('李晓梅', data)).toEqual([]);
  const xml = text('word/document.xml');
  expect(xml.match(/<w:sdt>.*?<w14:checked /g)).toHaveLength(1);
  expect(xml).toMatch(/☒.*<\/w:sdt>.*【姓名001】/);
  expect((await printDocx(data)).text).toContain('☒同意');
});

test('an embedded font stays unless it tells which characters the original used', async () => {
  const key = '{302EE813-EB4A-4642-A93A-89EF99B2457E}';
  // Without braces and dashes the key is 32 hex digits, so 16 bytes, which are applied in reverse
  // order.
  const mask16 = Buffer.from(key.replace(/[{}-]/g, ''), 'hex').reverse();
  // Only the first 32 bytes of a font are locked, and the 16 key bytes repeat: index 17 meets
  // mask16[1]. Locking twice would restore the font. The name planted below lies further on and
  // stays readable in the locked file.
  const locked = (font: Buffer) => font.map((byte, index) => (index < 32 ? byte ^ mask16[index % 16] : byte));
  const whole = readFileSync('node_modules/pdfjs-dist/standard_fonts/LiberationSans-Regular.ttf');
  // The name overwrites the first three letters of the font's own name, six bytes in big-endian
  // UTF-16, so no offset in the file moves.
  const buyer = whole.indexOf(Buffer.from('Liberation', 'utf16le').swap16());
  Buffer.from('张三丰', 'utf16le').swap16().copy(whole, buyer);
  // Its last letters are gone, and the file doesn't say so.
  const cut = Buffer.from(whole);
  // A record of the table directory holds tag, checksum and offset in four bytes each, so the
  // offset of cmap stands 8 bytes after the start of its tag.
  const characters = cut.readUInt32BE(cut.indexOf('cmap') + 8);
  // Ranges that ended at 0x7e, the tilde, now end at 0x70, the letter p. writeUInt16BE returns the
  // position after the number written, and the next search starts there.
  for (let at = cut.indexOf('007e', characters, 'hex'); at >= 0 && at < characters + 4000; )
    at = cut.indexOf('007e', cut.writeUInt16BE(0x70, at), 'hex');
  // Says that its list has four thousand million entries.
  const damaged = Buffer.from(whole);
  // Start of the first character list. Its offset counts from the start of cmap and follows a
  // 4-byte header and 4 bytes of platform and encoding.
  const list = characters + damaged.readUInt32BE(characters + 8);
  damaged.writeUInt16BE(12, list);
  // In format 12 the language takes bytes 8 to 12 and the number of groups bytes 12 to 16. Four
  // bytes of 255 make 4294967295, so a reader that takes the count at its word would run far
  // beyond the file.
  damaged.fill(0, list + 8, list + 12).fill(255, list + 12, list + 16);
  // Of the Chinese characters it has only a rare one, 㐀.
  const rare = Buffer.from(whole);
  // In format 4 the ends, starts, deltas and offsets of the ranges stand in columns of equal
  // length, and this field gives that length in bytes.
  const columnSize = rare.readUInt16BE(list + 6);
  let range = list + 14;
  // Stops at the first range that reaches 0x3400. The last range of such a list ends at 0xffff, so
  // the search finds one.
  while (rare.readUInt16BE(range) < 0x3400) range += 2;
  // A glyph is the character plus this delta, modulo 65536: 0x3400 + 0xcc24 = 0x10024, which
  // leaves 0x24, the glyph of A.
  const ofA = (0x24 - 0x3400) & 0xffff;
  // Makes the range hold the single character 0x3400. Two padding bytes follow the column of ends,
  // so the later columns start 2 bytes further on, which column && 2 adds.
  for (const [column, value] of [0x3400, 0x3400, ofA, 0].entries())
    rare.writeUInt16BE(value, range + column * columnSize + (column && 2));
  const font = (name: string, id: number, more = '') =>
    `<w:font w:name="${name}"><w:embedRegular r:id="rId${id}" w:fontKey="${key}"${more}/></w:font>`;
  const file = (id: number) => `word/fonts/font${id}.odttf`;
  // Only the first font may stay. The second lacks letters, the third is marked as a subset, the
  // fourth has a broken list, the fifth has just one rare Chinese character, and the sixth, equal
  // to the second, is reached by its relationship alone.
  const { data, bytes, names, removed } = mask(
    {
      body: [paragraph('张三丰')],
      relationships: [{ type: 'fontTable', target: 'fontTable.xml' }],
      parts: {
        'word/fontTable.xml': `<w:fonts ${WORD}>${font('甲', 1)}${font('乙', 2)}${font('丙', 3, ' w:subsetted="true"')}${font('丁', 4)}${font('戊', 5)}</w:fonts>`,
        'word/_rels/fontTable.xml.rels': relationships(
          // The table doesn't name the last one.
          ...[1, 2, 3, 4, 5, 6].map(
            (id) => `<Relationship Id="rId${id}" Type="${OFFICE}/font" Target="fonts/font${id}.odttf"/>`,
          ),
        ),
        ...{ [file(1)]: locked(whole), [file(2)]: locked(cut), [file(3)]: locked(whole) },
        ...{ [file(4)]: locked(damaged), [file(5)]: locked(rare), [file(6)]: locked(cut) },
      },
      contentTypes: Object.fromEntries(
        [1, 2, 3, 4, 5, 6].map((id) => [
          `/${file(id)}`,
          'application/vnd.openxmlformats-officedocument.obfuscatedFont',
        ]),
      ),
    },
    [NAME],
  );
  expect(names.filter((name) => name.endsWith('.odttf'))).toEqual([file(1)]);
  expect(removed).toContain('fonts');
  // An equal length shows that the name was covered in place. A shorter or longer one would shift
  // the tables that the font's directory points to.
  expect(bytes(file(1)).length).toBe(whole.length);
  expect(bytes(file(1)).includes(Buffer.from('张三丰', 'utf16le').swap16())).toBe(false);
  expect((await printDocx(data)).text).toContain('【姓名');
});
