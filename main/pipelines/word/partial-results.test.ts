/*
 * Drives DocxPartialResults on a fake clock with made-up findings and counts the reports that
 * reach the page callback.
 */
import { expect, test, vi } from 'vitest';
import type { ScannedDocxText } from '#main/office/reading/scanned-text.ts';
import { DocxPartialResults } from './partial-results.ts';

test('the more findings the page shows already, the more time it gets between two reports', async () => {
  vi.useFakeTimers();
  const scanned = { text: '', regions: [], lines: [] } as unknown as ScannedDocxText;
  const shown: number[] = [];
  const results = new DocxPartialResults({
    scanned,
    onPageProcessed: ({ matches }) => void shown.push(matches?.length ?? 0),
    applyWorkspaceForceSkip: () => [],
  });
  const report = (from: number, count: number) =>
    results.onRecognized({
      matches: Array.from({ length: count }, (_, index) => ({
        type: 'phone',
        original: '1',
        masked: '',
        position: { start: from + index, end: from + index + 1 },
        confidence: 1,
        meta: {},
      })),
      processedTextEnd: from,
      totalTextLength: 1_000_000,
    });
  await report(0, 10);
  vi.advanceTimersByTime(300);
  // Ten findings alone would need a pause of 205 ms. These are counted before the pause is worked
  // out, so it becomes 200 + 0.5 × 10,010 = 5205 ms, and only 300 have passed.
  await report(10, 10_000);
  expect(shown).toHaveLength(1);
  vi.advanceTimersByTime(6000);
  // Now 6300 ms lie behind the first report, more than the 5205.5 needed.
  await report(20_000, 1);
  expect(shown).toHaveLength(2);
  vi.useRealTimers();
});
