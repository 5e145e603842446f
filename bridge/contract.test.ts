import { test } from 'vitest';
import type * as backEnd from '#platform/channels.ts';
import type { AppPage } from '#platform/types.ts';
import type { BridgeObjects } from './bridge-object.ts';
import type * as pageLine from './client.ts';

// The type check runs this test: it fails on a marked line that compiles. Each has a right twin above it, so
// that the misspelling is the only fault.
test('a misspelt channel name does not compile', () => {
  void ((channels: typeof backEnd, page: AppPage, client: typeof pageLine, { ipc }: BridgeObjects) => {
    channels.handle('desktop:path-of-file', () => null);
    // @ts-expect-error
    channels.handle('desktop:pat-of-file', () => null);
    channels.onMessage('desktop:focus', () => {});
    // @ts-expect-error
    channels.onMessage('desktop:fous', () => {});
    channels.sendToAll('app:open-path', 'a.docx');
    // @ts-expect-error
    channels.sendToAll('app:open-pah', 'a.docx');
    page.send('app:open-path', 'a.docx');
    // @ts-expect-error
    page.send('app:open-pah', 'a.docx');
    client.invoke('ruleset:list');
    // @ts-expect-error
    client.invoke('ruleset:lit');
    client.send('desktop:placement');
    // @ts-expect-error
    client.send('desktop:placment');
    client.on('desktop:settings', () => {});
    // @ts-expect-error
    client.on('desktop:setings', () => {});
    ipc.invoke('ruleset:list');
    // @ts-expect-error
    ipc.invoke('ruleset:lit');
  });
});
