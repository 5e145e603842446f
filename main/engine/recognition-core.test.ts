import { expect, test } from 'vitest';
import { TextRecognitionCore } from './recognition-core.ts';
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
  const early = coreWith(() => undefined).recognize({ ...request, cancelSignal: AbortSignal.abort() });
  await expect(early).rejects.toMatchObject(cancelled);
  expect(readings).toBe(0);
  const controller = new AbortController();
  const late = coreWith(() => controller.abort()).recognize({ ...request, cancelSignal: controller.signal });
  await expect(late).rejects.toMatchObject(cancelled);
});
