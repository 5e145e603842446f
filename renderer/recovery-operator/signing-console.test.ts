import { expect, onTestFinished, test, vi } from 'vitest';
import { effectScope } from 'vue';
import type { RecoveryOperator } from './operator-host.ts';
import { useSigningConsole } from './signing-console.ts';

test('a confirmation ends with its request, and the request when the host locks by itself', async () => {
  vi.useFakeTimers();
  const scope = effectScope();
  onTestFinished(() => {
    scope.stop();
    vi.useRealTimers();
  });
  let unlocked = true;
  const host = {
    status: async () => ({ configured: true, unlocked }),
    importRequest: async () => ({ success: true, request: {} }),
    signRequest: async () => ({ success: false }),
  };
  const desk = scope.run(() => useSigningConsole(host as unknown as RecoveryOperator))!;

  await desk.importRequest();
  desk.isConfirmed.value = true;
  await desk.issue();
  expect([desk.message.value?.text, desk.canIssue.value]).toEqual(['恢复文件签发失败', true]);
  await desk.importRequest();
  expect(desk.canIssue.value).toBe(false);

  unlocked = false;
  await vi.advanceTimersByTimeAsync(30_000);
  expect([desk.request.value, desk.badge.value]).toEqual([null, '已锁定']);
});
