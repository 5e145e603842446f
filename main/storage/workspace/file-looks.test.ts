/*
 * Runs `FileLooks` with a fake lookup and a limit of 10 ms, where a promise left open stands for a
 * silent drive.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FileLooks } from './file-looks.ts';

/**
 * On Windows only the first letter counts, so the drive names used here must differ in it: "nas"
 * gives n:\ and "disk" gives d:\.
 */
const onDrive = (drive: string, name: string) =>
  process.platform === 'win32' ? `${drive[0]}:\\${name}` : join('/mnt', drive, name);

test('a drive that does not answer is asked once, and keeps no other file waiting', async () => {
  const asked: string[] = [];
  let answerOfNas: (isThere: boolean) => void = () => undefined;
  const looks = new FileLooks(
    onDrive('disk', 'own'),
    (path) => {
      asked.push(path);
      return path.startsWith(onDrive('nas', ''))
        ? new Promise((answer) => {
            answerOfNas = answer;
          })
        : Promise.resolve(!path.endsWith('gone'));
    },
    10,
  );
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
  // `second` is missing because the look at `first` had already marked the drive as silent.
  expect(asked).toEqual([first, local, gone, local]);

  // The late answer to the first look takes the drive off the silent list.
  answerOfNas(true);
  const next = looks.areThere([second]);
  // `answerOfNas` is replaced when the new look starts. An answer before that would go to the old
  // promise, and the new look would time out.
  await expect.poll(() => asked.at(-1)).toBe(second);
  answerOfNas(true);
  expect(await next).toEqual([true]);
});

test('the drive of the application is looked at, however many others are silent', async () => {
  const local = onDrive('disk', 'a');
  const answer = (path: string) => (path === local ? Promise.resolve(true) : new Promise<boolean>(() => {}));
  const looks = new FileLooks(onDrive('disk', 'own'), answer, 10);
  const paths = ['nas', 'old', 'usb'].map((drive) => onDrive(drive, '1'));
  expect(await looks.areThere([...paths, local])).toEqual([false, false, false, true]);
});
