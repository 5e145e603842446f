/*
 * Checks the search for installed clients and the reading of their versions without a real Windows
 * machine. A folder stands for the drives and program folders, and a shell script in place of the
 * registry tool prints whatever the `answer` file holds. As the search looks at the disk each
 * time, the tests add files step by step and ask again after each.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { clientVersion } from './client-version.ts';
import { findOutsideClient, type Machine } from './outside-clients.ts';

/**
 * The files are made executable because one of them is the script that answers for the registry.
 */
function put(path: string, content: string | Buffer = ''): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content, { mode: 0o755 });
  return path;
}

/** A Windows machine whose registry answers these bytes. */
async function windows(registryOutput: string | Buffer = ''): Promise<Machine & { folder: string }> {
  const folder = await temporaryFolder();
  put(join(folder, 'answer'), registryOutput);
  return {
    folder,
    platform: 'win32',
    env: { LOCALAPPDATA: join(folder, 'local'), ProgramFiles: join(folder, 'programs') },
    driveRoots: [join(folder, 'c'), join(folder, 'd')],
    registryTool: put(join(folder, 'reg'), '#!/bin/sh\ncat "$(dirname "$0")/answer"\n'),
  };
}

test('a client is found where the registry says, else in the usual folders in their order', async () => {
  const machine = await windows();
  const { folder } = machine;
  const found = () => findOutsideClient('workbuddy', machine);
  expect(await found()).toBeUndefined();

  const shared = put(join(folder, 'programs/WorkBuddy/WorkBuddy.exe'));
  expect(await found()).toBe(shared);
  const own = put(join(folder, 'local/Programs/WorkBuddy/WorkBuddy.exe'));
  expect(await found()).toBe(own);

  const registered = join(folder, 'elsewhere/WorkBuddy.EXE');
  // The quoted path ending in .exe is taken, in upper case too, and the "%1" behind it is ignored.
  // The program does not exist yet, so the next search still falls back to the user's own folder.
  put(join(folder, 'answer'), `\r\nHKEY\r\n    (Default)    REG_SZ    "${registered}" "%1"\r\n`);
  expect(await found()).toBe(own);
  put(registered);
  expect(await found()).toBe(registered);
  expect(await findOutsideClient('workbuddy', { ...machine, platform: 'linux' })).toBeUndefined();
});

test('a registered path is read in the encoding of the system’s tools', async () => {
  const machine = await windows();
  const program = put(join(machine.folder, '张三/WorkBuddy.exe'));
  // The name is cut out so that its bytes can be put back in the old encoding. They are not valid
  // UTF-8 (0xd5 must not be followed by 0xc5), which is what makes the reader turn to the other
  // decoder.
  const [before, after] = `REG_SZ "${program}"`.split('张三') as [string, string];
  // "张三" in GBK
  const name = Buffer.of(0xd5, 0xc5, 0xc8, 0xfd);
  put(join(machine.folder, 'answer'), Buffer.concat([Buffer.from(before), name, Buffer.from(after)]));
  expect(await findOutsideClient('workbuddy', machine)).toBe(program);
});

test('of several versions the newest that is whole is taken, by number', async () => {
  const machine = await windows();
  const programOf = (version: string) => join(machine.folder, 'd/QwenWorkCN', version, 'QwenWorkCN.exe');
  // Compared as text, 2.9.9 would come after 2.10.1; as numbers, 10 beats 9. Folder 3.0.0 is newer
  // still but has no program in it, so it is passed over.
  put(programOf('2.9.9'));
  put(programOf('2.10.1'));
  mkdirSync(dirname(programOf('3.0.0')));
  expect(await findOutsideClient('qwenwork', machine)).toBe(programOf('2.10.1'));
});

/** One file as an outside program packs its own: head, list of files, contents. */
function packed(packageJson: string): Buffer {
  // The offset counts from the start of the contents, where three dots come before the JSON.
  const list = JSON.stringify({ files: { 'package.json': { size: packageJson.length, offset: '3' } } });
  const padded = list.padEnd(Math.ceil(list.length / 4) * 4);
  const head = Buffer.alloc(16);
  // For '{"version":"2.10.1"}', 20 bytes long, the list has 51 characters and is padded to 52. The
  // head then holds 4, 60, 56 and 51, the contents begin at byte 68 and the JSON at byte 71.
  [4, padded.length + 8, padded.length + 4, list.length].forEach((value, index) => {
    head.writeUInt32LE(value, index * 4);
  });
  return Buffer.concat([head, Buffer.from(padded), Buffer.from(`...${packageJson}...`)]);
}

test('a client’s version is read from its packed files, else from its plain ones', async () => {
  const folder = await temporaryFolder();
  const pack = join(folder, 'resources/app.pack');
  expect(await clientVersion(folder)).toBe('unknown');
  put(join(folder, 'resources/app/package.json'), '{"version":"v1.4.0-beta.2"}');
  expect(await clientVersion(folder)).toBe('v1.4.0-beta.2');
  put(pack, packed('{"version":"2.10.1"}'));
  expect(await clientVersion(folder)).toBe('2.10.1');
  // A sound pack whose version is a path, a head full of huge numbers, and a file shorter than its
  // head. Each must lead to the plain package.json and not to an error.
  for (const damaged of [packed('{"version":"C:\\\\Users"}'), Buffer.alloc(99, 255), Buffer.alloc(3)]) {
    put(pack, damaged);
    expect(await clientVersion(folder)).toBe('v1.4.0-beta.2');
  }
});
