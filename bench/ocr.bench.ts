// What reading a scanned page costs beyond the time inside its three models.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findOcrModelFolder } from '#main/base/ocr-models.ts';
import { OnnxOcrEngine } from '#scripts/ocr/lib/onnx/engine.ts';
import { loadOcrModels, type Model } from '#scripts/ocr/lib/onnx/models.ts';
import { median } from '#shared/numbers.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { reportRatio } from './report.ts';

let insideModels = 0;
const timed =
  (model: Model): Model =>
  async (input, size) => {
    const start = performance.now();
    const output = await model(input, size);
    insideModels += performance.now() - start;
    return output;
  };

const { detect, recognize, classify, characters } = await loadOcrModels(findOcrModelFolder()!);
const engine = new OnnxOcrEngine({
  detect: timed(detect),
  recognize: timed(recognize),
  classify: classify && timed(classify),
  characters,
});
const lines = Array.from({ length: 30 }, (_, row) => ({
  text: `第${row + 1}条 原告张三丰与被告杭州远山贸易有限公司于2023年5月签订买卖合同，约定分期付款。`,
  x: 140,
  y: 200 + row * 64,
}));
const folder = await mkdtemp(join(tmpdir(), 'ocr-bench-'));
try {
  const page = join(folder, 'page.png');
  await writeFile(page, drawTextPicture({ width: 1654, height: 2339 }, lines).png);
  const ratios: number[] = [];
  for (let round = 0; round < 3; round++) {
    insideModels = 0;
    const start = performance.now();
    const { texts } = await engine.recognizeImage(page, { charBoxes: true });
    ratios.push((performance.now() - start) / insideModels);
    if (texts.length < lines.length) throw new Error(`Only ${texts.length} lines were read`);
  }
  reportRatio('OCR of a scanned page against its bare inferences', median(ratios), 1.3);
} finally {
  await rm(folder, { recursive: true, force: true });
}
