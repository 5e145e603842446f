import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type LanguageAdapter, TextRecognitionCore } from './recognition-core.ts';
import { StrategyRouter } from './routing/document-type-router.ts';
import type { StrategyContext } from './strategies/base-strategy.ts';

const unchanged: LanguageAdapter = {
  normalize: (text) => ({ text, isTraditional: false }),
  restore: () => [],
};

function coreWith(language: LanguageAdapter, onRead: () => void = () => undefined) {
  const seen: { text: string; context?: StrategyContext }[] = [];
  const process = (text: string, context?: StrategyContext): PIIMatch[] => {
    seen.push({ text, context });
    onRead();
    const position = { start: 0, end: text.length };
    return [{ type: 'other', original: text, masked: '', position, confidence: 1, meta: {} }];
  };
  const router = new StrategyRouter({ default: { name: 'default', process } });
  return { seen, core: new TextRecognitionCore(router, language) };
}

test('a strategy reads the text in the script of the rules, and answers in that of the document', async () => {
  const traditional: LanguageAdapter = {
    normalize: () => ({ text: '张三诉', isTraditional: true }),
    restore: (matches, rawText) => matches.map((match) => ({ ...match, original: rawText })),
  };
  const { core, seen } = coreWith(traditional);
  const { matches, detection } = await core.recognize({
    text: '張三訴',
    fileName: 'a.txt',
    routeHint: 'screenshot',
  });
  expect(matches[0].original).toBe('張三訴');
  expect(seen[0]).toMatchObject({
    text: '张三诉',
    context: { fullText: '张三诉', documentType: detection.type, fileName: 'a.txt', routeHint: 'screenshot' },
  });
});

test('a cancelled request ends before it is read, or right after', async () => {
  const { core, seen } = coreWith(unchanged);
  const request = { text: '张三', fileName: '' };
  const cancelled = { code: 'TASK_CANCELLED', name: 'AbortError' };
  await expect(core.recognize({ ...request, cancelSignal: AbortSignal.abort() })).rejects.toMatchObject(
    cancelled,
  );
  expect(seen).toEqual([]);
  const controller = new AbortController();
  const late = coreWith(unchanged, () => controller.abort());
  const reading = late.core.recognize({ ...request, cancelSignal: controller.signal });
  await expect(reading).rejects.toMatchObject(cancelled);
});
