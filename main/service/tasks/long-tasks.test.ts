import { describe, expect, it, vi } from 'vitest';
import { TaskPowerLeases } from '#main/base/task-power-leases.ts';
import type { AppPage } from '#platform/types.ts';
import { updateRuntimeRules } from '../detection/runtime-rules.ts';
import { cancelRequest, cancelRequests, LongTaskRunner, type RunningRequest } from './long-tasks.ts';
import { backgroundTaskCancellers, cancelBackgroundTasks } from './task-cancellation.ts';

const fakePage = () => {
  const sent: unknown[] = [];
  return {
    sent,
    send: (channel: string, payload: unknown) => sent.push([channel, payload]),
  } as unknown as AppPage & {
    sent: unknown[];
  };
};

function deferred() {
  let resolve!: (value: string) => void;
  let reject!: (error: Error) => void;
  const promise = new Promise<string>((onDone, onFailed) => {
    resolve = onDone;
    reject = onFailed;
  });
  return { promise, resolve, reject };
}

function running(sender: AppPage, fields: Partial<RunningRequest> = {}): RunningRequest {
  return {
    kind: 'detect-only',
    controller: new AbortController(),
    sender,
    cleanupPaths: new Set(),
    ...fields,
  };
}

it('keeps the computer awake and a page unthrottled until its last task has ended', async () => {
  const log: string[] = [];
  const runner = new LongTaskRunner(
    new TaskPowerLeases({ start: () => log.push('awake'), stop: (id) => log.push(`may sleep ${id}`) }),
  );
  const page = { isGone: false, window: { backgroundThrottling: true } } as AppPage;
  const first = deferred();
  const second = deferred();
  const runs = [runner.run(page, () => first.promise), runner.run(page, () => second.promise)];
  first.reject(new Error('failed'));
  await expect(runs[0]).rejects.toThrow('failed');
  expect(page.window.backgroundThrottling).toBe(false);
  expect(log).toEqual(['awake']);
  second.resolve('done');
  expect(await runs[1]).toBe('done');
  expect(page.window.backgroundThrottling).toBe(true);
  expect(log).toEqual(['awake', 'may sleep 1']);
});

describe('cancelling', () => {
  it('aborts one request and tells its page', () => {
    const page = fakePage();
    const request = running(page, { fileName: 'a.pdf' });
    const requests = new Map([['r1', request]]);
    expect(cancelRequest(requests, ' r1 ')).toEqual({ success: true, canceled: true, requestId: 'r1' });
    expect(request.controller.signal.reason).toMatchObject({ name: 'AbortError', code: 'TASK_CANCELLED' });
    expect(page.sent).toEqual([
      [
        'desensitization:progress',
        expect.objectContaining({ requestId: 'r1', fileName: 'a.pdf', type: 'canceled' }),
      ],
    ]);
    expect(cancelRequest(requests, 'finished')).toEqual({
      success: true,
      canceled: false,
      requestId: 'finished',
    });
    expect(cancelRequest(requests, undefined)).toEqual({ success: false, error: '缺少 requestId' });
  });

  it('reaches the requests of a closed window only, at the end all that still run', () => {
    const [page, other] = [fakePage(), fakePage()];
    const requests = new Map([
      ['a', running(page)],
      ['b', running(other)],
      ['c', running(page)],
    ]);
    expect(cancelRequests(requests, page, '窗口已关闭，已取消后台处理')).toBe(2);
    expect(requests.get('a')!.controller.signal.reason.message).toBe('窗口已关闭，已取消后台处理');
    expect(cancelRequests(requests, undefined)).toBe(1);
  });

  it('reaches whoever works in the background, though one of them fails', () => {
    const failing = () => {
      throw new Error('gone');
    };
    const cancellers = [vi.fn(() => 2), failing, vi.fn(() => 1)];
    for (const canceller of cancellers) backgroundTaskCancellers.add(canceller);
    expect(cancelBackgroundTasks(undefined)).toBe(3);
    expect(cancellers[2]).toHaveBeenCalledWith(undefined, '渲染进程已退出');
    backgroundTaskCancellers.clear();
  });
});

describe('a rule confirmed during review', () => {
  const updates: string[] = [];
  const engine = (name: string) => ({
    applyRuntimeRuleUpdate: ({ pattern }: { pattern: string }) => {
      updates.push(`${name}:${pattern}`);
      return { success: true, added: true, whitelistApplied: 2 };
    },
  });
  const page = fakePage();
  const requests = new Map([
    ['a', running(page, { sessionId: 's', engine: engine('a') })],
    ['b', running(page, { sessionId: 's', engine: engine('b') })],
    ['export', running(page, { sessionId: 's', engine: engine('export'), kind: 'apply' })],
    ['unprepared', running(page, { sessionId: 's' })],
  ]);
  const rule = { entityType: 'name', pattern: ' 张三 ', sessionId: 's' };

  it.each([
    [{ requestId: 'a' }, { appliedToTasks: 1, added: true, whitelistApplied: 2, scope: 'file' }, ['a:张三']],
    [{ scope: 'project' }, { appliedToTasks: 2, whitelistApplied: 4 }, ['a:张三', 'b:张三']],
    [{ requestId: 'unprepared' }, { appliedToTasks: 0, added: false }, []],
    [{ requestId: 'export' }, { appliedToTasks: 0 }, []],
    [{ requestId: 'a', scope: 'spot' }, { appliedToTasks: 0, immediateOnly: true }, []],
    [{ requestId: 'a', ruleType: 'blacklist' }, { appliedToTasks: 0, deprecated: true }, []],
    [{ requestId: 'a', pattern: ' ' }, { success: false }, []],
  ])('%j', async (request, answer, reached) => {
    updates.length = 0;
    expect(await updateRuntimeRules(requests, { ...rule, ...request })).toMatchObject(answer);
    expect(updates).toEqual(reached);
  });
});
