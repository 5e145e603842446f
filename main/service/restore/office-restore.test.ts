import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { DocxFormatPreserver } from '#main/office/masking/script-bridge.ts';
import { buildRestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import { codedError } from '#shared/errors.ts';
import { makeDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { restoreLegacyOfficePseudonyms } from './office-restore.ts';

const GOOD = makeDocx({ body: ['【姓名001】'] });

test.each([
  ['a.pdf', 'b.pdf', GOOD, 'OFFICE_RESTORE_FORMAT_UNSUPPORTED'],
  ['a.wps', 'b.docx', GOOD, 'LEGACY_OFFICE_OUTPUT_EXTENSION_MISMATCH'],
  ['a.doc', 'b.doc', Buffer.from('no package'), 'PROCESSING_ERROR'],
  ['gone.doc', 'b.doc', GOOD, 'INPUT_NOT_READABLE'],
  ['a.doc', 'b.DOC', GOOD, 'LEGACY_OFFICE_OUTPUT_INVALID'],
])(
  'a failure from %s to %s leaves neither an output nor a job folder',
  async (input, output, buffer, type) => {
    const [folder, temporary] = [await temporaryFolder(), await temporaryFolder()];
    vi.stubEnv('TMPDIR', temporary);
    onTestFinished(() => void vi.unstubAllEnvs());
    const present = input === 'gone.doc' ? [] : [input];
    for (const name of present) await writeFile(join(folder, name), 'old format');
    const result = await restoreLegacyOfficePseudonyms({
      inputPath: join(folder, input),
      outputPath: join(folder, output),
      mappingData: buildRestoreMapping({ mappings: { '【姓名001】': '张三' } }).mappingData,
      preserver: new DocxFormatPreserver(),
      legacyOfficeService: {
        importLegacyToDocx: async () => ({ buffer, engine: 'wps', engineVersion: '', durationMs: 1 }),
        exportDocxToLegacy: () => Promise.reject(codedError('LEGACY_OFFICE_OUTPUT_INVALID', '校验失败')),
      },
    });
    expect(result).toMatchObject({ success: false, error_type: type, outputPath: join(folder, output) });
    expect([await readdir(folder), await readdir(temporary)]).toEqual([present, []]);
  },
);
