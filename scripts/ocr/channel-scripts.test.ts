// The scripts of the optional components, with stand-ins for the libraries that those bring along.
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createDefaultOcrCommandRunner } from '#main/ocr/engines/command-runner.ts';
import { parseGlmOcrStdoutProtocol, parseRapidOcrStdoutProtocol } from '#main/ocr/engines/torch/channel.ts';
import { probeRapidOcrTorch } from '#main/ocr/engines/torch/probes.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';

const LIBRARIES = {
  torch: `
from types import SimpleNamespace as Bag
__version__ = "2.11.0"
cuda = Bag(is_available=lambda: True, get_device_name=lambda index: "显卡")
def set_grad_enabled(on): pass`,
  rapidocr: `
from types import SimpleNamespace as Bag
EngineType = Bag(TORCH="torch")
def RapidOCR(params):
    def read(path):
        if path == "broken": raise OSError("unreadable")
        if path == "blank": return Bag(boxes=None, txts=None, scores=None)
        return Bag(boxes=[[(0, 0), (9, 0), (9, 4), (0, 4)]], txts=["张三"], scores=[0.5])
    return read`,
  transformers: `
class Anything(dict):
    def from_pretrained(self, *_, **__): return Anything(input_ids=[[1]])
    def to(self, device): return self
    def __call__(self, **_): return self
    def post_process_object_detection(self, *_, **__): return [{"boxes": [[10, 10, 90, 60]]}]
    def apply_chat_template(self, *_, **__): return self
    def generate(self, **_): return [[1, 2]]
    def decode(self, tokens, **_): return "张三\\n"
def __getattr__(name): return Anything()`,
  // Its pictures are text files in which "#" is ink.
  PIL: `
from types import SimpleNamespace as Bag
class Picture:
    def __init__(self, rows): self.rows, self.height, self.width = rows, len(rows), len(rows[0])
    size = property(lambda self: (self.width, self.height))
    def __enter__(self): return self
    def __exit__(self, *_): pass
    def convert(self, mode): return self
    def point(self, change): return Picture([[change(grey) for grey in row] for row in self.rows])
    def crop(self, box): return Picture([row[box[0]:box[2]] for row in self.rows[box[1]:box[3]]])
    def paste(self, grey, box):
        for row in self.rows[box[1]:box[3]]: row[box[0]:box[2]] = [grey] * (box[2] - box[0])
    def getprojection(self): return [any(column) for column in zip(*self.rows)], [any(row) for row in self.rows]
    def getbbox(self):
        columns, rows = self.getprojection()
        return columns.index(1), rows.index(1), self.width - columns[::-1].index(1), self.height - rows[::-1].index(1)
def read(path):
    with open(path) as file: return Picture([[0 if sign == "#" else 255 for sign in line] for line in file.read().split("\\n")])
Image = Bag(open=read, new=lambda *_: None, alpha_composite=lambda paper, picture: picture)
ImageOps = Bag(exif_transpose=lambda picture: picture)`,
};

/** The application needs no Python, so neither do its tests. */
const python =
  spawnSync('python3', ['-c', 'import sys; print(sys.executable)']).stdout?.toString().trim() ?? '';

async function withLibraries() {
  const folder = await temporaryFolder();
  for (const [name, code] of Object.entries(LIBRARIES)) writeFileSync(join(folder, `${name}.py`), code);
  const run = (command: string, args: readonly string[]) =>
    createDefaultOcrCommandRunner().run(command, args, { env: { PYTHONPATH: folder } });
  const read = async (script: string, images: string[]) =>
    (await run(python, [join(import.meta.dirname, script), '--images', JSON.stringify(images)])).stdout;
  return { folder, run, read };
}

test.skipIf(!python)('the torch probe and the RapidOCR script answer as their readers expect', async () => {
  const { run, read } = await withLibraries();
  expect(await probeRapidOcrTorch(python, { run })).toMatchObject({ cudaAvailable: true, gpuName: '显卡' });
  const images = ['页', 'blank'];
  expect(parseRapidOcrStdoutProtocol(await read('rapidocr_torch.py', images), images)).toMatchObject([
    { image_path: '页', texts: [{ text: '张三', confidence: 0.5 }], meta: { rapidocrDevice: 'cuda' } },
    { texts: [], meta: { avg_confidence: 0 } },
  ]);
  await expect(read('rapidocr_torch.py', ['页', 'broken'])).rejects.toMatchObject({
    exitCode: 3,
    stdout: '',
  });
  await expect(read('rapidocr_torch.py', [])).rejects.toMatchObject({ exitCode: 2 });
});

test.skipIf(!python)('the GLM-OCR script gives each line once, also outside the layout', async () => {
  const { folder, read } = await withLibraries();
  const bars = [10, 40, 80];
  const lines = Array.from({ length: 100 }, (_, y) =>
    bars.some((top) => top <= y && y < top + 12) ? `${' '.repeat(10)}${'#'.repeat(80)}` : '',
  );
  const image = join(folder, 'page.txt');
  writeFileSync(image, lines.map((line) => line.padEnd(100)).join('\n'));
  const [{ texts }] = parseGlmOcrStdoutProtocol(await read('glmocr_torch.py', [image]), [image]);
  expect(texts.map(({ text, bbox }) => `${text} ${bbox[0]} ${bbox[2]}`)).toEqual([
    '张三 10,10 90,22',
    '张三 10,40 90,52',
    '张三 10,80 90,92',
  ]);
});
