// Reads the text of one image, or of the list given with --images, and prints it as JSON.
// With --check it only loads the models and prints "OK".
import { writeFile } from 'node:fs/promises';
import { parseArgs } from 'node:util';
import { findOcrModelFile } from '#main/base/ocr-models.ts';
import type { OcrImageResult } from '#main/ocr/ocr-result.ts';
import { OCR_PROGRESS_PREFIX } from '#main/ocr/runner/script-protocol.ts';
import { messageOf } from '#shared/errors.ts';
import { OnnxOcrEngine } from './lib/onnx/engine.ts';

const USAGE =
  'usage: ocr_onnx (IMAGE | --images JSON | --check) --model-dir FOLDER [--output FILE] [--lang LANG] [--char-boxes]';
const OPTIONS = {
  images: { type: 'string' },
  'model-dir': { type: 'string' },
  output: { type: 'string' },
  lang: { type: 'string' },
  'char-boxes': { type: 'boolean' },
  check: { type: 'boolean' },
} as const;

function readCommandLine() {
  try {
    const { values, positionals } = parseArgs({ options: OPTIONS, allowPositionals: true });
    return { ...values, image: positionals[0] };
  } catch {
    return undefined;
  }
}

function printProgress(ratio: number, msg: string): void {
  console.error(OCR_PROGRESS_PREFIX + JSON.stringify({ ratio: Number(ratio.toFixed(4)), msg }));
}

function refuse(error: string): number {
  console.log(JSON.stringify({ success: false, error }));
  return 1;
}

async function recognizeAll(folder: string, paths: string[], charBoxes?: boolean): Promise<OcrImageResult[]> {
  const engine = await OnnxOcrEngine.create(folder);
  const onProgress = paths.length > 1 ? printProgress : undefined;
  const results: OcrImageResult[] = [];
  for (const path of paths) {
    results.push(await engine.recognizeImage(path, { charBoxes, onProgress }));
    console.error(`[OnnxOCR] ${results.length}/${paths.length} 完成: ${path}`);
  }
  return results;
}

async function main(): Promise<number> {
  const line = readCommandLine();
  const folder = line?.['model-dir'];
  if (!line || folder === undefined) {
    console.error(USAGE);
    return 2;
  }
  if (!line.image && !line.images && !line.check) return refuse('image_path 或 --images 必须提供一个');
  if (!findOcrModelFile(folder, 'det')) return refuse(`ONNX 模型目录无效: ${folder}`);
  if (line.check) {
    await OnnxOcrEngine.create(folder);
    console.log('OK');
    return 0;
  }
  let answer: unknown;
  try {
    const results = await recognizeAll(
      folder,
      line.images ? JSON.parse(line.images) : [line.image],
      line['char-boxes'],
    );
    answer = line.images ? results : results[0];
  } catch (error) {
    answer = { success: false, error: `ONNX OCR 失败: ${messageOf(error)}` };
  }
  const json = JSON.stringify(answer);
  if (line.output) {
    await writeFile(line.output, json);
    console.error(`[OnnxOCR] 结果已写入: ${line.output}`);
  }
  console.log(line.output ? json.slice(0, 200) : json);
  return 0;
}

process.exitCode = await main();
