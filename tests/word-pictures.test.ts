// Text in the picture of a Word file on its way through the application. The exported picture is read again.
import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DetectOnlyResult, DocxImageResult } from '#bridge/contract/detection.ts';
import type { ApplySuccess, DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocxWithTextPicture, readTextPicture } from './helpers/documents/word-pictures.ts';
import { isAlive } from './helpers/is-alive.ts';
import { registerFile } from './helpers/page-calls.ts';

const NAME = '覃玉梅';
const PHONE = '13812345678';
/**
 * Shares no character with NAME or PHONE, so the check for leftover characters can't trip over
 * this line when it rightly stays in the picture.
 */
const HARMLESS = '货款已经全部结清';

let app: TestApp;
let folder: string;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-word-pictures-'));
  app = await startTestApp();
});

afterAll(async () => {
  // When startTestApp fails, app is still undefined; the "?." then lets the folder be removed all
  // the same.
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

// Both ways must lead to the same two findings: either detectOnly reads the picture along with the
// text, or it leaves the picture out and a second call reads it for the same source.
test.each([
  { when: 'with the text', recognizeDocxImages: true },
  { when: 'afterwards', recognizeDocxImages: false },
])(
  'a name and a number that only a picture holds are masked when it is read $when',
  async ({ when, recognizeDocxImages }) => {
    const file = join(folder, `${when}.docx`);
    writeFileSync(
      file,
      makeDocxWithTextPicture('付款凭证见下图。', [`收款人：${NAME}`, `联系电话：${PHONE}`, HARMLESS]),
    );
    const sourceRef = await registerFile(app.page, file);
    const detection = await app.page.evaluate(
      (request) => window.pelno!.desensitization.detectOnly(request) as Promise<DetectOnlyResult>,
      { sourceRef, enabledRules: [], recognizeDocxImages },
    );
    // In the second case the matches of detectOnly are dropped, and those of recognizeDocxImages
    // alone go on to apply.
    const { matches } = recognizeDocxImages
      ? detection
      : await app.page.evaluate(
          (request) => window.pelno!.desensitization.recognizeDocxImages(request) as Promise<DocxImageResult>,
          { sourceRef, enabledRules: [] },
        );
    // The comparison is exact, order included: neither the labels before the colons, nor the
    // harmless line, nor the paragraph above the picture may count as a finding.
    expect(matches.map(({ original }) => original)).toEqual([NAME, PHONE]);

    const answer = await app.page.evaluate((request) => window.pelno!.desensitization.apply(request), {
      requestId: when,
      sourceRef,
      matches,
      outputDir: folder,
    });
    expect(answer).toMatchObject({ success: true, result: { _formatPreserved: true } });
    const { outputPath, result } = answer as ApplySuccess;
    expect(result.uncheckedImages).toBeUndefined();
    expect(result.unmaskedFindings).toBeUndefined();
    const text = await readTextPicture(readFileSync(outputPath), folder);
    // A character class, not the whole strings: one digit or one character of the name that is
    // still legible fails the test, so a half-covered "138****5678" would not pass.
    expect(text).not.toMatch(new RegExp(`[${NAME}${PHONE}]`));
    // A picture blacked out as a whole would pass the line before; this one demands that the rest
    // stays legible.
    expect(text).toContain(HARMLESS);
  },
);

test('a picture counts as checked when its text was reviewed, not when a box was drawn on it', async () => {
  const file = join(folder, 'reopened.docx');
  writeFileSync(file, makeDocxWithTextPicture('付款凭证见下图。', [`联系电话：${PHONE}`, HARMLESS]));
  const sourceRef = await registerFile(app.page, file);
  const { matches, originalText, docxImageScan } = await app.page.evaluate(
    (request) => window.pelno!.desensitization.detectOnly(request) as Promise<DetectOnlyResult>,
    { sourceRef, enabledRules: [], recognizeDocxImages: true },
  );
  // Like a reopened review, this source has not been searched.
  const reopened = join(folder, 'reopened again.docx');
  // The copy has a path of its own and is registered separately, and detectOnly is never called
  // for it.
  copyFileSync(file, reopened);
  const reopenedRef = await registerFile(app.page, reopened);
  // Applies a review to the reopened copy and returns its count of unchecked pictures. Each call
  // gets a new output folder, so the two results can't meet under one name.
  const unchecked = async (review: Pick<DesensitizationApplyRequest, 'matches' | 'reviewDocumentText'>) => {
    const request = { sourceRef: reopenedRef, outputDir: mkdtempSync(join(folder, 'out-')), ...review };
    const answer = await app.page.evaluate((sent) => window.pelno!.desensitization.apply(sent), request);
    expect(answer).toMatchObject({ success: true, result: { _formatPreserved: true } });
    return (answer as ApplySuccess).result.uncheckedImages;
  };
  expect(await unchecked({ matches, reviewDocumentText: originalText })).toBeUndefined();
  const meta = {
    region: 'image_ocr',
    imageAnnotationSource: 'manual_input',
    imagePath: docxImageScan!.candidates[0].path,
    imageBbox: { x: 5, y: 5, width: 40, height: 20 },
    no_text_replace: true,
  };
  // Takes the remaining fields from a real finding; only the text and the meta turn it into a box
  // drawn by hand.
  const box = { ...matches[0], original: '手动标注', meta } as (typeof matches)[number];
  // The review text is the body's paragraph alone, so the box leaves the one picture unchecked.
  expect(await unchecked({ matches: [box], reviewDocumentText: '付款凭证见下图。' })).toBe(1);
});

test.skipIf(process.platform !== 'linux')(
  'one process keeps the models loaded, and ends with the application',
  async () => {
    // "-ww" keeps ps from cutting long command lines, which could hide the daemon's name. The "="
    // signs drop the headings, so a line begins with the process number, and parseInt stops after
    // it: " 4711 python …" gives 4711.
    const daemons = execFileSync('ps', ['-ww', '-o', 'pid=,args=', '--ppid', String(app.process.pid)], {
      encoding: 'utf8',
    })
      .split('\n')
      .filter((line) => line.includes('ocr_onnx_daemon'))
      .map((line) => Number.parseInt(line, 10));
    expect(daemons).toHaveLength(1);
    // Ends the application that the tests above share, so a test that needs it can't stand below
    // this one.
    await app.stop();
    await expect.poll(() => isAlive(daemons[0])).toBe(false);
  },
);
