import { spawnSync } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { plainLine, speltLine } from '#tests/helpers/documents/ocr-lines.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { CharLevelOcrProcessor } from './char-level-ocr.ts';

it.each([
  ['三四五', 40],
  ['一二三四万', 0],
  ['三四口六七', 40],
  ['甲乙丙', undefined],
])('finds %s among single characters', (text, left) => {
  const { charBoxes } = speltLine('一二三四五六七八', 0, 0);
  expect(new CharLevelOcrProcessor().matchEntityBBox(text, charBoxes!)?.[0][0]).toBe(left);
});

it.skipIf(spawnSync('python3', ['--version']).status !== 0)(
  'gives the characters of a region in pixels of the whole picture',
  async () => {
    const folder = await temporaryFolder();
    const standIns = {
      numpy: 'uint8 = None\ndef fromfile(path, dtype): return path',
      cv2: 'IMREAD_COLOR = 1\nclass Image:\n  def __getitem__(self, at): return self\ndef imdecode(path, mode): return Image() if path == "a.png" else None',
      // Unless it is told otherwise, it straightens a page first.
      paddleocr:
        'class PaddleOCR:\n  def __init__(self, use_doc_unwarping=True, **options):\n    print("loading")\n    self.left = 7 if use_doc_unwarping else 0\n  def predict(self, image): return [{"rec_texts": ["张三"], "rec_scores": [0.9], "rec_polys": [[[self.left, 0], [40, 0], [40, 20], [self.left, 20]]]}]',
    };
    for (const [name, code] of Object.entries(standIns)) await writeFile(join(folder, `${name}.py`), code);
    vi.stubEnv('PYTHONPATH', folder);
    onTestFinished(() => void vi.unstubAllEnvs());
    const processor = new CharLevelOcrProcessor('python3');
    const { chars } = await processor.recognizeRegion('a.png', plainLine('张三', 100.7, 50).bbox);
    expect(chars).toMatchObject(speltLine('张三', 100, 50).charBoxes!);
    await expect(processor.recognizeRegion('b.png')).rejects.toThrow('Cannot read image: b.png');
  },
);
