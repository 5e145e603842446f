/*
 * Runs export and restore from end to end on small workbooks. A package is opened, entities are
 * marked on its cells, the output goes to a temporary folder, and its bytes are opened or unzipped
 * again to see what has left. The same few strings, rows and two marks serve as the basis of many
 * tests, which add only the parts that they are about. What must be gone is looked for in the
 * whole package, and what must stay is compared after a restore or after LibreOffice has read the
 * file.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { parseSyntaxTree } from '#main/markdown/syntax-tree.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { TableOutputFormat } from '#shared/tables/workbook.ts';
import { entriesWith, escapeXml, readDocx as unzip } from '#tests/helpers/documents/docx-fixtures.ts';
import {
  MAIN,
  markOn,
  RELATED,
  relationships,
  savedByOffice,
  workbookOf,
} from '#tests/helpers/documents/xlsx-fixtures.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { openTablePackage, type TablePackage } from '../table-package.ts';
import { tableMarkdown } from './markdown-table.ts';
import { writeRestoredTable, writeTableOutput } from './write-output.ts';

const SHEET = 'xl/worksheets/sheet1.xml';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006';
const ID = '110101199003071234';
const ADDRESS = '青州市河东区和平路3号';
const open = (bytes: Uint8Array) => openTablePackage('a.xlsx', bytes);

/**
 * Gives back the answer of the writer together with the bytes on disk, so one call serves checks
 * of leftovers, removed parts and content. Consent is given by default because the usual rows have
 * formulas that read masked cells, and an xlsx export refuses those without it.
 */
async function exported(
  table: TablePackage,
  entities: TableEntity[],
  format: TableOutputFormat,
  consent = true,
) {
  const path = join(await temporaryFolder(), 'out');
  const result = await writeTableOutput(table, path, entities, format, consent);
  return { ...result, bytes: await readFile(path) };
}

/**
 * No cell in these rows uses string 0, which shows whether unused strings leave with the file.
 * String 1 spreads 张三 over two runs and has a phonetic reading besides. C1 and C2 share a formula:
 * C1 holds its text, C2 only the index, so C2 means A2&"!". B2 is a number that style 1 shows as a
 * date.
 */
const PEOPLE = {
  strings: [
    '<t>张三（已删）</t>',
    '<r><t>原告张</t></r><r><rPr><b/></rPr><t>三等</t></r><rPh sb="2" eb="4"><t>zhangsan</t></rPh>',
    `<t>${ID}</t>`,
    '<t>a|b</t><rPh sb="0" eb="1"><t>zhangsan</t></rPh>',
  ],
  rows:
    '<row r="1"><c r="A1" t="s"><v>1</v></c><c r="B1" t="s"><v>2</v></c><c r="C1" t="str"><f t="shared" si="0" ref="C1:C2">A1&amp;"!"</f><v>原告张三等!</v></c>' +
    '<c r="D1"><f>LEN(B1)</f><v>18</v></c></row>' +
    '<row r="2"><c r="A2" t="s"><v>3</v></c><c r="B2" s="1"><v>45292</v></c><c r="C2" t="str"><f t="shared" si="0"/><v>a|b!</v></c></row>',
};
/**
 * Only A1 and B1 are marked. C1 and D1 read them, so their saved results are affected without a
 * mark of their own.
 */
const marksOn = ({ book }: TablePackage) => [
  markOn(book, 'A1', '张三', '【姓名1】'),
  markOn(book, 'B1', ID, '【号1】'),
];
/**
 * C1 has the pseudonym because its result repeats the text of A1. D1 keeps 18, the length of the
 * number in B1, which gives nothing of it away. The last comma stands for D2, which does not
 * exist.
 */
const MASKED_CSV = '原告【姓名1】等,【号1】,原告【姓名1】等!,18\na|b,2024-01-01,a|b!,\n';

test('masks cells, unused strings and saved results, and keeps runs and the other formulas', async () => {
  const table = await open(workbookOf({ ...PEOPLE, parts: { 'xl/calcChain.xml': '<calcChain/>' } }));
  // Even an export without any mark drops the string that no cell uses.
  expect(entriesWith('已删', (await exported(table, [], 'xlsx')).bytes)).toEqual([]);
  // Formulas that read a marked cell become their saved results, and that needs the consent of the
  // user.
  await expect(exported(table, marksOn(table), 'xlsx', false)).rejects.toThrow('请先确认');
  const { bytes, leftovers } = await exported(table, marksOn(table), 'xlsx');
  // The phonetic reading would spell out the masked name, so it has to go with it. The calculation
  // chain lists the cells with formulas, and would name C1 and D1, which are plain values now.
  expect([
    ...['张三', ID, 'zhangsan', 'calcChain'].flatMap((text) => entriesWith(text, bytes)),
    ...leftovers,
  ]).toEqual([]);
  // The pseudonym is written whole into the run where the name begins, and the rest of the second
  // run stays bold.
  expect(unzip(bytes).text(SHEET)).toMatch(/原告【姓名1】<\/t><\/r><r><rPr><b><\/b><\/rPr><t [^>]*>等</);
  const masked = await open(bytes);
  // The slice leaves out A1 to C1. D1 is a plain 18, because its formula read B1. C2 had only the
  // index of a formula whose text stood in C1; as C1 is now a value, C2 must carry a formula text
  // of its own.
  expect(
    masked.book.sheets[0].cells.slice(3).map(({ text, type, formula }) => [text, type, formula]),
  ).toEqual([
    ['18', 'n', undefined],
    ['a|b', 's', undefined],
    ['45292', 'n', undefined],
    ['a|b!', 'str', 'A2&"!"'],
  ]);
  const { buffer } = await masked.restore({ '【姓名1】': '张三', '【号1】': ID });
  const texts = ({ book }: TablePackage) => book.sheets[0].cells.map(({ text }) => text);
  // Only the texts are compared: C1 and D1 come back as the values that they became, not as
  // formulas.
  expect(texts(await open(buffer))).toEqual(texts(table));
});

test('masks a workbook that LibreOffice wrote, and LibreOffice reads both forms', async () => {
  // Style 1 gets a format that is spelled out in place of the built-in 14, whose look depends on
  // the locale. The CSV is compared character by character, so the date must look the same
  // everywhere.
  const dated = unzip(workbookOf(PEOPLE))
    .text('xl/styles.xml')
    .replace('"14"', '"164"')
    .replace('<fonts>', '<numFmts><numFmt numFmtId="164" formatCode="yyyy-mm-dd"/></numFmts>$&');
  const table = await open(
    await savedByOffice(workbookOf({ ...PEOPLE, parts: { 'xl/styles.xml': dated } }), 'xlsx'),
  );
  // C2 is a formula in one format and a value in the other, yet both must give the same CSV.
  await Promise.all(
    (['xlsx', 'values'] as const).map(async (format) => {
      const { bytes, leftovers } = await exported(table, marksOn(table), format);
      expect([...entriesWith('张三', bytes), ...entriesWith(ID, bytes), ...leftovers]).toEqual([]);
      expect((await savedByOffice(bytes, 'csv')).toString()).toBe(MASKED_CSV);
    }),
  );
});

test('writes Markdown, the same as a file and as a text', async () => {
  const table = await open(workbookOf(PEOPLE));
  // A bare pipe would end the cell of a Markdown table, so a|b is written with the character
  // reference. B2 appears as the date that the sheet shows, not as 45292, and D2, which does not
  // exist, fills its column with an empty cell.
  const text =
    '## 名单\n\n| 行 | A | B | C | D |\n| --- | --- | --- | --- | --- |\n' +
    '| 1 | 原告【姓名1】等 | 【号1】 | 原告【姓名1】等! | 18 |\n| 2 | a&#124;b | 2024-01-01 | a&#124;b! |  |\n';
  expect((await exported(table, marksOn(table), 'md')).bytes.toString()).toBe(text);
  expect(tableMarkdown(table.book, marksOn(table))).toBe(text);
  const unsaved = await open(workbookOf({ rows: '<row r="1"><c r="A1"><f>1</f></c></row>' }));
  // This holds without any entity: Markdown can only show the result of a formula, and the issue
  // says in which cell there is none.
  await expect(exported(unsaved, [], 'md')).rejects.toMatchObject({
    code: 'EXCEL_VALUE_CACHE_MISSING',
    issue: { cellRef: 'A1' },
  });
});

test('no text of a workbook becomes a link, a picture or formatting in Markdown', async () => {
  const texts = [
    '![a](//b.cn/p.png) [[c]]',

    '<img src=x> ~~a~~ **b** `c` $d$ &lt;',
  ];
  // Two number signs at the end of a heading are read as its closing marks and vanish, so the name
  // comes through whole only if they are escaped.
  const sheetName = `${texts[0]} ##`;
  const workbook = unzip(workbookOf({ rows: '' }))
    .text('xl/workbook.xml')
    .replace('名单', sheetName);
  const table = await open(
    workbookOf({
      rows: textRow(...texts.map(escapeXml), 'https://b.cn www.b.cn a@b.cn'),
      parts: { 'xl/workbook.xml': workbook },
    }),
  );
  // Some readers make links of plain addresses even so.
  const markdown = tableMarkdown(table.book);
  // Escapes alone do not help against a reader that links addresses on sight, so the text must not
  // contain them in one piece.
  expect(markdown).not.toMatch(/https:\/|www\.|a@b/);
  const [heading, grid] = parseSyntaxTree(markdown).children;
  const plain = (value: string) => ({ children: [{ type: 'text', value }] });
  expect(heading).toMatchObject(plain(sheetName));
  // The first child of the grid is its header. In the row after it, the number 1 and both texts
  // must each be a single text node; a link, an image or emphasis would split them. The cell with
  // the addresses is left open.
  expect(grid).toMatchObject({ children: [{}, { children: [...['1', ...texts].map(plain), {}] }] });
});

