import { mkdirSync, readdirSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { setUserDataPath } from './paths.ts';
import { inWorkFolder, makeWorkFolder, removeOwnWorkFolders, removeWorkOfEndedRuns } from './work-folders.ts';

const ENDED_PROCESS = 2 ** 30;
const LONG_AGO = new Date(0);
const nothingToEnd = async () => undefined;

test('a work folder is private, and goes however the work ends', async () => {
  const parent = join(await temporaryFolder(), 'new');
  const failing = inWorkFolder(async (folder) => {
    writeFileSync(join(folder, 'page.png'), '');
    expect(statSync(folder).mode & 0o077).toBe(0);
    throw new Error('cancelled');
  }, parent);
  await expect(failing).rejects.toThrow('cancelled');
  expect(readdirSync(parent)).toEqual([]);
});

test('a start removes what ended runs left, and nothing that is in use', async () => {
  setUserDataPath(await temporaryFolder());
  const parent = await temporaryFolder();
  const make = (owner: number | string, ending: string) => {
    const name = `tavrin-work-${owner}-${ending}`;
    mkdirSync(join(parent, name));
    return name;
  };
  const left = make(ENDED_PROCESS, 'a');
  const ofOurNumber = make(process.pid, 'b');
  utimesSync(join(parent, ofOurNumber), LONG_AGO, LONG_AGO);
  const kept = [make(process.pid, 'c'), make(process.ppid, 'd'), make('x', 'e')];
  utimesSync(join(parent, kept[1]), LONG_AGO, LONG_AGO);

  const ended: string[] = [];
  const endPrograms = async (folder: string) => void ended.push(folder);
  expect(await removeWorkOfEndedRuns(endPrograms, parent)).toBe(2);
  expect(ended.sort()).toEqual([left, ofOurNumber].map((name) => join(parent, name)).sort());
  expect(readdirSync(parent).sort()).toEqual(kept.sort());
});

test('the last run with the same user data has ended, whoever has its number now', async () => {
  const [userData, parent] = [await temporaryFolder(), await temporaryFolder()];
  setUserDataPath(userData);
  writeFileSync(join(userData, 'last-process'), String(process.ppid));
  mkdirSync(join(parent, `tavrin-work-${process.ppid}-a`));
  expect(await removeWorkOfEndedRuns(nothingToEnd, parent)).toBe(1);
  mkdirSync(join(parent, `tavrin-work-${process.ppid}-a`));
  expect(await removeWorkOfEndedRuns(nothingToEnd, parent)).toBe(0);
});

test('case material below a temporary folder is never touched', async () => {
  const parent = join(await temporaryFolder(), '案例');
  mkdirSync(join(parent, `tavrin-work-${ENDED_PROCESS}-a`), { recursive: true });
  expect(await removeWorkOfEndedRuns(nothingToEnd, parent)).toBe(0);
});

test('at the end only the note on a word processor stays', async () => {
  const parent = await temporaryFolder();
  const [job, other] = [await makeWorkFolder(parent), await makeWorkFolder(parent)];
  for (const name of ['source.doc', 'office-process-word.json']) writeFileSync(join(job, name), '');
  mkdirSync(join(other, 'pages', '1'), { recursive: true });
  removeOwnWorkFolders(parent);
  expect(readdirSync(parent, { recursive: true })).toHaveLength(2);
  expect(readdirSync(job)).toEqual(['office-process-word.json']);
});
