/*
 * Lets every try of `removeFolder` fail and checks that the sweep at the end of the process still
 * deletes the folder.
 */
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { removeFolder, removeLeftoverFoldersSync } from './leftovers.ts';

// A spy keeps the real functions, so `rm` fails only as often as a rejection is queued.
vi.mock('node:fs/promises', { spy: true });

test('a folder that stayed held goes at the end', async () => {
  const folder = await temporaryFolder();
  const held = Object.assign(new Error('held'), { code: 'EBUSY' });
  vi.mocked(rm).mockRejectedValueOnce(held).mockRejectedValueOnce(held).mockRejectedValueOnce(held);
  expect([await removeFolder(folder), existsSync(folder)]).toEqual([false, true]);
  removeLeftoverFoldersSync();
  expect(existsSync(folder)).toBe(false);
});
