import { expect, test, vi } from 'vitest';
import { codedError } from '#shared/errors.ts';
import { createReviewOperationController } from './operation-controller.ts';
import { classifyTableOperationFailure } from './operation-failure.ts';
import { runExcelOperation } from './run-operation.ts';

test.each([
  ['TABLE_SOURCE_CHANGED', '', 'TABLE_SOURCE_CHANGED', 'save help'],
  ['SOURCE_REF_EXPIRED', '', 'TABLE_SOURCE_UNAVAILABLE', 'choose-source save copy'],
  ['EBUSY', '', 'TABLE_PATH_NOT_WRITABLE', 'save-as retry'],
  ['EXCEL_ENTITY_OVERLAP', '', 'EXCEL_ENTITY_OVERLAP', 'locate'],
  ['EXCEL_VALUE_CACHE_MISSING', '', 'EXCEL_VALUE_CACHE_MISSING', 'locate help'],
  ['EXCEL_EXPORT_FAILED', '', 'EXCEL_EXPORT_FAILED', 'retry save-as'],
  ['王建国', '', 'TABLE_OPERATION_FAILED', 'retry save-as'],
])('an export that fails with %s %s is %s', (given, message, code, actions) => {
  const operation = { scope: 'export', name: '导出' };
  expect(classifyTableOperationFailure(codedError(given, message), 1, operation)).toMatchObject({
    code,
    actions: actions.split(' '),
  });
});

test('an export that the back end refuses says why', () => {
  const refusal = codedError('', '请先核对假名预览，再导出表格');
  const operation = { scope: 'export', name: '导出' };
  expect(classifyTableOperationFailure(refusal, 1, operation).message).toBe(refusal.message);
});

test('the second failure in a row offers other ways, and a success starts the count anew', async () => {
  const { state, execute, retry } = createReviewOperationController();
  const run = vi.fn().mockRejectedValue(codedError('TABLE_WORKER_EXIT', ''));
  await execute('search', '搜索', '王', run);
  expect(state.failure?.actions).toEqual(['recover', 'save']);
  expect(await retry()).toBe(false);
  expect(state.failure?.actions).toEqual(['save', 'recover', 'copy']);
  run.mockResolvedValueOnce(undefined);
  expect(await retry()).toBe(true);
  await retry();
  expect(state).toMatchObject({ busy: false, text: '', failure: { attempts: 1 } });
});

test.each([
  [async () => undefined, 'TABLE_OPERATION_CANCELLED'],
  [async () => ({ committed: true }), undefined],
  [() => Promise.reject(codedError('TABLE_RESULT_UNCONFIRMED', '')), 'TABLE_RESULT_UNCONFIRMED'],
])('a stop counts only where nothing can have been written (%#)', async (run, code) => {
  const { state, execute, cancel } = createReviewOperationController();
  const first = execute('export', '导出', '', run);
  const second = execute('export', '导出', '', run);
  cancel();
  expect([await first, await second, state.failure?.code]).toEqual([!code, false, code]);
});

test('a write whose answer is lost is answered from its receipt, and never sent again', async () => {
  const receipt = { success: true, outputPath: '/名单.xlsx' };
  const unsubscribe = vi.fn();
  const family = {
    onOperationProgress: () => unsubscribe,
    export: vi.fn().mockRejectedValue(new Error('closed')),
    operationStatus: vi
      .fn()
      .mockResolvedValueOnce({ success: true, state: 'completed', receipt })
      .mockResolvedValueOnce({ success: true, state: 'running' }),
  };
  const send = (signal?: AbortSignal) =>
    runExcelOperation(family as never, 'export', { sessionId: 's', entities: [], requestId: 'r' }, signal);
  expect(await send()).toBe(receipt);
  await expect(send()).rejects.toMatchObject({ code: 'TABLE_RESULT_UNCONFIRMED', requestId: 'r' });
  await expect(send(AbortSignal.abort())).rejects.toMatchObject({ code: 'TASK_CANCELLED' });
  expect([family.export.mock.calls.length, unsubscribe.mock.calls.length]).toEqual([2, 2]);
});
