// What the review hides on a page is hidden in every file that leaves, and what it leaves open stands in all of them.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { afterAll, expect, test } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import { mergeOcrLinesIntoPdfPage } from '#main/canonical/pdf/source-pages.ts';
import { fromPdfOcrPages } from '#main/canonical/sidecar/from-pdf-ocr.ts';
import { fromPdfTextExtraction } from '#main/canonical/sidecar/from-pdf-text.ts';
import { MarkdownExporter } from '#main/markdown/copy/exporter/markdown-exporter.ts';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { cornersOf, scaleRect } from '#shared/geometry/box-math.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { readDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import {
  addAnnotation,
  analysePages,
  drawChinese,
  makePdf,
  PAGE_HEIGHT,
  pdfText,
} from '#tests/helpers/documents/pdf-fixtures.ts';
import { preparePdf, preparePdfAsDocx, preparePdfAsMarkdown } from './pdf.ts';
import type { ApplyTask } from './task.ts';

const folder = mkdtempSync(join(tmpdir(), 'same-files-'));
setUserDataPath(folder);
afterAll(() => rmSync(folder, { recursive: true }));

/** What stands in brackets is hidden. */
const PAGES = [
  ['封面材料', '经办人欧'],
  [
    '[阳建国]到庭陈述。',
    '出借人[覃玉海]住杭州。',
    '还款情况由[陆子衡于七月]作出说明。',
    '我方底价[三百万元]不得外传。',
    '[清和律师]事务所盖章。',
    '[韦承志]当天在场。',
    '本合同一式两份。',
  ],
];
/** On a highlighted place. No page shows it. */
const NOTE = 'our limit is 300';
const SIZE = 20;
const PIXELS = 2.5;
const lineBox = (line: number, from: number, length: number) => ({
  x: 50 + SIZE * from,
  y: 100 + 60 * line,
  width: SIZE * length,
  height: SIZE,
});
const plain = (line: string) => line.replace(/[[\]]/g, '');

/** On the second page. */
function boxOf(text: string) {
  const line = PAGES[1].findIndex((written) => plain(written).includes(text));
  return { ...lineBox(line, plain(PAGES[1][line]).indexOf(text), text.length), pageNumber: 2 };
}

const drawPages = () =>
  makePdf(
    ...PAGES.map((lines) => (tools: Parameters<typeof drawChinese>[0]) => {
      for (const [at, line] of lines.entries()) {
        const { x, y } = lineBox(at, 0, 0);
        drawChinese(tools, plain(line), { x, y: PAGE_HEIGHT - y - 0.88 * SIZE, size: SIZE });
      }
      const QuadPoints = [50, 90, 90, 90, 50, 80, 90, 80];
      addAnnotation(tools, {
        Subtype: 'Highlight',
        Rect: [50, 80, 90, 90],
        QuadPoints,
        Contents: pdfText(NOTE),
      });
    }),
  );

interface Source {
  pdf: Uint8Array;
  pdfType: string;
  document: CanonicalDocumentSidecar;
}

async function textPdf(): Promise<Source> {
  const pdf = await drawPages();
  const pageTexts = (await analysePages(pdf)).map((structure) => mergeOcrLinesIntoPdfPage(structure, []));
  const fullText = pageTexts.map(({ text }) => text).join('\n');
  const document = fromPdfTextExtraction({ fileName: 'a.pdf', fullText, pageTexts });
  return { pdf, pdfType: 'text', document };
}

async function scan(): Promise<Source> {
  const pdf = await PDFDocument.create();
  const drawn = join(folder, 'drawn.pdf');
  writeFileSync(drawn, await drawPages());
  for (const page of PAGES.keys()) {
    const args = ['-png', '-singlefile', '-r', `${72 * PIXELS}`, '-f', `${page + 1}`, drawn];
    const picture = await pdf.embedPng(execFileSync('pdftoppm', args));
    pdf.addPage([600, 800]).drawImage(picture, { width: 600, height: 800 });
  }
  const pages = PAGES.map((lines, page) => ({
    pageNumber: page + 1,
    pageWidth: 600 * PIXELS,
    pageHeight: 800 * PIXELS,
    ocrText: lines.map(plain).join('\n'),
    lines: lines.map(plain).map((text, at) => ({
      text,
      bbox: scaleRect(lineBox(at, 0, text.length), PIXELS, PIXELS),
      charBoxes: [...text].map((char, from) => ({
        char,
        bbox: cornersOf(scaleRect(lineBox(at, from, 1), PIXELS, PIXELS)),
      })),
    })),
  }));
  const document = fromPdfOcrPages({ fileName: 'a.pdf', fileType: 'scanned_pdf', pages });
  return { pdf: await pdf.save(), pdfType: 'scanned', document };
}

