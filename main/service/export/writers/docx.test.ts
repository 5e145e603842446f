// Unusual Word files on their whole way: registered, searched, exported, and the written file unpacked.
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { ApplySuccess, DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { setUserDataPath } from '#main/base/paths.ts';
import { setNerService } from '#main/engine/ner/ner-service.ts';
import { DETECTION_RUNS, detectOnly } from '#main/service/detection/detect-request.ts';
import { detectRouteOnly } from '#main/service/detection/route-only.ts';
import type { ServiceState } from '#main/service/service-state.ts';
import { SourceRegistry } from '#main/service/sources/source-registry.ts';
import type { AppPage } from '#platform/types.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  commented,
  deleted,
  entriesWith,
  field,
  hyperlink,
  makeDocx,
  PICTURE,
  packDocx,
  paragraph,
  picture,
  printDocx,
  readDocx,
  runningOn,
  table,
  textBox,
} from '#tests/helpers/documents/docx-fixtures.ts';
import { createTestTables } from '#tests/helpers/documents/pseudonym-tables.ts';
import { useModelOfPersons } from '#tests/helpers/name-model.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import { applyDocument } from '../apply-request.ts';
import { exportRoads } from '../export-roads.ts';
import { outputReceipts, sourceIdentityOf } from '../output/output-receipts.ts';

/** The last name is known to the model in one sentence only. */
const NAMES = /张三丰|邵云鹏|阿卜杜拉·买买提|(?<=证人)孙红雷/g;
const DRAWING = 'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"';
const WORD = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const CHART = 'xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart"';
const page = { id: 1, send: () => undefined } as unknown as AppPage;

