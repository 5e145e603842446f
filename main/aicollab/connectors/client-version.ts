// Which version of an outside client is installed: it stands in the package.json of the program's own files.
import { open, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fieldsOf, textOf } from '#shared/unknown-values.ts';

/** "2.10.1", "v1.4.0-beta.2" */
const VERSION = /^v?\d+(?:\.\d+){0,5}(?:[-+][A-Za-z0-9.]{1,32})?$/;
/** "app" is a plain folder. With something behind the name it is one file that holds them all. */
const PACKED_NAME = /^app\./;
const PACKED_HEAD_BYTES = 16;
const LONGEST_PART_BYTES = 64 * 1024 * 1024;

export async function clientVersion(programFolder: string): Promise<string> {
  const resources = join(programFolder, 'resources');
  const names = await readdir(resources).catch(() => []);
  const readers = [
    ...names.filter((name) => PACKED_NAME.test(name)).map((name) => () => readPacked(join(resources, name))),
    () => readFile(join(resources, 'app', 'package.json'), 'utf8'),
  ];
  for (const read of readers) {
    const version = await read().then(versionIn, () => '');
    if (version) return version;
  }
  return 'unknown';
}

function versionIn(packageJson: string): string {
  try {
    const version = textOf(fieldsOf(JSON.parse(packageJson)).version);
    return VERSION.test(version) ? version : '';
  } catch {
    return '';
  }
}

/**
 * The file begins with four numbers of 32 bits. The second says how far behind the first two the contents begin,
 * the fourth how long the list of the files is, which follows as JSON.
 */
async function readPacked(path: string): Promise<string> {
  const file = await open(path);
  try {
    const part = async (start: number, length: number) => {
      if (!(length >= 0 && length <= LONGEST_PART_BYTES)) throw new RangeError('This is no packed program.');
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, start);
      return buffer.subarray(0, bytesRead);
    };
    const head = await part(0, PACKED_HEAD_BYTES);
    const list = JSON.parse((await part(PACKED_HEAD_BYTES, head.readUInt32LE(12))).toString());
    const entry = fieldsOf(fieldsOf(fieldsOf(list).files)['package.json']);
    return (await part(8 + head.readUInt32LE(4) + Number(entry.offset), Number(entry.size))).toString();
  } finally {
    await file.close();
  }
}
