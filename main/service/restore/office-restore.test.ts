import { randomBytes } from 'node:crypto';
import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { RestoreFailure } from '#bridge/contract/pseudonym.ts';
import { DocxFormatPreserver } from '#main/office/masking/script-bridge.ts';
import { buildRestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import { codedError } from '#shared/errors.ts';
import { makeDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { restoreLegacyOfficePseudonyms } from './office-restore.ts';
import { describeRestoreFailure } from './restore-failure.ts';
import { leftIn } from './unrestored-tokens.ts';

const GOOD = makeDocx({ body: ['【姓名001】'] });

test('a returned file is searched for what is left, however many photos it has, and says when it can’t be', async () => {
  const folder = await temporaryFolder();
  const restore = async (docx: Uint8Array) => {
    const inputPath = join(folder, '返回.docx');
    await writeFile(inputPath, docx);
    return restoreLegacyOfficePseudonyms({
      inputPath,
      outputPath: join(folder, '还原.docx'),
      mappingData: buildRestoreMapping({ mappings: { '【姓名001】': '张三' } }).mappingData,
      preserver: new DocxFormatPreserver(),
      legacyOfficeService: {} as never,
    });
  };
  const body = ['【姓名001】与【姓名002】'];
  const photos = { 'word/media/image1.jpg': randomBytes(52 * 1024 ** 2) };
  expect(await restore(makeDocx({ body, parts: photos }))).toMatchObject({
    success: true,
    stats: { total_replacements: 1, residual_tokens: ['【姓名002】'] },
  });

  const elsewhere = makeDocx({
    body: ['<w:p/>', '<w:altChunk r:id="rId1"/>'],
    relationships: [{ type: 'aFChunk', target: 'chunk.html' }],
    parts: { 'word/chunk.html': '<html><body>【姓名001】</body></html>' },
  });
  const refused = await restore(elsewhere);
  expect(refused).toMatchObject({ success: false, error_type: 'DOCX_TEXT_ELSEWHERE' });
  expect(describeRestoreFailure(refused as RestoreFailure, '返回.docx', '还原.docx')).toMatch(
    /另存为新的 \.docx/,
  );
  expect(leftIn(undefined, { mappings: {} })).toEqual({ residual_tokens: [], is_unchecked: true });
});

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
