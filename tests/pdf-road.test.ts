// A PDF on its whole way, as text, as a scan and as a mix of both; what leaves is read again from outside.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { degrees, PDFDocument } from '@cantoo/pdf-lib';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { DetectOnlyRequest, DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { ApplySuccess } from '#bridge/contract/export.ts';
import type { SourceRef } from '#bridge/contract/sources.ts';
import { OcrRunner } from '#main/ocr/runner/ocr-runner.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { startTestApp, type TestApp } from './app.ts';
import { convertWithOffice, makeDocx, table } from './helpers/documents/docx-fixtures.ts';
import { recordEvents, registerFile } from './helpers/page-calls.ts';

const PAGE = '<w:pgSz w:w="11906" w:h="16838"/>';
/**
 * In Word a section break kept in a paragraph governs what stands before it. So section(1) closes
 * the one-column page and section(2) the two-column part, which starts on a new page because no
 * break type is given.
 */
const section = (columns: number) =>
  `<w:p><w:pPr><w:sectPr>${PAGE}<w:cols w:num="${columns}" w:space="720"/></w:sectPr></w:pPr></w:p>`;
const COLUMN_BREAK = '<w:p><w:r><w:br w:type="column"/></w:r></w:p>';

/**
 * In the first group the length is the number of characters before the name: for 35, a filler of
 * 32, a comma and two more. The name takes places 36 to 39 and the next ones begin three later, so
 * a line that ends anywhere from 36 to 47 characters cuts one of them. In the second group the
 * name follows 16, 19 or 22 characters, which covers line ends from 17 to 25. Editing a sentence
 * moves these ranges.
 */
const JUDGMENT = [
  '民事判决书',
  '原告：欧阳建国，男，汉族，身份证号码450103198805061237，联系电话13766554433。',
  '被告：杭州西溪云栖资产管理有限公司，法定代表人：司徒浩然。',
  // A line holds some forty characters, so one of these names is wrapped wherever it ends.
  ...[35, 38, 41, 44].map(
    (length) =>
      `${'本院经审理查明双方约定按期支付租金并无异议'.repeat(3).slice(0, length - 3)}，原告欧阳建国已经到庭。`,
  ),
  table(
    ['姓名', '联系电话', '备注'],
    ['韦江南', '18977102836', '出庭作证'],
    ['嵇明月', 'tel illi 13912345678 fill', '书面说明'],
  ),
  section(1),
  '证人覃玉梅陈述，货物在交付当日已经验收完毕，双方没有提出质量问题，其联系电话为13500112233，可以随时核实。',
  // Likewise in a column of some twenty characters.
  ...[13, 16, 19].map(
    (length) => `${'上述事实有收据为证且经当庭质证并无异议'.slice(0, length)}，原告欧阳建国确认。`,
  ),
  COLUMN_BREAK,
  '被告的法定代表人司徒浩然辩称，逾期付款事出有因，请求驳回全部诉讼请求，其邮箱为situ@example.com。',
  '如不服本判决，可以依法提起上诉。',
  section(2),
  '本件与原本核对无异。',
];
const FIRST_PAGE = [
  '欧阳建国',
  '450103198805061237',
  '13766554433',
  '西溪云栖',
  '韦江南',
  '18977102836',
  '嵇明月',
];
const SECRETS = [...FIRST_PAGE, '司徒浩然', '覃玉梅', '13500112233', 'situ@example.com'];
/**
 * Harmless words that must stay readable; without them a page that is black all over, or one that
 * OCR can't read, would pass. The last two stand on the second page, so a one-page file needs its
 * own list.
 */
const NEIGHBOURS = ['身份证号码', '法定代表人', '已经到庭', '出庭作证', '陈述', '辩称'];

let app: TestApp;
let folder: string;
let eventsOf: Awaited<ReturnType<typeof recordEvents>>;
let ocr: OcrRunner;
const pathOf = (...names: string[]) => join(folder, ...names);

function drawPages(pdfPath: string): string[] {
  const pictures = mkdtempSync(pathOf('pages-'));
  execFileSync('pdftoppm', ['-r', '150', '-png', pdfPath, join(pictures, 'page')]);
  // Callers use the place in this list as the page index. That works because pdftoppm pads its
  // numbers with zeros, so the order of names is the order of pages.
  return readdirSync(pictures).map((name) => join(pictures, name));
}

