/*
 * Packs snapshot payloads into wire frames and unpacks them, to check both what arrives and which
 * buffers a second write reuses.
 */
import { expect, test } from 'vitest';
import { pack, REQUEST, unpack } from '#platform/wire-format.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { buildWorkspacePayload } from './workspace-payload.ts';

const documentOf = (text: string) => ({
  review: { entities: [{ text, masked: undefined }, { text: '王五' }] },
  detection: {
    canonicalDocument: { schemaId: 'canonical-document', data: { text } },
    docxImageScan: { schemaId: 'docx-image-scan', data: { count: 0 } },
  },
  sizes: [Number.NaN, undefined],
});

function send(documents: unknown[]) {
  const snapshot = { projectId: 'p', documents } as WorkspaceSnapshotV2;
  const frames = pack([REQUEST, 1, 'channel', buildWorkspacePayload(snapshot, {}, {}).snapshot]);
  expect(unpack(frames)[3]).toStrictEqual(JSON.parse(JSON.stringify(snapshot)));
  return frames.buffers;
}

test('a snapshot arrives as its JSON, and of a batch only what was replaced is encoded again', () => {
  const [changed, untouched] = [documentOf('张三'), documentOf('李四')];
  const first = send([changed, untouched]);
  // Changed in place, which is seen only because this schema isn't among the large ones that are
  // encoded once.
  untouched.detection.docxImageScan.data.count++;
  const second = send([{ ...changed, review: { entities: [] } }, untouched]);
  // `includes` compares buffers by identity, so equal bytes encoded anew would give false.
  expect(second.map((bytes) => first.includes(bytes))).toEqual([false, true, true, true]);
});