test('says where a masked text stays outside the cells, by the names that the export shows', async () => {
  const names =
    '<definedName name="张三的">名单!$A$1</definedName><definedName name="n">COUNTA(张三的)</definedName>';
  const workbook = unzip(workbookOf({ ...PEOPLE, names })).text('xl/workbook.xml');
  // The tab itself contains the masked name. A leftover is told by the name of its sheet, so that
  // has to be the masked one, or the message would repeat what the export hides.
  const table = await open(
    workbookOf({
      ...PEOPLE,
      rows: `${PEOPLE.rows}<row r="3"><c r="A3" t="str"><f>"张三"</f><v>张三</v></c></row>`,
      after: '<headerFooter><oddHeader>&amp;C张三</oddHeader></headerFooter>',
      parts: {
        'xl/workbook.xml': workbook.replaceAll('名单', '张三名单'),
        'xl/worksheets/_rels/sheet1.xml.rels': relationships(
          ['comments', '../comments1.xml'],
          ['hyperlink', `https://a.example/${encodeURI('张三')}`],
        ),
        'xl/comments1.xml':
          '<comments><comment><text><r><t>张</t></r><r><rPr><b/></rPr><t>三</t></r></text></comment></comments>',
        '_rels/.rels': relationships(
          ['officeDocument', 'xl/workbook.xml'],
          ['core-properties', 'docProps/core.xml'],
        ),
        'docProps/core.xml': `<p><revision>1</revision><language>${ID}</language></p>`,
      },
    }),
  );
  const { leftovers } = await exported(table, marksOn(table), 'xlsx');
  // Header and comment are not listed, because the name is masked there. What stays is the literal
  // in the formula of A3, which reads no masked cell, the defined name that another one uses, and
  // the number in the document properties. Sorting makes the order of the search irrelevant.
  expect(
    leftovers.map(({ sheetName = '', place, texts }) => `${sheetName} ${place} ${texts}`.trim()).sort(),
  ).toEqual(['【姓名1】名单 保留的公式 张三', '定义名称', '定义名称 张三', `文档属性 ${ID}`]);
});

test('warns of no name that is only a header or a filter of a sheet named by its time', async () => {
  // The second name is one that Excel makes for a filter, and its digits are the name of a tab.
  // The marked text Filter occurs inside it only by chance.
  const names =
    '<definedName name="订单号">#REF!</definedName>' +
    `<definedName name="_xlnm._FilterDatabase">'20240305101112'!$A$1:$D$3</definedName>`;
  const rows = `${PEOPLE.rows}<row r="3"><c r="A3" t="str"><v>Filter</v></c></row>`;
  const table = await open(workbookOf({ ...PEOPLE, rows, names }));
  const marks = [...marksOn(table), markOn(table.book, 'A3', 'Filter', '【机构1】')];
  expect((await exported(table, marks, 'xlsx')).leftovers).toEqual([]);
});

test('names of cells that hold a masked text go, unless a formula uses them', async () => {
  const named = (name: string) => `<definedName name="${name}">名单!$A$1</definedName>`;
  // All four names point at the masked A1. Names are compared without regard to case, so 张三a in
  // the list of choices counts as a use of 张三A.
  const table = await open(
    workbookOf({
      ...PEOPLE,
      rows: `${PEOPLE.rows}<row r="3"><c r="A3"><f>ROW(张三B)</f><v>1</v></c></row>`,
      names: ['张三', '甲', '张三A', '张三B'].map(named).join(''),
      after:
        '<dataValidations><dataValidation type="list" sqref="C3"><formula1>张三a</formula1></dataValidation></dataValidations>',
    }),
  );
  const { bytes, removed } = await exported(table, marksOn(table), 'xlsx');
  // The formula reads a masked cell, and leaves as its value.
  expect(
    unzip(bytes)
      .text('xl/workbook.xml')
      .match(/(?<=<definedName name=")[^"]+/g),
  ).toEqual(['甲', '张三A']);
  expect(removed).toContain('含已脱敏内容、没有公式使用的定义名称');
});

test('a masked workbook keeps nothing that no sheet shows', async () => {
  // One login name stands in properties, revisions, persons, comments, pictures, printer settings
  // and more, so a single search through the package answers for all these places together.
  const LOGIN = 'zhang.san';
  const folder = `file:///C:\\Users\\${LOGIN}\\`;
  const core = `<cp:p xmlns:cp="c" xmlns:dc="d"><dc:title>${LOGIN}</dc:title><dc:creator>${LOGIN}</dc:creator><cp:revision>2</cp:revision></cp:p>`;
  // The added sheet uses rId7, which is the seventh relationship of the workbook below, the chart
  // sheet. The order of that list therefore matters.
  const workbook = unzip(workbookOf(PEOPLE))
    .text('xl/workbook.xml')
    .replace(
      '<sheets>',
      `<fileSharing userName="${LOGIN}"/><mc:AlternateContent xmlns:mc="m"><mc:Choice Requires="x15"><x15ac:absPath xmlns:x15ac="x" url="${folder}"/></mc:Choice></mc:AlternateContent>$&`,
    )
    .replace('</sheets>', '<sheet name="图" sheetId="2" r:id="rId7"/>$&')
    .replace(
      '</workbook>',
      `<customWorkbookViews><customWorkbookView name="${LOGIN} - 个人视图"/></customWorkbookViews>$&`,
    );
  // The core properties are there twice, once under a path other than docProps. Whoever cleans
  // only the usual path would leave the login name in the second copy.
  const parts = {
    '_rels/.rels': relationships(
      ['officeDocument', 'xl/workbook.xml'],
      ['core-properties', 'docProps/core.xml'],
      ['extended-properties', 'docProps/app.xml'],
      ['custom-properties', 'docProps/custom.xml'],
      ['thumbnail', 'docProps/thumbnail.jpeg'],
      ['core-properties', 'package/services/metadata/core-properties/1f0c.psmdcp'],
    ),
    'xl/workbook.xml': workbook,
    'docProps/core.xml': core,
    'docProps/app.xml': `<Properties><Application>WPS</Application><Template>${LOGIN}.xltx</Template><Company>${LOGIN}</Company><TitlesOfParts>${LOGIN}</TitlesOfParts></Properties>`,
    'docProps/custom.xml': `<Properties><property name="${LOGIN}"/></Properties>`,
    'docProps/thumbnail.jpeg': LOGIN,
    'package/services/metadata/core-properties/1f0c.psmdcp': core,
    'customXml/item1.xml': `<a>${LOGIN}</a>`,
    'xl/_rels/workbook.xml.rels': relationships(
      ['worksheet', 'worksheets/sheet1.xml'],
      ['styles', 'styles.xml'],
      ['sharedStrings', 'sharedStrings.xml'],
      ['revisionHeaders', 'revisions/revisionHeaders.xml'],
      ['customXml', '../customXml/item1.xml'],
      ['person', 'persons/person.xml'],
      ['chartsheet', 'chartsheets/sheet1.xml'],
      ['cellImage', 'cellimages.xml'],
    ),
    'xl/revisions/revisionHeaders.xml': `<headers><header userName="${LOGIN}"/></headers>`,
    'xl/persons/person.xml': `<personList><person displayName="${LOGIN}" id="{1}" userId="${LOGIN}"/></personList>`,
    'xl/threadedComments/threadedComment1.xml': `<ThreadedComments><threadedComment><text>@${LOGIN} 请核实</text></threadedComment></ThreadedComments>`,
    'xl/comments1.xml': `<comments><authors><author>${LOGIN}</author><author>tc={2}</author></authors><commentList><comment><text><r><t>${LOGIN}:</t></r><r><t>\n已付</t></r></text></comment></commentList></comments>`,
    'xl/drawings/drawing1.xml': `<wsDr><cNvPr id="2" name="${LOGIN}.jpg" descr="${LOGIN}"/></wsDr>`,
    'xl/cellimages.xml': `<cellImages><cNvPr id="2" name="ID_1F" descr="${LOGIN}"/></cellImages>`,
    'xl/worksheets/_rels/sheet1.xml.rels': relationships(
      ['hyperlink', `mailto:${LOGIN}@a.example`],
      ['hyperlink', 'https://a.example/'],
      ['printerSettings', '../printerSettings/printerSettings1.bin'],
      ['customProperty', '../customProperty1.bin'],
      ['comments', '../comments1.xml'],
      ['threadedComment', '../threadedComments/threadedComment1.xml'],
      ['drawing', '../drawings/drawing1.xml'],
    ),
    'xl/printerSettings/printerSettings1.bin': Buffer.from(`\\\\${LOGIN}-PC\\HP`, 'utf16le'),
    'xl/customProperty1.bin': LOGIN,
    '[trash]/0000.dat': LOGIN,
    // Deleted from the list of the sheets only.
    'xl/worksheets/sheet2.xml': `<worksheet><sheetData><row><c t="s"><v>0</v></c></row></sheetData></worksheet>`,
    'xl/worksheets/_rels/sheet2.xml.rels': relationships(
      ['hyperlink', `https://a.example/${LOGIN}`],
      ['comments', '../comments2.xml'],
    ),
    'xl/comments2.xml': `<comments><commentList><comment><text><t>付 ${LOGIN}</t></text></comment></commentList></comments>`,
    'xl/chartsheets/sheet1.xml': `<chartsheet xmlns="${MAIN}" xmlns:r="${RELATED}"><pageSetup r:id="rId1"/></chartsheet>`,
    'xl/chartsheets/_rels/sheet1.xml.rels': relationships([
      'printerSettings',
      '../printerSettings/printerSettings1.bin',
    ]),
  };
  // rId3 and rId4 are the third and fourth relationships of the sheet, its printer settings and
  // its custom property. Both parts go, so these references have to go too.
  const settings =
    '<pageSetup r:id="rId3" paperSize="9"/><customProperties><customPr name="a" r:id="rId4"/></customProperties>';
  const after = `<scenarios><scenario user="${LOGIN}" name="s" comment="创建人 ${LOGIN}"><inputCells r="B2" val="1"/></scenario></scenarios>${settings}`;
  const table = await open(workbookOf({ ...PEOPLE, after, parts }));
  const { bytes } = await exported(table, marksOn(table), 'xlsx');
  // The string that no cell uses is looked for again here, because the second worksheet part
  // refers to it. That part is in no list of sheets and must not keep the string alive.
  expect([...entriesWith(LOGIN, bytes), ...entriesWith('已删', bytes)]).toEqual([]);
  const written = unzip(bytes);
  // The paper size says nothing about a person and stays. The reference to the printer settings is
  // gone, and so are the custom properties that followed this element.
  expect(written.text(SHEET)).toMatch(/<pageSetup paperSize="9"\/><\/worksheet>$/);
  expect(written.text('xl/chartsheets/sheet1.xml')).toContain('<pageSetup/>');
  expect(written.names.filter((name) => /revisions|customXml|thumbnail|sheet2|comments2/.test(name))).toEqual(
    [],
  );
  // A relationship has to leave with its part, or the workbook would point at something that is
  // not in the package.
  expect(written.text('xl/_rels/workbook.xml.rels')).not.toMatch(/revisions|customXml/);
  // What names nobody stays: the revision number, the tc author that ties a comment to its thread,
  // and the plain web link. The nine characters after the @ become nine stars, and the name that
  // opens the comment becomes a neutral one.
  for (const [name, kept] of [
    ['docProps/core.xml', '<cp:revision>2<'],
    ['xl/threadedComments/threadedComment1.xml', '@********* 请核实'],
    ['xl/comments1.xml', '<author>tc={2}<'],
    ['xl/comments1.xml', '<t>匿名用户:</t></r><r><t>\n已付<'],
    ['xl/worksheets/_rels/sheet1.xml.rels', 'Target="https://a.example/"'],
  ])
    expect(written.text(name)).toContain(kept);
  expect((await savedByOffice(bytes, 'csv')).toString()).toContain('原告【姓名1】等');
  // This restores the source and not the export. Cleaning belongs to masking, so here the login
  // name must still be found in more than ten places.
  const { buffer } = await table.restore({ 原告: '被告' });
  expect(entriesWith(LOGIN, buffer).length).toBeGreaterThan(10);
});

