// The text of a document that left or came back, in the order in which the review reads it.
import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { withoutEscapes } from '#main/markdown/markdown-escapes.ts';
import { runDocxTask } from '#main/office/docx-thread.ts';
import { resolveLegacyOfficeExtension } from '#main/office/legacy/legacy-extension.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import { assembleScannedText } from '#main/office/reading/scanned-text.ts';
import { decodeCsv, detectCsvEncoding } from '#main/tables/csv/csv-encoding.ts';
import { isMemoryLimit } from '#main/tables/table-limits.ts';
import { openTablePackage } from '#main/tables/table-package.ts';
import type { StoredRow } from '#main/tables/table-source.ts';
import { isExcelInput } from '#shared/tables/table-format.ts';
import type { TableBook } from '#shared/tables/workbook.ts';

/** "[^1]", "2. ": the review reads neither the numbers of notes nor those of items. */
const OWN_NUMBERS = /\[\^[^\]\n]{1,40}\]|(?<=^[ \t>]{0,40})\d{1,6}[.)](?=[ \t])/gm;
/** Of a plain text. Office files are mostly photos, and their readers have limits of their own. */
const MOST_BYTES = 50 * 1024 ** 2;

/** Undefined for a document that is too large, or whose old format nothing converts here. */
export async function readDocumentText(
  path: string,
  legacyOffice?: Pick<LegacyOfficeService, 'importLegacyToDocx'>,
  extension = extname(path).toLowerCase(),
): Promise<string | undefined> {
  const bytes = await readFile(path);
  const officeExtension = resolveLegacyOfficeExtension(path);
  if (officeExtension) {
    if (!legacyOffice) return undefined;
    return docxText((await legacyOffice.importLegacyToDocx(bytes, path, officeExtension)).buffer);
  }
  if (extension === '.docx') return docxText(bytes);
  if (extension === '.xlsx') return workbookText(bytes);
  if (bytes.length > MOST_BYTES) return undefined;
  return extension === '.csv' ? csvText(bytes) : withoutEscapes(bytes.toString()).replace(OWN_NUMBERS, '');
}

async function docxText(bytes: Uint8Array): Promise<string> {
  const { blocks } = await runDocxTask('read', { bytes });
  return assembleScannedText({ ...blocks, images: '' }).text;
}

/** With its cells. Undefined for one that does not open, asks for its delimiter, or has to be read from the disk. */
export async function readTableBook(
  path: string,
  extension = extname(path).toLowerCase(),
): Promise<TableBook | undefined> {
  if (!isExcelInput(`table${extension}`)) return undefined;
  const table = await openTablePackage(`table${extension}`, await readFile(path)).catch(() => undefined);
  return table?.book;
}

/** A line for each row. Of a workbook that is too large to be held it is the beginning, which tells whose it is too. */
async function workbookText(bytes: Uint8Array): Promise<string | undefined> {
  const lines: string[] = [];
  const onRows = (rows: readonly StoredRow[]) => {
    for (const { cells } of rows) lines.push(`\n${cells.map(({ text }) => text).join('\t')}`);
  };
  try {
    await openTablePackage('table.xlsx', bytes, { onRows });
  } catch (error) {
    // Without a pseudonym in what was read, there may be some behind it.
    if (!isMemoryLimit(error) || !lines.some((line) => line.includes('【'))) return undefined;
  }
  return lines.join('');
}

async function csvText(bytes: Buffer): Promise<string | undefined> {
  const source = {
    size: bytes.length,
    async *sourceChunks(start?: number, end?: number) {
      yield bytes.subarray(start, end);
    },
  };
  const coding = await detectCsvEncoding(source, bytes);
  return 'fault' in coding ? undefined : decodeCsv(bytes, coding.csvEncoding, coding.csvBom);
}
