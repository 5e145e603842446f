import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ApplyResult } from '#bridge/contract/export.ts';
import type { ApplyReceipt } from '#main/service/service-state.ts';
import { cleanUpOutputs } from './output-cleanup.ts';

const PAGE = { id: 1 };
const MINUTE = 60_000;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'cleanup-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('only a fresh successful export of the same page is deleted, and only once', async () => {
  const applyReceipts = new Map<string, ApplyReceipt>();
  const addExport = (
    name: string,
    changes: { senderId?: number; age?: number; result?: Partial<ApplyResult> },
  ) => {
    const outputPath = join(folder, name);
    writeFileSync(outputPath, 'x');
    applyReceipts.set(name, {
      state: 'completed',
      senderId: changes.senderId ?? PAGE.id,
      updatedAt: Date.now() - (changes.age ?? 0),
      receipt: {
        success: true,
        outputPath,
        pseudonymMappingPath: `${name}.zir`,
        result: { ...changes.result } as ApplyResult,
      },
    });
    return outputPath;
  };
  const withdrawn: string[] = [];
  const tables = { withdrawSingle: async (path: string) => void withdrawn.push(path) };
  const cleanUp = (paths: unknown[]) => cleanUpOutputs(paths, PAGE, { applyReceipts }, tables);
  const own = addExport('own.docx', { age: 14 * MINUTE });
  const kept = [
    addExport('other-page.docx', { senderId: 2 }),
    addExport('old.docx', { age: 16 * MINUTE }),
    addExport('replaced.docx', { result: { preserveOnCancel: true } }),
  ];
  const foreign = join(folder, 'foreign.docx');
  writeFileSync(foreign, 'x');

  expect(await cleanUp([` ${own} `, ...kept, foreign, '', 5])).toBe(1);
  expect([own, ...kept, foreign].map(existsSync)).toEqual([false, true, true, true, true]);

  writeFileSync(own, 'a new file of the user');
  expect(await cleanUp([own])).toBe(0);
  expect(existsSync(own)).toBe(true);

  // What is left of the first request may need the table of the deleted copy.
  expect(withdrawn).toEqual([]);
  const versions = ['a.docx', 'a.md'].map((name) => addExport(name, {}));
  expect(await cleanUp(versions)).toBe(2);
  expect(withdrawn).toEqual(['a.docx.zir', 'a.md.zir']);
});
