import { expect, it } from 'vitest';
import { analysePages, drawChinese, makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';

const SIZE = 10;

/** Draws each text by itself, and answers what the rows are read as. */
async function read(draw: (tools: PdfTools) => void): Promise<string[]> {
  const [{ items }] = await analysePages(await makePdf(draw));
  const rows = new Map<number, string>();
  for (const { str, transform, startsCell } of items) {
    const row = rows.get(transform[5]);
    rows.set(transform[5], row === undefined ? str : `${row}${startsCell ? ' | ' : ' '}${str}`);
  }
  return [...rows.values()];
}

/** The first text of each row ends, and the second begins, at the border of their cells. */
function drawCells({ page, latin }: PdfTools, rows: readonly string[][], gap: number): void {
  for (const [index, [left, right]] of rows.entries()) {
    const y = 700 - 15 * index;
    page.drawText(left, { x: 200 - gap - latin.widthOfTextAtSize(left, SIZE), y, size: SIZE, font: latin });
    page.drawText(right, { x: 200, y, size: SIZE, font: latin });
  }
}

it.each([
  [
    2,
    [
      ['4,454', '0'],
      ['226', '200'],
      ['1,296', '100'],
    ],
  ],
  [
    0,
    [
      ['3101121991051428', '6217033120832896251'],
      ['5101071958110515', '6231609489273552464'],
      ['4403051968022835', '6271881854529019780'],
    ],
  ],
  [
    -15,
    [
      ['Northgate Logistics Inc', 'Pierre Duval'],
      ['Shenzhen Weiguang Tech', 'David Chen'],
      ['Suzhou Henglan Precision', 'Amelia Hart'],
    ],
  ],
])('cells that stand %d points apart are two texts', async (gap, rows) => {
  expect(await read((tools) => drawCells(tools, rows, gap))).toEqual(rows.map((row) => row.join(' | ')));
});

/** One behind the other, as running text goes on. */
function drawPieces({ page, latin }: PdfTools, pieces: readonly string[], gap: number, y: number): void {
  let x = 50;
  for (const text of pieces) {
    page.drawText(text, { x, y, size: SIZE, font: latin });
    x += latin.widthOfTextAtSize(text, SIZE) + gap;
  }
}

it('a text that is drawn piece by piece stays whole', async () => {
  const lines = ['138 0013 8000', '139 0013 8001', '137 0013 8002'];
  const labelled = lines.map((line) => `Tel.: ${line}`);
  const words = ['The party of the first part', 'shall pay to the other one', 'all that is due on 2 May'];
  const readLines = (texts: string[], split: string, gap: number) =>
    read((tools) => {
      for (const [index, text] of texts.entries())
        drawPieces(tools, text.split(split), gap, 700 - 15 * index);
    });
  expect(await readLines(lines, ' ', 3)).toEqual(lines);
  expect(await readLines(labelled, ' ', 3)).toEqual(labelled);
  expect(await readLines(words, ' ', 3)).toEqual(words);
  expect(await readLines(['13800138000', '13900138001', '13700138002'], '', 0)).toEqual([
    '13800138000',
    '13900138001',
    '13700138002',
  ]);
});

it.each([[['12 个月', '24 个月', '36 个月']], [['中山路 79 号', '建国路 12 号', '新华路 88 号']]])(
  'a text of a list stays whole, though its scripts are drawn one by one: %j',
  async (texts) => {
    const rows = await read((tools) => {
      for (const [index, text] of texts.entries()) {
        const place = { y: 700 - 15 * index, size: SIZE };
        drawChinese(tools, '韦江南', { x: 50, ...place });
        let x = 150;
        for (const part of text.split(' ')) {
          drawChinese(tools, part, { x, ...place });
          x += SIZE * part.length + 2;
        }
      }
    });
    expect(rows.join()).not.toContain('|');
  },
);

it('a sum ends at the border where the name in the next cell begins', async () => {
  const texts = [
    ['487.07', '秦平'],
    ['557.81', '赵勇平'],
    ['276.31', '余国'],
  ];
  const rows = await read((tools) => {
    for (const [index, [sum, name]] of texts.entries()) {
      const place = { y: 700 - 15 * index, size: SIZE };
      drawChinese(tools, '转账', { x: 50, ...place });
      drawChinese(tools, sum, { x: 198 - SIZE * sum.length, ...place });
      drawChinese(tools, name, { x: 200, ...place });
    }
  });
  expect(rows).toEqual(texts.map((row) => `转账 ${row.join(' | ')}`));
});
