import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import {
  runHousekeeping,
  sweepFoldersOfEndedRuns,
  sweepStaleImageTempFiles,
  sweepStaleSourceRegistryDirs,
} from './housekeeping.ts';

const UUID = '0b6f1c9e-1111-4222-8333-444455556666';
const ENDED_PROCESS = 2 ** 30;

let root: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'sweep-'));
});

afterEach(() => rmSync(root, { recursive: true, force: true }));

function make(folder: string, name: string, hoursOld: number): void {
  const path = join(folder, name);
  if (name.includes('.')) writeFileSync(path, '');
  else mkdirSync(path, { recursive: true });
  const time = Date.now() / 1000 - hoursOld * 3600;
  utimesSync(path, time, time);
}

it('removes the documents of ended runs, never those of a running one or anything else', async () => {
  make(root, `${ENDED_PROCESS}-${UUID}`, 0);
  make(root, `${process.pid}-${UUID}`, 0);
  make(root, `${process.ppid}-${UUID}`, 23);
  make(root, 'abc', 100);
  make(root, `${ENDED_PROCESS}-${UUID}.txt`, 100);
  expect(await sweepStaleSourceRegistryDirs({ root })).toEqual({ familyRoot: root, staleDirsRemoved: 1 });
  expect(readdirSync(root)).toHaveLength(4);
  const tomorrow = () => Date.now() + 25 * 3_600_000;
  expect((await sweepStaleSourceRegistryDirs({ root, now: tomorrow })).staleDirsRemoved).toBe(2);
  expect((await sweepStaleSourceRegistryDirs({ root: join(root, 'gone') })).staleDirsRemoved).toBe(0);
});

it('removes the folders of ended runs only', async () => {
  for (const owner of [ENDED_PROCESS, process.ppid]) make(root, `morvek-table-${owner}-a1B2c3`, 0);
  make(root, `morvek-markdown-worker-${ENDED_PROCESS}-a1B2c3`, 0);
  await sweepFoldersOfEndedRuns(root);
  expect(readdirSync(root)).toEqual([`morvek-table-${process.ppid}-a1B2c3`]);
});

it('removes image work files of yesterday only', async () => {
  for (const [name, hours] of [
    ['old.png', 25],
    ['new.png', 23],
    ['folder', 100],
  ] as const)
    make(root, name, hours);
  symlinkSync(join(root, 'new.png'), join(root, 'link.png'));
  expect(await sweepStaleImageTempFiles({ root })).toBe(1);
  expect(readdirSync(root).sort()).toEqual(['folder', 'link.png', 'new.png']);
});

it('leaves nothing of a document of an earlier run', async () => {
  vi.stubEnv('TMPDIR', root);
  for (const [name, hours] of [
    ['tavrix-pdf-ocr-a1B2c3', 25],
    ['morvek-docx-image-1.png', 25],
    ['tavrix-pdf-ocr-d4E5f6', 0],
    ['somebody-elses', 25],
  ] as const)
    make(root, name, hours);
  setUserDataPath(root);
  mkdirSync(join(root, 'docx-cache'));
  make(join(root, 'docx-cache'), 'old.docx', 1);
  make(join(root, 'docx-cache'), 'new.docx', 0);
  await runHousekeeping(new LegacyOfficeService());
  vi.unstubAllEnvs();
  expect(readdirSync(join(root, 'docx-cache'))).toEqual(['new.docx']);
  expect(readdirSync(root).filter((name) => /tavrix|morvek-docx|somebody/.test(name))).toEqual([
    'somebody-elses',
    'tavrix-pdf-ocr-d4E5f6',
  ]);
});

it('never touches case material below a temporary folder', async () => {
  const folder = join(root, '案例');
  make(folder, `${ENDED_PROCESS}-${UUID}`, 100);
  make(folder, 'old.png', 100);
  expect((await sweepStaleSourceRegistryDirs({ root: folder })).staleDirsRemoved).toBe(0);
  expect(await sweepStaleImageTempFiles({ root: folder })).toBe(0);
});