/** As the page sends them after the user's changes. */
function reviewed(text: string): PIIMatch[] {
  const found = (original: string, bboxes: object[], meta: PIIMatchMeta = {}, masked = '***'): PIIMatch => {
    const start = text.indexOf(original);
    const position = start < 0 ? { start: 0, end: 0 } : { start, end: start + original.length };
    const place = { bboxCoordinateSpace: 'pdf-page-top', bbox: bboxes[0], bboxes } as PIIMatchMeta;
    return {
      type: 'name_cn',
      original,
      masked,
      position,
      confidence: 1,
      pageNumber: 2,
      meta: { ...place, ...meta },
    };
  };
  const wrapped = text.match(/欧\s*阳建国/)![0];
  const user = { manual: true, operationSource: 'user' };
  const seal = { ...boxOf('清和律师'), y: boxOf('清和律师').y - 30, height: 80 };
  return [
    found(wrapped, [{ ...lineBox(1, 3, 1), pageNumber: 1 }, boxOf('阳建国')]),
    { ...found('覃玉海', [boxOf('覃玉海')], { restoreOriginal: '覃玉海' }), original: '覃玉梅' },
    found('陆子衡', [boxOf('陆子衡于七月')], { userAdjusted: true }, '陆**'),
    // The dialog joined it in another order than the text has.
    { ...found('万元三百', [boxOf('三百万元')], user), type: 'other' },
    { ...found('印章', [seal], { no_text_replace: true }, '█████'), type: 'seal' },
    // Drawn over a name that had been found.
    found('韦承志', [boxOf('韦承志')], {}, '韦**'),
    { ...found('志承韦', [boxOf('韦承志')], user), type: 'other' },
  ];
}

async function written(
  prepare: (task: ApplyTask) => ReturnType<typeof preparePdf>,
  name: string,
  source: Source,
) {
  const { pdf, pdfType, document } = source;
  const request = {
    matches: reviewed(document.text),
    pdfType,
    deletedPageNumbers: [1],
    reviewDocumentText: document.text,
    _nonInteractiveSave: true,
  };
  const task = {
    request,
    canonicalDocument: document,
    fileName: 'a.pdf',
    source: { buffer: Buffer.from(pdf) },
    signal: new AbortController().signal,
    page: { isGone: true },
    replacedFiles: new Set(),
    log: {},
    report: () => undefined,
    addCleanupPath: () => undefined,
  } as unknown as ApplyTask;
  const prepared = await prepare(task);
  if ('failure' in prepared) throw new Error(prepared.failure);
  const { outputPath } = await prepared.write(join(folder, `${source.pdfType}-${name}`));
  return readFileSync(outputPath);
}

/** The pieces that can still be read on the only page that is left. */
async function readablePieces(pdf: Uint8Array): Promise<string[]> {
  const png = execFileSync('pdftoppm', ['-png', '-singlefile', '-r', '72'], { input: pdf });
  const pieces = PAGES[1].flatMap((line) => line.split(/[[\]]/).filter(Boolean));
  const isReadable = async (piece: string) => {
    const { x: left, y: top, width, height } = boxOf(piece);
    const area = { left: left + 2, top: top + 2, width: width - 4, height: height - 4 };
    const { channels } = await sharp(await sharp(png).extract(area).toBuffer()).stats();
    return channels[0].stdev > 20;
  };
  const readable = await Promise.all(pieces.map(isReadable));
  return pieces.filter((_, at) => readable[at]);
}

test.each([
  ['a text PDF', textPdf],
  ['a scan', scan],
])('%s says the same in all files', async (_, make) => {
  const source = await make();
  const open = PAGES[1].flatMap((line) => line.replace(/\[.*?\]/g, '|').split('|')).filter(Boolean);
  const pieces = PAGES[1].flatMap((line) => line.split(/[[\]]/).filter(Boolean));
  const readText = async () => Promise.reject(new Error('It was reviewed.'));
  const exporter = new MarkdownExporter();
  const docx = await written((task) => preparePdfAsDocx(task, readText), 'a.docx', source);
  const markdown = await written((task) => preparePdfAsMarkdown(task, readText, exporter), 'a.md', source);
  const word = readDocx(docx)
    .text('word/document.xml')
    .replace(/<[^>]*>/g, '');
  expect(word + markdown).not.toContain(NOTE);
  const inText = (text: string) => pieces.filter((piece) => text.includes(piece));
  expect(await readablePieces(await written(preparePdf, 'a.pdf', source))).toEqual(open);
  expect(inText(word)).toEqual(open);
  expect(inText(`${markdown}`)).toEqual(open);
});
