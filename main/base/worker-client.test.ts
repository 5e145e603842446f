import { expect, onTestFinished, test, vi } from 'vitest';
import { buildProgram } from '#tests/helpers/build-program.ts';
import type { SampleCalls } from '#tests/helpers/sample-worker.ts';
import { WorkerClient, type WorkerClientOptions } from './worker-client.ts';

const program = await buildProgram('tests/helpers/sample-worker.ts');

function start(options?: WorkerClientOptions, file = program) {
  const client = new WorkerClient<SampleCalls>(file, options);
  onTestFinished(() => client.dispose());
  return client;
}

const outcomes = (...requests: Promise<unknown>[]) =>
  Promise.all(requests.map((request) => request.catch((error) => error.code)));

test('bytes move there and back, after the progress of their own request', async () => {
  const client = start();
  const bytes = Uint8Array.of(1, 2, 3);
  const onProgress = vi.fn();
  void outcomes(client.request('wait', null));
  const result = await client.request('reverse', bytes, { transfer: [bytes.buffer], onProgress });
  expect([...result]).toEqual([3, 2, 1]);
  expect(onProgress.mock.calls).toEqual([['started']]);
  expect([bytes.length, await client.request('lastLength', null)]).toEqual([0, 0]);
});

test('a failure or a cancellation costs one request, not the thread', async () => {
  const client = start();
  const thread = await client.request('thread', null);
  await expect(client.request('refuse', null)).rejects.toMatchObject({
    code: 'CELL_INVALID',
    message: '单元格有误',
    issue: { cellRef: 'B2' },
  });
  for (const input of [null, () => 1]) {
    await expect(client.request('uncloneable', input)).rejects.toMatchObject({ name: 'DataCloneError' });
  }
  const user = new AbortController();
  const { signal } = user;
  const waiting = client.request('wait', null, { signal, onProgress: () => user.abort() });
  expect(await outcomes(waiting)).toEqual(['TASK_CANCELLED']);
  expect(await outcomes(client.request('exit', null, { signal }))).toEqual(['TASK_CANCELLED']);
  expect(await client.request('thread', null)).toBe(thread);
});

test.each([
  ['exits', 'exit', () => ({}), 'WORKER_LOST'],
  ['crashes', 'crash', () => ({}), 'WORKER_LOST'],
  ['hangs', 'spin', () => ({ limitMs: 100 }), 'WORKER_TIMEOUT'],
  ['ignores a cancellation', 'spin', () => ({ signal: AbortSignal.timeout(50) }), 'TASK_CANCELLED'],
] as const)('a thread that %s fails all its requests and is replaced', async (_, method, options, code) => {
  const onLost = vi.fn();
  const client = start({ cancelGraceMs: 50, onLost });
  const thread = await client.request('thread', null);
  expect(await outcomes(client.request('wait', null), client.request(method, null, options()))).toEqual([
    'WORKER_LOST',
    code,
  ]);
  expect(await client.request('thread', null)).not.toBe(thread);
  expect(onLost).toHaveBeenCalledOnce();
});

test('a thread can be ended at any moment while it unpacks, and the application goes on', async () => {
  const endWhileUnpacking = async () => {
    const client = start();
    const unpacking = client.request('unpack', null, { onProgress: () => void client.dispose() });
    expect(await outcomes(unpacking)).toEqual(['WORKER_CLOSED']);
    await client.dispose();
  };
  for (let round = 0; round < 30; round++) await Promise.all(Array.from({ length: 4 }, endWhileUnpacking));
});

test('a missing program and a closed client fail their requests', async () => {
  expect(await outcomes(start({}, `${program}.missing.js`).request('thread', null))).toEqual(['WORKER_LOST']);
  const client = start();
  const open = outcomes(client.request('spin', null));
  await client.dispose();
  expect([await open, await outcomes(client.request('thread', null))].flat()).toEqual([
    'WORKER_CLOSED',
    'WORKER_CLOSED',
  ]);
});
