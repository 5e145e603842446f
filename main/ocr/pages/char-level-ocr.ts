// Reads one region of a picture character by character, with the PaddleOCR of the user's own Python. For callers outside
// the application.
import { join } from 'node:path';
import { runProcess } from '#main/base/child-process.ts';
import { getAppRoot } from '#main/base/paths.ts';
import { messageOf } from '#shared/errors.ts';
import { boundsOfPoints, cornersOf } from '#shared/geometry/box-math.ts';
import type { Point, SourceCharBox } from '#shared/geometry/boxes.ts';

/** Loading the models takes seconds; a process that hangs must not hold its task for ever. */
const LIMIT_MS = 600_000;
const ENOUGH_ALIKE = 0.8;

interface RecognizedChar extends SourceCharBox {
  confidence: number;
}

export interface CharLevelResult {
  success: true;
  /** In pixels of the whole picture. */
  chars: RecognizedChar[];
  totalChars: number;
}

export class CharLevelOcrProcessor {
  readonly #interpreter: string;

  constructor(interpreter = 'python') {
    this.#interpreter = interpreter;
  }

  async recognizeRegion(imagePath: string, region?: readonly Point[], lang = 'ch'): Promise<CharLevelResult> {
    const script = join(getAppRoot(), 'scripts', 'ocr', 'paddle_ocr_char_level.py');
    const args = [script, imagePath, '--lang', lang, ...(region ? ['--region', JSON.stringify(region)] : [])];
    const env = { DISABLE_MODEL_SOURCE_CHECK: 'True', PYTHONIOENCODING: 'utf-8' };
    const run = await runProcess(this.#interpreter, args, { env, limitMs: LIMIT_MS });
    if (run.startError) throw new Error(`Failed to start Python process: ${run.startError.message}`);
    if (run.exitCode !== 0) throw new Error(`OCR process exited with code ${run.exitCode}: ${run.stderr}`);
    let result: CharLevelResult | { success: false; error?: string };
    try {
      result = JSON.parse(run.stdout.toString());
    } catch (error) {
      throw new Error(`Failed to parse OCR result: ${messageOf(error)}`, { cause: error });
    }
    if (!result.success) throw new Error(result.error || 'Unknown OCR error');
    return result;
  }

  /** An exact run, else a long enough beginning, else the first run that is mostly alike. */
  matchEntityBBox(entityText: string, chars: readonly SourceCharBox[]): Point[] | null {
    const wanted = [...entityText];
    const { length } = wanted;
    if (length === 0) return null;
    const starts = Array.from({ length: Math.max(0, chars.length - length + 1) }, (_, start) => start);
    const alike = (start: number) => wanted.filter((char, at) => chars[start + at].char === char).length;
    const exact = starts.find((start) => alike(start) === length);
    if (exact !== undefined) return this.calculateBBox(chars, exact, length);
    const leading = wanted.findIndex((char, at) => chars[at]?.char !== char);
    if (leading >= ENOUGH_ALIKE * length) return this.calculateBBox(chars, 0, leading);
    const similar =
      chars.length > length ? starts.find((start) => alike(start) >= ENOUGH_ALIKE * length) : undefined;
    return similar === undefined ? null : this.calculateBBox(chars, similar, length);
  }

  calculateBBox(chars: readonly SourceCharBox[], start: number, count: number): Point[] {
    return cornersOf(boundsOfPoints(chars.slice(start, start + count).flatMap(({ bbox }) => bbox)));
  }
}
