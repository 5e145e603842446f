/*
 * Tries out where a batch may write: the new folder that is made for it, and the paths of the
 * outputs inside. Both are tested on real folders and links under a temporary root, because the
 * rules depend on what already lies on the disk. The clock stands still, so the time that goes
 * into a second folder name is known beforehand. The calls within a test build on each other, as
 * each folder made takes a name away from the next.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createResultFolder, resolveInsideResultFolder } from './result-folder.ts';

const NESTED = '输出位置不能位于源文件夹内，源文件夹也不能位于输出位置内';

let root: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'result-folder-')));
  // Only Date is replaced; the timers stay real while file calls are awaited. The time gives
  // 20250102_030405, with the 600 milliseconds cut off.
  vi.useFakeTimers({ now: new Date('2025-01-02T03:04:05.600Z'), toFake: ['Date'] });
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(root, { recursive: true });
});

test('an existing result folder is never used again', async () => {
  const names = [];
  // The first run takes the plain name, the second finds it taken and adds the time, the third
  // finds that taken too and adds _2. In the name itself ':' becomes '_', and the dot and blank at
  // the end go.
  for (let run = 0; run < 3; run += 1) names.push(basename(await createResultFolder(root, '案卷:甲. ')));
  expect(names).toEqual([
    '案卷_甲_已脱敏',
    '案卷_甲_已脱敏_20250102_030405',
    '案卷_甲_已脱敏_20250102_030405_2',
  ]);
  // Nothing is left of this name once its dots and blanks are cut, so the general one steps in.
  expect(basename(await createResultFolder(root, '. .'))).toBe('文件夹_已脱敏');
  // No system takes so long a name.
  for (const ending of ['_已脱敏', '_030405', '_030405_2'])
    expect((await createResultFolder(root, '案'.repeat(100))).endsWith(ending)).toBe(true);
});

test('the result folder and the source folder never contain each other', async () => {
  const source = join(root, '案卷');
  mkdirSync(join(source, 'sub'), { recursive: true });
  symlinkSync(join(source, 'sub'), join(root, 'link'));
  // The source itself, a folder in it, and a link from outside that leads into it: the last is
  // found out only by its real path.
  for (const parent of [source, join(source, 'sub'), join(root, 'link')]) {
    await expect(createResultFolder(parent, '案卷', source)).rejects.toThrow(NESTED);
  }
  // The other way round: the source lies in the very folder that would be made. The nesting is
  // reported although that name is taken, because it is checked before mkdir.
  const inside = join(root, '案卷_已脱敏', '案卷');
  mkdirSync(inside, { recursive: true });
  await expect(createResultFolder(root, '案卷', inside)).rejects.toThrow(NESTED);
  // A neighbour that merely starts with the same name is allowed. The plain name was taken by the
  // folder made above, hence the time.
  await expect(createResultFolder(root, '案卷', source)).resolves.toMatch(/_已脱敏_20250102_030405$/);
});

test('the location has to be a folder', async () => {
  const file = join(root, 'a.txt');
  writeFileSync(file, '');
  await expect(createResultFolder(file, '案卷')).rejects.toThrow('请选择有效的输出文件夹');
});

test('a relative path resolves inside the result folder or not at all', () => {
  const unsafe = '输出相对路径包含不安全的目录或文件名';
  // The first message is for paths that are empty, absolute or hold a null character, the second
  // for a bad name somewhere between the slashes. 'a/.. /b.docx' is among them because Windows
  // drops the blank.
  const cases: [path: string, error: string][] = [
    ['  ', '输出相对路径无效'],
    ['/etc/a.docx', '输出相对路径无效'],
    ['\\\\server\\a.docx', '输出相对路径无效'],
    ['C:a.docx', '输出相对路径无效'],
    ['a\0.docx', '输出相对路径无效'],
    ['../a.docx', unsafe],
    ['a\\..\\..\\b.docx', unsafe],
    ['a/.. /b.docx', unsafe],
    ['a//b.docx', unsafe],
    ['./a.docx', unsafe],
    ['sub/CON.docx', unsafe],
    ['lpt1/a.docx', unsafe],
    ['a/b:stream', unsafe],
  ];
  for (const [path, error] of cases) {
    expect(() => resolveInsideResultFolder(root, path), path).toThrow(error);
  }
  symlinkSync(tmpdir(), join(root, 'link'));
  // Each name in this path is harmless; only a look at the disk shows that the first one is a
  // link.
  expect(() => resolveInsideResultFolder(root, 'link/a.docx')).toThrow('输出路径不能离开结果目录');
  // Dots are allowed as long as a name has something else too, and a backslash separates folders
  // like a slash.
  expect(resolveInsideResultFolder(root, '一审\\..合同..docx')).toBe(join(root, '一审', '..合同..docx'));
  // Device names count only as a whole: 'console' goes on after 'con', and com10 has a digit more
  // than the pattern takes.
  expect(resolveInsideResultFolder(root, 'console/com10.pdf')).toBe(join(root, 'console', 'com10.pdf'));
});