test('a link leaves with the text of its cell', async () => {
  // The links are numbered by their position, so the first takes rId1 and fits the first target,
  // and so on. The shown name is in the display attribute, which must not outlive the cell either.
  const links = (...refs: string[]) =>
    `<hyperlinks>${refs.map((ref, index) => `<hyperlink ref="${ref}" r:id="rId${index + 1}" display="张三"/>`).join('')}</hyperlinks>`;
  const targets = ['A1', 'B2', 'A1:A2'].map((_, index): [string, string] => [
    'hyperlink',
    `https://a.example/${index}`,
  ]);
  const open3 = (after: string) =>
    open(
      workbookOf({
        ...PEOPLE,
        after,
        parts: { 'xl/worksheets/_rels/sheet1.xml.rels': relationships(...targets) },
      }),
    );
  const table = await open3(links('A1', 'B2', 'A1:A2'));
  const { bytes } = await exported(table, marksOn(table), 'xlsx');
  // The link on A1:A2 goes as well, because its range includes the masked A1. The one that is left
  // keeps rId2; it is not numbered anew, so its relationship still fits.
  expect(unzip(bytes).text(SHEET)).toMatch(/<hyperlinks><hyperlink ref="B2" r:id="rId2"[^>]*><\/hyperlinks>/);
  // The targets are counted from 0, so 1 belongs to B2. The others must be gone here too, since a
  // relationship without a link would still hold its target.
  expect(
    unzip(bytes)
      .text('xl/worksheets/_rels/sheet1.xml.rels')
      .match(/example\/\d/g),
  ).toEqual(['example/1']);
  expect((await savedByOffice(bytes, 'csv')).toString()).toContain('原告【姓名1】等');
  // With the last link the element around the links has to go as well, for the format does not
  // allow it to be empty.
  const onlyMasked = await open3(links('A1'));
  expect(entriesWith('hyperlinks', (await exported(onlyMasked, marksOn(table), 'xlsx')).bytes)).toEqual([]);
});

test('names a number in a kept formula, a text in any attribute, and what cannot be searched', async () => {
  // The formula reads B2, which has no mark, so it is kept with the number inside it. The table
  // part has the name in an attribute that is not the usual place for a column name, and the
  // embedded object is binary.
  const table = await open(
    workbookOf({
      ...PEOPLE,
      rows: `${PEOPLE.rows}<row r="3"><c r="A3"><f>IF(B2=${ID},1,0)</f><v>0</v></c></row>`,
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels': relationships(
          ['table', '../tables/table1.xml'],
          ['oleObject', '../embeddings/oleObject1.bin'],
        ),
        'xl/tables/table1.xml': '<table><column val="张三"/></table>',
        'xl/embeddings/oleObject1.bin': '',
      },
    }),
  );
  // The object is named as a place only, since nobody can search it for the masked texts. The
  // other two say which text was found.
  expect((await exported(table, marksOn(table), 'xlsx')).leftovers).toMatchObject([
    { place: '表格名称', texts: ['张三'] },
    { place: '保留的公式', texts: [ID] },
    { place: '嵌入对象' },
  ]);
});

test('a masked number is looked for where people read it, not in sizes, codes and the addresses of cells', async () => {
  // Marks 1102 and 0.00 in the cells, two texts that the syntax of a sheet is likely to contain by
  // chance, and gives the places where the export says that they are left.
  const leftoversOf = async (after: string, formatCode: string) => {
    const styles = unzip(workbookOf({ rows: '' }))
      .text('xl/styles.xml')
      .replace('<fonts>', `<numFmts><numFmt numFmtId="164" formatCode="${formatCode}"/></numFmts>$&`);
    const rows = '<row><c><v>1102</v></c><c t="str"><v>0.00</v></c></row>';
    const table = await open(workbookOf({ rows, after, parts: { 'xl/styles.xml': styles } }));
    const marks = [markOn(table.book, 'A1', '1102', '【房1】'), markOn(table.book, 'B1', '0.00', '【额1】')];
    return (await exported(table, marks, 'xlsx')).leftovers.map(({ place, texts }) => [place, ...texts]);
  };
  // The left margin has the digits 1102 in the middle of its fraction, and digits right after the
  // & of a header are a font size.
  const margins =
    '<pageMargins left="0.590551181102362" right="0.7"/><headerFooter><oddHeader>&amp;1102清单表-1102&amp;P</oddHeader></headerFooter>';
  const choices = (text: string) =>
    `<dataValidations><dataValidation><formula1>${text}</formula1></dataValidation></dataValidations>`;
  // In $A$1102 and $A$21102 the digits are rows, and in the number format 0.00 is the pattern for
  // two decimals. Nothing of that is a copy of a cell.
  expect(await leftoversOf(choices('$A$1102:$A$21102') + margins, '#,##0.00')).toEqual([]);
  // Here a reader does see the digits: as a choice in a quoted list, and as fixed text in quotes
  // within a number format.
  expect(await leftoversOf(choices('"801,1102"') + margins, '0&quot;室1102&quot;')).toEqual([
    ['数据验证', '1102'],
    ['数字格式', '1102'],
    // Nobody has reviewed it either.
    ['数字格式'],
  ]);
});

test('names the places beside the cells that no review shows, but not those with a unit or a range', async () => {
  // The text is put between quotes, which makes it fixed text that is shown after each number.
  const format = (id: number, text: string) => `<numFmt numFmtId="${id}" formatCode="0&quot;${text}&quot;"/>`;
  const placesOf = async (added: string, choices: string, item: string) => {
    // The unit 万元 is in the styles each time, so all three calls also show that a unit gives no
    // warning.
    const styles = unzip(workbookOf({ rows: '' }))
      .text('xl/styles.xml')
      .replace('<fonts>', `<numFmts>${format(164, '万元')}${format(165, added)}</numFmts>$&`);
    const parts = {
      'xl/styles.xml': styles,
      'xl/worksheets/_rels/sheet1.xml.rels': relationships(['ctrlProp', '../ctrlProps/ctrlProp1.xml']),
      'xl/ctrlProps/ctrlProp1.xml': `<formControlPr objectType="Drop"><itemLst><item val="${item}"/></itemLst></formControlPr>`,
    };
    const after = `<dataValidations><dataValidation><formula1>${choices}</formula1></dataValidation></dataValidations>`;
    // Nothing is marked here. A place is therefore named because it may hold something that the
    // user has not seen, and not because a known text was found.
    const { leftovers } = await exported(await open(workbookOf({ rows: '', after, parts })), [], 'xlsx');
    return leftovers.map(({ place }) => place).sort();
  };
  // Only the number format is named, although the same name stands in the choices and in the
  // control as well.
  expect(await placesOf('李晓梅', '"李晓梅,赵志强"', '李晓梅')).toEqual(['数字格式']);
  // The format spells its characters with a backslash before each, outside the quotes, which shows
  // them just the same. The rule compares with a bare number of eleven digits, and that is named
  // too.
  expect(await placesOf('第&quot;\\李\\晓&quot;', '13612345678', '1')).toEqual(['数字格式', '数据验证']);
  // One character in a format, a range of cells as choices and an item 1 carry nothing that is
  // worth a warning.
  expect(await placesOf('第', '名单!$A$1:$A$9', '1')).toEqual([]);
});

