import { once } from 'node:events';
import { expect, test } from 'vitest';
import type { AppPage } from '#platform/types.ts';
import { codedError } from '#shared/errors.ts';
import { TableOperations } from './table-operations.ts';

const pageOf = (id: number) => ({ id, onGone: () => () => undefined }) as unknown as AppPage;
const page = pageOf(1);

test.each([
  [false, { success: false, errorCode: 'TASK_CANCELLED' }],
  [true, { success: true }],
])('a cancellation, when the work has committed: %s', async (committed, expected) => {
  const operations = new TableOperations();
  const answer = operations.run(page, { requestId: 'a' }, async (task) => {
    await once(task.signal, 'abort');
    task.committed = committed;
    return {};
  });
  operations.cancel(page, { requestId: 'a' });
  expect(await answer).toMatchObject(expected);
});

test('old receipts go, a running one stays, and no other page sees them', async () => {
  const operations = new TableOperations();
  void operations.run(page, { requestId: 'running' }, () => new Promise<object>(() => undefined));
  for (let count = 0; count < 128; count++) await operations.run(page, { requestId: `${count}` }, () => ({}));
  expect(operations.statusOf(page, { requestId: 'running' })).toMatchObject({ state: 'running' });
  expect(operations.statusOf(page, { requestId: '0' }).success).toBe(false);
  expect(operations.statusOf(page, { requestId: '1' }).success).toBe(true);
  expect(operations.statusOf(pageOf(2), { requestId: '1' }).success).toBe(false);
});

test('a full disk is told in Chinese', async () => {
  const answer = await new TableOperations().run(page, {}, () =>
    Promise.reject(codedError('ENOSPC', 'no space')),
  );
  expect(answer).toMatchObject({ errorCode: 'ENOSPC', error: expect.stringContaining('磁盘空间不足') });
});
