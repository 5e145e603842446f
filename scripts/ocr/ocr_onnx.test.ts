/*
 * Checks the text reader against pictures drawn for each case, whose characters and ink positions
 * are known exactly. One engine is created before the tests and shared by them, and the pictures
 * pass through files in a temporary folder that is removed at the end. A typical case draws lines,
 * distorts or covers them, saves the picture and compares the text, the order or the boxes with
 * what was drawn. The rules for numbers and for dropped spaces are tested directly on made-up
 * spans, and the last test runs the command as a process of its own.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { entryFile } from '#main/base/app-entry.ts';
import { runProcess } from '#main/base/child-process.ts';
import { findOcrModelFolder } from '#main/base/ocr-models.ts';
import { prepareImageForOcr } from '#main/ocr/runner/image-preparation.ts';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { OnnxOcrEngine } from './lib/onnx/engine.ts';
import { withPlainNumbers } from './lib/onnx/line-decoding.ts';
import { insertDroppedSpaces } from './lib/onnx/line-geometry.ts';

/**
 * The tests need the models on the machine; the `!` only quiets the type checker.
 */
const MODELS = findOcrModelFolder()!;
const folder = mkdtempSync(join(tmpdir(), 'ocr-script-'));
/**
 * Shared by all tests, because it is created once, in `beforeAll`.
 */
