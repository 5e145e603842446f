import { expect, onTestFinished, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { sleep } from '#shared/sleep.ts';
import { useConversionEstimate } from './conversion-estimate.ts';

test('the estimate counts down, admits when it has run out, and the bar waits for the end of a file', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const scope = effectScope();
  const { status, start, measure } = scope.run(useConversionEstimate)!;

  start(['甲.doc', '乙.wps']);
  expect(status.value).toMatchObject({ eta: '预计还需 4 秒', percent: 0, isLong: false });
  const first = measure('甲.doc', () => sleep(6000));
  await vi.advanceTimersByTimeAsync(5000);
  expect(status.value).toMatchObject({
    eta: '当前文档已处理 5 秒，仍在转换和校验',
    percent: 45,
    isLong: true,
  });
  await vi.advanceTimersByTimeAsync(1000);
  await first;
  expect(status.value).toMatchObject({ title: '正在读取并解析 Word/WPS 文档（2/2）', percent: 50 });

  scope.stop();
  expect([status.value, vi.getTimerCount()]).toEqual([null, 0]);
});
