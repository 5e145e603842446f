/*
 * Runs the recognition core against stub strategies, without real detection rules. The first test
 * counts how often the strategy is entered, to tell a request cancelled beforehand from one
 * cancelled while it is being read. The second swaps in a language adapter and checks both ends of
 * the path: what the strategy receives and what the caller gets back.
 */
import { expect, test, vi } from 'vitest';
import { type LanguageAdapter, TextRecognitionCore } from './recognition-core.ts';
import { StrategyRouter } from './routing/document-type-router.ts';

test('a cancelled request ends before it is read, or right after', async () => {
  let readings = 0;
  const coreWith = (onRead: () => void) => {
    const process = () => {
      readings += 1;
      onRead();
      return [];
    };
    return new TextRecognitionCore(new StrategyRouter({ default: { name: 'default', process } }));
  };
  const request = { text: '张三', fileName: '' };
  const cancelled = { code: 'TASK_CANCELLED', name: 'AbortError' };
  // The signal is aborted before the call, so the rejection has to come before a strategy is
  // entered, and the counter stays at 0.
  const early = coreWith(() => undefined).recognize({ ...request, cancelSignal: AbortSignal.abort() });
  await expect(early).rejects.toMatchObject(cancelled);
  expect(readings).toBe(0);
  const controller = new AbortController();
  // The strategy itself aborts and still returns normally, so the rejection can come only from the
  // check after the reading.
  const late = coreWith(() => controller.abort()).recognize({ ...request, cancelSignal: controller.signal });
  await expect(late).rejects.toMatchObject(cancelled);
});

test('an adapter has the text read in another script, and the findings answered in its own', async () => {
  const language: LanguageAdapter = {
    normalize: () => ({ text: '张三诉', isTraditional: true }),
    restore: (matches, rawText) => matches.map((match) => ({ ...match, original: rawText })),
  };
  const process = (text: string) => [
    { type: 'other', original: text, position: { start: 0, end: text.length }, confidence: 1, meta: {} },
  ];
  const read = vi.fn(process);
  const router = new StrategyRouter({ default: { name: 'default', process: read } });
  const request = { text: '張三訴', fileName: 'a.txt' };
  const { matches } = await new TextRecognitionCore(router, language).recognize(request);
  expect([read.mock.lastCall?.[0], matches[0].original]).toEqual(['张三诉', '張三訴']);
});
