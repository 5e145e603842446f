/*
 * Exports a reviewed table as a masked copy and saves the pseudonym table that can lead it back.
 * The request is validated first, then a target is chosen, and the copy is written to a temporary
 * path, from which the places of shared pseudonyms are read again. The mapping is saved while the
 * copy is still temporary, and withdrawn if the export fails before it is committed. A stage
 * variable follows these steps, so that a failure can be logged with the point it had reached but
 * without words of the document.
 */
import { appendFile, readFile } from 'node:fs/promises';
import { join, parse, resolve } from 'node:path';
import type { OrCanceled, TableExportRequest, TableExportResult } from '#bridge/contract/excel.ts';
import { getUserDataPath } from '#main/base/paths.ts';
import { buildPseudonymTable } from '#main/storage/pseudonym-tables/build-table.ts';
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import { saveSpreadsheetMapping } from '#main/storage/pseudonym-tables/save-mapping.ts';
import type { PseudonymMappingTable } from '#main/storage/pseudonym-tables/table.ts';
import { readTableMarkdown } from '#main/tables/output/markdown-table.ts';
import type { AppPage } from '#platform/types.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { MaskedMatch } from '#shared/entities/pii-match.ts';
import { codeOf } from '#shared/errors.ts';
import { fittingName } from '#shared/fitting-name.ts';
import type { SavedPseudonymTable } from '#shared/pseudonym-table.ts';
import { tablePseudonymMatches } from '#shared/tables/pseudonym-matches.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import { excelSourceFormat } from '#shared/tables/table-format.ts';
import type { SheetNameMarks, TableBook, TableOutputFormat } from '#shared/tables/workbook.ts';
import { isOneOf, isRecord, textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { exportChannels } from '../export/export-channels.ts';
import { assertFolderStays } from '../export/output/output-file.ts';
import { outputReceipts } from '../export/output/output-receipts.ts';
import { assertReviewedPseudonymPlan } from '../export/pseudonym-plan.ts';
import { readDocumentText, readTableBook } from '../restore/document-text.ts';
import type { ServiceState } from '../service-state.ts';
import { formsOfTabs, noteCellForms, sheetNameMatches } from './cell-forms.ts';
import {
  askTablePath,
  type TableExtension,
  type TableTarget,
  tableTarget,
  writeTableFile,
} from './table-file.ts';
import type { TableTask } from './table-operations.ts';
import type { TableSession, TableSessions } from './table-sessions.ts';

const CANCELLED = '已取消导出';
/** These say nothing of the document, and may be logged. */
const EXCEL_USER_ERROR_CODES = [
  'EXCEL_ENTITY_OFFSET_INVALID',
  'EXCEL_ENTITY_TEXT_MISMATCH',
  'EXCEL_ENTITY_OVERLAP',
  'EXCEL_ENTITY_TARGET_MISSING',
  'EXCEL_COMPLEX_OUTPUT',
  'EXCEL_VALUE_CACHE_MISSING',
  'EACCES',
  'EPERM',
  'ENOSPC',
  'EDQUOT',
  'EROFS',
  'ENOENT',
  'CSV_FORMAT_INVALID',
  'CSV_ENCODING_UNREPRESENTABLE',
];

/**
 * `unmaskedByOutput` is filled with the number of distinct texts left unmasked, under the resolved
 * path of each copy.
 */
export interface TableExportServices extends Pick<ServiceState, 'unmaskedByOutput'> {
  sessions: TableSessions;
  tables: PseudonymMappingStore;
}

type ExportStage = 'load-source' | 'validate' | 'choose-output' | 'write-output' | 'save-mapping';

/**
 * Resolves to `canceled` when no path is chosen; a task aborted while the file is being written
 * ends in an error instead, and so passes through the clean-up below.
 */
export async function exportTable(
  page: AppPage,
  request: TableExportRequest,
  task: TableTask,
  { sessions, tables, unmaskedByOutput }: TableExportServices,
): Promise<OrCanceled<TableExportResult>> {
  const startedAt = Date.now();
  // Both this and `mapping` stand outside the `try`, since the callback changes them and the
  // `catch` reads them.
  let stage: ExportStage = 'load-source';
  let mapping: SavedPseudonymTable | undefined;
  try {
    const session = sessions.require(page, request.sessionId);
    const { table, fileName, sourcePath } = session;
    const format = outputFormatOf(request, fileName);
    const { entities, reviewedPseudonymPlan: plan, tableName, outputName } = request;
    // Keys the mapping by the name the pseudonyms were reviewed under, which may differ from that
    // of the opened file.
    const sourceFile = request.pseudonymSourceName ?? fileName;
    const outputNames = outputName ? { [sourceFile]: outputName } : undefined;
    // Only a literal `true` counts as consent.
    const consent = request.formulaConsent === true;

    stage = 'validate';
    // Without its marks the table would leave as it is.
    if (!Array.isArray(entities)) throw new Error('缺少审查结果，请返回审查后重新导出');
    task.onProgress({ stage: '正在检查导出内容' });
    await table.validateOutput(entities, format, consent, task);
    const matches = tablePseudonymMatches(entities);
    // A plan is checked even if there are no pseudonyms. Pseudonyms without a plan stop the
    // export, while a table with none, for instance one masked with stars alone, needs no preview.
    if (plan) assertReviewedPseudonymPlan(plan, matches, false);
    else if (matches.length > 0) throw new Error('请先核对假名预览，再导出表格');
    const needsTable = matches.length > 0 && request.skipMapping !== true;
    const pseudonyms = needsTable ? buildPseudonymTable(matches, sourceFile) : undefined;
    if (pseudonyms && table.book.sourceFormat === 'csv')
      pseudonyms.sourceHashes = { [sourceFile]: table.book.sourceFingerprint };
    // Asked before the user picks a path and the copy is written, so that a lack of room shows up
    // early.
    if (pseudonyms) await tables.requireRoom(pseudonyms);

    stage = 'choose-output';
    // Values only is a way of writing, not a file type: such a copy is an xlsx.
    const target = await chooseTarget(page, request, session, format === 'values' ? 'xlsx' : format);
    if (!target) return { canceled: true };

    await assertFolderStays(request.existingFolder);
    // The callback gets the temporary path. What it throws leaves through the outer `catch`, where
    // a mapping already saved is withdrawn.
    const { receipt, ...written } = await writeTableFile(target, async (temporary) => {
      stage = 'write-output';
      task.onProgress({ stage: '正在生成文件' });
      // The named fields feed the pseudonym table and stay here; what remains in `output` goes on
      // to the caller.
      const {
        renamedSheets,
        joinedPseudonyms = [],
        numberCells,
        marksOnResults = [],
        cellLinks = new Map(),
        ...output
      } = await exportChannels.excel({
        pkg: table,
        filePath: temporary,
        entities,
        format,
        consent,
        csvUtf8: request.csvUtf8,
        task,
        sheetNameMarks: request.sheetNameMarks,
      });
      throwIfAborted(task.signal, CANCELLED);
      // Prepared from the temporary file, but recorded further down, when the final path is known.
      const receipt = request.recordReceipt
        ? await outputReceipts.prepareFile(temporary, sourcePath)
        : undefined;

      // Before the file gets its name: without its pseudonym table it could never be restored.
      stage = 'save-mapping';
      task.onProgress({ stage: '正在保存文件' });
      // `??=` lets an original that is already in the table win over a joined one.
      for (const [token, original] of joinedPseudonyms)
        if (pseudonyms) pseudonyms.mappings[token] ??= original;
      // These marks lie on results and are not among the reviewed entities, so their pseudonyms
      // are added to the table separately.
      const onResults = tablePseudonymMatches(marksOnResults);
      if (pseudonyms) noteParts(pseudonyms, onResults);
      if (pseudonyms && numberCells) pseudonyms.numberCells = { [sourceFile]: [...numberCells] };
      const linked = linksUnder([...matches, ...onResults], cellLinks);
      if (pseudonyms && linked.length > 0)
        pseudonyms.cellLinks = { [sourceFile]: Object.fromEntries(linked) };
      // Two kinds of places are saved together: single names in cells and on tabs, from
      // `noteCellForms`, and whole tab names, from `formsOfTabs`. The copy is read through a
      // function because `noteCellForms` needs it only when one pseudonym has several originals.
      mapping = pseudonyms
        ? await saveSpreadsheetMapping(
            tables,
            {
              ...{ matches, sourceFile, outputNames, tableName },
              texts: await textsOf(temporary, sourceFile, format),
            },
            [
              ...(await noteCellForms(
                sourceFile,
                [...matches, ...onResults, ...sheetNameMatches(table.book, request.sheetNameMarks, matches)],
                () => readCopy(temporary, format, table.book),
              )),
              ...formsOfTabs(
                sourceFile,
                renamedSheets,
                tokensOf(matches, request.sheetNameMarks),
                request.sheetNameMarks,
              ),
            ],
            pseudonyms,
          )
        : undefined;
      // What is left to do belongs to the file again, and a failure there should not be logged as
      // one of the mapping.
      stage = 'write-output';
      // The second look at the signal, since saving takes time. An abort here comes after the
      // mapping was saved, which is why the `catch` has to withdraw it.
      throwIfAborted(task.signal, CANCELLED);
      return { ...output, receipt };
    });
    // From here on the copy exists under its own name and needs its mapping: a later error in this
    // function must no longer withdraw it.
    task.committed = true;
    tables.noteCopy(tableName);
    outputReceipts.recordPrepared(written.outputPath, receipt);
    // A set, because the same text may be left over in several places: two leftovers that both
    // list 张三 count as one.
    const unmasked = new Set(written.leftovers.flatMap(({ texts }) => texts));
    unmaskedByOutput.set(resolve(written.outputPath), unmasked.size);
    return {
      ...written,
      mappingPath: mapping?.filePath,
      mappingCount: mapping?.mappingCount ?? 0,
      replaced: selectedExcelEntities(entities).length,
    };
  } catch (error) {
    // Whoever restores would take it for the table of a copy.
    if (mapping && !task.committed) await tables.withdraw(mapping).catch(() => undefined);
    // The difference of two clock readings can be negative if the system clock was set back
    // meanwhile, hence the lower bound of 0.
    await logExportFailure(request, stage, error, Math.max(0, Date.now() - startedAt));
    throw error;
  }
}

/**
 * Adds to the occurrences that are there already and flags the new ones with `isPart`, so that
 * they stay distinguishable from those of the reviewed cells.
 */
function noteParts(table: PseudonymMappingTable, onResults: readonly MaskedMatch[]): void {
  const parts = buildPseudonymTable(onResults).occurrences ?? [];
  table.occurrences = [...(table.occurrences ?? []), ...parts.map((place) => ({ ...place, isPart: true }))];
}

/** What stars have taken never comes back. */
function linksUnder(
  matches: readonly MaskedMatch[],
  cellLinks: ReadonlyMap<string, string>,
): [string, string][] {
  // Matches name a cell with its target, as in `csv:B2:value`, and links without it, as in
  // `csv:B2`. Unless the ending were cut, no link would be found.
  const cells = new Set(matches.map(({ meta }) => textOf(meta.sourceFile).replace(/:value$/, '')));
  return [...cellLinks].filter(([cell]) => cells.has(cell));
}

/**
 * Includes the replacements on tabs, stars among them; `formsOfTabs` sorts those out itself.
 */
const tokensOf = (matches: readonly MaskedMatch[], marks: SheetNameMarks = {}): string[] => [
  ...matches.map(({ masked }) => masked),
  ...Object.values(marks).flatMap((places) => places.map(({ replacement }) => replacement)),
];

const extensionOf = (format: TableOutputFormat) => (format === 'values' ? '.xlsx' : `.${format}`);

/**
 * Markdown is read with the help of the original book; the other formats are read from the file
 * alone. The extension is passed along since the temporary path need not end in it.
 */
async function readCopy(path: string, format: TableOutputFormat, book: Pick<TableBook, 'sheets'>) {
  if (format !== 'md') return readTableBook(path, extensionOf(format));
  return { sheets: readTableMarkdown(await readFile(path, 'utf8'), book) };
}

/** A copy whose text can't be read is still restored, once the user has chosen its table. */
async function textsOf(path: string, sourceFile: string, format: TableOutputFormat) {
  const text = await readDocumentText(path, undefined, extensionOf(format)).catch(() => undefined);
  return text === undefined ? undefined : { [sourceFile]: text };
}

/**
 * A CSV has no separate values format, so that request is refused. Apart from `values` and `md`,
 * the format follows the name of the opened file, whatever the request says.
 */
function outputFormatOf({ format }: TableExportRequest, fileName: string): TableOutputFormat {
  const own = excelSourceFormat(fileName);
  if (format === 'values' && own === 'csv')
    throw new Error('仅值 XLSX 适用于 Excel 工作簿；CSV 请使用原格式导出');
  return format === 'values' || format === 'md' ? format : own;
}

async function chooseTarget(
  page: AppPage,
  { outputPath, outputDir, outputName }: TableExportRequest,
  { fileName, sourcePath }: TableSession,
  extension: TableExtension,
): Promise<TableTarget | undefined> {
  // Drops the extension, so that `付款.csv` becomes `付款_已脱敏.xlsx` and not `付款.csv_已脱敏.xlsx`.
  const { name } = parse(outputName || fileName);
  const folder = trimmedTextOf(outputDir);
  // A full path goes before a folder, and a value of blanks counts as none. With neither, the user
  // is asked.
  const given =
    trimmedTextOf(outputPath) || (folder && join(folder, fittingName(name, `_已脱敏.${extension}`)));
  const path =
    given || (await askTablePath(page, '保存脱敏表格', fittingName(name, `_脱敏.${extension}`), extension));
  // `replaces` is set only for a path from the dialog, not for one that came with the request.
  return path ? tableTarget({ path, replaces: !given }, extension, sourcePath) : undefined;
}

/**
 * Writes one JSON line with counts and codes. File names, cell texts and the message of the error
 * are left out, as any of them could quote the document.
 */
async function logExportFailure(
  { format, entities }: TableExportRequest,
  stage: ExportStage,
  error: unknown,
  elapsedMs: number,
): Promise<void> {
  const code = codeOf(error);
  // The request may have failed for the very reason that its entities are no list, so they are
  // checked again before they are counted.
  const all = Array.isArray(entities) ? entities.filter((entity): boolean => isRecord(entity)) : [];
  // A code outside the list is replaced by a general one, so no unexpected string gets into the
  // log. `values` and a format that wasn't given are both logged as `xlsx`.
  const record = {
    event: 'excel-export-failed',
    at: new Date().toISOString(),
    stage,
    failureCode: isOneOf(code, EXCEL_USER_ERROR_CODES) ? code : 'EXCEL_EXPORT_FAILED',
    format: format === 'md' || format === 'csv' ? format : 'xlsx',
    elapsedMs,
    entityCount: all.length,
    selectedCount: selectedExcelEntities(all).length,
  };
  // The user has to hear of the export's failure, not of the log's.
  await appendFile(join(getUserDataPath(), 'diagnostics.log'), `${JSON.stringify(record)}\n`).catch(
    () => undefined,
  );
}
