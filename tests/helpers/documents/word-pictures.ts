// A Word file with one picture of text, and what can be read in that picture after an export.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { OcrRunner } from '#main/ocr/runner/ocr-runner.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { makeDocx, paragraph, picture, readDocx } from './docx-fixtures.ts';
import { drawTextPicture } from './text-pictures.ts';

const PART = 'word/media/image1.png';

export function makeDocxWithTextPicture(body: string, lines: readonly string[]): Buffer {
  const { png } = drawTextPicture(
    { width: 800, height: 100 * (lines.length + 1) },
    lines.map((text, index) => ({ text, x: 60, y: 100 * (index + 1), size: 44 })),
  );
  return makeDocx({ body: [body, paragraph(picture('media/image1.png'))], parts: { [PART]: png } });
}

export async function readTextPicture(docx: Buffer, scratchFolder: string): Promise<string> {
  const file = join(scratchFolder, 'picture.png');
  writeFileSync(file, readDocx(docx).bytes(PART)!);
  const { texts } = await new OcrRunner(resolveOcrSetup(false), null).recognizeImage(file);
  return texts.map(({ text }) => text).join(' ');
}
