import { mkdirSync, readdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { runHousekeeping } from './housekeeping.ts';

test('what earlier versions left goes as well', async () => {
  const [userData, temporary] = [await temporaryFolder(), await temporaryFolder()];
  setUserDataPath(userData);
  vi.stubEnv('TMPDIR', temporary);
  onTestFinished(() => void vi.unstubAllEnvs());
  mkdirSync(join(userData, 'docx-cache', 'a.docx'), { recursive: true });
  const old = [
    'morvek-source-registry',
    'tavrix-pdf-ocr-a1',
    '.morvek-cache',
    'somebody-elses',
    'tavrin-work-1-a',
  ];
  for (const name of [...old, 'tavrix-pdf-ocr-b2']) mkdirSync(join(temporary, name));
  for (const name of old) utimesSync(join(temporary, name), 1, 1);
  await runHousekeeping({ removeWorkOfEndedRuns: async () => 0 });
  expect(readdirSync(temporary).sort()).toEqual(['somebody-elses', 'tavrin-work-1-a', 'tavrix-pdf-ocr-b2']);
  expect(readdirSync(userData)).toEqual([]);
});
