import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { runHousekeeping } from './housekeeping.ts';

const FORMER = [
  '.morvek-cache',
  'morvek-docx-img-1767225600000',
  'morvek-source-registry',
  'morvek-table-4711-a1B2c3',
  'tavrix-pdf-ocr-a1B2c3',
];

const UUID = '0b6f1c9e-1111-4222-8333-444455556666';
const FORMER_FILES = [`morvek-docx-entities-${UUID}.json`, `morvek-docx-revisions-${UUID}.docx`];

/** What a start leaves of these, which are all old. */
async function startAmong(temporary: string, folders: string[], files: string[] = []): Promise<string[]> {
  for (const name of folders) mkdirSync(join(temporary, name), { recursive: true });
  for (const name of files) writeFileSync(join(temporary, name), '');
  for (const name of [...folders, ...files]) utimesSync(join(temporary, name), 1, 1);
  const userData = await temporaryFolder();
  setUserDataPath(userData);
  mkdirSync(join(userData, 'docx-cache', 'a.docx'), { recursive: true });
  vi.stubEnv('TMPDIR', temporary);
  onTestFinished(() => void vi.unstubAllEnvs());
  await runHousekeeping({ removeWorkOfEndedRuns: async () => 0 });
  expect(readdirSync(userData)).toEqual([]);
  return readdirSync(temporary).sort();
}

test('what earlier versions left goes as well, and nothing of the user', async () => {
  const temporary = await temporaryFolder();
  const young = ['tavrix-pdf-ocr-d4E5f6', `morvek-docx-entities-ffff${UUID.slice(4)}.json`];
  mkdirSync(join(temporary, young[0]));
  writeFileSync(join(temporary, young[1]), '');
  const others = ['morvek-会见笔录', 'ocr-tools-backup', 'somebody-elses', 'tavrin-work-1-a'];
  const withCase = ['tavrix-tmp/案例', 'tavrix-tmp'];
  // The first is an attachment that was opened from a mail.
  const files = ['morvek-会见笔录.docx', 'morvek-docx-entities-会见.json', 'tavrix-region-a1B2c3'];
  mkdirSync(join(temporary, 'ocr-tools-a1B2c3'));
  writeFileSync(join(temporary, 'ocr-tools-a1B2c3', 'region.png'), '');
  const folders = [...FORMER, ...others, ...withCase, 'ocr-tools-a1B2c3'];
  const left = await startAmong(temporary, folders, [...FORMER_FILES, ...files]);
  expect(left).toEqual([...others, ...files, 'tavrix-tmp', ...young].sort());
});

test('a temporary folder among case material is left alone', async () => {
  const all = [...FORMER, ...FORMER_FILES].sort();
  expect(await startAmong(join(await temporaryFolder(), '案例'), FORMER, FORMER_FILES)).toEqual(all);
});
