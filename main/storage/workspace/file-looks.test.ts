import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FileLooks } from './file-looks.ts';

const ROOT = process.platform === 'win32' ? 'C:\\' : '/';
const onDrive = (drive: string, name: string) =>
  process.platform === 'win32' ? `${drive === 'nas' ? 'N' : 'C'}:\\${name}` : join(ROOT, 'mnt', drive, name);

test('a drive that does not answer is asked once, and keeps no other file waiting', async () => {
  const asked: string[] = [];
  let answerOfNas: (isThere: boolean) => void = () => undefined;
  const looks = new FileLooks((path) => {
    asked.push(path);
    return path.startsWith(onDrive('nas', ''))
      ? new Promise((answer) => {
          answerOfNas = answer;
        })
      : Promise.resolve(!path.endsWith('gone'));
  }, 10);
  const [first, second, local, gone] = [
    onDrive('nas', '1'),
    onDrive('nas', '2'),
    onDrive('disk', 'a'),
    onDrive('disk', 'gone'),
  ];
  const both = [first, second, local, gone];
  expect(await Promise.all([looks.areThere(both), looks.areThere([local, second])])).toEqual([
    [false, false, true, false],
    [true, false],
  ]);
  expect(asked).toEqual([first, local, gone, local]);

  answerOfNas(true);
  const next = looks.areThere([second]);
  await expect.poll(() => asked.at(-1)).toBe(second);
  answerOfNas(true);
  expect(await next).toEqual([true]);
});
