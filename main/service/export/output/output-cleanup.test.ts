/*
 * Runs the clean-up of cancelled exports on real files in a temporary folder, with receipts that
 * are built by hand. Each test fills a map of receipts, calls cleanUpOutputs with paths as a page
 * would send them, then compares the returned count with what is still on disk. Receipts keep the
 * order in which they were added, and the second test depends on it.
 */
import { existsSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ApplyAnswer, ApplyResult } from '#bridge/contract/export.ts';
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
        result: { ...changes.result } as ApplyResult,
      },
    });
    return outputPath;
  };
  const cleanUp = (paths: unknown[]) => cleanUpOutputs(paths, PAGE, { applyReceipts });
  // 14 minutes here and 16 for old.docx lie on either side of RECEIPT_LIFETIME_MS.
  const own = addExport('own.docx', { age: 14 * MINUTE });
  const kept = [
    addExport('other-page.docx', { senderId: 2 }),
    addExport('old.docx', { age: 16 * MINUTE }),
    addExport('replaced.docx', { result: { preserveOnCancel: true } }),
  ];
  const foreign = join(folder, 'foreign.docx');
  writeFileSync(foreign, 'x');

  // The blanks around the path are trimmed off. The empty text and the number are passed over
  // without an error.
  expect(await cleanUp([` ${own} `, ...kept, foreign, '', 5])).toBe(1);
  expect([own, ...kept, foreign].map(existsSync)).toEqual([false, true, true, true, true]);

  // The receipt is still fresh and names this path, but its cleanupUsed is set, so the new file
  // stays.
  writeFileSync(own, 'a new file of the user');
  expect(await cleanUp([own])).toBe(0);
  expect(existsSync(own)).toBe(true);
});

test('only what was written last under a name is deleted, and a copy that was moved away is not called deleted', async () => {
  const applyReceipts = new Map<string, ApplyReceipt>();
  const outputPath = join(folder, 'a.docx');
  const addReceipt = (id: string, receipt: object) => {
    writeFileSync(outputPath, id);
    const answer = { success: true, outputPath, result: {}, ...receipt } as ApplyAnswer;
    applyReceipts.set(id, { state: 'completed', senderId: PAGE.id, updatedAt: Date.now(), receipt: answer });
  };
  const cleanUp = () => cleanUpOutputs([outputPath], PAGE, { applyReceipts });

  addReceipt('first', {});
  // The failed export is found through its leftPaths. Were it overlooked, the receipt 'first'
  // would apply again and the file would go.
  for (const later of [{ result: { preserveOnCancel: true } }, { success: false, leftPaths: [outputPath] }]) {
    // Setting the same key twice keeps its place in the map, still behind 'first'.
    addReceipt('later', later);
    expect([await cleanUp(), existsSync(outputPath)]).toEqual([0, true]);
  }
  addReceipt('last', {});
  // The deletion now fails with ENOENT, which is neither counted nor thrown.
  renameSync(outputPath, join(folder, 'sent.docx'));
  expect(await cleanUp()).toBe(0);
});
