import { randomBytes } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import {
  deleted,
  field,
  inserted,
  makeDocx,
  packDocx,
  paragraph,
  run,
  runningOn,
  table,
  textBox,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { extractDocxRunText, extractDocxText, readDocxCompatibilityText } from './docx-text.ts';
import { readDocxDrawingText } from './drawings.ts';
import { probeDocxPackage } from './probe.ts';

const RELATIONSHIP = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument';
const WORD = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';

const wordXml = (body: string) => `<w:document xmlns:w="${WORD}">${body}</w:document>`;
const packBody = (body: string) => packDocx({ 'word/document.xml': wordXml(`<w:body>${body}</w:body>`) });
const extractedText = async (bytes: Uint8Array) => (await extractDocxText(bytes)).text;

/** A compound file of three sectors: header, FAT, directory with the given names. */
function compoundFile(...names: string[]): Buffer {
  const file = Buffer.alloc(3 * 512);
  Buffer.from('d0cf11e0a1b11ae1', 'hex').copy(file);
  file.writeUInt16LE(3, 26);
  file.writeUInt16LE(0xfffe, 28);
  file.writeUInt16LE(9, 30);
  file.writeUInt32LE(1, 44);
  file.writeUInt32LE(1, 48);
  file.fill(0xff, 76, 512);
  file.writeUInt32LE(0, 76);
  file.writeUInt32LE(0xfffffffd, 512);
  file.writeUInt32LE(0xfffffffe, 516);
  names.forEach((name, index) => {
    const entry = 1024 + index * 128;
    file.write(name, entry, 'utf16le');
    file.writeUInt16LE((name.length + 1) * 2, entry + 64);
    file[entry + 66] = 2;
  });
  return file;
}

/** The directory sector follows itself. */
function circularCompoundFile(): Buffer {
  const file = compoundFile('WordDocument');
  file.writeUInt32LE(1, 516);
  return file;
}

/** An archive of some 300 KB with a part that unpacks to 288 MiB, as its directory says. */
function zipBomb(): Buffer {
  const bytes = makeDocx({ body: ['张三'], parts: { 'word/extra.xml': randomBytes(300_000) } });
  const nameInDirectory = bytes.lastIndexOf('word/extra.xml');
  bytes.writeUInt32LE(288 * 1024 * 1024, nameInDirectory - 22);
  return bytes;
}

describe('the text of the body', () => {
  test('holds what a form and a list show out of their settings', async () => {
    const mark = (type: string, data = '') =>
      `<w:r><w:fldChar w:fldCharType="${type}">${data}</w:fldChar></w:r>`;
    const code = (text: string) => `<w:r><w:instrText>${text}</w:instrText></w:r>`;
    const list = (...settings: string[]) =>
      `<w:ffData><w:ddList>${settings.join('')}<w:listEntry w:val="张三"/><w:listEntry w:val="A&amp;B"/></w:ddList></w:ffData>`;
    const choice = (...settings: string[]) =>
      mark('begin', list(...settings)) + code('FORMDROPDOWN') + mark('end');
    const bytes = makeDocx({
      body: [
        paragraph(
          '代理人：',
          choice(),
          '、',
          choice('<w:result w:val="1"/>'),
          '、',
          choice('<w:default w:val="1"/>'),
        ),
        paragraph(mark('begin'), code(' MACROBUTTON Name '), code('王五 先生'), mark('end'), '收'),
        paragraph(
          mark('begin'),
          code('eq \\o\\ad(李四,     )'),
          mark('end'),
          mark('begin'),
          code('EQ \\f(1,2)'),
          mark('end'),
        ),
        paragraph(
          ...['wáng),王', 'wŭ),五'].flatMap((text) => [
            mark('begin'),
            code(`EQ \\* jc2 \\* "Font:宋体" \\* hps10 \\o\\ad(\\s\\up 9(${text})`),
            mark('end'),
          ]),
        ),
        paragraph(
          mark('begin'),
          code('eq \\* jc0 \\* "Font:宋体" \\o(\\s\\up 5(赵小),\\s\\do 2(六))'),
          mark('end'),
        ),
      ],
      parts: {
        'word/numbering.xml': `<w:numbering xmlns:w="${WORD}"><w:lvlText w:val="第%1条"/><w:lvlText w:val="赵六证据%1"/></w:numbering>`,
      },
    });
    expect((await extractedText(bytes)).split('\n\n')).toEqual([
      '代理人：张三、A&B、A&B',
      '王五 先生收',
      '李四',
      '王五',
      '赵小六',
    ]);
    expect(readDocxDrawingText(bytes)).toBe('[编号] 赵六证据');
  });

  test('holds every text that the finished document shows, and only that', async () => {
    const moved = (kind: string) => `<w:${kind} w:id="1" w:author="a">${run(kind)}</w:${kind}>`;
    const tabStops = '<w:pPr><w:tabs><w:tab w:val="left" w:pos="9"/></w:tabs></w:pPr>';
    const bytes = makeDocx({
      body: [
        paragraph(run('张'), run('三'), inserted('丰'), deleted('李四')),
        paragraph(`${moved('moveTo')}${moved('moveFrom')}`),
        paragraph(`<w:fldSimple w:instr="AUTHOR">${run('王五')}</w:fldSimple>`, field('DATE', '今天')),
        `<w:p>${tabStops}<w:r><w:t>甲</w:t><w:tab/><w:t>乙</w:t><w:br/><w:t>丙&amp;</w:t></w:r></w:p>`,
        paragraph('前', textBox('框中人', '框尾'), '后'),
        paragraph(' '),
        ...[runningOn('原告李'), runningOn(deleted('某')), '四到庭', runningOn('表前')],
        table(['格一', ['格二', table(['内格'])]]),
      ],
    });
    expect((await extractedText(bytes)).split('\n\n')).toEqual([
      '张三丰',
      'moveTo',
      '王五今天',
      '甲\t乙\n丙&',
      '前后',
      '框中人',
      '框尾',
      '原告李四到庭',
      '表前',
      '格一',
      '格二',
      '内格',
    ]);
  });

  test('takes an older copy of a text box where it says something else', async () => {
    const box = (text: string) => `<w:txbxContent>${paragraph(text)}</w:txbxContent>`;
    const bytes = packBody(
      `<w:p><w:r><mc:AlternateContent xmlns:mc="m"><mc:Choice>${box('新')}</mc:Choice>` +
        `<mc:Fallback>${box('新')}${box('旧')}</mc:Fallback></mc:AlternateContent></w:r></w:p>`,
    );
    expect(await extractedText(bytes)).toBe('新\n\n旧');
  });

  test.each([
    ['/word/document2.xml', 'word/document2.xml'],
    ['word/../word/./doc.xml', 'word/doc.xml'],
  ])('follows the package to the part %s', async (target, entry) => {
    const bytes = packDocx({
      '_rels/.rels': `<Relationships><Relationship Id="a" Type="${RELATIONSHIP}" Target="${target}"/></Relationships>`,
      [entry]: wordXml(`<w:body>${paragraph('张三')}</w:body>`),
    });
    expect(await extractedText(bytes)).toBe('张三');
    expect(readDocxCompatibilityText(bytes).mainDocumentPath).toBe(entry);
  });

  test('comes from the compatibility reader when the usual structure holds none', async () => {
    const cell = (text: string) => `<w:tc><w:p><w:x>${text}</w:x></w:p></w:tc>`;
    const result = await extractDocxText(packBody(`<w:tbl><w:tr>${cell('A')}${cell('B')}</w:tr></w:tbl>`));
    expect(result).toMatchObject({
      text: 'A\n\tB',
      usedCompatibilityFallback: true,
      mainDocumentPath: 'word/document.xml',
    });
    expect(result.extractorError).toBeTruthy();
  });
});

describe('a file that can’t be read says why', () => {
  const damagedZip = makeDocx({ body: ['张三'] });
  test.each<[string, Uint8Array, string, RegExp]>([
    ['a legacy Word file', compoundFile('Root Entry', 'worddocument'), 'LEGACY_WORD', /旧版 \.doc/],
    ['an encrypted package', compoundFile('EncryptionInfo'), 'ENCRYPTED', /密码保护/],
    ['another compound file', compoundFile('Workbook'), 'INVALID_PACKAGE', /不受支持的 OLE/],
    [
      'a cut compound file',
      compoundFile('WordDocument').subarray(0, 1500),
      'INVALID_PACKAGE',
      /扩展名不正确/,
    ],
    ['a circular compound file', circularCompoundFile(), 'INVALID_PACKAGE', /扩展名不正确/],
    ['a plain text', Buffer.from('张三'), 'INVALID_PACKAGE', /文件格式无效/],
    ['a cut archive', damagedZip.subarray(0, damagedZip.length / 2), 'INVALID_PACKAGE', /扩展名不正确/],
    ['an archive that unpacks to gigabytes', zipBomb(), 'INVALID_PACKAGE', /恶意压缩包/],
    ['an archive of something else', packDocx({ 'a.txt': 'a' }), 'MAIN_PART_MISSING', /word\/document\.xml/],
    ['broken XML', packBody('<w:p>'), 'INVALID_PACKAGE', /XML 已损坏/],
    ['no body', packDocx({ 'word/document.xml': wordXml('') }), 'BODY_MISSING', /正文结构/],
    ['a file in the file', packBody('<w:p/><w:altChunk/>'), 'INVALID_PACKAGE', /另存为新的 \.docx/],
    ['an empty body', makeDocx({ body: [''] }), 'TEXT_EMPTY', /正文为空/],
    [
      'an external entity',
      packDocx({
        'word/document.xml': `<!DOCTYPE d [<!ENTITY e SYSTEM "file:///etc/passwd">]>${wordXml('<w:body>&e;</w:body>')}`,
      }),
      'INVALID_PACKAGE',
      /外部实体/,
    ],
  ])('%s', async (_case, bytes, code, message) => {
    const failure = extractDocxText(bytes);
    await expect(failure).rejects.toMatchObject({ name: 'DocxCompatibilityError', code });
    await expect(failure).rejects.toThrow(message);
  });

  test('but the probe doesn’t open the archive', () => {
    expect(() => probeDocxPackage(Buffer.from('504b0304', 'hex'))).not.toThrow();
  });
});

test('the text of a fragment keeps its paragraphs apart', () => {
  expect(extractDocxRunText(`${paragraph(run('张'), run(' 三'))}${paragraph('A&B')}`)).toBe('张三 A&B');
  expect(extractDocxRunText('<w:t>甲</w:t><w:tbl/><w:t xml:space="preserve"> 乙</w:t>')).toBe('甲乙');
});
