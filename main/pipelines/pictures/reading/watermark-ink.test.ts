import { createCanvas } from '@napi-rs/canvas';
import { expect, it } from 'vitest';
import type { OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import type { Point } from '#shared/geometry/boxes.ts';
import { findMarksByInk } from './watermark-ink.ts';

const SIZE = { width: 900, height: 700 };
/** Of the marks' beginnings, on no even grid. */
const PLACES: Point[] = [
  [60, 160],
  [420, 130],
  [200, 330],
  [560, 420],
  [90, 560],
];
const SLANT = -0.2;

/** Grey marks that run across black print. */
function drawPage(): Uint8Array {
  const canvas = createCanvas(SIZE.width, SIZE.height);
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, SIZE.width, SIZE.height);
  context.font = '26px "Noto Sans CJK SC", SimSun';
  context.fillStyle = '#b0b0b0';
  for (const [x, y] of PLACES) {
    context.setTransform(Math.cos(SLANT), Math.sin(SLANT), -Math.sin(SLANT), Math.cos(SLANT), x, y);
    context.fillText('仅供云禾网站展示使用', 0, 0);
  }
  context.resetTransform();
  context.fillStyle = 'black';
  for (let y = 300; y < 700; y += 50)
    context.fillText('经营范围：软件开发、技术服务、货物进出口及相关业务，凭许可证经营', 40, y);
  return canvas.toBuffer('image/png');
}

it('finds the marks of a watermark that print crosses', async () => {
  const [x, y] = PLACES[0];
  const corner = (along: number, down: number): Point => [
    x + along * Math.cos(SLANT) - down * Math.sin(SLANT),
    y + along * Math.sin(SLANT) + down * Math.cos(SLANT),
  ];
  const polygon = [corner(0, -25), corner(260, -25), corner(260, 6), corner(0, 6)];
  const line = { text: '仅供云禾网站展示使用', bbox: { polygon } } as OcrTextLine;
  const found = await findMarksByInk([{ line, centre: [x, y], read: 10 }], { ...SIZE, bytes: drawPage() }, 0);
  const isFound = ([left, low]: Point) => found.some((at) => Math.hypot(at[0] - left, at[1] - low) < 3);
  expect(PLACES.filter((place) => !isFound(place))).toEqual([]);
  expect(found).toHaveLength(PLACES.length);
});
