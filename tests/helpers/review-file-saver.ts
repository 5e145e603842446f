// A program that saves one review file again and again, for tests that kill it or give it too little space.

import { WorkspaceArchive } from '#main/storage/workspace/v1/workspace-archive.ts';
import { writeQavV2 } from '#main/storage/workspace/v2/writer.ts';
import { writeQavV3 } from '#main/storage/workspace/v3/writer.ts';
import { codeOf } from '#shared/errors.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { FIXED_KEY, projectOf, SECRET_NAME, scanDocument, sourceOf, v2Request } from './review-files.ts';

const [layout, filePath, sourceBytes] = process.argv.slice(2);

/**
 * The text is repeated until the buffer is full. Each source therefore starts with its revision,
 * as in `12:`, while its size stays the same from save to save.
 */
function save(contentRevision: number): Promise<unknown> {
  const source = Buffer.alloc(Number(sourceBytes), `${contentRevision}:${SECRET_NAME}`);
  if (layout === 'v2') return writeQavV2(v2Request(filePath, sourceOf(source), contentRevision));
  const snapshot = projectOf([scanDocument('a')], { contentRevision });
  if (layout === 'v3') {
    const file = { filePath, dek: FIXED_KEY, keySlots: [], appVersion: '1.0.0' };
    return writeQavV3({
      ...file,
      snapshot: snapshot as WorkspaceSnapshotV2,
      sources: { a: sourceOf(source) },
    });
  }
  // Any layout but `v2` and `v3` ends up here. This writer gets the source as plain bytes, the
  // other two as something that opens a stream.
  return new WorkspaceArchive(new Map()).write({
    filePath,
    snapshot,
    sources: { a: source },
    appVersion: '1.0.0',
  });
}

try {
  // Nothing but a failed save or the end of the process stops this loop. `saved` is printed after
  // the await, so each such line stands for a completed save.
  for (let revision = 1; ; revision++) {
    await save(revision);
    console.log('saved');
  }
} catch (error) {
  // The code goes to the same stream as `saved`, so it follows the last completed save.
  console.log(codeOf(error));
}
