// Sheets are rewritten as text, which unusual markup can mislead. So a finished workbook is read once more, by the rules
// of an import, before anyone takes it for a success.
import { readXmlStream } from '#main/base/xml/xml-reader.ts';
import { type RangedZip, withZipFile } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { TableBook } from '#shared/tables/workbook.ts';
import { TABLE_CANCELLED_TEXT } from '../table-limits.ts';
import type { PackageParts } from '../table-source.ts';
import { readXlsx } from '../xlsx/read-xlsx.ts';
import { SHEET_PART } from '../xlsx/write-xlsx.ts';

/** The source has passed its limits, and masking adds no parts. */
const NO_LIMITS = { maxEntries: Number.POSITIVE_INFINITY, maxTotalBytes: Number.POSITIVE_INFINITY };

/** `storage` is that of the source: tables in memory and on disk are read by slightly different rules. */
export async function demandSoundWorkbook(
  path: string,
  storage: TableBook['storage'],
  signal?: AbortSignal,
): Promise<void> {
  try {
    await withZipFile(path, NO_LIMITS, (zip) => readAll(zip, storage, signal));
  } catch (cause) {
    throwIfAborted(signal, TABLE_CANCELLED_TEXT);
    throw new Error('修改后的工作表结构无效，已停止导出', { cause });
  }
}

async function readAll(zip: RangedZip, storage: TableBook['storage'], signal?: AbortSignal): Promise<void> {
  const parts: PackageParts = {
    // Without the pictures, which no export changes.
    entries: new Map([...zip.entries].filter(([name]) => !name.startsWith('xl/media/'))),
    entryStream: (name) => zip.stream(zip.entries.get(name) as ZipEntry),
  };
  const book: TableBook = { sourceFingerprint: '', sheets: [], warnings: [], cellCount: 0, storage };
  await readXlsx(parts, book, {
    strings: { add: () => undefined, get: () => undefined },
    onRows: () => throwIfAborted(signal),
  });
  for (const name of zip.entries.keys()) {
    if (!SHEET_PART.test(name) || book.sheets.some(({ path }) => path === name)) continue;
    await readXmlStream(parts.entryStream(name), {}, { maxLength: Number.POSITIVE_INFINITY });
  }
}
