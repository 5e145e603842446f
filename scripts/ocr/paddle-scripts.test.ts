// The PaddleOCR scripts as the runner drives them, with stand-ins for the packages that the user installs.
import { spawnSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { OcrProgress } from '#main/ocr/ocr-result.ts';
import { runOcrBatch } from '#main/ocr/runner/batch-run.ts';
import { OcrDaemonClient } from '#main/ocr/runner/daemon-client.ts';
import { runOcrOnce } from '#main/ocr/runner/script-run.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';

/** An "image" is a file that holds its height; its pixels are the numbers of its rows. */
const LIBRARIES = {
  numpy: 'uint8 = 0\ndef fromfile(path, dtype): return int(open(path).read())',
  cv2: 'IMREAD_COLOR = 1\ndef imdecode(height, mode): return range(height)',
  paddle: `
from types import SimpleNamespace as Bag
device = Bag(is_compiled_with_cuda=lambda: True, cuda=Bag(device_count=lambda: 1))
inference = Bag(create_predictor=lambda config: config)`,
  paddleocr: `
import os
import paddle
print("a library's chatter")
NAMES = [(0, 100), (200, 100), (0, 2940), (0, 6000), (0, 8900)]
def seen(rows):
    if rows[-1] == 6665: raise MemoryError("out of memory")
    return [(x, y - rows[0]) for x, y in NAMES if y in rows]
def corners(x, y): return [(x, y), (x + 80, y), (x + 80, y + 40), (x, y + 40)]
class New:
    def __init__(self, lang, text_detection_model_name, **extras):
        assert text_detection_model_name == "PP-OCRv4_mobile_det" and set(extras) <= {"device", "cpu_threads"}
        assert os.environ["PADDLE_PDX_CACHE_HOME"].endswith("paddlex_home")
        # Without the switch for oneDNN that other versions have.
        paddle.inference.create_predictor(paddle.Bag())
    def predict(self, rows, return_word_box=False):
        found = seen(rows)
        if return_word_box and not found: raise KeyError("text_word_region")
        page = {"rec_texts": ["张三"] * len(found), "rec_scores": [0.98766] * len(found), "rec_polys": [corners(*at) for at in found]}
        if return_word_box:
            page["text_word"] = [["张", "三"]] * len(found)
            page["text_word_boxes"] = [[(x, y, x + 40, y + 40), (x + 40, y, x + 80, y + 40)] for x, y in found]
        return [page]
class Old:
    def __init__(self, lang, use_gpu, det_model_dir, enable_mkldnn, **_):
        assert not enable_mkldnn
        self.is_blind = use_gpu
    def ocr(self, rows, cls):
        return [None if self.is_blind else [[corners(*at), ("张三", 0.5)] for at in seen(rows)] or None]
PaddleOCR = Old if os.environ.get("OLD_PACKAGE") else New`,
};
const NEW_MODELS = ['det', 'rec'].map((stage) => `paddlex_home/official_models/PP-OCRv4_mobile_${stage}`);

/** The application needs no Python, so neither do its tests. */
const python = spawnSync('python3', ['--version']).status === 0 ? 'python3' : '';

async function setUp(script: string, env: Record<string, string> = {}) {
  const modelDir = await temporaryFolder();
  for (const [name, code] of Object.entries(LIBRARIES)) writeFileSync(join(modelDir, `${name}.py`), code);
  // The folder of a preferred model that is empty must not be chosen.
  mkdirSync(join(modelDir, 'paddlex_home/official_models/PP-OCRv5_mobile_det'), { recursive: true });
  for (const model of ['det', 'rec', ...NEW_MODELS]) {
    mkdirSync(join(modelDir, model));
    for (const ending of ['json', 'yml', 'pdiparams']) {
      writeFileSync(join(modelDir, model, `inference.${ending}`), Buffer.alloc(1024 ** 2));
    }
  }
  for (const [name, value] of Object.entries({ PYTHONPATH: modelDir, ...env })) vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());
  const image = (height: number) => {
    writeFileSync(join(modelDir, `页${height}`), String(height));
    return join(modelDir, `页${height}`);
  };
  const program = { interpreter: python, script: join(import.meta.dirname, script), modelDir };
  const run = (...args: string[]) => spawnSync(python, [program.script, ...args], { encoding: 'utf8' });
  return { program, image, run, modelDir };
}

describe.skipIf(!python)('PaddleOCR', () => {
  test('a long image is read in tiles, and every name comes once and at its place', async () => {
    const { program, image } = await setUp('paddle_ocr.py');
    const progress: OcrProgress[] = [];
    const onProgress = (record: OcrProgress) => void progress.push(record);
    const { texts, meta } = await runOcrOnce(program, image(9000), { onProgress }, () => {});
    expect(progress.map(({ percent }) => percent)).toEqual([1, 14, 14, 27, 27, 40, 40, 54]);
    expect(texts.map(({ bbox }) => `${bbox[0]}`)).toEqual(['0,100', '200,100', '0,2940', '0,6000', '0,8900']);
    expect(texts[3].charBoxes?.map(({ char, bbox }) => `${char} ${bbox[0]}`)).toEqual([
      '张 0,6000',
      '三 40,6000',
    ]);
    expect(meta).toEqual({ total_chars: 12, total_lines: 5, avg_confidence: 0.9877 });
  });

  test('a blank page is read, one with a failed tile is not', async () => {
    const { program, image } = await setUp('paddle_ocr.py');
    expect(await runOcrBatch(program, [image(50), image(6666)], {})).toMatchObject([
      { success: true, texts: [], meta: { total_chars: 0, avg_confidence: 0 } },
      { success: false, error: 'out of memory' },
    ]);
  });

  test('without whole models the package, which would fetch them, is never loaded', async () => {
    const { run, image, modelDir } = await setUp('paddle_ocr.py');
    rmSync(join(modelDir, NEW_MODELS[1], 'inference.yml'));
    for (const [args, text] of [
      [[], '--model-dir is required before import'],
      [['--model-dir', modelDir], 'incomplete PaddleOCR 3.x models'],
    ] as const) {
      const { status, stderr } = run(image(200), ...args);
      expect([status, stderr.includes(text), stderr.includes('chatter')]).toEqual([1, true, false]);
    }
  });

  test('the old generation turns to the processor when the graphics card sees nothing', async () => {
    const { program, image, run } = await setUp('paddle_ocr_27.py', {
      OLD_PACKAGE: '1',
      MVK_OCR_ENABLE_GPU: 'Y',
    });
    const results = await runOcrBatch(program, [image(200), image(50)], {});
    expect(results.map(({ success, texts }) => success && texts.length)).toEqual([2, 0]);
    expect(run(image(200), '--char-boxes').status).toBe(2);
    expect(JSON.parse(run(image(200)).stdout).error).toContain('--model-dir is required');
    expect(JSON.parse(run('gone.png').stdout)).toMatchObject({ error_type: 'FileNotFoundError' });
  });

  test.each([
    ['', 2],
    ['1', undefined],
  ])('the daemon serves with the generation that is installed (old: "%s")', async (OLD_PACKAGE, boxes) => {
    const { program, image } = await setUp('paddle_ocr_daemon.py', { OLD_PACKAGE });
    const daemon = new OcrDaemonClient(program);
    onTestFinished(() => daemon.stop());
    await daemon.start();
    const [{ texts }] = await daemon.recognize([image(200)], 30_000, true);
    expect([texts[1].text, texts[1].charBoxes?.length]).toEqual(['张三', boxes]);
  });
});
