import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';

async function freshSurnames() {
  vi.resetModules();
  return import('./surnames.ts');
}

afterEach(() => vi.unstubAllEnvs());

test('the packaged list knows more surnames than the conservative mode', async () => {
  const { isPlausibleShortName, matchSurname } = await freshSurnames();
  expect(matchSurname('欧阳明华')).toBe('欧阳');
  expect(matchSurname('端木蓉')).toBeUndefined();
  expect(matchSurname('端木蓉', 'full')).toBe('端木');
  expect(matchSurname('刘明')).toBe('刘');
  const answers = ['端木蓉', '张明', '高小红', '张', '原告张明', '高新区', '金额', '张明房'].map(
    isPlausibleShortName,
  );
  expect(answers).toEqual([true, true, true, false, false, false, false, false]);
});

test('the seed list and then the built-in surnames stand in for a missing list', async () => {
  const root = mkdtempSync(join(tmpdir(), 'surnames-'));
  try {
    vi.stubEnv('MORVEK_RESOURCES_PATH', root);
    vi.stubEnv('MORVEK_APP_ROOT', root);
    expect((await freshSurnames()).isPlausibleShortName('端木蓉')).toBe(false);

    mkdirSync(join(root, 'data', 'seed'), { recursive: true });
    writeFileSync(join(root, 'data', 'seed', 'cn_surnames_basic.txt'), ' 木 \r\n\r\n端木\n');
    const { matchSurname } = await freshSurnames();
    expect(['端木蓉', '木兰', '张明'].map((name) => matchSurname(name, 'full'))).toEqual([
      '端木',
      '木',
      undefined,
    ]);
  } finally {
    rmSync(root, { recursive: true });
  }
});
