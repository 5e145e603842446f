/*
 * Tests whole saves through the real file system: what is written must read back equal, and a
 * failed save must leave the old file as it was. Hooks reach into the middle of a save:
 * beforeReplace runs while the temporary files still lie in the folder, and a source's open runs
 * while the archive is being written. The last test covers what is refused because of the target
 * or the space on the disk.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, utimes } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { codedError } from '#shared/errors.ts';
import { newFilePath, openV3, PROJECT_MODE, saveV3 } from '#tests/helpers/documents/v3-files.ts';
import {
  projectOf,
  SECRET_NAME,
  scanDocument,
  sourceBytesOf,
  sourceOf,
  storedProject,
} from '#tests/helpers/review-files.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import type { QavV3WriteRequest } from './planning/plan.ts';
import { checkV3DiskSpace } from './writer.ts';

type More = Partial<QavV3WriteRequest>;

describe('a full save', () => {
  test('gives back large and odd values exactly, under the longest file name', async () => {
    // Each pair of characters takes 7 bytes in UTF-8, so the text alone has 1,400,000 bytes, and
    // the payload falls into two chunks.
    const canonicalDocument = {
      data: { text: '𠮷甲'.repeat(200_000), numbers: [1e21, -1.5, null], empty: '' },
    };
    const document = scanDocument('a');
    // Begins with a byte order mark, which decoding must not strip, and holds half a surrogate
    // pair, which has no form in UTF-8 and would come back as a replacement character if written
    // plainly.
    Object.assign(document.detection, { canonicalDocument, documentText: '\ufeff半个\ud840字' });
    // 83 characters of 3 bytes and the extension make 253 bytes, and one more would pass the usual
    // limit of 255. The temporary name has to fit too, although it is the target's name with
    // additions. The capitals show that the extension may be written either way.
    const filePath = join(await temporaryFolder(), `${'案'.repeat(83)}.QAV`);
    const manifest = await saveV3(filePath, projectOf([document]));
    expect(manifest.documents[0].payloads['detection.canonicalDocument']?.chunks).toHaveLength(2);
    const reader = await openV3(filePath);
    expect(reader.manifest).toEqual(manifest);
    expect(await reader.readDocument('a')).toMatchObject(document);
    expect(await reader.readProjectMode()).toBeNull();
  });

  test('holds nothing in the clear on disk, and clears away what a killed save left long ago', async () => {
    const filePath = await newFilePath();
    const folder = dirname(filePath);
    const [old, recent] = [1, 2].map(() => `.案卷.qav.${randomUUID()}.v3tmp.payloads`);
    for (const name of [old, recent]) await mkdir(join(folder, name));
    // Moves the folder's time back to 1970, far beyond the half hour after which leftovers are
    // removed. The other folder keeps its present time.
    await utimes(join(folder, old), 0, 0);
    const files: Buffer[] = [];
    async function beforeReplace() {
      for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
        if (entry.isFile()) files.push(await readFile(join(entry.parentPath, entry.name)));
      }
    }
    await saveV3(filePath, storedProject({ projectModeSnapshot: PROJECT_MODE }), { beforeReplace });
    // Without this the next check could pass on an empty list, since some() is false when there is
    // nothing to look at.
    expect(files.length).toBeGreaterThan(2);
    expect(files.some((bytes) => bytes.includes(SECRET_NAME))).toBe(false);
    // The recent folder must stay, because it could belong to a save still running elsewhere. The
    // old one is gone, and so are the files of this save.
    expect((await readdir(folder)).sort()).toEqual([recent, '案卷.qav']);
  });

  test('holds one state of a project that changes while its archive is written', async () => {
    const filePath = await newFilePath();
    const [before, changing] = [scanDocument('a'), scanDocument('a')];
    // Changes document a while the source of b is opened, which is after the save has begun. The
    // file must still hold a as it was at the start.
    const open = () => {
      changing.detection.entities[0].id = 'e9';
      return sourceOf(sourceBytesOf('b')).open();
    };
    await saveV3(filePath, projectOf([scanDocument('b'), changing]), {
      sources: {
        a: sourceOf(sourceBytesOf('a')),
        b: { uncompressedBytes: sourceBytesOf('b').length, open },
      },
    });
    // Proves that the change did take place; otherwise the comparison after it would show nothing.
    expect(changing).not.toEqual(before);
    expect(await (await openV3(filePath)).readDocument('a')).toMatchObject(before);
  });

  const failingWith = (code: string) => () => Promise.reject(codedError(code, code));

  // Each row gives the end of the error code, the documents, changes to the project and changes to
  // the request. The ID "constructor" is there because a plain lookup in an empty object finds an
  // inherited member of that name, yet the source must count as missing. The row with 3 bytes
  // declares 4, so the source ends too early.
  test.each<[string, { id: string }[], object, More]>([
    ['DUPLICATE_DOCUMENT', [scanDocument('a'), scanDocument('a')], {}, {}],
    ['INVALID_ID', [scanDocument('../a')], {}, {}],
    ['SOURCE_MISSING', [scanDocument('constructor')], {}, { sources: {} }],
    [
      'WRITE_FAILED',
      [scanDocument('a')],
      {},
      { sources: { a: { ...sourceOf(Buffer.alloc(3)), uncompressedBytes: 4 } } },
    ],
    [
      'DISK_SPACE_INSUFFICIENT',
      [scanDocument('a')],
      {},
      { sources: { a: { uncompressedBytes: 1, open: failingWith('ENOSPC') } } },
    ],
    ['WRITE_PERMISSION_DENIED', [], {}, { beforeReplace: failingWith('EPERM') }],
    ['WRITE_PERMISSION_DENIED', [], {}, { beforeReplace: failingWith('EROFS') }],
  ])('that fails with %s leaves the old file and nothing else', async (code, documents, changes, more) => {
    // A good save comes first, so there is an old file whose bytes can be compared after the
    // failure.
    const filePath = await newFilePath();
    await saveV3(filePath, projectOf([]));
    const before = await readFile(filePath);
    await expect(saveV3(filePath, projectOf(documents, changes), more)).rejects.toMatchObject({
      code: `QAV_V3_${code}`,
    });
    expect(before.equals(await readFile(filePath))).toBe(true);
    expect(await readdir(dirname(filePath))).toEqual(['案卷.qav']);
  });

  test('refuses a wrong extension, a target that stays in the way, and too little space', async () => {
    const filePath = await newFilePath();
    await expect(saveV3(`${filePath}.tmp`, projectOf([]))).rejects.toMatchObject({
      code: 'QAV_V3_EXTENSION_REQUIRED',
    });
    // A folder at the target's path cannot be replaced by a file. It also serves below as an
    // existing place whose free space can be measured.
    await mkdir(filePath);
    await expect(saveV3(filePath, projectOf([]))).rejects.toMatchObject({ code: 'QAV_V3_REPLACE_FAILED' });
    // A real manifest that claims 2,000,000 GiB of sources. The message asks for 2,100,000 GiB, a
    // twentieth more.
    const huge = {
      ...(await saveV3(await newFilePath(), projectOf([]))),
      sourceBytes: 2_000_000 * 1024 ** 3,
    };
    await expect(checkV3DiskSpace(filePath, huge)).rejects.toThrow('至少需要约 2100000 GiB');
    // Nothing exists at this path, and the same huge manifest now passes: where the space cannot
    // be measured, the check does not stop a save.
    await checkV3DiskSpace(join(filePath, 'unknown'), huge);
  });
});
