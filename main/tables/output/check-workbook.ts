// Sheets and shared strings are rewritten as text, which unusual markup can mislead. So a finished workbook is read once
// more, by the rules of an import, before anyone takes it for a success.
import { readXmlStream } from '#main/base/xml/xml-reader.ts';
import { withZipFile } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import { TABLE_CANCELLED_TEXT } from '../table-limits.ts';
import type { PackageParts } from '../table-source.ts';
import { besideRows } from '../xlsx/beside-rows.ts';
import {
  ofKind,
  partStream,
  readPartRelationships,
  SHEET_PART,
  WORKBOOK_PART,
  workbookPart,
} from '../xlsx/package-parts.ts';
import { readLongPart, readSharedStrings } from '../xlsx/shared-strings.ts';
import { SheetParser } from '../xlsx/sheet-parser.ts';
import type { WordListener } from './leftovers.ts';

/** The source has passed its limits, and masking adds no parts. */
const NO_LIMITS = { maxEntries: Number.POSITIVE_INFINITY, maxTotalBytes: Number.POSITIVE_INFINITY };
const NO_STYLE = { numberFormat: 'General', css: {} };

/** `listenTo` gives, by the path of a sheet, who hears what stands beside its rows. */
export async function demandSoundWorkbook(
  path: string,
  signal?: AbortSignal,
  listenTo?: (sheetPath: string) => WordListener,
): Promise<void> {
  try {
    await withWorkbook(path, (parts) => readAll(parts, signal, listenTo));
  } catch (cause) {
    throwIfAborted(signal, TABLE_CANCELLED_TEXT);
    throw new Error('修改后的工作表结构无效，已停止导出', { cause });
  }
}

/** Of a finished file. */
export function withWorkbook<Result>(
  path: string,
  use: (parts: PackageParts) => Promise<Result>,
): Promise<Result> {
  return withZipFile(path, NO_LIMITS, ({ entries, stream }) =>
    use({ entries, entryStream: (name) => stream(entries.get(name) as ZipEntry) }),
  );
}

async function readAll(
  parts: PackageParts,
  signal?: AbortSignal,
  listenTo?: (sheetPath: string) => WordListener,
): Promise<void> {
  const worksheets = ofKind(await readPartRelationships(parts, WORKBOOK_PART), 'worksheet');
  const paths = new Set(worksheets.map(({ target }) => target));
  for (const path of paths) await readRows(partStream(parts, path), signal, listenTo?.(path));
  const stringsPath = await workbookPart(parts, 'sharedStrings');
  if (stringsPath)
    await readSharedStrings(parts.entryStream(stringsPath), { add: () => undefined, get: () => undefined });
  // Sheets of other kinds share the strings, and so were rewritten too.
  for (const name of parts.entries.keys()) {
    if (SHEET_PART.test(name) && !paths.has(name))
      await readXmlStream(parts.entryStream(name), {}, { maxLength: Number.POSITIVE_INFINITY });
  }
}

async function readRows(
  chunks: AsyncIterable<Uint8Array>,
  signal?: AbortSignal,
  outside?: WordListener,
): Promise<void> {
  const parser = new SheetParser(emptySheet('', '', ''), () => NO_STYLE);
  await readLongPart(chunks, outside ? besideRows(parser, outside) : parser, () => {
    throwIfAborted(signal);
    return parser.finished;
  });
}