let folder: string;
let state: ServiceState;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'word-export-'));
  setUserDataPath(join(folder, 'data'));
  state = serviceStateWith({ registry: new SourceRegistry({ rootPath: join(folder, 'sources') }) });
  useModelOfPersons(NAMES);
});
afterAll(async () => {
  setNerService(undefined);
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

/** Always under one path: each file is the changed version of the one before. */
async function detect(bytes: Uint8Array) {
  const filePath = join(folder, '合同.docx');
  await writeFile(filePath, bytes);
  const { sourceRef } = await state.registry.register({ filePath });
  const answer = (await detectOnly(state, page, { sourceRef }, DETECTION_RUNS)) as DetectOnlyResult;
  // The page asks for the type first: both have to take the same files.
  expect((await detectRouteOnly(state, { sourceRef })).success).toBe(answer.success);
  return { ...answer, sourceRef };
}

async function exported(
  bytes: Uint8Array,
  review = (matches: PIIMatch[]) => matches,
  fields: Partial<DesensitizationApplyRequest> = {},
) {
  const found = await detect(bytes);
  expect(found.error).toBeUndefined();
  const outputDir = await mkdtemp(join(folder, 'output-'));
  const request = { sourceRef: found.sourceRef, matches: review(found.matches), outputDir, ...fields };
  const roads = exportRoads(state, (await createTestTables({ password: null })).tables);
  const answer = (await applyDocument(page, request, state, roads)) as ApplySuccess;
  expect(answer).toMatchObject({ success: true, result: { _formatPreserved: true } });
  return {
    found,
    result: answer.result,
    outputPath: answer.outputPath,
    output: await readFile(answer.outputPath),
  };
}

function renamed(bytes: Uint8Array, from: string, to: string): Buffer {
  const { names, text } = readDocx(bytes);
  return packDocx(
    Object.fromEntries(names.map((name) => [name.replace(from, to), text(name).replaceAll(from, to)])),
  );
}

const withHeader = makeDocx({ body: [''], headers: { default: ['张三丰'] } });
const plain = makeDocx({ body: ['甲方：张三丰'] });
const fallback =
  '<w:r><mc:AlternateContent><mc:Choice Requires="wps"/><mc:Fallback><w:t>三丰</w:t></mc:Fallback></mc:AlternateContent></w:r>';

test.each([
  ['other name dots', makeDocx({ body: ['原告阿卜杜拉・买买提。', '被告阿卜杜拉‧买买提。'] }), '买买提'],
  ['the older form of a run', makeDocx({ body: [paragraph('甲方：张', fallback)] }), '三丰'],
  [
    'a name known from a note',
    makeDocx({ body: ['款交孙红雷。'], footnotes: ['证人孙红雷到庭。'] }),
    '孙红雷',
  ],
  [
    'a header without a digit, over an empty body',
    renamed(withHeader, 'header1.xml', 'header.xml'),
    '张三丰',
  ],
  ['a header of any name', renamed(withHeader, 'header1.xml', 'top.xml'), '张三丰'],
  ['another main part', renamed(plain, 'document.xml', 'document2.xml'), '张三丰'],
  ['a byte behind the archive', Buffer.concat([plain, Buffer.from('\n')]), '张三丰'],
  ['a table in a text box', makeDocx({ body: [paragraph(textBox(table(['户名', '邵云鹏'])))] }), '邵云鹏'],
  [
    'a watermark',
    makeDocx({
      body: ['合同'],
      headers: {
        default: [
          paragraph('<w:r><w:pict><v:shape><v:textpath string="仅供邵云鹏使用"/></v:shape></w:pict></w:r>'),
        ],
      },
    }),
    '邵云鹏',
  ],
  ['an address over two paragraphs', makeDocx({ body: ['住址：建国路', '岚峰小区8号楼501室'] }), '岚峰小区'],
  ['a break that a revision deleted', makeDocx({ body: [runningOn('原告张'), '三丰到庭'] }), '张三丰'],
  ['a blank in a cell', makeDocx({ body: [table(['户名', '岚峰矿业 有限责任公司'])] }), '岚峰矿业'],
  [
    'so much XML that a thread reads it',
    makeDocx({ body: ['甲方：张三丰', '<w:p/>'.repeat(100_000)] }),
    '张三丰',
  ],
])('a name is found and masked with %s', async (_, bytes, name) => {
  const { result, output } = await exported(bytes);
  expect(entriesWith(name, output)).toEqual([]);
  expect(result.unmaskedFindings).toBeUndefined();
});

test('SmartArt and charts are masked, and what was not read or was emptied is told', async () => {
  const parts = {
    'word/diagrams/data1.xml': `<m ${DRAWING}><a:p><a:r><a:t>张三</a:t></a:r><a:r><a:t>丰</a:t></a:r></a:p></m>`,
    'word/charts/chart1.xml': `<c:chartSpace ${CHART}><c:strCache><c:pt><c:v>邵云鹏</c:v></c:pt></c:strCache><c:numCache/></c:chartSpace>`,
    'word/embeddings/object.bin': 'plain',
    'word/media/image1.pdf': '%PDF-1.4',
  };
  const relationships = [
    { type: 'image', target: 'media/image1.pdf' },
    { type: 'diagramData', target: 'diagrams/data1.xml' },
    { type: 'chart', target: 'charts/chart1.xml' },
    { type: 'oleObject', target: 'embeddings/object.bin' },
  ];
  const { found, result, output } = await exported(makeDocx({ body: ['股权结构'], parts, relationships }));
  expect([...entriesWith('张三丰', output), ...entriesWith('邵云鹏', output)]).toEqual([]);
  const unexaminedContent = { embeddedFiles: 1, chartsWithNumbers: 1 };
  expect(found).toMatchObject({ unexaminedContent });
  expect(result).toMatchObject({ unexaminedContent, emptiedFiles: 1 });
});

test('what the user removes comes back in no copy, and a name is masked in all', async () => {
  const wordArt = '<w:r><w:pict><v:shape><v:textpath string="仅供邵云鹏使用"/></v:shape></w:pict></w:r>';
  const bytes = makeDocx({
    body: ['原告：张三丰', paragraph(commented(0, '双方已经见面。')), paragraph(wordArt)],
    headers: { default: ['机密材料'] },
    comments: [{ author: '', text: '张三丰愿意和解' }],
  });
  const { originalText } = await detect(bytes);
  expect(originalText).toMatch(/机密材料.*愿意和解.*仅供邵云鹏使用/s);
  for (const copy of [{}, { _exportAsMarkdown: true, reviewDocumentText: originalText }]) {
    const { output } = await exported(bytes, undefined, { removeHeaderFooter: true, ...copy });
    const isMarkdown = '_exportAsMarkdown' in copy;
    const holds = (text: string) =>
      isMarkdown ? output.includes(text) : entriesWith(text, output).length > 0;
    expect(['机密', '和解', '张三丰', '邵云鹏'].filter(holds)).toEqual([]);
    expect(['原告', '已经见面', '仅供'].filter(holds)).toHaveLength(3);
  }
});

test('the mask of a number shows no figures that the user marked in it', async () => {
  const bytes = makeDocx({ body: ['电话13812345678，另有5678元。'] });
  const { originalText = '' } = await detect(bytes);
  const markOf = (original: string, masked: string): PIIMatch => {
    const start = originalText.indexOf(original);
    const position = { start, end: start + original.length };
    return { type: 'other', original, masked, position, confidence: 1, meta: {} };
  };
  const review = () => [markOf('13812345678', '138****5678'), markOf('5678', '****')];
  const { output } = await exported(bytes, review, { reviewDocumentText: originalText });
  expect(readDocx(output).text('word/document.xml')).toContain('电话138********，另有****元。');
});

test('a piece of an address or a number is masked where the user marked it, and only there', async () => {
  const mail = '邮箱lichen88@mail.com';
  const bytes = makeDocx({
    body: [paragraph(`${mail}，编号10000，非chen88`, commented(0, '。'))],
    headers: { default: [mail, '第二行'] },
    footnotes: [`先有chen，后有${mail}`],
    comments: [{ author: '', text: mail }],
  });
  const { originalText = '', canonicalDocument } = await detect(bytes);
  const markAt = (start: number, original: string, meta = {}): PIIMatch => {
    const position = { start, end: start + original.length };
    return { type: 'other', original, masked: '＃', position, confidence: 1, meta };
  };
  const regions = [
    { region: 'body' },
    { region: 'header_footer' },
    { region: 'footnote', noteId: 1, noteOccurrenceIndex: 1 },
    { region: 'comment' },
  ];
  const pieces = [...originalText.matchAll(/(?<=li)chen/g)].map(({ index }, at) =>
    markAt(index, 'chen', regions[at]),
  );
  expect(pieces).toHaveLength(regions.length);
  const review = () => [...pieces, markAt(originalText.indexOf('10000') + 3, '00', regions[0])];
  const fields = {
    ...{ reviewDocumentText: originalText, reviewCanonicalDocument: canonicalDocument },
    ...{ keptSpans: [], commentHandlingMode: 'keep' as const },
  };
  const { output, result } = await exported(bytes, review, fields);
  const word = readDocx(output);
  const texts = ['document', 'header1', 'footnotes', 'comments'].map((part) =>
    word.text(`word/${part}.xml`).replace(/<[^>]*>/g, ''),
  );
  expect(texts.map((text) => text.trim())).toEqual([
    '邮箱li＃88@mail.com，编号100＃，非chen88。',
    '邮箱li＃88@mail.com第二行',
    '先有chen，后有邮箱li＃88@mail.com',
    '邮箱li＃88@mail.com',
  ]);
  expect(result.unmaskedFindings).toBeUndefined();
  const copy = await exported(bytes, review, { ...fields, _exportAsMarkdown: true });
  const markdown = copy.output.toString();
  expect(markdown.match(/li＃/g)).toHaveLength(regions.length);
  expect(markdown).not.toContain('lichen');
});

test('data that stands only out of sight is removed, and the file still opens', async () => {
  const { result, output } = await exported(
    makeDocx({
      body: [
        paragraph('张三丰', hyperlink('mailto:secret@a.cn', '来信'), field('HYPERLINK "tel:secret"', '来电')),
        paragraph(hyperlink('file:///C:/Users/secret/a.dotx', '模板')),
        paragraph(hyperlink('../../Users/secret/a.docx', '附件'), field('RD C:\\\\secret\\\\a.docx', '')),
        paragraph(deleted('secret')),
        '<w:p><w:pPr><w:sectPr><w:printerSettings/></w:sectPr></w:pPr></w:p>',
      ],
      relationships: [{ type: 'printerSettings', target: 'printerSettings1.bin' }],
      properties: { title: 'secret' },
      parts: {
        'word/printerSettings1.bin': 'secret',
        'docProps/custom.xml':
          '<Properties><property name="a"><lpwstr>secret</lpwstr></property></Properties>',
        'word/settings.xml': `<w:settings ${WORD}><w:mailMerge><w:query w:val="secret"/></w:mailMerge></w:settings>`,
        'word/_rels/settings.xml.rels':
          '<Relationships><Relationship Id="rId1" Type="x/mailMergeSource" Target="secret.xlsx" TargetMode="External"/></Relationships>',
        'word/glossary/document.xml': `<w:glossaryDocument ${WORD}>${paragraph(field('HYPERLINK "tel:secret"', ''))}</w:glossaryDocument>`,
        'customXml/item1.xml': '<client id="secret"><name>secret</name></client>',
      },
    }),
  );
  expect([...entriesWith('secret', output), ...entriesWith('printerSettings', output)]).toEqual([]);
  expect(result.removedHiddenData).toEqual([
    ...['contact-links', 'custom-data', 'live-content', 'local-paths', 'properties', 'revisions'],
  ]);
  expect((await printDocx(output)).text).toContain('来信来电模板');
});

test('the comments that were kept are counted, and whoever is still named as the author of one is answered', async () => {
  const comments = [
    { author: '王五', text: '请核对' },
    { author: '张三丰', text: '已核对' },
    // From an earlier masked copy.
    { author: '匿名用户', text: '已阅' },
  ];
  const document = makeDocx({
    body: [paragraph('原告：张三丰', commented(0, '甲'), commented(1, '乙'), commented(2, '丙'))],
    comments,
  });
  const { result } = await exported(document, undefined, { commentHandlingMode: 'keep' });
  expect(result).toMatchObject({ keptComments: 3, commentAuthors: ['王五'] });
  const removed = await exported(document, undefined, { commentHandlingMode: 'remove' });
  expect(removed.result.keptComments).toBeUndefined();

  // 原告：张三丰 was added over the name.
  const widened = (matches: PIIMatch[]) =>
    matches.map((match) => ({
      ...match,
      original: `原告：${match.original}`,
      position: { start: 0, end: match.position.end },
      meta: { coveredTexts: [match.original] },
    }));
  const covered = await exported(document, widened, { commentHandlingMode: 'keep' });
  expect(covered.result.commentAuthors).toEqual(['王五']);
});

test('a confirmed finding that the masking misses is answered with its kind and place', async () => {
  const misplaced = (matches: PIIMatch[]) =>
    matches.map((match) => ({ ...match, meta: { region: 'table' } }));
  const { result, output, outputPath } = await exported(plain, misplaced);
  expect(result.unmaskedFindings).toEqual([{ type: 'name_cn', text: '张三丰', place: 'body', count: 1 }]);
  expect(state.unmaskedByOutput.get(outputPath)).toBe(1);
  expect(outputReceipts.verify(outputPath, sourceIdentityOf(join(folder, '合同.docx')), output)).toBe(false);
});

test('in a picture of a reopened review the name is covered, and not its line', async () => {
  const path = 'word/media/image1.png';
  const bytes = makeDocx({
    body: ['合同', paragraph(picture('media/image1.png'))],
    parts: { [path]: PICTURE },
  });
  const inPicture: PIIMatch = {
    ...{ type: 'name_cn', original: '张三丰', masked: '张**', confidence: 1 },
    ...{ position: { start: 0, end: 3 }, meta: { region: 'image_ocr' } },
  };
  const shadesWith = async (bbox: unknown) => {
    const lines = [{ text: '收款人张三丰', bbox }];
    const ocrImageInfos = [{ path, width: 200, height: 200, lines }];
    const { output } = await exported(bytes, () => [inPicture], { ocrImageInfos });
    const pixels = await sharp(readDocx(output).bytes(path)).greyscale().raw().toBuffer();
    return [30, 90].map((x) => pixels[200 * 10 + x]);
  };
  expect(await shadesWith({ x: 0, y: 0, width: 120, height: 20 })).toEqual([255, 0]);
  // Lines that can't be right are not gone by.
  expect(await shadesWith('everywhere')).toEqual([255, 255]);
});

test('a blank divides two names, but not the characters of one', async () => {
  const { originalText } = await detect(makeDocx({ body: ['律师：邵云鹏 文章', '张　三'] }));
  expect(originalText).toBe('律师：邵云鹏 文章\n\n张三');
});

test('a document of nothing but a picture can be reviewed', async () => {
  const parts = { 'word/media/image1.png': PICTURE };
  const found = await detect(makeDocx({ body: [paragraph(picture('media/image1.png'))], parts }));
  expect(found).toMatchObject({ success: true, docxImageScan: { count: 1 } });
});

test.each([
  ['no bytes', () => Buffer.alloc(0), /是空的/],
  ['no text', () => makeDocx({ body: [''] }), /正文为空/],
  ['millions of paragraphs', () => makeDocx({ body: ['甲', '<w:p/>'.repeat(3_100_000)] }), /过于庞大/],
  [
    'endless nesting',
    () => makeDocx({ body: ['<w:tbl><w:tr><w:tc>'.repeat(3000) + '</w:tc></w:tr></w:tbl>'.repeat(3000)] }),
    /嵌套过深/,
  ],
])('a file of %s is refused with its reason', async (_, bytes, reason) => {
  expect((await detect(bytes())).error).toMatch(reason);
});