test('a result that is a part of a masked text is masked as that is, and named where its formula stays', async () => {
  // With stars, the number keeps its first six and last four digits and loses the eight between.
  // LEFT(B1,14) covers six kept digits and the eight others, so it becomes 110101 and eight stars.
  // The date written with 年, 月 and 日 has eleven characters: the ten stars of this constant and one
  // more.
  const [born, tail] = ['**********', '1234'];
  /** The formula, its result, and what leaves when the identity number has a pseudonym, or else stars. */
  const results: [formula: string, type: string, text: string, pseudonym: string, stars: string][] = [
    ['LEFT(B1,14)', 'str', ID.slice(0, 14), '【号1】', '110101********'],
    ['--MID(B1,7,8)', 'n', '19900307', '【号1】', '********'],
    ['"生于"&amp;MID(B1,7,6)', 'str', '生于199003', '生于【号1】', '生于******'],
    ['TEXT(MID(B1,7,8),"0000年00月00日")', 'str', '1990年03月07日', '【号1】', `*${born}`],
    ['DATE(MID(B1,7,4),MID(B1,11,2),MID(B1,13,2))', 'n" s="1', '32939', '【号1】', '*****'],
    ['LEFT(B3,4)', 'str', '1990', '【号1】', '****'],
    ['"尾号"&amp;RIGHT(B1,4)', 'str', `尾号${tail}`, '尾号【号1】', `尾号${tail}`],
    ['RIGHT(C1,4)', 'str', tail, tail, tail],
    ['110000+101', 'n', '110101', '110101', '110101'],
    ['MID(Z9,7,8)', 'str', '19900307', '19900307', '19900307'],
    ['VLOOKUP(A1,X1:Z9,3,0)', 'str', '工号110101', '工号110101', '工号110101'],
    ['VLOOKUP(LEFT(B1,6),X1:Z9,3,0)', 'str', '河东区', '河东区', '河东区'],
    ['LEFT(VLOOKUP(B1,A4:B9,2,0),3)', 'str', '青州市', '【址1】', '【址1】'],
    // Nobody has marked the first one.
    ['VLOOKUP(B1,A4:B9,2,0)', 'str', ADDRESS, '【址1】', '【址1】'],
    ['LEFT(N3,3)', 'str', '青州市', '【址1】', '【址1】'],
  ];
  // The letters follow the order of the list, A3 to O3, and the formulas rely on it: F3 takes the
  // start of B3, and O3 that of N3. The type of E3 closes its own attribute and adds style 1, so
  // its number is shown as a date.
  const cells = results.map(
    ([formula, type, text], at) =>
      `<c r="${'ABCDEFGHIJKLMNO'[at]}3" t="${type}"><f>${formula}</f><v>${text}</v></c>`,
  );
  const table = await open(
    workbookOf({
      ...PEOPLE,
      rows: `${PEOPLE.rows}<row r="3">${cells.join('')}</row><row r="4"><c r="B4" t="inlineStr"><is><t>${ADDRESS}</t></is></c></row>`,
    }),
  );
  // B4 is what the lookups in M3 and N3 return. N3 repeats the address whole and M3 only its first
  // three characters, and both must get the pseudonym of B4.
  const address = markOn(table.book, 'B4', ADDRESS, '【址1】');
  // The replacement alone does not make a partial mask: the action says that parts of it are
  // digits that may stay.
  const stars = [markOn(table.book, 'B1', ID, `110101********${tail}`)].map((mark) => ({
    ...mark,
    action: 'partial_star' as const,
  }));
  // The number beside the entities is the column of the results to expect: 3 for pseudonyms, 4 for
  // stars.
  const rounds: [TableEntity[], 3 | 4][] = [
    [[...marksOn(table), address], 3],
    [[...stars, address], 4],
  ];
  for (const [entities, column] of rounds) {
    for (const format of ['xlsx', 'values'] as const) {
      const { bytes, leftovers } = await exported(table, entities, format);
      const written = (await open(bytes)).book.sheets[0].cells.filter(({ row }) => row === 2);
      // H3 keeps 1234, because it reads C1 and not the number in B1, and the sum in I3 equals the
      // first six digits only by chance. Neither is replaced, and neither is named below.
      expect(written.map(({ text }) => text)).toEqual(results.map((result) => result[column]));
      // J3 reads Z9, and the lookups in K3 and L3 fetch their results from X1:Z9, where nothing is
      // masked. Their texts equal a part of a masked one, which may be chance, so they stay and
      // the user is told.
      expect(leftovers).toEqual([
        { sheetName: '名单', place: '公式结果，J 列', texts: ['19900307'] },
        { sheetName: '名单', place: '公式结果，K 列', texts: ['110101'] },
        { sheetName: '名单', place: '公式结果，L 列', texts: ['河东区'] },
      ]);
    }
  }
});

test('does not warn of what the user left readable in the result of a formula', async () => {
  // The formula names only cells that do not exist here, so no masked cell affects it and it is
  // kept in each case below.
  const formula = (text: string) => `<c t="str"><f>VLOOKUP(1,X1:Z9,2)</f><v>${text}</v></c>`;
  const table = await open(
    workbookOf({ rows: `<row><c t="str"><v>宋知礼</v></c>${formula('宋知礼')}${formula('知礼')}</row>` }),
  );
  const name = markOn(table.book, 'A1', '宋知礼', '【宋某】');
  // A deleted mark is one that the user has taken away: its text is meant to be read there.
  const kept = [markOn(table.book, 'B1', '宋知礼', ''), markOn(table.book, 'C1', '知礼', '')].map((mark) => ({
    ...mark,
    deleted: true,
  }));
  const placesWith = async (entities: TableEntity[]) =>
    (await exported(table, entities, 'xlsx')).leftovers.map(({ place }) => place);
  // B1 repeats the whole name. Its saved result is masked, but the kept formula can bring the name
  // back, so the formula is named. C1 has only a part of the name, which stays, so its result is
  // named.
  expect(await placesWith([name])).toEqual(['保留的公式', '公式结果，C 列']);
  expect(await placesWith([name, ...kept])).toEqual([]);
  // Neither mark excuses a warning. In B1 only a part of the name was left readable, while the
  // whole one stands there. In C1 the deleted mark is on the formula and not on the result.
  const others = [
    { ...markOn(table.book, 'B1', '知礼', ''), deleted: true },
    { ...kept[1], target: 'formula' as const },
  ];
  expect(await placesWith([name, ...others])).toEqual(['保留的公式', '公式结果，C 列']);
});

test('masks an identity number that a formula shows with an exponent', async () => {
  // 15 digits are given and the exponent is 17, so the whole number has 18 digits and ends in
  // three zeros. The result in B1 repeats the short form.
  const shown = '1.10101199003071E+17';
  const rows = `<row><c><v>${shown}</v></c><c t="str"><f>A1&amp;"号"</f><v>${shown}号</v></c></row>`;
  const table = await open(workbookOf({ rows }));
  // The mark is written with all digits. The export has to see that the short form in B1 is the
  // same number, and must leave the 号 after it alone.
  const { bytes } = await exported(table, [markOn(table.book, 'A1', '110101199003071000', '【号】')], 'xlsx');
  expect((await open(bytes)).book.sheets[0].cells.map(({ text }) => text)).toEqual(['【号】', '【号】号']);
});

test('rows and cells without an address follow the ones before them', async () => {
  // This takes the addresses from rows and cells, but leaves the range of the shared formula,
  // whose attribute has another name.
  const rows = PEOPLE.rows.replace(/ r="\w+"/g, '');
  // The two rows without a number are 1 and 2. Then comes an empty row 5, so the next one without
  // a number is 6, and its second cell follows C6 as D6. That cell uses string 0, which must stay
  // in the file this time.
  const table = await open(
    workbookOf({ ...PEOPLE, rows: `${rows}<row r="5"/><row><c r="C6"/><c t="s"><v>0</v></c></row>` }),
  );
  const marks = [...marksOn(table), markOn(table.book, 'D6', '张三', '某')];
  const { cells } = (await open((await exported(table, marks, 'xlsx')).bytes)).book.sheets[0];
  // C6 is an empty cell and stays one. In D6 only the marked name is replaced, and the rest of the
  // shared string is kept.
  expect(cells.map(({ ref, formula, text }) => `${ref}=${formula ?? text}`).join(' ')).toBe(
    'A1=原告【姓名1】等 B1=【号1】 C1=原告【姓名1】等! D1=18 A2=a|b B2=45292 C2=A2&"!" C6= D6=某（已删）',
  );
});

test('a date, a time and a percentage are still that among the values', async () => {
  const styles = `<styleSheet xmlns="${MAIN}"><numFmts><numFmt numFmtId="164" formatCode="yyyy\\年m\\月d\\日"/><numFmt numFmtId="165" formatCode="0.0%&quot;涨&quot;"/></numFmts><cellXfs><xf numFmtId="31"/><xf numFmtId="164"/><xf numFmtId="20"/><xf numFmtId="46"/><xf numFmtId="165"/></cellXfs></styleSheet>`;
  // Each value gets the style with its own index, so the five formats above are used in their
  // order.
  const values = ['45292', '45293', '0.373611111', '1.5', '0.125'];
  const rows = `<row>${values.map((value, style) => `<c s="${style}"><v>${value}</v></c>`).join('')}</row>`;
  const table = await open(workbookOf({ rows, parts: { 'xl/styles.xml': styles } }));
  const { cells } = (await open((await exported(table, [], 'values')).bytes)).book.sheets[0];
  // 0.373611111 of a day is 8 hours and 58 minutes. 1.5 days count as 36 hours, because that
  // format shows elapsed time and not the time of day. The fixed text after the percentage is not
  // carried over.
  expect(cells.map(({ display }) => display)).toEqual([
    '2024-01-01',
    '2024-01-02',
    '08:58',
    '36:00:00',
    '12.5%',
  ]);
});

test('rewrites a prefixed sheet that is longer than a chunk', async () => {
  // A prefix, single quotes and the address as the last attribute are all valid XML, and a rewrite
  // that expects the usual form would miss these cells. Rows alternate between string 2, the
  // number, and string 3, which is a|b.
  const rows = Array.from(
    { length: 3000 },
    (_, row) => `<x:row r='${row + 1}'><x:c t='s' r='A${row + 1}'><x:v>${2 + (row % 2)}</x:v></x:c></x:row>`,
  );
  const sheet = `<x:worksheet xmlns:x="${MAIN}"><x:sheetData>${rows.join('\n')}</x:sheetData></x:worksheet>`;
  const table = await open(workbookOf({ ...PEOPLE, parts: { [SHEET]: sheet } }));
  // Only rows with an even index hold the number, so every second cell gets a mark. The
  // replacement contains angle brackets, which have to be escaped on the way out.
  const entities = rows.flatMap((_, row) => (row % 2 ? [] : markOn(table.book, `A${row + 1}`, ID, '<1>')));
  const { bytes } = await exported(table, entities, 'xlsx');
  expect(entriesWith(ID, bytes)).toEqual([]);
  // A tag without the prefix would not belong to the namespace of the sheet. The check also fails
  // if the bracket of the replacement was written bare.
  expect(unzip(bytes).text(SHEET)).not.toMatch(/<(?!\/?x:)/);
  expect((await open(bytes)).book.sheets[0].cells.map(({ text }) => text)).toEqual(
    rows.map((_, row) => (row % 2 ? 'a|b' : '<1>')),
  );
});

