/*
 * Runs the detector on drawn sheets, first with its own script and then with small scripts that
 * fail or hang. Temporary files are led into a folder of the test's own, which is searched after
 * each test for leftovers. Together the tests fix what a caller sees: matches, the order of
 * progress reports, and error codes.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { shareWithin } from '#shared/geometry/box-math.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { type Draw, drawSheet, seal } from '#tests/helpers/visual-marks.ts';
import { SealDetector, type SealPage } from './seal-detector.ts';

const SIZE = { width: 620, height: 877 };
/**
 * Begins below 65 % of the height (570), where the search by pixels starts; HIGH ends far above
 * it.
 */
const LOW = { x: 400, y: 650, width: 125, height: 125 };
const HIGH = { x: 100, y: 100, width: 125, height: 125 };

let temporary: string;
beforeEach(async () => {
  temporary = await temporaryFolder();
  vi.stubEnv('TMPDIR', temporary);
  vi.stubEnv('TEMP', temporary);
});
// Holds after failure, stall and cancelling too: no working folder may remain.
afterEach(() => {
  vi.unstubAllEnvs();
  expect(readdirSync(temporary).filter((name) => name.startsWith('tavrin-work-'))).toEqual([]);
});

async function page(pageNumber: number, ...marks: Draw[]): Promise<SealPage> {
  return { pageNumber, buffer: await drawSheet(marks, SIZE), ...SIZE };
}

/**
 * The script's name lacks the prefix searched for above, so it doesn't count as a leftover.
 */
function withScript(code: string, stallMs = 30_000): SealDetector {
  const path = join(temporary, 'stand-in.cjs');
  writeFileSync(path, code);
  return new SealDetector({ path, stallMs });
}

test('the script finds a seal, which leaves in points', async () => {
  const [match, ...others] = await new SealDetector().detectHoughSeals(await page(3, seal(HIGH)), 144);
  expect(others).toEqual([]);
  expect(match).toMatchObject({
    type: 'seal',
    pageNumber: 3,
    meta: { sealColor: 'red', sealShape: 'circle' },
  });
  // At 144 dpi two pixels make a point, so the seal from 100 to 225 lies at 50 to 112.5. The match
  // must hold it with less than 23 points to spare.
  expect(shareWithin({ x: 50, y: 50, width: 62, height: 62 }, match.meta.bbox!)).toBe(1);
  expect(match.meta.bbox!.width).toBeLessThan(85);
});

test('a batch goes in groups, skips pages without ink and counts on across the groups', async () => {
  const stamped = await page(0, seal(HIGH));
  const pages = [
    await page(1),
    ...[2, 3, 4, 5, 6, 7, 8, 9, 10].map((pageNumber) => ({ ...stamped, pageNumber })),
  ];
  const [progress, completed] = [[] as string[], [] as string[]];
  // The total given is too low on purpose for nine stamped pages: the expected total rises with
  // the count, to 9/9 and not 9/5. The blank page is not counted, but is still reported as
  // complete, with no matches.
  const matches = await new SealDetector().detectSealsBatch(pages, 72, {
    totalPages: 5,
    onProgress: (pageNumber, done, total) => progress.push(`${pageNumber}: ${done}/${total}`),
    onPageComplete: (pageNumber, found) => completed.push(`${pageNumber}: ${found.length}`),
  });
  expect(matches.map(({ pageNumber }) => pageNumber)).toEqual([2, 3, 4, 5, 6, 7, 8, 9, 10]);
  expect(progress.slice(-2)).toEqual(['9: 8/8', '10: 9/9']);
  expect(completed.slice(0, 2)).toEqual(['1: 0', '2: 1']);
});

test('when the script fails, a single page fails and a batch falls back on the pixels of the lower part', async () => {
  const detector = withScript('process.exit(1)');
  const pages = [await page(1, seal(LOW)), await page(2, seal(HIGH))];
  await expect(detector.detectHoughSeals(pages[0])).rejects.toMatchObject({ code: 'SEAL_CHECK_FAILED' });
  const searched: boolean[] = [];
  const matches = await detector.detectSealsBatch(pages, 72, {
    onPageComplete: (_page, _matches, isSearched) => searched.push(isSearched),
  });
  // The third argument is false for both pages, also for the one where the pixels gave a match.
  expect(searched).toEqual([false, false]);
  expect(matches).toMatchObject([{ pageNumber: 1, confidence: 0.65, meta: { method: 'pixel_fallback' } }]);
  expect(shareWithin(LOW, matches[0].meta.bbox!)).toBe(1);
});

test('a script that only repeats itself has stalled, and one that runs can be cancelled', async () => {
  // The same report comes every 20 ms, so about 15 arrive within the 300 ms allowed. Output alone
  // must not put off the stall.
  const repeating = `setInterval(() => console.error('SEAL_BATCH_PROGRESS {"pageNumber":1,"processed":1,"total":1}'), 20)`;
  const pages = [await page(1, seal(LOW))];
  await expect(withScript(repeating, 300).detectSealsBatch(pages)).rejects.toMatchObject({
    code: 'SEAL_BATCH_STALLED',
  });
  const cancel = new AbortController();
  // Aborting from the first report makes sure that the script is already running; the default of
  // 30 seconds keeps a stall from coming first.
  const options = { cancelSignal: cancel.signal, onProgress: () => cancel.abort() };
  await expect(withScript(repeating).detectSealsBatch(pages, 150, options)).rejects.toMatchObject({
    code: 'TASK_CANCELLED',
  });
});
