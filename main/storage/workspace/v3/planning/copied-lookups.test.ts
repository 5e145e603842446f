/*
 * Saves a project twice, the second time from snapshots whose findings and lists stayed in the
 * first file, and compares the indexes that both manifests describe.
 */
import { expect, test } from 'vitest';
import { forge, newFilePath, openV3, PROJECT_MODE, saveV3 } from '#tests/helpers/documents/v3-files.ts';
import { projectOf, storedProject } from '#tests/helpers/review-files.ts';
import type { QavV3SecureReader } from '../reader.ts';

/** Saves what was left on disk again, but for one list of which an owner outside has another form. */
async function saveAgain(fallbackReader: QavV3SecureReader) {
  const document = await fallbackReader.readDocument('a', { deferCollections: ['review.entities'] });
  const edited = await fallbackReader.readDocument('b', { deferCollections: ['review.entities'] });
  const projectModeSnapshot = await fallbackReader.readProjectMode({ lazyProjectCollections: true });
  const filePath = await newFilePath();
  await saveV3(filePath, projectOf([document, edited], { projectModeSnapshot }), {
    fallbackReader,
    reviewEntitySources: { b: { entityCount: 2, entities: [{ id: 'n1' }, { id: 'n2' }] } },
  });
  return openV3(filePath);
}

const indexesOf = ({ manifest: { documents, global } }: QavV3SecureReader) => ({
  a: documents[0].reviewLookup,
  b: documents[1].reviewLookup,
  project: global.projectModeLookups,
});

test('the index of an unchanged list is copied, unless it is damaged; an edited list gets its own', async () => {
  const filePath = await newFilePath();
  await saveV3(filePath, storedProject({ projectModeSnapshot: PROJECT_MODE }));
  const previous = await openV3(filePath);
  const [before, after] = [indexesOf(previous), indexesOf(await saveAgain(previous))];
  // Without these two checks the comparison below could pass with `undefined` on both sides.
  expect(before.a?.buckets.length).toBeGreaterThan(0);
  expect(Object.keys(before.project ?? {})).toContain('sharedMapping');
  // BucketPacker names buckets at random, so equal descriptors mean that the index was copied and
  // not built again.
  expect([after.a, after.project]).toEqual([before.a, before.project]);

  // The buckets keep their length and lose their content, so only reading them shows the damage.
  // The list of `a` is unchanged, and a new index can be built from it.
  const damaged = await openV3(
    await forge(filePath, (_, entries) => {
      for (const [name, bytes] of entries)
        if (name.includes('/lookups/')) entries.set(name, Buffer.alloc(bytes.length, 'x'));
    }),
  );
  const reader = await saveAgain(damaged);
  expect(indexesOf(reader).a?.buckets).not.toEqual(before.a?.buckets);
  const findings = await reader.openReviewLookup('b');
  // The new list of `b` came through `reviewEntitySources`, where `n2` is second and so has number
  // 1.
  expect(await findings?.getMany('id', ['n2'])).toEqual(new Map([['n2', 1]]));
  await findings?.close();
});