/**
 * The sheet refers to its drawing by rId1, and so does the drawing to the one target given here.
 * The added parts are spread last, so a test can put its own relationships in place of that one.
 */
function withDrawing(
  content: string,
  target: [string, string],
  parts: Record<string, string | Uint8Array>,
  rows: string,
) {
  return workbookOf({
    strings: ['<t>张三</t>', '<t>李四</t>'],
    rows,
    after: '<drawing r:id="rId1"/>',
    parts: {
      'xl/worksheets/_rels/sheet1.xml.rels': relationships(['drawing', '../drawings/drawing1.xml']),
      'xl/drawings/drawing1.xml': `<wsDr xmlns="${DRAWING}/spreadsheetDrawing" xmlns:r="${RELATED}">${content}</wsDr>`,
      'xl/drawings/_rels/drawing1.xml.rels': relationships(target),
      ...parts,
    },
  });
}

test('removes a masked picture with the seal on it and blacks out their cells, stored or not', async () => {
  const anchor = (at: number, cx: number, cy: number) =>
    `<oneCellAnchor><from><col>${at}</col><row>${at}</row></from><ext cx="${cx}" cy="${cy}"/><pic><blipFill><blip r:embed="rId1"/></blipFill></pic></oneCellAnchor>`;
  // The first picture begins in B2 and reaches into C3. The second lies in C3 and is 9525 units
  // wide and high, which is one pixel.
  const anchors = anchor(1, 1200000, 609600) + anchor(2, 9525, 9525);
  const png = await sharp({ create: { width: 2, height: 2, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
  // Of the four cells under the picture only C2 is stored. D2 stands right beside them and must
  // stay as it is.
  const rows = '<row r="2"><c r="C2" t="s"><v>0</v></c><c r="D2" t="s"><v>1</v></c></row>';
  const table = await open(
    withDrawing(anchors, ['image', '../media/a.png'], { 'xl/media/a.png': png }, rows),
  );
  const [{ id, range, dataUrl }, seal] = table.book.sheets[0].images;
  // Rows and columns count from 0, so this range is B2:C3.
  expect([range, dataUrl]).toEqual([
    { r1: 1, c1: 1, r2: 2, c2: 2 },
    `data:image/png;base64,${png.toString('base64')}`,
  ]);
  const cover: TableEntity = {
    ...markOn(table.book, 'B2', '', '【图】'),
    target: 'image',
    range,
    imageIds: [id],
  };
  const onIt: TableEntity = {
    ...markOn(table.book, 'C3', '', '【章】'),
    target: 'image',
    range: seal.range,
    imageIds: [seal.id],
  };
  await Promise.all(
    (['xlsx', 'values'] as const).map(async (format) => {
      const { bytes } = await exported(table, [cover, onIt], format);
      // No entity marks the name in C2; it goes because its cell lies under a masked picture.
      expect([...entriesWith('a.png', bytes), ...entriesWith('张三', bytes)]).toEqual([]);
      const [{ cells, images }] = (await open(await savedByOffice(bytes, 'xlsx'))).book.sheets;
      expect(images).toEqual([]);
      const black = cells.filter(({ css }) => css.backgroundColor === '#000000');
      // The replacement is written where a picture begins: B2 for the large one, C3 for the seal.
      // C2 and B3 are black without a text, and the two cells that did not exist before had to be
      // made.
      expect(black.map(({ ref, text }) => ref + text)).toEqual(['B2【图】', 'C2', 'B3', 'C3【章】']);
    }),
  );
});

const CHART = 'xl/charts/chart1.xml';

test('a chart shows the masked values, in its own format and drawn anew, and gets its title back', async () => {
  // Builds the copy of the cell values that a chart keeps for itself. It shows these without
  // reading the sheet, so masking the cells alone would leave them visible.
  const cached = (kind: string, ...values: string[]) =>
    `<c:${kind}Cache><c:ptCount val="2"/>${values.map((value, index) => `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`).join('')}</c:${kind}Cache>`;
  // The name is split over two runs in the title as well, and no cell has this whole text.
  const title =
    '<c:title><c:tx><c:rich><a:bodyPr/><a:p><a:r><a:t>张</a:t></a:r><a:r><a:t>三的款项</a:t></a:r></a:p></c:rich></c:tx></c:title>';
  const chart =
    `<c:chartSpace xmlns:c="${DRAWING}/chart" xmlns:a="${DRAWING}/main"><c:chart>${title}<c:plotArea><c:pieChart><c:varyColors val="1"/><c:ser><c:idx val="0"/><c:order val="0"/>` +
    `<c:cat><c:strRef><c:f>名单!$A$1:$A$2</c:f>${cached('str', '张三', '李四')}</c:strRef></c:cat>` +
    `<c:val><c:numRef><c:f>'名单'!$B$1:$B$2</c:f>${cached('num', '7531', '42')}</c:numRef></c:val></c:ser></c:pieChart></c:plotArea></c:chart></c:chartSpace>`;
  const rows =
    '<row r="1"><c r="A1" t="s"><v>0</v></c><c r="B1"><v>7531</v></c></row><row r="2"><c r="A2" t="s"><v>1</v></c><c r="B2"><v>42</v></c></row>';
  const corner = (name: string, at: number) =>
    `<${name}><col>${at}</col><colOff>0</colOff><row>${at}</row><rowOff>0</rowOff></${name}>`;
  const frame =
    `<twoCellAnchor>${corner('from', 3)}${corner('to', 9)}<graphicFrame><nvGraphicFramePr><cNvPr id="2" name="张三"/><cNvGraphicFramePr/></nvGraphicFramePr>` +
    `<xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xfrm><a:graphic><a:graphicData uri="${DRAWING}/chart"><c:chart xmlns:c="${DRAWING}/chart" r:id="rId1"/></a:graphicData></a:graphic></graphicFrame><clientData/></twoCellAnchor>`;
  // The frame uses a prefix that the root of the drawing does not declare, so the anchor has to
  // declare it.
  const table = await open(
    withDrawing(
      frame.replace('<twoCellAnchor>', `<twoCellAnchor xmlns:a="${DRAWING}/main">`),
      ['chart', '../charts/chart1.xml'],
      { [CHART]: chart },
      rows,
    ),
  );
  // The number becomes two stars, which no chart can draw as a value.
  const entities = [markOn(table.book, 'A1', '张三', '某甲'), markOn(table.book, 'B1', '7531', '**')];
  for (const format of ['xlsx', 'values'] as const) {
    const { bytes } = await exported(table, entities, format);
    expect([...entriesWith('张三', bytes), ...entriesWith('7531', bytes)]).toEqual([]);
    const byOffice = unzip(await savedByOffice(bytes, 'xlsx')).text(CHART);
    // The order is that of the data: the masked label, the other label, then the value that is
    // left. LibreOffice has read and written the chart before, so it is known to open.
    expect(byOffice).toMatch(/<c:pieChart>.*某甲.*李四.*42/s);
    // Title and restore are checked only for xlsx.
    if (format === 'values') continue;
    expect(byOffice).toContain('某甲的款项');
    // The way back finds the pseudonym in the title, although nobody marked the title itself.
    const { buffer } = await (await open(bytes)).restore({ 某甲: '张三' });
    expect(unzip(buffer).text(CHART)).toContain('张三的款项');
  }
});

test('masks in comments, headers and text boxes what is masked in the cells, and puts it back', async () => {
  const comments = 'xl/comments1.xml';
  const answers = 'xl/threadedComments/threadedComment1.xml';
  const drawing = 'xl/drawings/drawing1.xml';
  // The marks are on A1 and B1 only. In the comment the name crosses from a plain run into a bold
  // one, and the number follows in the same run.
  const table = await open(
    workbookOf({
      ...PEOPLE,
      after: '<headerFooter><oddHeader>&amp;C张三</oddHeader></headerFooter>',
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels': relationships(
          ['comments', '../comments1.xml'],
          ['threadedComment', '../threadedComments/threadedComment1.xml'],
          ['drawing', '../drawings/drawing1.xml'],
        ),
        [comments]: `<comments><commentList><comment ref="A1"><text><r><t>张</t></r><r><rPr><b/></rPr><t>三，${ID}</t></r></text></comment></commentList></comments>`,
        [answers]:
          '<ThreadedComments><threadedComment><text>@某某 张三已付</text><mentions><mention startIndex="0" length="3"/></mentions></threadedComment></ThreadedComments>',
        [drawing]: '<wsDr><txBody><p><r><t>张三</t></r></p></txBody></wsDr>',
      },
    }),
  );
  const { bytes, leftovers } = await exported(table, marksOn(table), 'xlsx');
  expect([...entriesWith('张三', bytes), ...entriesWith(ID, bytes)]).toEqual([]);
  expect(leftovers).toEqual([]);
  expect(unzip(bytes).text(comments)).toContain('【姓名1】，【号1】');
  // The mentions are gone. They point into the text by index and length, and a replacement can
  // shift what stands there.
  expect(unzip(bytes).text(answers)).toContain('<text>@某某 【姓名1】已付</text></threadedComment>');
  const { buffer } = await (await open(bytes)).restore({ '【姓名1】': '张三', '【号1】': ID });
  expect(unzip(buffer).text(comments)).toContain(`张三，${ID}`);
  // Drawing, thread and sheet are only asked for the name, as their markup need not be the same as
  // before.
  for (const name of [answers, drawing, SHEET]) expect(unzip(buffer).text(name)).toContain('张三');
});

test('what stands only beside the cells is reviewed as a sheet of its own, masked there, and put back', async () => {
  const comments = 'xl/comments1.xml';
  const drawing = 'xl/drawings/drawing1.xml';
  const note = `李晓梅:\n张三 ${ID}，8500元`;
  // The rule applies to two cells but is listed once below, under the first of them.
  const after =
    '<dataValidations><dataValidation sqref="B1 B3" promptTitle="联系人" prompt="问李晓梅"><formula1>"是,否"</formula1></dataValidation></dataValidations>' +
    '<headerFooter><oddHeader>&amp;L&amp;10李晓梅&amp;RPage &amp;P</oddHeader></headerFooter>';
  const table = await open(
    workbookOf({
      rows: '<row r="1"><c r="A1" t="inlineStr"><is><t>张三</t></is></c><c r="B1" t="str"><f>A1&amp;"!"</f><v>张三!</v></c></row>',
      after,
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels': relationships(
          ['comments', '../comments1.xml'],
          ['drawing', '../drawings/drawing1.xml'],
        ),
        [comments]: `<comments><authors><author>李晓梅</author></authors><commentList><comment ref="A1" authorId="0"><text><r><rPr><b/></rPr><t>李晓梅:</t></r><r><t xml:space="preserve">${note.slice(4)}</t></r></text></comment></commentList></comments>`,
        [drawing]: '<wsDr><txBody><p><r><t>李</t></r><r><t>晓梅</t></r></p></txBody></wsDr>',
      },
    }),
  );
  const [, texts] = table.book.sheets;
  // The slice skips the row of headings, and each text then takes three cells: sheet, place and
  // words. The codes for position and size are not shown with the header, and the choices are not
  // listed.
  expect(texts.cells.slice(3).map(({ display }) => display)).toEqual([
    ...['名单', '批注 A1', note],
    ...['名单', '数据验证 B1', '联系人'],
    ...['名单', '数据验证 B1', '问李晓梅'],
    ...['名单', '页眉页脚', '李晓梅'],
    ...['名单', '图形或文本框', '李晓梅'],
    ...['名单', '工作表名称', '名单'],
  ]);
  const originals = { '【甲】': '张三', '【乙】': ID, '【丙】': '8500', '【丁】': '李晓梅' };
  // C2 is the first text, the comment. All four marks are on it, so rule, header and text box lose
  // the name only because it was masked there.
  const marks = Object.entries(originals).map(([token, text]) =>
    markOn(table.book, 'C2', text, token, texts),
  );
  for (const format of ['xlsx', 'values', 'md'] as const) {
    // No consent is given and none is needed, since marks beside the cells change nothing that a
    // formula reads.
    const { bytes, leftovers } = await exported(table, marks, format, false);
    expect(leftovers).toEqual([]);
    if (format === 'md') {
      // Markdown has no comments or headers, so it is the plain table, with the name that was
      // never masked in a cell.
      expect(bytes.toString()).toBe('## 名单\n\n| 行 | A | B |\n| --- | --- | --- |\n| 1 | 张三 | 张三! |\n');
      continue;
    }
    expect([ID, '8500', '李晓梅'].flatMap((text) => entriesWith(text, bytes))).toEqual([]);
    // Whoever masks a name in a comment alone has left it in the cell.
    const { cells } = (await open(bytes)).book.sheets[0];
    expect(cells.map(({ text }) => text)).toEqual(['张三', '张三!']);
    if (format === 'values') continue;
    // The name is still in the sheet and nowhere else, so the comment has lost it.
    expect(entriesWith('张三', bytes)).toEqual([SHEET]);
    expect(unzip(bytes).text(comments)).toContain('【甲】 【乙】，【丙】元');
    const restored = unzip((await (await open(bytes)).restore(originals)).buffer);
    expect(restored.text(comments)).toContain(`张三 ${ID}，8500元`);
    // Rule and header come back exactly as they were, with the codes around the words.
    expect(restored.text(SHEET)).toContain(after);
    expect(restored.text(drawing)).toContain('李晓梅');
  }
});

