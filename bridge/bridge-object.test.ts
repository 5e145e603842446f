import { expect, test, vi } from 'vitest';
import { type BridgeClient, createBridgeObjects, publishBridge } from './bridge-object.ts';

function fakeClient() {
  const calls: unknown[][] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const client: BridgeClient = {
    invoke: async (...call) => {
      calls.push(call);
      return `answer to ${call[0]}`;
    },
    send: (...call) => void calls.push(call),
    on(channel, listener) {
      const group = listeners.get(channel) ?? new Set();
      listeners.set(channel, group.add(listener));
      return () => void group.delete(listener);
    },
    pathForFile: async () => null,
    windowFrame: () => 'system',
  };
  const push = (channel: string, payload: unknown) => {
    for (const listener of listeners.get(channel) ?? []) listener(payload);
  };
  return { client, calls, push };
}

test('members put exactly the payload of their channel on the line', async () => {
  const { client, calls } = fakeClient();
  const { pelno, ipc, hostBridge } = createBridgeObjects(client);
  const pdf = new Uint8Array([1]);
  const batch = { authToken: 't', mappingPath: 'm', inputPaths: ['a.xlsx', 'b.xlsx'] };

  expect(await pelno.clipboard.writeText('甲')).toBe('answer to app:write-clipboard-text');
  // A click handler passes its event: a member without argument must not send it.
  await (pelno.rulesets.list as (event: unknown) => Promise<unknown>)({ type: 'click' });
  await pelno.mcpConnectors.chooseFolder('source');
  await pelno.mcpConnectors.copySetup('one');
  await pelno.pseudonym.restoreExcelBatch(batch);
  await hostBridge.savePdfToDesensitized(pdf, 'a.pdf', '/out', '/in/a.pdf');
  await ipc.invoke('ruleset:get', { id: 'one' });
  expect(pelno.openExternal('https://example.org')).toBeUndefined();

  expect(calls).toEqual([
    ['app:write-clipboard-text', '甲'],
    ['ruleset:list'],
    ['mcp-connectors:choose-folder', { kind: 'source' }],
    ['mcp-connectors:copy-setup', { id: 'one' }],
    ['pseudonym:restore-excel', batch],
    ['host:save-pdf-to-desensitized', pdf, 'a.pdf', '/out', '/in/a.pdf'],
    ['ruleset:get', { id: 'one' }],
    ['app:open-external', 'https://example.org'],
  ]);
});

test('one listener subscribed twice needs two unsubscribes', () => {
  const { client, push } = fakeClient();
  const { pelno } = createBridgeObjects(client);
  const listener = vi.fn();
  const first = pelno.appRuntime.onOpenPath(listener);
  const second = pelno.appRuntime.onOpenPath(listener);

  push('app:open-path', 'one');
  first();
  first();
  push('app:open-path', 'two');
  second();
  push('app:open-path', 'three');

  expect(listener.mock.calls).toEqual([['one'], ['one'], ['two']]);
});

test('progress listeners get the payload second', () => {
  const { client, push } = fakeClient();
  const { pelno } = createBridgeObjects(client);
  const listener = vi.fn();
  pelno.desensitization.onProgress(listener);
  pelno.desensitization.onPageProcessed(listener);
  pelno.pseudonym.onRestoreProgress(listener);

  push('desensitization:progress', 1);
  push('desensitization:page-processed', 2);
  push('pseudonym:restore-progress', 3);

  expect(listener.mock.calls.map((call) => call[1])).toEqual([1, 2, 3]);
});

test('the page cannot replace the bridge, and a failed publication is reported', () => {
  const { client, calls } = fakeClient();
  const scope = {} as { pelno: { clipboard: { writeText: unknown } } };
  publishBridge(client, scope);
  expect(() => {
    scope.pelno.clipboard.writeText = () => {};
  }).toThrow(TypeError);

  const quiet = vi.spyOn(console, 'error').mockImplementation(() => {});
  publishBridge(client, scope);
  expect(calls).toEqual([
    [
      'log:renderer-error',
      { type: expect.any(String), message: expect.stringContaining('pelno'), stack: expect.any(String) },
    ],
  ]);
  quiet.mockRestore();
});
