/*
 * Turns an opened table into a new file on disk, either with its entities masked or with earlier
 * masks restored. Both exported functions hand a stream of chunks to one local writer, and
 * workbooks are then read back from the path to be checked. For a masked export the order matters:
 * validation comes first, then the masks are gathered from texts and formulas, then the file is
 * written, and what is left over is looked for last.
 */
import { open } from 'node:fs/promises';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type {
  SheetNameMarks,
  TableOutputFormat,
  TableOutputResult,
  TableRestoreCounts,
} from '#shared/tables/workbook.ts';
import { csvChunks } from '../csv/write-csv.ts';
import { TABLE_CANCELLED_TEXT } from '../table-limits.ts';
import { type TableSource, withoutTextSheet } from '../table-source.ts';
import { valueWorkbookChunks } from '../values/value-workbook.ts';
import { xlsxChunks } from '../xlsx/write-xlsx.ts';
import { demandSoundWorkbook, withWorkbook } from './check-workbook.ts';
import { readFormulaFragments } from './formula-fragments.ts';
import { leftoversInSheetNames, packageLeftovers } from './leftovers.ts';
import { tableMarkdownChunks } from './markdown-table.ts';
import { type RestoreMappings, restoredTable, type TableRestoreOptions } from './restore.ts';
import { TableMasks } from './table-masks.ts';
import { validateTableOutput } from './validate-output.ts';

const WRITE_BYTES = 64 * 1024;

/** Never replaces a file. After a failure a part of the new one may be left, for the caller to remove. */
export async function writeTableOutput(
  opened: TableSource,
  path: string,
  entities: readonly TableEntity[],
  format: TableOutputFormat,
  consent: boolean,
  csvUtf8 = false,
  signal?: AbortSignal,
  sheetNameMarks?: SheetNameMarks,
): Promise<TableOutputResult> {
  // Validation and the reading of texts still get `opened`; the steps after them work on `source`.
  const source = withoutTextSheet(opened);
  const isCsv = source.book.sourceFormat === 'csv';
  // True for any format but these two, so a csv source stays csv and any other source is written
  // as xlsx.
  const keepsFormat = format !== 'md' && format !== 'values';
  // A workbook must not get past the checks of its format by being asked for as "csv".
  await validateTableOutput(opened, entities, keepsFormat && !isCsv ? 'xlsx' : format, consent, signal);
  const masks = new TableMasks(entities, source.book.date1904, sheetNameMarks);
  await masks.readTexts(opened, signal);
  const fragments = await readFormulaFragments(source, masks, signal);
  // Has to come before the chunks are made, as the writers take their replacements from `masks`.
  masks.addToResults(fragments.marks);
  // This set and `cellLinks` are handed to the xlsx writer and looked at again only once the file
  // is written.
  const removed = new Set<string>();
  const cellLinks = new Map<string, string>();
  const renamedSheets = isCsv ? undefined : masks.renamedSheets(source.book, removed);
  const chunks = () => {
    if (format === 'md') return tableMarkdownChunks(source, masks, signal);
    if (format === 'values') return valueWorkbookChunks(source, masks, signal);
    if (isCsv) return csvChunks(source, masks, { asUtf8: csvUtf8, signal });
    return xlsxChunks(source, masks, {
      replaceWords: (text) => masks.inWords(text),
      removed,
      cellLinks,
      signal,
    });
  };
  await writeNewFile(path, chunks(), signal);
  const ofPackage = keepsFormat && !isCsv ? packageLeftovers(source, masks) : undefined;
  // `listenTo` is passed into this check, and `readRest` opens the finished file again only after
  // it has passed.
  if (ofPackage || format === 'values') await demandSoundWorkbook(path, signal, ofPackage?.listenTo);
  const outsideCells = ofPackage
    ? await withWorkbook(path, (parts) => ofPackage.readRest(parts, signal))
    : { leftovers: leftoversInSheetNames(source.book, masks) };
  return {
    ...outsideCells,
    leftovers: [...outsideCells.leftovers, ...fragments.leftovers],
    ...(fragments.marks.length > 0 && { marksOnResults: fragments.marks }),
    ...(renamedSheets?.size && { renamedSheets }),
    ...(masks.joinedPseudonyms.size > 0 && { joinedPseudonyms: masks.joinedPseudonyms }),
    ...(!isCsv && { numberCells: masks.numberCells }),
    ...(cellLinks.size > 0 && { cellLinks }),
    ...(removed.size > 0 && { removed: [...removed] }),
  };
}

/** As for an export, a failure may leave a part of the file. */
export async function writeRestoredTable(
  source: TableSource,
  path: string,
  mappings: RestoreMappings,
  options?: TableRestoreOptions,
): Promise<TableRestoreCounts> {
  const restored = await restoredTable(source, mappings, options);
  const { counts, removed, leftInFormulas, leftInCells, chunks } = restored;
  await writeNewFile(path, chunks);
  // The file is closed by now, so the check reads it whole. A csv has no package to check.
  if (source.book.sourceFormat !== 'csv') await demandSoundWorkbook(path);
  return {
    ...counts,
    ...(removed.size > 0 && { removed: [...removed] }),
    ...(leftInFormulas.size > 0 && { leftInFormulas: [...leftInFormulas] }),
    ...(leftInCells && { leftInCells: [...leftInCells] }),
  };
}

/**
 * Gathers small chunks into larger writes; chunks of 40,000 and 30,000 bytes go out together, as
 * 70,000 reaches 65,536.
 */
async function writeNewFile(
  path: string,
  chunks: AsyncIterable<string | Uint8Array>,
  signal?: AbortSignal,
): Promise<void> {
  // The flag `wx` makes opening fail if the path exists, which is what keeps an existing file from
  // being replaced.
  const file = await open(path, 'wx');
  try {
    const held: Uint8Array[] = [];
    let length = 0;
    for await (const chunk of chunks) {
      throwIfAborted(signal, TABLE_CANCELLED_TEXT);
      held.push(typeof chunk === 'string' ? Buffer.from(chunk) : chunk);
      // For a string this counts UTF-16 units, not bytes, so the threshold is only approximate for
      // Chinese text.
      length += chunk.length;
      if (length < WRITE_BYTES) continue;
      // `splice(0)` empties `held` as it hands the chunks over, and on an open handle each write
      // goes on where the last one ended.
      await file.writeFile(Buffer.concat(held.splice(0)));
      length = 0;
    }
    // Writes what stayed below the threshold.
    await file.writeFile(Buffer.concat(held));
  } finally {
    await file.close();
  }
}