test('beside the cells a name is found across lines, blanks and the codes of a header, however long that gets', async () => {
  const drawing = 'xl/drawings/drawing1.xml';
  const firm = 'H&M商业有限公司';
  // In a header a real & is doubled, since a single one begins a code. The footer holds 60 times
  // four characters, 240 in all. With the pseudonym it is 60 times eight, or 480, and Excel takes
  // no more than 255.
  const after = `<headerFooter><oddHeader>&amp;C${escapeXml(firm.replace('&', '&&'))}</oddHeader><oddFooter>&amp;L${'王建国，'.repeat(60)}&amp;R&amp;P</oddFooter></headerFooter>`;
  const table = await open(
    workbookOf({
      rows: textRow(escapeXml(firm), '王建国'),
      after,
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels': relationships(['drawing', '../drawings/drawing1.xml']),
        [drawing]:
          '<wsDr><p><r><t>工号8500</t></r><br/><r><t>13812345678</t></r><br/><r><t>王建</t></r><r><t>国</t></r></p><p><r><t>李　四</t></r></p><p><r><t>证号 7001</t></r><br/><r><t>7002</t></r><br/><r><t>止</t></r></p></wsDr>',
      },
    }),
  );
  const [, texts] = table.book.sheets;
  const shown = texts.cells.map(({ text }) => text);
  // A break within a paragraph becomes a new line, and runs that follow each other are joined, so
  // the name that was cut into two runs can be found.
  expect(shown).toEqual(expect.arrayContaining([firm, '工号8500\n13812345678\n王建国', '李　四']));
  // 【姓名003】 is not among them: its mark covers a part of the name that is masked in B1, and the
  // longer one wins.
  const originals = {
    '【机构001】': firm,
    '【姓名001】': '王建国',
    '【联系001】': '13812345678',
    '【姓名002】': '李　四',
    '【证照001】': '7001\n7002',
  };
  const refOf = (text: string) => texts.cells.find((cell) => cell.text.includes(text))?.ref ?? '';
  const marks = [
    markOn(table.book, 'A1', firm, '【机构001】'),
    markOn(table.book, 'B1', '王建国', '【姓名001】'),
    markOn(table.book, refOf('8500'), '13812345678', '【联系001】', texts),
    // Less than what the cell has.
    markOn(table.book, refOf('8500'), '建国', '【姓名003】', texts),
    markOn(table.book, refOf('李'), '李　四', '【姓名002】', texts),
    markOn(table.book, refOf('7001'), '7001\n7002', '【证照001】', texts),
  ];
  const { bytes, leftovers, removed } = await exported(table, marks, 'xlsx');
  expect(leftovers).toEqual([]);
  // The footer had to be shortened, and the user is told so.
  expect(removed).toEqual([expect.stringContaining('页眉页脚')]);
  // The first character of the name is looked for, because masking only the two characters that
  // were marked in the text box would leave it behind.
  expect(['H&amp;', '王', '13812345678', '李'].flatMap((text) => entriesWith(text, bytes))).toEqual([]);
  // The footer is cut between two repetitions and not within a pseudonym, as half of one could not
  // be restored. The page number on the right survives.
  expect(/<oddFooter>(.*)<\/oddFooter>/.exec(unzip(bytes).text(SHEET))?.[1]).toMatch(
    /^&amp;L(?:【姓名001】，?)+&amp;R&amp;P$/,
  );
  const restored = unzip((await (await open(bytes)).restore(originals)).buffer);
  expect(restored.text(SHEET)).toContain('<oddHeader>&amp;CH&amp;&amp;M商业有限公司</oddHeader>');
  const lines = restored.text(drawing).match(/(?<=<t>)[^<]+/g);
  // One pseudonym stood for a number that ran over two lines, and it comes back on two lines. The
  // name that was split over two runs is now in one.
  expect(lines).toEqual(['工号8500', '13812345678', '王建国', '李　四', '证号 7001', '7002', '止']);
});

test('two comments that say the same both lose what is masked in either', async () => {
  const comments = 'xl/comments1.xml';
  const comment = (ref: string) => `<comment ref="${ref}"><text><t>请张三丰收</t></text></comment>`;
  const table = await open(
    workbookOf({
      rows: '<row r="1"><c r="A1"><v>1</v></c></row>',
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels': relationships(['comments', '../comments1.xml']),
        [comments]: `<comments><commentList>${comment('A1')}${comment('B1')}</commentList></comments>`,
      },
    }),
  );
  const [, texts] = table.book.sheets;
  // C2 and C3 are the two comments. In 请张三丰收 the marks cover the positions 1 to 3 and 2 to 4, so
  // they share one character, and each was set in only one of the comments.
  const marks = [
    markOn(table.book, 'C2', '张三', '【甲】', texts),
    markOn(table.book, 'C3', '三丰', '【乙】', texts),
  ];
  const { bytes } = await exported(table, marks, 'xlsx', false);
  // Both comments get both marks, and the character that they share is written by neither. Only 请
  // and 收 are left of the text.
  expect(
    unzip(bytes)
      .text(comments)
      .match(/请【甲】【乙】收/g),
  ).toHaveLength(2);
});

test('a comment comes back whole after a program has cut its pseudonym into runs', async () => {
  const comments = 'xl/comments1.xml';
  // The first pseudonym is spread over three runs, and the second contains an & that is escaped in
  // the file but plain in the mapping.
  const runs = ['由【姓名', '001', '】与【A&amp;B】签署'].map((text) => `<r><t>${text}</t></r>`).join('');
  const returned = await open(
    workbookOf({
      rows: textRow('已归档'),
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels': relationships(['comments', '../comments1.xml']),
        [comments]: `<comments><commentList><comment ref="A1"><text>${runs}</text></comment></commentList></comments>`,
      },
    }),
  );
  // Each round knows only one of the two pseudonyms, and the other must stay as it is.
  for (const [originals, text] of [
    [{ '【姓名001】': '张三' }, '由张三与【A&amp;B】签署'],
    [{ '【A&B】': '李四' }, '由【姓名001】与李四签署'],
  ] as const) {
    const restored = unzip((await returned.restore(originals)).buffer).text(comments);
    // The tags are removed before comparing, since only the text counts and not how it is cut into
    // runs.
    expect(restored.replace(/<[^>]*>/g, '').trim()).toBe(text);
  }
});

