import { existsSync, readdirSync } from 'node:fs';
import { rename, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { temporaryBeside } from './atomic-file.ts';
import { setUserDataPath } from './paths.ts';
import { removeUnfinishedFiles, writingOriginalsInto } from './unfinished-files.ts';

test('the next start removes what a killed run wrote, also once its drive is back', async () => {
  const [data, drive] = [await temporaryFolder(), join(await temporaryFolder(), 'drive')];
  setUserDataPath(data);
  const notes = () => readdirSync(join(data, 'unfinished'));
  await temporaryFolder().then((folder) => rename(folder, drive));
  const left = temporaryBeside(join(drive, '回填.csv'));
  const masked = join(drive, '已脱敏.csv');
  await writeFile(masked, '');
  // It never ends, as in a run that is killed.
  void writingOriginalsInto(drive, async () => {
    await writeFile(left, '上官文博');
    return new Promise(() => undefined);
  });
  await expect.poll(() => existsSync(left)).toBe(true);

  await removeUnfinishedFiles();
  expect([existsSync(left), notes().length]).toEqual([true, 1]);
  const nextStart = Date.now() + 60_000;
  // A program that outlives the run goes on writing.
  const touched = new Date(nextStart - 10_000);
  await utimes(left, touched, touched);
  await removeUnfinishedFiles(nextStart - 20_000);
  expect([existsSync(left), notes().length]).toEqual([true, 1]);
  await rename(drive, `${drive}-away`);
  await removeUnfinishedFiles(nextStart);
  expect(notes()).toHaveLength(1);
  await rename(`${drive}-away`, drive);
  await removeUnfinishedFiles(nextStart);
  expect([existsSync(left), existsSync(masked), notes()]).toEqual([false, true, []]);

  await expect(writingOriginalsInto(drive, () => Promise.reject(new Error('full')))).rejects.toThrow('full');
  expect(notes()).toEqual([]);
});

test('what a write left on a drive that went away under it is removed once the drive is back', async () => {
  const [data, drive] = [await temporaryFolder(), await temporaryFolder()];
  setUserDataPath(data);
  const left = temporaryBeside(join(drive, '回填.csv'));
  const write = writingOriginalsInto(drive, async () => {
    await writeFile(left, '上官文博');
    await rename(drive, `${drive}-away`);
    throw new Error('ENOENT');
  });
  await expect(write).rejects.toThrow('ENOENT');
  await rename(`${drive}-away`, drive);
  await removeUnfinishedFiles(Date.now() + 60_000);
  expect([existsSync(left), readdirSync(join(data, 'unfinished'))]).toEqual([false, []]);
});
