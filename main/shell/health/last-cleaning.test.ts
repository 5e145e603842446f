import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { temporaryBeside } from '#main/base/atomic-file.ts';
import { buildProgram } from '#tests/helpers/build-program.ts';
import { killTree } from '#tests/helpers/kill-tree.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';

const starter = pathToFileURL(await buildProgram('main/shell/health/last-cleaning.ts')).href;

test.skipIf(process.platform === 'win32')(
  'what an application was writing goes at once when it is killed with all its processes, and nothing of others',
  async () => {
    const [home, temporary, outgoing] = [
      await temporaryFolder(),
      await temporaryFolder(),
      await temporaryFolder(),
    ];
    const code = `const { startLastCleaning } = await import(${JSON.stringify(starter)});
      setInterval(() => {}, 1000);
      await startLastCleaning();
      console.log('started');`;
    const application = spawn(process.execPath, ['--input-type=module', '-e', code], {
      env: { ...process.env, HOME: home, TMPDIR: temporary },
    });
    await once(application.stdout, 'data');
    const [own, other] = [application.pid, process.pid].map((owner) => `tavrin-work-${owner}-a`);
    for (const folder of [own, other]) mkdirSync(join(temporary, folder, 'pages'), { recursive: true });
    const notes = join(home, '.morvek-tavrin-app', 'unfinished');
    mkdirSync(notes, { recursive: true });
    writeFileSync(join(notes, 'a'), outgoing);
    for (const file of [temporaryBeside(join(outgoing, '回填.csv')), join(outgoing, '已脱敏.csv')])
      writeFileSync(file, '');
    killTree(application.pid!);
    await expect
      .poll(() => [temporary, outgoing].flatMap((folder) => readdirSync(folder)))
      .toEqual([other, '已脱敏.csv']);
  },
);
