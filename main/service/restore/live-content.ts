// What a program would load or start by itself when it opens a file from outside: it tells somebody who reads the file,
// and when. Each restore takes that out before it puts names in, and with no names at all does nothing else.
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inWorkFolder } from '#main/base/work-folders.ts';
import { DocxFormatPreserver } from '#main/office/masking/script-bridge.ts';
import type { RestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import { TableWorkerClient } from '#main/tables/worker/table-worker-client.ts';
import type { AiResultFormat } from '#shared/aicollab/job-view.ts';
import { codedError } from '#shared/errors.ts';
import { restoreMarkdownPseudonyms } from './markdown-restore.ts';

const NO_NAMES = { mappings: {} } as RestoreMapping;

export async function withoutLiveContent(bytes: Uint8Array, format: AiResultFormat): Promise<Uint8Array> {
  return inWorkFolder(async (folder) => {
    const [input, output] = ['in', 'out'].map((name) => join(folder, `${name}.${format}`));
    if (format === 'xlsx' || format === 'csv') {
      const table = await TableWorkerClient.open(input, bytes);
      const { removed } = await table.writeRestore(output, {}).finally(() => table.dispose());
      return removed ? readFile(output) : bytes;
    }
    await writeFile(input, bytes);
    if (format === 'md') await restoreMarkdownPseudonyms(input, output, NO_NAMES);
    else {
      const result = await new DocxFormatPreserver().restorePseudonym(input, output, NO_NAMES);
      if (!result.success) throw codedError(result.error_type ?? '', result.error);
    }
    return readFile(output);
  });
}