let engine: OnnxOcrEngine;
beforeAll(async () => {
  engine = await OnnxOcrEngine.create(MODELS);
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Without a name each call overwrites the picture before, so a picture must be read before the
 * next one is saved. The default name also takes a path beyond ASCII through the engine.
 */
function saved(bytes: Buffer | string, name = '扫描件.png'): string {
  writeFileSync(join(folder, name), bytes);
  return join(folder, name);
}

/**
 * Text with digits, a long number and a wide gap, used again by several tests below.
 */
const TEXTS = ['原告张三丰，1985年3月12日出生于杭州', '证件330106198503124517电话', '甲方李四   乙方王小明'];
const page = drawTextPicture(
  { width: 720, height: 230 },
  TEXTS.map((text, row) => ({ text, x: 30, y: 60 + row * 60 })),
);
/**
 * For comparisons in which spacing and width do not matter: NFKC makes a full-width colon or digit
 * equal to the plain one.
 */
const compact = (texts: string[]) => texts.join('').replace(/\s/g, '').normalize('NFKC');

test('every character box covers the ink of its character and little else', async () => {
  const { texts } = await engine.recognizeImage(saved(page.png), { charBoxes: true });
  // Boxes of spaces are left out, so that the rest can be matched by index with the drawn
  // characters.
  const boxes = texts.flatMap((line) => line.charBoxes!).filter(({ char }) => char.trim());
  // Must hold first: one character too many or too few would pair every later box with the wrong
  // ink.
  expect(compact(boxes.map(({ char }) => char))).toBe(compact(TEXTS));
  for (const [index, ink] of page.characters.flat().entries()) {
    const [[left, top], , [right, bottom]] = boxes[index].bbox;
    // How far the ink sticks out on its worst side; negative when the box covers it with room to
    // spare.
    const uncovered = Math.max(
      left - ink.x,
      ink.x + ink.width - right,
      top - ink.y,
      ink.y + ink.height - bottom,
    );
    expect(uncovered, ink.char).toBeLessThan(4);
    // Guards the other way: a box as wide as the line would cover the ink too.
    expect(right - left, ink.char).toBeLessThan(56);
  }
});

test('a form in blurred type of seven pixels is read once more, with fewer of them', async () => {
  const lines = [
    '经营者名称：柳州清泉食品有限公司',
    '统一社会信用代码：91450200MA5K2X7T3D',
    '法定代表人（负责人）：孙红雷',
    '住所：柳州市鱼峰区银杏路18号2栋301室',
    '联系电话：13877214590',
    '日常监督管理人员：周晓芸、李文博',
  ];
  const drawn = lines.map((text, row) => ({ text, x: 30, y: 60 + row * 60 }));
  const { png } = drawTextPicture({ width: 800, height: 420 }, drawn);
  const photo = await sharp(png).resize(175).jpeg().toBuffer();
  const { path } = await prepareImageForOcr(saved(photo), join(folder, 'prepared.png'), 0, 0);
  const { texts } = await engine.recognizeImage(path);
  // Only a part of the address has to be right; the other lines may contain misreadings.
  expect(compact(texts.map(({ text }) => text))).toContain('鱼峰区银杏路18号2栋301室');
});

// The text, the character whose box is checked, and the rare one beside it. The rare one stands
// before its neighbour in the first case and after it in the second, so the box has to reach out
// to either side.
test.each([
  ['开票人：禤芳', '芳', '禤'],
  ['姓名：王赟 性别：女', '王', '赟'],
])(
  'the mark on a name reaches over a rare character that the model leaves out: %s',
  async (text, read, rare) => {
    const { png, characters } = drawTextPicture({ width: 720, height: 120 }, [{ text, x: 30, y: 60 }]);
    const { texts } = await engine.recognizeImage(saved(png), { charBoxes: true });
    // The case rests on this gap: a model that learns the character fails here and needs another
    // one.
    expect(texts[0].text).not.toContain(rare);
    const { x, width } = boundsOfPoints(texts[0].charBoxes!.find(({ char }) => char === read)!.bbox);
    const ink = characters[0].find(({ char }) => char === rare)!;
    // The neighbour's box must span the ink of the rare character from end to end, with a pixel of
    // tolerance.
    expect(x).toBeLessThan(ink.x + 1);
    expect(x + width).toBeGreaterThan(ink.x + ink.width - 1);
  },
);

// A θ between digits turns into a zero, but stays where it is a symbol. A bracket that is never
// closed becomes a bar, while a closed pair stays as it is.
test.each([
  ['电话139７θ８46215', '电话139７0８46215'],
  ['夹角θ为2θ', '夹角θ为2θ'],
  ['[21.50', '|21.50'],
  ['[21]', '[21]'],
])('a number is read without what its form adds: %s', (read, text) => {
  // Each character takes one position of its own, as the rule looks at the neighbours in the text.
  const spans = [...read].map((char, at) => ({ char, first: at, last: at }));
  expect(
    withPlainNumbers(spans)
      .map(({ char }) => char)
      .join(''),
  ).toBe(text);
});

test('lines that sag on a creased sheet are read, and their characters found', async () => {
  const rows = [
    '出借人周晓芸与借款人孙红梅经协商一致，达成本协议。',
    '借款人孙红梅住柳州市鱼峰区银杏路18号2栋301室。',
  ];
  const lines = rows.map((text, row) => ({ text, x: 40, y: 60 + 60 * row }));
  const size = { width: 940, height: 240 };
  const { png, characters } = drawTextPicture(size, lines);
  // The index arithmetic below counts on one byte a pixel.
  const flat = await sharp(png).greyscale().raw().toBuffer();
  // Half a sine wave: nothing at both edges, 50 pixels down in the middle at x = 470.
  const sagAt = (x: number) => Math.round(50 * Math.sin((Math.PI * x) / size.width));
  // Each pixel takes its value from `sagAt` rows higher in the same column, which moves the column
  // down. Where that lies above the picture, it is white paper.
  const sagging = flat.map((_, at) => {
    const from = at - size.width * sagAt(at % size.width);
    return from < 0 ? 255 : flat[from];
  });
  const photo = sharp(sagging, { raw: { ...size, channels: 1 } }).png();
  const { texts } = await engine.recognizeImage(saved(await photo.toBuffer()), { charBoxes: true });
  expect(compact(texts.map(({ text }) => text))).toBe(compact(rows));
  // The sixteenth character of the second line, well inside the sagging part.
  const { x, y, width, height } = characters[1][15];
  const box = boundsOfPoints(texts[1].charBoxes![15].bbox);
  expect(Math.abs(box.x + box.width / 2 - x - width / 2)).toBeLessThan(8);
  // The drawn position is that of the flat sheet, so the sag at this column is added before
  // comparing.
  expect(Math.abs(box.y + box.height / 2 - y - height / 2 - sagAt(x))).toBeLessThan(8);
});

test('boxes painted over lines leave no trace of their strokes', async () => {
  const size = 64;
  // Baseline positions and type grow with `size`: the rows stand at 128, 224 and 320.
  const lines = TEXTS.map((text, row) => ({ text, x: size, y: size * (2 + 1.5 * row), size }));
  const { png } = drawTextPicture({ width: 24 * size, height: 7 * size }, lines);
  const { texts } = await engine.recognizeImage(saved(png), { charBoxes: true });
  const canvas = createCanvas(24 * size, 7 * size);
  const context = canvas.getContext('2d');
  context.drawImage(await loadImage(png), 0, 0);
  context.fillStyle = 'white';
  // Paints over just what the engine reports, as a redaction would.
  for (const { bbox } of texts.flatMap((line) => line.charBoxes!)) {
    const { x, y, width, height } = boundsOfPoints(bbox);
    context.fillRect(x, y, width, height);
  }
  const { channels } = await sharp(canvas.toBuffer('image/png')).stats();
  // The darkest pixel left on the page. One stroke sticking out of its box would pull it far below
  // 200.
  expect(channels[0].min).toBeGreaterThan(200);
});

test('small print in narrow cells is read without the rules around it', async () => {
  const cell = { width: 65, height: 20 };
  const values = ['必修', '限选', '良好', '合格', '优秀', '2018-03'];
  // Each row starts one value later than the row above, so that a cell read in the wrong place
  // shows up in the order.
  const lines = Array.from({ length: 36 }, (_, at) => ({
    text: values[(at + Math.floor(at / 6)) % 6],
    x: 23 + cell.width * (at % 6),
    y: 34 + cell.height * Math.floor(at / 6),
    size: 12,
  }));
  const { png } = drawTextPicture({ width: 600, height: 200 }, lines);
  const canvas = createCanvas(600, 200);
  const context = canvas.getContext('2d');
  context.drawImage(await loadImage(png), 0, 0);
  // Seven rules each way, one pixel thick, around six by six cells. The type of 12 pixels has only
  // 20 from rule to rule.
  for (let at = 0; at <= 6; at++) {
    context.fillRect(20, 20 + cell.height * at, 6 * cell.width, 1);
    context.fillRect(20 + cell.width * at, 20, 1, 6 * cell.height);
  }
  const { texts } = await engine.recognizeImage(saved(canvas.toBuffer('image/png')));
  // Exact, cell by cell and row after row: a rule read as a stroke, or two cells run together,
  // fails.
  expect(texts.map(({ text }) => text)).toEqual(lines.map(({ text }) => text));
});

test('a digit or a character alone with its mark is read upright, and its own box covers it', async () => {
  const size = 44;
  const ends = ['8。', '6。', '强。', '78。'];
  // Each short end follows a full line, so the odd rows are the short ones that are compared
  // below.
  const rows = ends.flatMap((end) => ['被告欧阳建国，公民身份号码45010319880506123', end]);
  const lines = rows.map((text, row) => ({ text, x: 2 * size, y: size * 1.7 * (row + 1.5), size }));
  const drawn = drawTextPicture({ width: 27 * size, height: 1.7 * size * (rows.length + 2) }, lines);
  const { texts } = await engine.recognizeImage(saved(drawn.png), { charBoxes: true });
  expect(texts.map(({ text }) => text).filter((_, row) => row % 2 === 1)).toEqual(ends);
  for (const [row, { charBoxes = [] }] of texts.entries()) {
    // The last but one: in the short rows it is the character before the full stop.
    const last = drawn.characters[row].at(-2)!;
    const [, [right]] = charBoxes.at(-2)!.bbox;
    // Checks the right side only, where the mark follows: the ink may pass the box by less than
    // two pixels.
    expect(last.x + last.width - right, rows[row]).toBeLessThan(2);
  }
});

// `starts` names the corner of the page at which the text begins, 0 for left or top and 1 for
// right or bottom. A quarter turn clockwise takes the top left corner to the top right, hence [1,
// 0].
test.each([
  { angle: 4, starts: [0, 0] },
  { angle: 90, starts: [1, 0] },
  { angle: 180, starts: [1, 1] },
  { angle: 270, starts: [0, 1] },
])('a page turned by $angle degrees is read in its own order', async ({ angle, starts }) => {
  const { data, info } = await sharp(page.png)
    .rotate(angle, { background: 'white' })
    .toBuffer({ resolveWithObject: true });
  const { texts } = await engine.recognizeImage(saved(data), { charBoxes: true });
  expect(compact(texts.map(({ text }) => text))).toBe(compact(TEXTS));
  // The first corner belongs to the text, not to the picture: on a page upside down it lies at the
  // bottom right.
  const [x, y] = texts[0].charBoxes![0].bbox[0];
  // Rounding the share of width and height tells which half of the page the corner is in.
  expect([Math.round(x / info.width), Math.round(y / info.height)]).toEqual(starts);
});

// The confidences have to agree as well, so the turned page must reach the model as the same
// pixels.
test('a page on its head is read like the upright one', async () => {
  const read = async (angle: number) => {
    const turned = await sharp(page.png).rotate(angle).toBuffer();
    return (await engine.recognizeImage(saved(turned))).texts.map(({ text, confidence }) => [
      text,
      confidence,
    ]);
  };
  expect(await read(180)).toEqual(await read(0));
});

test.each(['askew', 'under a watermark'])('a page %s loses no line', async (how) => {
  const lines = [
    '住址广西南宁市青秀区民族大道',
    '131号3栋502室，电话13766554433',
    '公民身份号码450103198805061237',
  ];
  const size = { width: 1000, height: 560 };
  const { png } = drawTextPicture(
    size,
    lines.map((text, row) => ({ text, x: 60, y: 150 + row * 110, size: 36 })),
  );
  const words = '仅供办理银行贷款使用他用无效';
  // Larger than the page: turned by 30 degrees it measures about 1503 each way, so the cut-out
  // below lies inside it.
  const watermark = drawTextPicture(
    { width: 1100, height: 1100 },
    Array.from({ length: 8 }, (_, row) => ({ text: words, x: 260, y: 130 + row * 120, size: 36 })),
  );
  // Black turns to a grey of 127 and white stays nearly white. Multiplied with the page, the
  // watermark thus darkens the paper but does not hide the print.
  const across = await sharp(watermark.png)
    .linear(0.5, 127)
    .rotate(-30, { background: 'white' })
    .extract({ left: 250, top: 450, ...size })
    .toBuffer();
  const picture =
    how === 'askew'
      ? sharp(png).rotate(40, { background: 'white' })
      : sharp(png).composite([{ input: across, blend: 'multiply' }]);
  const { texts } = await engine.recognizeImage(saved(await picture.toBuffer()));
  // The lines must follow one another unbroken. Words of the watermark may come before or after
  // them, not between.
  expect(compact(texts.map(({ text }) => text))).toContain(compact(lines));
});

// The shift puts the strokes of the seal over other parts of the name.
test.each([0, 45])('a firm is read through the words of a seal over its name', async (shift) => {
  const firm = '广西云岭新禾物流有限公司';
  const page = drawTextPicture({ width: 760, height: 420 }, [{ text: firm, x: 150, y: 220, size: 34 }]);
  const seal = drawTextPicture({ width: 760, height: 420 }, [
    { text: '财务专', x: 300 + shift, y: 235, size: 64 },
  ]);
  // Black becomes the red (216, 40, 47) and white stays almost white, so multiplying leaves black
  // print visible under the seal.
  const red = await sharp(seal.png).linear([0.15, 0.85, 0.85], [216, 40, 47]).removeAlpha().toBuffer();
  const picture = sharp(page.png).composite([{ input: red, blend: 'multiply' }]);
  const { texts } = await engine.recognizeImage(saved(await picture.png().toBuffer()));
  // The name must be a line of its own, without characters of the seal in it; the seal may give
  // further lines.
  expect(texts.map(({ text }) => text)).toContain(firm);
});

test('a name that is itself a pale red stamp is read behind its black label', async () => {
  const size = { width: 560, height: 160 };
  const label = drawTextPicture(size, [{ text: '法定代表人：', x: 50, y: 90 }]);
  const name = drawTextPicture(size, [{ text: '王建国', x: 242, y: 92 + 2 / 3, size: 40 }]);
  // The blur spreads the strokes into the paper, so once coloured they come out paler than a clean
  // stamp.
  const pale = await sharp(name.png).removeAlpha().blur(3.5).png().toBuffer();
  const red = await sharp(pale).linear([0.05, 1, 1], [242, 0, 0]).png().toBuffer();
  const picture = sharp(label.png).composite([{ input: red, blend: 'multiply' }]);
  const { texts } = await engine.recognizeImage(saved(await picture.png().toBuffer()));
  // Label and name must come as one line, with nothing else beside it.
  expect(texts.map(({ text }) => text)).toEqual(['法定代表人：王建国']);
});

// The gutter is measured in characters. At 0.7 it is narrower than one character, so the columns
// are easily taken for one wide line.
test.each([0.7, 1, 1.4])('columns %d characters apart are read one after the other', async (gutter) => {
  const size = 26;
  const left = [
    '被告欧阳建国，男，汉族人',
    '公民身份号码45010319880',
    '5061237，住广西南宁市青',
    '秀区民族大道一百三十号。',
  ];
  const right = [
    '原告李敏霞诉称，双方在二',
    '月签订了借款合同，约定期',
    '限为一年，到期以后被告没',
    '有归还，原告多次催要无果',
  ];
  // A line is twelve characters wide, with a tenth to spare. At a gutter of 1 the right column
  // starts 13.1 characters after the left, at about x = 401.
  const columns = [left, right].map((lines, column) =>
    lines.map((text, row) => ({ text, x: 60 + column * (12.1 + gutter) * size, y: 90 + 42 * row, size })),
  );
  const { png } = drawTextPicture({ width: 850, height: 300 }, columns.flat());
  const { texts } = await engine.recognizeImage(saved(png), { charBoxes: true });
  // The whole left column comes first. Lines joined across the gutter would give four results
  // instead of eight.
  expect(texts.map(({ text }) => compact([text]))).toEqual(
    [...left, ...right].map((text) => compact([text])),
  );
  // Cutting a line at the gutter must cut its boxes as well: they spell exactly the text of their
  // own line.
  for (const { text, charBoxes = [] } of texts) expect(charBoxes.map(({ char }) => char).join('')).toBe(text);
});

test('no line is lost where all are tiny, as in a picture of two screens', async () => {
  const lines = Array.from({ length: 12 }, (_, row) => ({
    text: TEXTS[0],
    x: 60,
    y: 60 + 40 * row,
    size: 8,
  }));
  const { png } = drawTextPicture({ width: 2200, height: 600 }, lines);
  const { texts } = await engine.recognizeImage(saved(png));
  // Only the count matters here; type of 8 pixels may be misread.
  expect(texts).toHaveLength(lines.length);
});

test('of a long screenshot a line in two slices comes once, and the same name elsewhere stays', async () => {
  // Two at one height, one 85 pixels below and one far down. All have the same text, so whoever
  // drops repeats by text alone loses some of them.
  const places = [
    [20, 2975],
    [330, 2975],
    [20, 3060],
    [20, 4050],
  ];
  const lines = places.map(([x, y]) => ({ text: '联系人张三丰', x, y, size: 36 }));
  const { texts } = await engine.recognizeImage(
    saved(drawTextPicture({ width: 600, height: 4100 }, lines).png),
  );
  expect(texts.map(({ text }) => text)).toEqual(lines.map(({ text }) => text));
  // The last box must be measured from the top of the whole picture, not from that of a slice.
  expect(Math.abs(texts[3].bbox[2][1] - 4055)).toBeLessThan(15);
});

test.each([
  ['AB12', 'AB 12'],
  ['1234', '1234'],
  ['甲乙AB', '甲乙AB'],
])('a gap in the middle of %s gives %s', (text, expected) => {
  // Ink in all columns but 40 to 59, which are blank.
  const profile = new Float32Array(100).fill(9).fill(0, 40, 60);
  // At ten columns a frame, the second character stands at 20 and the third at 60, so the blank
  // stretch lies between them in each case.
  const spans = [...text].map((char, index) => ({
    char,
    first: [0, 2, 6, 8][index],
    last: [0, 2, 6, 8][index],
  }));
  // The same gap gives a space between letters and digits, but none inside a number or next to
  // Chinese characters.
  const spaced = insertDroppedSpaces(spans, { profile, height: 30, frameWidth: 10 });
  expect(spaced.map(({ char }) => char).join('')).toBe(expected);
});

// A row with one entry must come back unchanged, as `expected` then falls back to the text itself.
test.each([
  ['于海波 王小明 李 强 陈国华 赵文静'],
  ['118.320755 1 118.32'],
  ['2031-05-12 13:10:57'],
  // Set wide throughout, and narrow characters between others.
  ['合 同 协 议 书', '合同协议书'],
  ['出席会议者：王 芳、李 明', '出席会议者：王芳、李明'],
  ['四月十日日用品目录中的小口径水管'],
  ['证件110111198111111117'],
])('gaps on the paper are gaps in the text: %s', async (text, expected = text) => {
  const { png } = drawTextPicture({ width: 900, height: 120 }, [{ text, x: 30, y: 60 }]);
  const { texts } = await engine.recognizeImage(saved(png));
  // Joined without a separator, so a line that is split at a gap loses its space and fails.
  expect(texts.map((line) => line.text).join('')).toBe(expected);
});

test('the command answers a list image by image, and refuses what it cannot use', async () => {
  // Answers the exit code and the parsed output; a run that prints nothing gives null.
  const run = async (...args: string[]) => {
    const { exitCode, stdout } = await runProcess(process.execPath, [
      entryFile('scripts/ocr/ocr_onnx'),
      ...args,
    ]);
    return [exitCode, JSON.parse(stdout.toString() || 'null')];
  };
  // The first file exists but has no bytes, so it fails when it is read as an image.
  const images = [saved('', 'empty.png'), saved(page.png)];
  // One unreadable image fails only its own entry: the next is still read, and the exit code stays
  // 0.
  expect(await run('--images', JSON.stringify(images), '--model-dir', MODELS)).toMatchObject([
    0,
    [{ success: false, error: `无法读取图片: ${images[0]}` }, { success: true }],
  ]);
  // The folder exists but holds no models, which ends the whole run with code 1 and an error as
  // JSON.
  expect(await run(images[1], '--model-dir', folder)).toMatchObject([
    1,
    { error: `ONNX 模型目录无效: ${folder}` },
  ]);
  // Without a model folder the call itself is wrong: code 2, and nothing on stdout.
  expect(await run(images[1])).toEqual([2, null]);
});
