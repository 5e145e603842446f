/*
 * Pins where the suffix goes: before the last extension, or after a whole dotfile name.
 */
import { expect, test } from 'vitest';
import { restoredPathIn } from './restore-inputs.ts';

test.each([
  ['D:\\出\\', '报告.第二稿.docx', 'D:\\出\\报告.第二稿_已回填.docx'],
  ['/出', '.env', '/出/.env_已回填'],
])('in %s, %s comes back as %s', (folder, name, path) => {
  expect(restoredPathIn(folder, name)).toBe(path);
});
