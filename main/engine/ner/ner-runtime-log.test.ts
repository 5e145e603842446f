/*
 * Writes a log with two start failures and a later record of another stage, and checks that the
 * diagnosis takes the newer failure, shortens it, and no longer finds it once enough has been
 * written after it.
 */
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import { appendNerRuntimeLog, readLastNerFastFail } from './ner-runtime-log.ts';

it('finds the newest start failure of the name model, near the end of its log only', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ner-runtime-log-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  setUserDataPath(folder);
  appendNerRuntimeLog('NerService', 'init-fast-fail', undefined, { reason: 'model-missing' });
  const modules = Array.from({ length: 20 }, (_, index) => ({ n: `m${index}`, v: '1', p: 'C:\\x' }));
  appendNerRuntimeLog('NerService', 'init-fast-fail', undefined, {
    reason: 'onnxruntime-unavailable',
    nodeLoadError: `${'e'.repeat(500)}\r\nmore`,
    moduleSnapshot: { crtModules: modules, externalModules: modules },
  });
  appendNerRuntimeLog('NerWorker', 'worker-exited', new TypeError('gone'));
  // The last record has another stage, so the search from the end steps over it.
  const diagnosis = readLastNerFastFail();
  expect(diagnosis).toMatchObject({
    found: true,
    reason: 'onnxruntime-unavailable',
    errorFirstLine: 'e'.repeat(220),
  });
  expect([diagnosis.crtModules.length, diagnosis.externalModules.length]).toEqual([8, 10]);
  // 12,000 lines of 18 bytes make 216,000, more than the 131,072 bytes that are read, so both
  // failures fall outside.
  appendFileSync(join(folder, 'ner-runtime.log'), `${'{"stage":"other"}\n'.repeat(12_000)}`);
  expect(readLastNerFastFail().found).toBe(false);
});
