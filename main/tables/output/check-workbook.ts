// Sheets and shared strings are rewritten as text, which unusual markup can mislead. So a finished workbook is read once
// more, by the rules of an import, before anyone takes it for a success.
import { readXmlStream } from '#main/base/xml/xml-reader.ts';
import { type RangedZip, withZipFile } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import { TABLE_CANCELLED_TEXT } from '../table-limits.ts';
import type { PackageParts } from '../table-source.ts';
import {
  ofKind,
  partStream,
  readPartRelationships,
  WORKBOOK_PART,
  workbookPart,
} from '../xlsx/package-parts.ts';
import { readInBatches, readSharedStrings } from '../xlsx/shared-strings.ts';
import { SheetParser } from '../xlsx/sheet-parser.ts';
import { SHEET_PART } from '../xlsx/write-xlsx.ts';

/** The source has passed its limits, and masking adds no parts. */
const NO_LIMITS = { maxEntries: Number.POSITIVE_INFINITY, maxTotalBytes: Number.POSITIVE_INFINITY };
const NO_STYLE = { numberFormat: 'General', css: {} };

export async function demandSoundWorkbook(path: string, signal?: AbortSignal): Promise<void> {
  try {
    await withZipFile(path, NO_LIMITS, (zip) => readAll(zip, signal));
  } catch (cause) {
    throwIfAborted(signal, TABLE_CANCELLED_TEXT);
    throw new Error('修改后的工作表结构无效，已停止导出', { cause });
  }
}

async function readAll(zip: RangedZip, signal?: AbortSignal): Promise<void> {
  const parts: PackageParts = {
    entries: zip.entries,
    entryStream: (name) => zip.stream(zip.entries.get(name) as ZipEntry),
  };
  const worksheets = ofKind(await readPartRelationships(parts, WORKBOOK_PART), 'worksheet');
  const paths = new Set(worksheets.map(({ target }) => target));
  for (const path of paths) await readRows(partStream(parts, path), signal);
  const stringsPath = await workbookPart(parts, 'sharedStrings');
  if (stringsPath)
    await readSharedStrings(parts.entryStream(stringsPath), { add: () => undefined, get: () => undefined });
  // Sheets of other kinds share the strings, and so were rewritten too.
  for (const name of zip.entries.keys()) {
    if (SHEET_PART.test(name) && !paths.has(name))
      await readXmlStream(parts.entryStream(name), {}, { maxLength: Number.POSITIVE_INFINITY });
  }
}

async function readRows(chunks: AsyncIterable<Uint8Array>, signal?: AbortSignal): Promise<void> {
  const parser = new SheetParser(emptySheet('', '', ''), () => NO_STYLE);
  await readInBatches(chunks, parser, async () => {
    throwIfAborted(signal);
    const hasAdvanced = parser.rows.splice(0).length > 0 || parser.sawLayout;
    parser.sawLayout = false;
    return hasAdvanced;
  });
}
