/*
 * Spoils an archive of the oldest layout in one way per case and checks the error that the
 * migration raises for it, then that the folder holds no more than the file it began with. The
 * entries come from one shared project, so the expected code tells which check caught the fault.
 */
import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { FIXED_KEY, oldestEntries, storedProject } from '#tests/helpers/review-files.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { migrateQavV1ToV2 } from './migrate.ts';

const PROJECT = storedProject({ schemaVersion: 1 });
const BYTE = new Uint8Array(1);

/**
 * Later names win in the spread, so an added entry replaces the original while the manifest keeps
 * the checksum of the old bytes.
 */
const beside = (added: object) => ({ ...oldestEntries(PROJECT), ...added });
/**
 * The slice drops the project's own opening brace, so `"x":1` gives `{"x":1,` followed by the
 * project's fields. Unlike in `beside`, the manifest is made along with this text.
 */
const beginning = (start: string) =>
  oldestEntries(PROJECT, {}, `{${start},${JSON.stringify(PROJECT).slice(1)}`);

test.each<[string, Record<string, Uint8Array>, object]>([
  ['a bomb', beside({ bomb: new Uint8Array(1e6) }), { code: 'QAV_V1_COMPRESSION_RATIO_EXCEEDED' }],
  ['".." in a name', beside({ 'a/../b': BYTE }), { code: 'QAV_V1_UNSAFE_ENTRY' }],
  ['an undeclared entry', beside({ extra: BYTE }), { code: 'QAV_V1_UNDECLARED_ENTRY' }],
  ['a changed log', beside({ 'audit/events.jsonl': BYTE }), { code: 'QAV_V1_CHECKSUM_MISMATCH' }],
  [
    'a changed snapshot',
    beside({ 'workspace.json': beginning('"x":1')['workspace.json'] }),
    { code: 'QAV_V1_CHECKSUM_MISMATCH' },
  ],
  [
    'a changed source',
    beside({ 'documents/b/source.pdf': BYTE }),
    { code: 'QAV_V2_WRITE_FAILED', cause: { code: 'QAV_V1_CHECKSUM_MISMATCH' } },
  ],
  ['a false count', oldestEntries(PROJECT, { documentCount: 1 }), { code: 'QAV_V1_MANIFEST_MISMATCH' }],
  ['a later manifest', oldestEntries(PROJECT, { schemaVersion: 2 }), { code: 'QAV_V1_SCHEMA_UNSUPPORTED' }],
  ['a key twice', beginning('"projectId":"x"'), { message: 'workspace.json 顶层字段重复或顺序异常' }],
  [
    'deep nesting',
    beginning(`"x":${'['.repeat(64)}${']'.repeat(64)}`),
    { code: 'QAV_V1_JSON_DEPTH_EXCEEDED' },
  ],
  ['broken JSON', beginning('x'), { code: 'QAV_V1_MIGRATION_FAILED' }],
])('an old file with %s is refused and nothing is written', async (_, entries, error) => {
  const folder = await temporaryFolder();
  const [sourcePath, targetPath] = [join(folder, 'old.qav'), join(folder, 'new.qav')];
  await writeFile(sourcePath, zipSync(entries));
  const migration = migrateQavV1ToV2({
    sourcePath,
    targetPath,
    dek: FIXED_KEY,
    keySlots: [],
    appVersion: '1.0.0',
  });
  await expect(migration).rejects.toMatchObject(error);
  // A half-written target or a leftover temporary file would show up here as a second name.
  expect(await readdir(folder)).toEqual(['old.qav']);
});
