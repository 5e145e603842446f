/*
 * Checks on real processes that a save cut short leaves a readable review file. A helper program
 * saves to a path until it is killed or runs out of room; then the file is opened with the reader
 * of its layout. Revision and source must come from the same save.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdir, readFile, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { buffer, text } from 'node:stream/consumers';
import { describe, expect, test } from 'vitest';
import { sleep } from '#shared/sleep.ts';
import { buildProgram } from '#tests/helpers/build-program.ts';
import { FIXED_KEY, SECRET_NAME } from '#tests/helpers/review-files.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { WorkspaceArchive } from './v1/workspace-archive.ts';
import { QavV2SecureReader } from './v2/reader.ts';
import { QavV3SecureReader } from './v3/reader.ts';

const saver = await buildProgram('tests/helpers/review-file-saver.ts');
const SOURCE_BYTES = 5_000_000;

const READERS = {
  async v1(path: string) {
    const { snapshot, sources } = await new WorkspaceArchive(new Map()).readV2(path);
    return { revision: snapshot.contentRevision, source: sources.a };
  },
  async v2(path: string) {
    const reader = await QavV2SecureReader.open(path, FIXED_KEY);
    const source = await buffer(await reader.openDocumentSource('a'));
    await reader.close();
    return { revision: reader.workspaceIndex.contentRevision, source };
  },
  async v3(path: string) {
    const reader = await QavV3SecureReader.open(path, FIXED_KEY);
    // Reads beyond the one source, so that damage elsewhere in the file shows too.
    await reader.verifyAllEntries();
    const source = await buffer(await reader.openDocumentSource('a'));
    await reader.close();
    return { revision: reader.workspaceIndex.contentRevision, source };
  },
};

describe.each(['v1', 'v2', 'v3'] as const)('a file of layout %s', (layout) => {
  async function saveAndKill(path: string, afterMs: number): Promise<void> {
    const child = spawn(process.execPath, [saver, layout, path, `${SOURCE_BYTES}`]);
    // Listens before the kill, else the event could pass unnoticed and the wait would never end.
    const closed = once(child, 'close');
    // From this output on a complete file must exist, so the kill can only hit a later save or the
    // time between two.
    expect(String(await once(child.stdout, 'data'))).toMatch(/^saved/);
    await sleep(afterMs);
    child.kill('SIGKILL');
    await closed;
  }

  async function expectWhole(path: string): Promise<void> {
    const { revision, source } = await READERS[layout](path);
    // The helper's source repeats its revision, so a file that mixes two saves fails here.
    expect(source.equals(Buffer.alloc(SOURCE_BYTES, `${revision}:${SECRET_NAME}`))).toBe(true);
  }

  test('opens whenever its writer was killed, and a later save clears what that left', async () => {
    const folder = await temporaryFolder();
    // 80 characters of 3 bytes and ".qav" make 244 bytes. Where a name may have 255, that leaves
    // 11 for whatever a temporary name adds.
    const path = join(folder, `${'案'.repeat(80)}.qav`);
    // Kills after 0, 25, 50, 75 and 100 ms, to hit different stages of a save.
    for (let round = 0; round < 5; round++) {
      await saveAndKill(path, round * 25);
      await expectWhole(path);
    }
    const leftovers = (await readdir(folder)).filter((name) => !name.endsWith('.qav'));
    for (const name of leftovers) {
      if (layout !== 'v1' && !name.endsWith('.payloads'))
        expect((await readFile(join(folder, name))).includes(SECRET_NAME)).toBe(false);
      // Dated 1970, so that the next save meets them as long abandoned.
      await utimes(join(folder, name), 0, 0);
    }
    await saveAndKill(path, 0);
    // Looks only for the old names, because the writer just killed may have left new ones.
    expect((await readdir(folder)).filter((name) => leftovers.includes(name))).toEqual([]);
  });

  test.skipIf(process.platform === 'win32')('stays as it was when the new one finds no room', async () => {
    const folder = await temporaryFolder();
    const path = join(folder, 'a.qav');
    await saveAndKill(path, 0);
    const before = await readdir(folder);
    // The limit is 2000 blocks, about 1 or 2 MB depending on the shell, far below the 9 MB source.
    // The second "sh" only fills `$0`.
    const command = [
      '-c',
      'ulimit -f 2000; exec "$@"',
      'sh',
      process.execPath,
      saver,
      layout,
      path,
      '9000000',
    ];
    expect(await text(spawn('sh', command).stdout)).toMatch(/^(?:EFBIG|SECURE_CONTAINER_WRITE_FAILED)\n$/);
    expect(await readdir(folder)).toEqual(before);
    await expectWhole(path);
  });
});