/** The first two pages of the text PDF, each as it is, as its picture, or as that picture on its side. */
async function writeVariant(name: string, kinds: ('text' | 'scan' | 'sideways')[]): Promise<void> {
  const source = await PDFDocument.load(readFileSync(pathOf('text.pdf')));
  const pictures = drawPages(pathOf('text.pdf'));
  const variant = await PDFDocument.create();
  for (const [index, kind] of kinds.entries()) {
    // A scan is drawn at the size of its page in points, so a text lies where it does in text.pdf.
    // The checks of the mask edges rely on that.
    const { width, height } = source.getPage(index).getSize();
    if (kind === 'text') {
      variant.addPage((await variant.copyPages(source, [index]))[0]);
      continue;
    }
    const picture = await variant.embedPng(readFileSync(pictures[index]));
    // Turned anticlockwise about its lower left corner, the sideways picture would lie to the left
    // of the page; starting at x = height brings it back to 0. For A4 it fills 842 by 595 points,
    // with the top of the text at the left.
    if (kind === 'scan') variant.addPage([width, height]).drawImage(picture, { width, height });
    else
      variant.addPage([height, width]).drawImage(picture, { x: height, width, height, rotate: degrees(90) });
  }
  writeFileSync(pathOf(name), await variant.save());
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-pdf-'));
  mkdirSync(pathOf('temp'));
  writeFileSync(pathOf('text.docx'), makeDocx({ body: JUDGMENT }));
  ocr = new OcrRunner(resolveOcrSetup(false), null);
  // These three can run side by side, but the conversion needs text.docx from the line before, and
  // the variants below need its text.pdf.
  [app] = await Promise.all([
    startTestApp({ env: { TMPDIR: pathOf('temp') } }),
    convertWithOffice(folder, 'text.docx', 'pdf', folder),
    ocr.startDaemon(),
  ]);
  eventsOf = await recordEvents(app.page);
  await writeVariant('scan.pdf', ['scan', 'scan']);
  await writeVariant('mixed.pdf', ['text', 'scan']);
  await writeVariant('sideways.pdf', ['sideways']);
});

