import { afterEach, expect, test, vi } from 'vitest';
import { entryFile } from '#main/base/app-entry.ts';
import { runProcess } from '#main/base/child-process.ts';
import { decodeRgb } from '#main/visual/pixels.ts';
import type { ScriptSeal } from '#main/visual/seals/seal-script.ts';
import { shareWithin } from '#shared/geometry/box-math.ts';
import { type Draw, drawSheet, seal } from '#tests/helpers/visual-marks.ts';
import { detectSeals, mergeSameSealFragments } from './lib/seals/detect-seals.ts';

const ROUND = { x: 700, y: 1200, width: 250, height: 250 };
const OVAL = { x: 200, y: 300, width: 260, height: 170 };

const sealsOf = async (...marks: Draw[]) => detectSeals(await decodeRgb(await drawSheet(marks)));

afterEach(() => vi.unstubAllEnvs());

test('a round blue seal and an oval red one are each found once and whole', async () => {
  const [round, oval, ...others] = (await sealsOf(seal(ROUND, '#2840c0'), seal(OVAL))).sort(
    (a, b) => b.y - a.y,
  );
  expect([round, oval, others]).toMatchObject([{ color: 'blue', method: 'hough' }, { color: 'red' }, []]);
  expect(shareWithin(ROUND, round)).toBe(1);
  expect(shareWithin(OVAL, oval)).toBeGreaterThan(0.98);
});

test('a seal that no circle fits is found by its colour', async () => {
  vi.stubEnv('SEAL_HOUGH_VOTE_THRESHOLD', '9999');
  const seals = await sealsOf(seal(OVAL));
  expect(seals).toMatchObject([{ method: 'color_seg', shape: 'ellipse' }]);
  expect(shareWithin(OVAL, seals[0])).toBe(1);
});

test('a red rule, a black seal and a solid logo are no seals', async () => {
  const print: Draw = (context) => {
    context.fillStyle = '#d8262c';
    context.fillRect(100, 260, 1040, 5);
    context.arc(300, 800, 90, 0, 2 * Math.PI);
    context.fill();
  };
  expect(await sealsOf(print, seal(ROUND, '#222'))).toEqual([]);
});

test('a printed emblem goes, unless that filter is off', async () => {
  const emblem: Draw = (context) => {
    Object.assign(context, { strokeStyle: '#d8262c', lineWidth: 28 });
    context.arc(600, 400, 100, 0, 2 * Math.PI);
    context.stroke();
  };
  expect(await sealsOf(emblem)).toEqual([]);
  vi.stubEnv('SEAL_EMBLEM_FILL_MAX', '0');
  expect(await sealsOf(emblem)).toHaveLength(1);
});

test('fragments of one seal are joined, and two seals side by side are not', () => {
  const at = (x: number, y: number, confidence = 0.7) =>
    ({ x, y, width: 100, height: 100, confidence, color: 'red' }) as ScriptSeal;
  expect(mergeSameSealFragments([at(0, 0), at(105, 0)])).toHaveLength(2);
  expect(mergeSameSealFragments([at(0, 0), at(90, 90), at(90, 0, 0.8), at(900, 0)])).toMatchObject([
    { x: 0, y: 0, width: 190, height: 190, confidence: 0.8, shape: 'circle' },
    { x: 900 },
  ]);
});

test.each([
  { args: [], exitCode: 2, says: '必须提供 image_path' },
  { args: ['--batch-manifest', '没有.json'], exitCode: 1, says: '"success":false' },
  { args: [import.meta.filename], exitCode: 0, says: '无法读取图片' },
])('the command line ends with $exitCode: $says', async ({ args, exitCode, says }) => {
  const result = await runProcess(process.execPath, [entryFile('scripts/ocr/seal_detector'), ...args]);
  expect(result.exitCode).toBe(exitCode);
  expect(`${result.stdout}${result.stderr}`).toContain(says);
});