test('a masked picture takes its vector original and its link with it', async () => {
  // rId1 is the picture, rId2 its vector form and rId3 the link, in the order of the relationships
  // below.
  const anchor =
    '<oneCellAnchor><from><col>1</col><row>1</row></from><pic><hlinkClick r:id="rId3"/><blipFill><blip r:embed="rId1"><svgBlip r:embed="rId2"/></blip></blipFill></pic></oneCellAnchor>';
  const parts = {
    'xl/media/a.png': 'png',
    'xl/media/a.svg': '<svg>张三</svg>',
    'xl/drawings/_rels/drawing1.xml.rels': relationships(
      ['image', '../media/a.png'],
      ['image', '../media/a.svg'],
      ['hyperlink', 'mailto:张三'],
    ),
  };
  // The empty target has no effect, because the parts bring the relationships of the drawing
  // themselves.
  const table = await open(withDrawing(anchor, ['image', ''], parts, ''));
  const [{ id, range }] = table.book.sheets[0].images;
  const mark = markOn(table.book, 'B2', '', '【图】');
  const { bytes } = await exported(table, [{ ...mark, target: 'image', range, imageIds: [id] }], 'xlsx');
  // The name stood in the vector file and in the target of the link. Removing only the picture
  // that the drawing shows first would leave both.
  expect([...entriesWith('张三', bytes), ...entriesWith('a.svg', bytes)]).toEqual([]);
});

test('where a picture of a large workbook can not be covered, the user is told of a format without styles', async () => {
  const anchor =
    '<oneCellAnchor><from><col>1</col><row>1</row></from><pic><blipFill><blip r:embed="rId1"/></blipFill></pic></oneCellAnchor>';
  // The style sheet is valid XML but has no list of cell formats, so there is nothing to which the
  // black fill could be added.
  const parts = { 'xl/media/a.png': 'png', 'xl/styles.xml': '<styleSheet/>' };
  const table = await open(withDrawing(anchor, ['image', '../media/a.png'], parts, ''));
  const [{ id, range }] = table.book.sheets[0].images;
  const mark = markOn(table.book, 'B2', '', '【图】');
  const cover = { ...mark, target: 'image' as const, range, imageIds: [id] };
  // The copy only claims to be kept on disk, which takes the path for large workbooks without
  // building one.
  const onDisk = { ...table, book: { ...table.book, storage: 'disk' as const } };
  await expect(exported(onDisk, [cover], 'xlsx')).rejects.toThrow('工作簿样式集合无效，请选择仅值 XLSX 导出');
});

/**
 * The texts go in as XML, so a caller escapes what needs it, or passes markup on purpose. Tests
 * further up can use this constant, because their bodies run only after the whole module has been
 * read.
 */
const textRow = (...texts: string[]) =>
  `<row>${texts.map((text) => `<c t="inlineStr"><is><t>${text}</t></is></c>`).join('')}</row>`;

test('the columns of a formatted table follow their header cells, there and back', async () => {
  const names = ['张三', '李四', '王五', '赵六'];
  const table = await open(
    workbookOf({
      rows: textRow(...names),
      names: '<definedName name="n">表1[赵六]</definedName>',
      parts: {
        'xl/worksheets/_rels/sheet1.xml.rels': relationships(['table', '../tables/table1.xml']),
        'xl/tables/table1.xml': `<table displayName="表1" ref="A1:D2"><tableColumns>${names.map((name) => `<tableColumn name="${name}"/>`).join('')}</tableColumns></table>`,
      },
    }),
  );
  const columnsOf = (bytes: Uint8Array) =>
    [
      ...unzip(bytes)
        .text('xl/tables/table1.xml')
        .matchAll(/name="(.*?)"/g),
    ].map(([, name]) => name);
  // B1 and C1 get the same two stars, although their names differ.
  const marks = ['【姓名1】', '**', '**', '某'].map((replacement, col) =>
    markOn(table.book, `${'ABCD'[col]}1`, names[col], replacement),
  );
  const { bytes, leftovers } = await exported(table, marks, 'xlsx');
  const masked = await open(bytes);
  // The columns of a formatted table need names that differ, and each must equal its header cell.
  // The second pair of stars therefore becomes **2, in the cell as well as in the column.
  expect(masked.book.sheets[0].cells.map(({ text }) => text)).toEqual(['【姓名1】', '**', '**2', '某']);
  expect(columnsOf(bytes)).toEqual(['【姓名1】', '**', '**2', '某']);
  expect(leftovers).toEqual([]);
  // A formula reads the column by its name, so the reference has to follow the new header.
  expect(unzip(bytes).text('xl/workbook.xml')).toContain('表1[某]');
  const mappings = { '【姓名1】': '张三' };
  expect(columnsOf((await masked.restore(mappings)).buffer)[0]).toBe('张三');

  // Somebody has added a formula that reads the column: header and column keep the name by which it does so.
  const parts = ['xl/worksheets/_rels/sheet1.xml.rels', 'xl/tables/table1.xml'].map((name) => [
    name,
    unzip(bytes).text(name),
  ]);
  // The sum reads the first column by its masked name, and is not known to the workbook that was
  // masked.
  const rows = `${textRow('【姓名1】', '**', '**2', '某')}<row r="3"><c r="A3"><f>SUM(表1[【姓名1】])</f><v>0</v></c></row>`;
  const edited = await open(workbookOf({ rows, parts: Object.fromEntries(parts) }));
  const { buffer } = await edited.restore(mappings);
  const [header] = (await open(buffer)).book.sheets[0].cells;
  expect([header.text, columnsOf(buffer)[0]]).toEqual(['【姓名1】', '【姓名1】']);
});

// 32767 characters are the most that a cell takes, and the first two texts have exactly that many.
// The pseudonym has five characters in place of two, which makes 32770. In the third case the end
// tag of a cell stands as plain text in a CDATA section, and the export refuses the sheet.
test.each([
  ['xlsx', `张三${'文'.repeat(32_765)}`, '超过 32767 字符'],
  ['values', `张三${'文'.repeat(32_765)}`, '超过 32767 字符'],
  ['xlsx', '张三<![CDATA[</c>]]>', '工作表结构无效'],
] as const)('writes no %s workbook that would not open (%#)', async (format, text, failure) => {
  const table = await open(workbookOf({ rows: textRow(text) }));
  const marks = [markOn(table.book, 'A1', '张三', '【姓名1】')];
  await expect(exported(table, marks, format)).rejects.toThrow(failure);
});

test('a masked date, and a sum, come back as what they were', async () => {
  // B1 repeats A1 but has no date style, so its result is the bare number 45964. C1 has a quarter
  // of a day on top of the same date.
  const rows =
    '<row r="1"><c r="A1" s="1"><v>45964</v></c><c r="B1"><f>A1</f><v>45964</v></c><c r="C1" s="1"><v>45964.25</v></c>' +
    '<c r="D1" s="2"><v>1234.5</v></c><c r="E1"><v>110</v></c></row>';
  // The added format becomes style 2, the one that D1 uses.
  const styles = unzip(workbookOf({ rows: '' }))
    .text('xl/styles.xml')
    .replace('</cellXfs>', '<xf numFmtId="4"/>$&');
  const table = await open(workbookOf({ rows, parts: { 'xl/styles.xml': styles } }));
  // As the review names what it marks; a time that the cell doesn't show would be lost in a written date.
  const originals = { '【甲】': '2025-11-03', '【乙】': '45964.25', '【丙】': '1234.5', '【丁】': '110' };
  // Index 1 is left out, because B1 gets no mark. The text of the mark is then replaced by the
  // written form: for A1 that is the date, while the cell itself holds 45964.
  const marks = Object.entries(originals).map(([token, text], index) => {
    const cell = table.book.sheets[0].cells[[0, 2, 3, 4][index]];
    return { ...markOn(table.book, cell.ref, cell.text, token), text };
  });
  const masked = await open((await exported(table, marks, 'xlsx')).bytes);
  const textsOf = ({ book }: typeof masked) =>
    book.sheets[0].cells.map(({ type, text }) => `${type} ${text}`);
  // B1 has the pseudonym of A1 although its result is a number: a marked date is also looked for
  // as the count of days that it is kept as.
  expect(textsOf(masked).map((text) => text.split(' ')[1])).toEqual([
    '【甲】',
    '【甲】',
    '【乙】',
    '【丙】',
    '【丁】',
  ]);
  const restored = await open((await masked.restore(originals)).buffer);
  // A1, C1 and D1 have a date or number style and become numbers again. B1 and E1 have no style,
  // and get what the mapping says as text.
  expect(textsOf(restored)).toEqual([
    'n 45964',
    'inlineStr 2025-11-03',
    'n 45964.25',
    'n 1234.5',
    'inlineStr 110',
  ]);
});

test('a table too large to be read again tells itself which cells still have a pseudonym', async () => {
  const cells = ['【姓名001】', '【姓名001】与【姓名002】', '其他'].map(
    (text, at) => `<c r="A${at + 1}" t="inlineStr"><is><t>${text}</t></is></c>`,
  );
  const repeated = '<c r="B1" t="str"><f>A1&amp;"！"</f><v>【姓名001】！</v></c>';
  const rows = cells
    .map((cell, at) => `<row r="${at + 1}">${cell}${at === 0 ? repeated : ''}</row>`)
    .join('');
  const table = await open(workbookOf({ rows }));
  // Only the kind of storage differs from a workbook in memory.
  const onDisk = { ...table, book: { ...table.book, storage: 'disk' as const } };
  const path = join(await temporaryFolder(), 'out.xlsx');
  // A1 and A2 make up the two replacements. The mapping has nothing for the second pseudonym, and
  // what is told of A2 is the part behind the restored name.
  expect(await writeRestoredTable(onDisk, path, { '【姓名001】': '张三' })).toMatchObject({
    replacements: 2,
    leftInCells: ['与【姓名002】'],
  });
});