afterAll(async () => {
  // Either may be undefined if the setup failed halfway. The folder goes last, because the app's
  // temporary files lie in it.
  await Promise.all([app?.stop(), ocr?.stopDaemon()]);
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * The id of the source doubles as the request id, so a run's events are found and the run is
 * cancelled by sourceRef.id. The fields of more come last and replace the defaults, such as the
 * empty rules.
 */
function detect(
  sourceRef: SourceRef,
  more: Partial<DetectOnlyRequest> = {},
  on = app,
): Promise<DetectOnlyResult> {
  return on.page.evaluate(
    (request) => window.pelno!.desensitization.detectOnly(request) as Promise<DetectOnlyResult>,
    { sourceRef, requestId: sourceRef.id, enabledRules: [], ...more },
  );
}

async function exportPdf(
  sourceRef: SourceRef,
  { matches }: DetectOnlyResult,
  more = {},
  on = app,
): Promise<string> {
  const outputPath = pathOf(`masked-${sourceRef.id}-${sourceRef.fileName}`);
  const answer = await on.page.evaluate((request) => window.pelno!.desensitization.apply(request), {
    sourceRef,
    matches,
    outputPath,
    _nonInteractiveSave: true,
    ...more,
  });
  expect(answer).toMatchObject({ success: true });
  return (answer as ApplySuccess).outputPath;
}

/**
 * An export must have no text layer, and OCR of its drawn pages must find none of the secrets and
 * every neighbour. Both lists are filtered down to the offenders, so a failure names them.
 */
async function expectMasked(pdfPath: string, secrets = SECRETS, neighbours = NEIGHBOURS): Promise<void> {
  expect(execFileSync('pdftotext', [pdfPath, '-'], { encoding: 'utf8' }).trim()).toBe('');
  const pages = await ocr.recognizeImages(drawPages(pdfPath).slice(0, 2));
  // Joined without white space, a secret that OCR splits into several pieces is still found.
  // Single characters of one name are searched too, so no sentence that stays visible may contain
  // them.
  const seen = pages.flatMap(({ texts }) => texts.map(({ text }) => text.replace(/\s/g, ''))).join('');
  // Half of a wrapped name is a disclosure too.
  expect([...secrets, '欧', '阳', '建', '国'].filter((secret) => seen.includes(secret))).toEqual([]);
  expect(neighbours.filter((word) => !seen.includes(word))).toEqual([]);
}

const leftPictures = () =>
  readdirSync(pathOf('temp'), { recursive: true }).filter((name) => /\.png$/.test(`${name}`));

test.each(['text.pdf', 'scan.pdf', 'mixed.pdf'])(
  '%s goes out without what was found in it',
  async (fileName) => {
    const sourceRef = await registerFile(app.page, pathOf(fileName));
    const result = await detect(sourceRef, { enabledRules: ['visual_seal', 'visual_face', 'signature'] });
    expect(result).toMatchObject({
      success: true,
      route: { type: 'judgment' },
      pdfOcrOutcome: { failures: [] },
      sealProgress: { status: 'complete' },
      canonicalDocument: { fileType: fileName === 'text.pdf' ? 'pdf' : 'mixed' },
    });
    // Proves that a line end really did break the name in the text that was read; otherwise the
    // masking of wrapped names would not be tested at all.
    expect(result.originalText).toMatch(/欧\s+阳建国|欧阳\s+建国|欧阳建\s+国/);

    const { progress, pages } = await eventsOf(sourceRef.id);
    const percents = progress.map(({ percent = 0 }) => percent);
    // Progress may stand still but not go back. An event without a percent counts as 0, so it
    // would fail after a positive one.
    expect(percents).toEqual(percents.toSorted((a, b) => a - b));
    expect(pages.slice(0, 3).map(({ phase, pageNumber }) => [phase, pageNumber])).toEqual([
      ['ocr_plan', 1],
      ['page', 1],
      ['page', 2],
    ]);
    // What is streamed has its place in the final text already.
    const phone = pages[2].matches.find(({ original }) => original === '13500112233')!;
    expect(result.originalText!.slice(phone.position.start, phone.position.end)).toBe('13500112233');

    // Recognition doesn't notice half a digit beside a mask. Eleven digits of 10.5 points, each half as wide as high.
    const words = execFileSync('pdftotext', ['-bbox', pathOf('text.pdf'), '-'], { encoding: 'utf8' });
    // The word starts with the number but may run on into the sentence, so the right edge is
    // worked out instead: 11 digits of 5.25 points make 57.75. The tolerances of 1 and 1.5 points
    // stay below half a digit, about 2.6. Scans share the page size, so text.pdf serves for them
    // too.
    const left = Number(/xMin="([\d.]+)"[^>]*>13500112233/.exec(words)![1]);
    const { x, width } = result.matches.find(({ original }) => original === '13500112233')!.meta.bbox!;
    expect(x).toBeLessThan(left + 1);
    expect(x + width).toBeGreaterThan(left + 11 * 5.25 - 1.5);

    // Between narrow letters, in a cell.
    const cell = result.matches.find(({ original }) => original === '13912345678')!.meta.bbox!;
    // Here the number is a word by itself, so both of its edges are known. A mask wider than the
    // number gives negative differences and passes; one that ends 2 points short on either side
    // fails.
    const [, from, to] = /xMin="([\d.]+)"[^>]*xMax="([\d.]+)"[^>]*>13912345678/.exec(words)!.map(Number);
    expect(Math.max(cell.x - from, to - cell.x - cell.width)).toBeLessThan(1.5);

    await expectMasked(await exportPdf(sourceRef, result));
    expect(leftPictures()).toEqual([]);
  },
);

test('a scan on its side is read as the user has turned it', async () => {
  const sourceRef = await registerFile(app.page, pathOf('sideways.pdf'));
  // The turn is given both here and to the export. The file has one page, so words of the second
  // can't be asked for.
  const result = await detect(sourceRef, { manualPageRotations: { 1: 90 } });
  const masked = await exportPdf(sourceRef, result, { pageRotations: { 1: 90 } });
  await expectMasked(masked, FIRST_PAGE, ['身份证号码', '已经到庭']);
});

test('a page with a rotation of its own and a shifted crop box is masked where its text is', async () => {
  const turned = await PDFDocument.create();
  const [first] = await turned.embedPdf(readFileSync(pathOf('text.pdf')), [0]);
  const page = turned.addPage([first.height + 100, first.width + 60]);
  // The turned page covers x from 70 to first.height + 70 and y from 40 to first.width + 40,
  // exactly the crop box set below. The page rotation then shows it upright, so it looks like the
  // plain page while its coordinates are turned and shifted.
  page.drawPage(first, { x: first.height + 70, y: 40, rotate: degrees(90) });
  page.setCropBox(70, 40, first.height, first.width);
  page.setRotation(degrees(90));
  writeFileSync(pathOf('turned.pdf'), await turned.save());
  const sourceRef = await registerFile(app.page, pathOf('turned.pdf'));
  await expectMasked(await exportPdf(sourceRef, await detect(sourceRef)), FIRST_PAGE, [
    '身份证号码',
    '已经到庭',
  ]);
});

test('a broken cross-reference table and a page of 200 inches end in a result', async () => {
  // Latin-1 maps each byte to one character and back, so the binary streams survive as a string.
  // The offset now points to byte 1, where no table begins.
  const broken = readFileSync(pathOf('text.pdf'), 'latin1').replace(/startxref\s+\d+/, 'startxref\n1');
  writeFileSync(pathOf('broken.pdf'), broken, 'latin1');
  const mended = await detect(await registerFile(app.page, pathOf('broken.pdf')));
  expect(mended.matches.map(({ original }) => original)).toContain('13766554433');

  const poster = await PDFDocument.load(readFileSync(pathOf('scan.pdf')));
  poster.removePage(0);
  // The content grows with the page, from 595 by 842 points to about 10120 by 14312. The sheet
  // then becomes 14,400 points a side, which is 200 inches.
  poster.getPage(0).scale(17, 17);
  poster.getPage(0).setSize(14_400, 14_400);
  writeFileSync(pathOf('poster.pdf'), await poster.save());
  const large = await detect(await registerFile(app.page, pathOf('poster.pdf')), {
    enabledRules: ['visual_seal'],
  });
  expect(large.matches.map(({ original }) => original)).toContain('13500112233');
  // It is too large to be searched for seals, and says so.
  expect(large.sealProgress).toEqual({
    status: 'deferred',
    completedPageNumbers: [],
    oversizePageNumbers: [1],
  });
});

test('a cancelled document keeps its first pages, leaves no picture, and the next one is read', async () => {
  const long = await PDFDocument.create();
  const scan = await PDFDocument.load(readFileSync(pathOf('scan.pdf')));
  for (const [index, page] of (await long.copyPages(scan, Array(20).fill(1))).entries()) {
    long.addPage(page).drawText(`${index}`, { x: 20, y: 20 });
  }
  writeFileSync(pathOf('long.pdf'), await long.save());
  const sourceRef = await registerFile(app.page, pathOf('long.pdf'));
  // Not awaited, because the detection must still be running when the cancel is sent.
  const answer = detect(sourceRef);
  // The first event is the plan, so a second one means that a page has been delivered.
  await expect.poll(async () => (await eventsOf(sourceRef.id)).pages.length).toBeGreaterThan(1);
  await app.page.evaluate((requestId) => window.pelno!.desensitization.cancel({ requestId }), sourceRef.id);
  expect(await answer).toMatchObject({ success: false, canceled: true });
  expect(leftPictures()).toEqual([]);

  const next = await registerFile(app.page, pathOf('text.pdf'));
  expect(await detect(next, { pageNumbers: [2] })).toMatchObject({
    pdfOcrOutcome: { completedPageNumbers: [2] },
  });
});

test('a PDF is routed by its first page, and a locked one after it is unlocked', async () => {
  const locked = await PDFDocument.load(readFileSync(pathOf('text.pdf')));
  locked.encrypt({ userPassword: 'open', ownerPassword: 'own' });
  writeFileSync(pathOf('locked.pdf'), await locked.save());
  const routeOf = (sourceRef: SourceRef) =>
    app.page.evaluate((request) => window.pelno!.desensitization.detectRouteOnly(request), { sourceRef });
  const sourceRef = await registerFile(app.page, pathOf('locked.pdf'));
  expect(await routeOf(sourceRef)).toMatchObject({ success: false, errorCode: 'FILE_ENCRYPTED' });
  expect(await detect(sourceRef)).toMatchObject({ success: false, error: expect.stringContaining('PDF') });

  const unlocked = await app.page.evaluate((request) => window.pelno!.desensitization.unlockSource(request), {
    sourceRef,
    password: 'open',
  });
  // Throwing narrows the type for the lines below and shows the app's own message when unlocking
  // fails.
  if (!unlocked.success) throw new Error(unlocked.error);
  expect(await routeOf(unlocked.sourceRef)).toMatchObject({ route: { type: 'judgment' } });
  expect((await detect(unlocked.sourceRef)).matches.map(({ original }) => original)).toContain('13766554433');
});

test('the old road reads the pictures after the text, and masks a file in one go', async () => {
  const old = await startTestApp({ env: { MORVEK_PDF_PIPELINE: 'legacy' } });
  onTestFinished(() => old.stop());
  const oldEvents = await recordEvents(old.page);
  const sourceRef = await registerFile(old.page, pathOf('mixed.pdf'));
  const result = await detect(sourceRef, {}, old);
  expect(result.pdfOcrOutcome).toEqual({ targetPageNumbers: [2], completedPageNumbers: [2], failures: [] });
  const phases = (await oldEvents(sourceRef.id)).pages.map(({ phase }) => phase);
  // The text layer is delivered first; then page 2, the scan, is planned and follows as a
  // supplement.
  expect(phases.slice(-3)).toEqual(['text_complete', 'ocr_plan', 'supplement']);
  await expectMasked(await exportPdf(sourceRef, result, {}, old));

  const answer = await old.page.evaluate(
    (request) => window.pelno!.desensitization.processFileMain(request),
    {
      filePath: pathOf('mixed.pdf'),
      enabledRules: [],
      enableOCR: true,
      outputDir: folder,
    },
  );
  const text = answer.result?.desensitizedText ?? '';
  // The one word expected to remain stands on the second page, a picture in this file, so finding
  // it shows that recognised text went into the result.
  expect([...SECRETS, '辩称'].filter((word) => text.includes(word))).toEqual(['辩称']);
  await expectMasked(pathOf('已脱敏', 'mixed_已脱敏.pdf'));
});
