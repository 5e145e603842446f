import { expect, test } from 'vitest';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { alignToPrint } from './layer-alignment.ts';

const TEXT = '身份证号码450103198805061237，电话13766554433';
const HEIGHT = 24;
/** Of a character in the print, in pixels. */
const widthOf = (character: string) => (/\d/.test(character) ? 13 : 24);
const WIDTH = [...TEXT].reduce((sum, character) => sum + widthOf(character), 0);

/** Each character is a black box with a blank column on both sides. */
function print(): Uint8Array {
  const greys = new Uint8Array(WIDTH * HEIGHT).fill(255);
  let left = 0;
  for (const character of TEXT) {
    const width = widthOf(character);
    for (let y = 2; y < HEIGHT - 2; y++) greys.fill(0, y * WIDTH + left + 1, y * WIDTH + left + width - 1);
    left += width;
  }
  return greys;
}

test.each([
  ['half as wide as the others', (character: string) => (/\d/.test(character) ? 12 : 24)],
  ['as wide as the others', () => 24],
  ['of unknown width', undefined],
])('digits that a layer has %s are found where they are printed', (_, advanceOf) => {
  const bbox = { x: 0, y: 0, width: WIDTH / 2, height: HEIGHT / 2 };
  const block: PdfTextBlock = { text: TEXT, ...bbox, pageNumber: 1 };
  if (advanceOf) block.advances = [...TEXT].map(advanceOf);
  const region = { left: 0, top: 0, width: WIDTH, height: HEIGHT, greys: print(), scale: 2 };
  const { charBoxes = [] } = alignToPrint({ text: TEXT, bbox, block }, region);
  const [first, last] = [TEXT.indexOf('4'), TEXT.indexOf('，') - 1].map((at) =>
    boundsOfPoints(charBoxes[at].bbox),
  );
  const printed = { from: (5 * 24) / 2, to: (5 * 24 + 18 * 13) / 2 };
  expect(first.x).toBeLessThanOrEqual(printed.from);
  expect(first.x).toBeGreaterThan(printed.from - 4);
  expect(last.x + last.width).toBeGreaterThanOrEqual(printed.to);
  expect(last.x + last.width).toBeLessThan(printed.to + 4);
});