test('a pseudonym in a formula becomes the name that its cells hold, and the result follows', async () => {
  // The pseudonym stands here twice, once inside an address and once as a whole literal.
  const far = 'HYPERLINK("http://a.example/【甲】","【甲】")';
  const formulas = ['SUMIF(A1:A2,"【甲】",B1:B2)', 'C1*2', 'B1+1', far];
  const cells = formulas.map(
    (formula, at) => `<c r="${'CDEF'[at]}1"><f>${escapeXml(formula)}</f><v>0</v></c>`,
  );
  const rows = `<row r="1"><c r="A1" t="inlineStr"><is><t>【甲】</t></is></c><c r="B1"><v>5</v></c>${cells.join('')}</row>`;
  const returned = await open(workbookOf({ rows }));
  const path = join(await temporaryFolder(), 'out.xlsx');
  // The name contains a quote, which has to be doubled inside a formula but not in a cell.
  const answer = await writeRestoredTable(returned, path, { '【甲】': '张"三' });
  // The replacements are A1, the condition in C1 and the second literal in F1. In the address the
  // pseudonym is only a part of the literal; it stays and is named.
  expect(answer).toMatchObject({ replacements: 3, leftInFormulas: ['http://a.example/【甲】'] });
  const written = await readFile(path);
  const { sheets } = (await open(written)).book;
  // What reads no restored cell keeps its saved result.
  expect(sheets[0].cells.slice(2).map(({ formula, text }) => [formula, text])).toEqual([
    ['SUMIF(A1:A2,"张""三",B1:B2)', ''],
    ['C1*2', ''],
    ['B1+1', '0'],
    [far.replace('"【甲】"', '"张""三"'), ''],
  ]);
  // The emptied results need a program that computes them, and this setting asks for it when the
  // workbook is opened.
  expect(unzip(written).text('xl/workbook.xml')).toContain('fullCalcOnLoad="1"');
  // The sum finds the restored name and gives 5, and twice that is 10. E1 still shows its saved 0
  // and not 6, which proves that it was left alone.
  expect(`${await savedByOffice(written, 'csv')}`).toContain('"张""三",5,5,10,0,');
});

test('a name in a formula alone leaves its result the number or date that it was', async () => {
  const rows =
    '<row r="1"><c r="A1"><f>VLOOKUP("张三",C1:D9,2,0)</f><v>8770.25</v></c><c r="B1" s="1"><f>VLOOKUP("张三",C1:E9,3,0)</f><v>45964</v></c></row>';
  const table = await open(workbookOf({ rows }));
  const marks = ['A1', 'B1'].map((ref): TableEntity => {
    // The mark is on a literal of the formula. Nothing in the results repeats that name.
    const literal = { target: 'formula', text: '张三', start: 0, end: 2 } as const;
    return { ...markOn(table.book, ref, '', '【甲】'), ...literal };
  });
  for (const format of ['xlsx', 'values'] as const) {
    const { book } = await open((await exported(table, marks, format)).bytes);
    // As text, the results would no longer count in a sum, and the second would lose its form as a
    // date.
    expect(book.sheets[0].cells).toMatchObject([
      { type: 'n', text: '8770.25' },
      { type: 'n', display: '2025-11-03' },
    ]);
    // A formula with a masked literal can not stay, so its result is all that leaves, even in the
    // xlsx format.
    expect(book.sheets[0].cells.map(({ formula }) => formula)).toEqual([undefined, undefined]);
  }
  expect(tableMarkdown(table.book, marks)).toContain('8770.25 | 2025-11-03');
});

test('what is hidden or empty in the source stays so among the values', async () => {
  // B1 has a style but no value, and the second row is hidden.
  const rows =
    '<row r="1"><c r="A1"><v>1</v></c><c r="B1" s="1"/></row><row r="2" hidden="1"><c r="A2"><v>3</v></c></row>';
  const sheet = `<worksheet xmlns="${MAIN}"><cols><col min="2" max="2" hidden="1"/></cols><sheetData>${rows}</sheetData></worksheet>`;
  const table = await open(workbookOf({ rows: '', parts: { [SHEET]: sheet } }));
  const { book } = await open((await exported(table, [], 'values')).bytes);
  const cells = [{ text: '1' }, { type: 'n', text: '' }, { text: '3' }];
  // The sheet counts from 1 and the book from 0, so column 2 and row 2 both appear as 1. B1 is
  // still an empty number and has not become a 0.
  expect(book.sheets[0]).toMatchObject({ hiddenRows: [1], hiddenCols: [1], cells });
});

test('an error leaves as that error', async () => {
  // B1 reads the cell that gets masked, so its formula goes and its error is kept as a value. C1
  // reads nothing that is masked.
  const rows =
    '<row r="1"><c r="A1" t="s"><v>0</v></c><c r="B1" t="e"><f>VLOOKUP(A1,C1:D9,2,0)</f><v>#N/A</v></c><c r="C1" t="e"><f>SUM(#REF!)</f><v>#REF!</v></c></row>';
  const table = await open(workbookOf({ ...PEOPLE, rows }));
  const marks = [markOn(table.book, 'A1', '张三', '【甲】')];
  const sheetOf = async (format: 'xlsx' | 'values') =>
    unzip((await exported(table, marks, format)).bytes).text(SHEET);
  // The type has to stay that of an error. Written as text, #N/A would no longer be treated as one
  // by the formulas that read it.
  expect(await sheetOf('xlsx')).toMatch(/<c r="B1" t="e"><v>#N\/A<.*<f>SUM\(#REF!\)<\/f><v>#REF!</);
  // Among the values C1 loses its formula as well, and both errors keep their type.
  expect(await sheetOf('values')).toMatch(/<c r="B1"[^>]*t="e"><v>#N\/A<.*<c r="C1"[^>]*t="e"><v>#REF!</);
});

test('a masked name is replaced on the tabs, in choices and in rules, and put back', async () => {
  const rule = (name: string) =>
    `<conditionalFormatting sqref="A1"><cfRule type="containsText" text="${name}"><formula>SEARCH("${name}",A1)</formula></cfRule></conditionalFormatting>`;
  const choices = (name: string, more = '') =>
    `<dataValidation promptTitle="${name}" prompt="先问${name}" sqref="B1"><formula1>"${name},李四${more}"</formula1></dataValidation>`;
  const parts = (name: string) => ({
    'xl/workbook.xml': `<workbook xmlns="${MAIN}" xmlns:r="${RELATED}"><sheets><sheet name="12月${name}" sheetId="1" r:id="rId1"/></sheets><definedNames><definedName name="n">'12月${name}'!$A$1&amp;"${name}"</definedName></definedNames></workbook>`,
  });
  const rows = `<row r="1"><c r="A1" t="inlineStr"><is><t>张三</t></is></c><c r="B1"><f>SUM(12月张三!D1)</f><v>0</v></c><c r="C1"><v>12</v></c></row>`;
  // This list has 253 characters with the name and 258 with the pseudonym, which is five longer.
  // Excel takes 255 in a list that is written out, so the rule can not be kept.
  const long = choices('张三', `,王五${'长'.repeat(245)}`);
  const after = `${rule('张三')}<dataValidations count="2">${choices('张三')}${long}</dataValidations>`;
  const table = await open(workbookOf({ rows, after, parts: parts('张三') }));
  // The mark on 12 must not reach the name of the tab: two digits are too few to be taken for a
  // copy beside the cells.
  const marks = [markOn(table.book, 'A1', '张三', '【姓名001】'), markOn(table.book, 'C1', '12', '*')];
  const { bytes, removed } = await exported(table, marks, 'xlsx');
  expect(entriesWith('张三', bytes)).toEqual([]);
  // The formula had the name of the tab without quotes. With the brackets of the pseudonym it
  // needs them, or the reference could not be read.
  expect(unzip(bytes).text(SHEET)).toContain('<f>SUM(&apos;12月【姓名001】&apos;!D1)</f>');
  expect(removed).toEqual([expect.stringContaining('下拉选项')]);
  const restored = unzip((await (await open(bytes)).restore({ '【姓名001】': '张三' })).buffer);
  // The opening tag of the workbook is left out of the comparison. Tab and defined name must be as
  // before, including the quotes around the name of the tab.
  expect(restored.text('xl/workbook.xml')).toContain(
    parts('张三')['xl/workbook.xml'].replace(/^<workbook[^>]*>/, ''),
  );
  // Only the short list comes back. The long one was removed when the workbook was masked, and
  // nothing in the export could restore it.
  expect(restored.text(SHEET)).toContain(
    `${rule('张三')}<dataValidations>${choices('张三')}</dataValidations>`,
  );
});

test('the values keep the ids of their sheets, so a restore finds the form that each cell had', async () => {
  const fixture = { rows: textRow('老张') };
  // The id differs from the position of the sheet, so an export that numbered its sheets anew
  // would show here.
  const workbook = unzip(workbookOf(fixture)).text('xl/workbook.xml').replace('sheetId="1"', 'sheetId="4"');
  const table = await open(workbookOf({ ...fixture, parts: { 'xl/workbook.xml': workbook } }));
  const { bytes } = await exported(table, [markOn(table.book, 'A1', '老张', '【甲】')], 'values');
  // The mapping gives one form for the pseudonym, and the queue the form that stood in A1 of the
  // sheet with id 4. With another id the key would not fit, and the cell would get the form of the
  // mapping.
  const cellQueues = { '4:A1': { '【甲】': ['老张'] } };
  const { buffer } = await (await open(bytes)).restore({ '【甲】': '张三' }, { cellQueues });
  expect((await open(buffer)).book.sheets[0].cells[0].text).toBe('老张');
});
