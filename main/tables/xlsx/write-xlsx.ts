// The source package with its masked cells rewritten. One pass over the cells settles every change; then the parts
// stream through, and what no change touches stays as it was written.
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { withoutPictureMetadata } from '#main/base/pictures/picture-metadata.ts';
import { localName } from '#main/base/xml/xml-reader.ts';
import { isElement, newChild, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { type NewZipEntry, writeZip } from '#main/base/zip/zip-writer.ts';
import { tableCellKey } from '#shared/tables/cell-address.ts';
import { applyCellReplacements, withCellIssue } from '#shared/tables/table-entities.ts';
import { TABLE_LIMITS } from '#shared/tables/table-limits.ts';
import type { CellAddress } from '#shared/tables/workbook.ts';
import { formulaPlan } from '../formulas/formula-plan.ts';
import { joinsTexts, liveFormulaTest, tellingFormulaTest } from '../formulas/live-formulas.ts';
import type { TableMasks } from '../output/table-masks.ts';
import { isStreamed, type StoredCell, type TableSource } from '../table-source.ts';
import {
  attributePattern,
  elementPattern,
  rewriteElements,
  withoutComments,
  writeElement,
} from './element-stream.ts';
import {
  cleanRestOfSheet,
  type FindShown,
  hasSender,
  removeHiddenData,
  removeLiveContent,
  removeLiveFromRest,
} from './hidden-data.ts';
import { type IsLive, REMOVED } from './live-content.ts';
import { restoredNumber } from './number-format.ts';
import { PackageEdit } from './package-edit.ts';
import {
  child,
  children,
  listedSheets,
  PICTURE_PART,
  readPartRelationships,
  relationshipsPath,
  SHEET_PART,
  WORKBOOK_PART,
  workbookPart,
} from './package-parts.ts';
import { pictureStyles, removePictures } from './picture-covers.ts';
import { type CellLinks, restoredLinks } from './restored-links.ts';
import { type CellEdit, rewriteSheet, type SheetEdits, sharedIndexOf } from './rewrite-sheet.ts';
import { replaceRichRuns, withoutPhonetics } from './rich-text.ts';
import { MAX_PICTURE_COLUMNS, MAX_PICTURE_ROWS } from './sheet-pictures.ts';
import { renameTableColumns } from './table-headers.ts';
import { removeUnusedNames } from './unused-names.ts';
import { UsedStrings } from './used-strings.ts';
import {
  COMMENTS,
  holdsWords,
  holdsWordsToReview,
  type ReplaceWords,
  renamedSheets,
  replaceWordsIn,
  sheetRenamer,
  tabsOf,
  type WordChanges,
} from './words-beside-cells.ts';
import { textElement, xmlEscape } from './xml-escape.ts';

export const TEXT_TYPES = ['s', 'str', 'inlineStr'];
/** The time of the export is nobody's business. ZIP dates are local. */
const ENTRY_DATE = new Date(2000, 0, 1);
const STRING_COUNTS = attributePattern('count|uniqueCount', 'g');
const CELLS = elementPattern('c');
/** Their order in a workbook is fixed. */
const BEFORE_CALCULATION = /^(?:sheets|functionGroups|externalReferences|definedNames)$/;
const XML_PART = /\.(?:xml|rels|vml)$/i;

/** What is made while another thread packs what came before. */
const AHEAD_BYTES = 512 * 1024;

export type PartContent = string | (() => AsyncIterable<string | Uint8Array>);

export function workbookArchive(
  parts: Iterable<[name: string, content: PartContent]>,
): AsyncIterable<Uint8Array> {
  async function* asBytes(pieces: AsyncIterable<string | Uint8Array>) {
    for await (const piece of pieces)
      if (piece.length > 0) yield typeof piece === 'string' ? Buffer.from(piece) : piece;
  }
  const madeAhead = (pieces: AsyncIterable<string | Uint8Array>) =>
    Readable.from(asBytes(pieces), { objectMode: false, highWaterMark: AHEAD_BYTES });
  return writeZip(
    [...parts].map(
      ([name, content]): NewZipEntry => ({
        name,
        modified: ENTRY_DATE,
        data: typeof content === 'string' ? content : { open: () => madeAhead(content()) },
      }),
    ),
  );
}

export interface WorkbookRestore {
  /** By the id of a sheet. */
  links: ReadonlyMap<string, CellLinks>;
  /** There are no originals to put in, and the workbook only loses what sends or loads something. */
  isCleaning: boolean;
  /** A cell that gets an original holds the address of another workbook. */
  hasAddresses: boolean;
  /** With the originals in its texts. */
  restoreFormula(formula: string): string;
  /** Whether a cell with these pseudonyms held a number before it got them. Nobody may know. */
  heldNumber(cellRef: string, tokens: readonly string[]): boolean | undefined;
}

interface XlsxWriting {
  /** For what people have written beside the cells. */
  replaceWords: ReplaceWords;
  /** Takes what the user may miss. */
  removed: Set<string>;
  /** Of an export: takes where the links led that have left, by the key of their cell. */
  cellLinks?: Map<string, string>;
  restore?: WorkbookRestore;
  signal?: AbortSignal;
}

/**
 * An export takes out what no sheet shows, also where nothing is masked. A restore only puts texts in: formulas, shared
 * strings and phonetic runs stay, unless they could send those texts out.
 */
export async function* xlsxChunks(
  source: TableSource,
  masks: TableMasks,
  { replaceWords, removed, cellLinks, restore, signal }: XlsxWriting,
): AsyncGenerator<Uint8Array> {
  const isExport = !restore;
  const isRenamed = ({ name }: { name: string }) => replaceWords(name) !== name;
  if (restore && !restore.isCleaning && masks.isEmpty && !source.book.sheets.some(isRenamed))
    return yield* source.sourceChunks();
  const names = source.formulaNames;
  const isLive = isExport ? liveFormulaTest(names, true) : tellingFormulaTest(names, true);
  const edit = new PackageEdit(source);
  const coverStyle = await coverPictures(source, masks, edit);
  const plan = await formulaPlan(source, masks.live, signal);
  const readers = new Set(plan.affected.map(({ sheetId, cellRef }) => tableCellKey(sheetId, cellRef)));
  const renamed = renamedSheets(tabsOf(source.book), replaceWords, removed);
  const renameSheets = sheetRenamer(renamed);
  const words = { replace: replaceWords, renameSheets, removed, keepsAddresses: !isExport };
  const headers = await renameTableColumns(source, masks, edit, isExport, signal);
  const used = new UsedStrings();
  const sheets = new Map<string, SheetEdits>();
  /** Whether some cell may make an address of an original. In an export no formula reads a masked cell. */
  let hasAddresses = restore?.hasAddresses || names.some(({ formula }) => joinsTexts(formula));
  const startsSomething = liveFormulaTest(names);
  const isFrozen = (sheetId: string, { ref, formula = '', hasCachedResult }: StoredCell): boolean => {
    const isReader = readers.has(tableCellKey(sheetId, ref));
    if (isExport && isReader) return true;
    if (restore && (isReader || plan.blockers.length > 0)) hasAddresses ||= joinsTexts(formula);
    if (!isLive(formula)) return false;
    if (isExport && !hasCachedResult && !startsSomething(formula)) {
      const text = `单元格 ${ref} 的公式没有已保存的结果，请先在 Excel/WPS 计算并保存后重试`;
      throw withCellIssue(new Error(text), { sheetId, cellRef: ref });
    }
    removed.add(REMOVED.formula);
    return true;
  };
  for (const { id, path } of source.book.sheets) {
    const edits = await sheetEdits(id, {
      source,
      masks,
      isFrozen,
      headers,
      used,
      coverStyle,
      restore,
      signal,
    });
    sheets.set(path, edits);
    if (!restore || readers.size === 0) continue;
    const { restoreFormula } = restore;
    edits.outdated = { has: (ref) => readers.has(tableCellKey(id, ref)), restoreFormula };
  }
  // LibreOffice reckons only what has no result, and other programs what they are told to.
  if (restore && readers.size > 0) await demandCalculation(edit);

  const told =
    (isLive: IsLive): IsLive =>
    (formula, isAsked) => {
      if (!isLive(formula, isAsked)) return false;
      removed.add(REMOVED.formula);
      return true;
    };
  const listed = await listedSheets(source);
  if (restore) {
    const isTelling = tellingFormulaTest(names, hasAddresses);
    const isLiveBeside = told((formula) => (joinsTexts(formula) ? isLive : isTelling)(formula));
    const isSending = names.some(({ formula }) => isLiveBeside(formula)) || (await hasSender(edit));
    if (isSending || removed.size > 0) await dropCalculationChain(edit);
    const removal = { isLive: isLiveBeside, removed };
    const gone = isSending ? await removeLiveContent(edit, new Set(listed), removal) : undefined;
    for (const [path, edits] of sheets) {
      const own = gone && (gone.get(path) ?? new Map());
      const links = restore.links.get(source.book.sheets.find((sheet) => sheet.path === path)?.id ?? '');
      edits.beside = {
        clean: (xml) => removeLiveFromRest(xml, own, isLiveBeside, words),
        isKept: !gone,
        restoredLinks: links && (await restoredLinks(edit, path, links)),
      };
    }
  } else {
    for (const name of listed) {
      if (!SHEET_PART.test(name) || sheets.has(name)) continue;
      await noteStringsOf(source.entryStream(name), used);
      sheets.set(name, { rows: new Map(), dissolved: new Map() });
    }
    await dropCalculationChain(edit);
    const findShown = (sheetId?: string) => shownTexts(source, masks, sheetId, signal);
    const isLiveBeside = told((formula, isAsked) => (isAsked ? startsSomething : isLive)(formula));
    const removal = { isLive: isLiveBeside, removed, findShown: findShown() };
    // While their texts are those that were reviewed: the names of authors leave them next.
    if (!masks.isEmpty) await replaceWordsInParts(edit, (name) => COMMENTS.test(name), words);
    const gone = await removeHiddenData(edit, new Set([...sheets.keys(), ...listed]), removal);
    const isTelling = (name: string) => masks.maskedTextsIn(name).length > 0;
    if (!masks.isEmpty && (await removeUnusedNames(source, edit, { isTelling, isFrozen, signal })))
      removed.add(REMOVED.name);
    for (const [path, edits] of sheets) {
      const id = source.book.sheets.find((sheet) => sheet.path === path)?.id;
      const own = { isLive: isLiveBeside, removed, ...(id !== undefined && { findShown: findShown(id) }) };
      const clean = (xml: string) => cleanRestOfSheet(xml, gone.get(path) ?? new Map(), own, words);
      edits.beside = { clean, droppedLinks: { ids: new Set(), cells: new Map() } };
    }
  }
  const isWorded = (name: string) => holdsWordsToReview(name) && !(isExport && COMMENTS.test(name));
  if (!masks.isEmpty || renamed.size > 0) await replaceWordsInParts(edit, isWorded, words, !isExport);
  if (renamed.size > 0) {
    for (const { attributes } of sheetElements(await edit.edit(WORKBOOK_PART)))
      attributes.name = renamed.get(attributes.name) ?? attributes.name;
    for (const edits of sheets.values()) edits.renameSheets = renameSheets;
  }
  const rewritten = new Map<string, PartContent>();
  const stringsPath = isExport ? await workbookPart(source, 'sharedStrings') : undefined;
  if (stringsPath)
    rewritten.set(stringsPath, () => compactSharedStrings(source.entryStream(stringsPath), used));
  const renumber = stringsPath ? used.renumbering() : undefined;
  for (const name of isExport ? edit.entries.keys() : []) {
    if (!PICTURE_PART.test(name)) continue;
    rewritten.set(name, async function* () {
      yield withoutPictureMetadata(await buffer(edit.entryStream(name)));
    });
  }
  for (const [path, edits] of sheets)
    rewritten.set(path, () => rewriteSheet(source.entryStream(path), edits, renumber));

  const parts = new Set([...edit.entries.keys()].filter((name) => !name.endsWith('/')));
  for (const [path, { beside }] of sheets) {
    // Behind its sheet, by which time it is known which links have left or come back.
    const { droppedLinks, restoredLinks } = beside ?? {};
    const links = restoredLinks?.path ?? relationshipsPath(path);
    if (!(droppedLinks || restoredLinks) || !parts.delete(links)) continue;
    parts.add(links);
    rewritten.set(links, async function* () {
      if (droppedLinks) await edit.removeChildren(links, ({ Id }) => droppedLinks.ids.has(Id));
      yield* edit.entryStream(links);
    });
  }
  const asItIs = (name: string) => () =>
    isExport && XML_PART.test(name) ? withoutComments(edit.entryStream(name)) : edit.entryStream(name);
  yield* workbookArchive(Array.from(parts, (name) => [name, rewritten.get(name) ?? asItIs(name)]));
  if (!cellLinks) return;
  for (const { id: sheetId, path } of source.book.sheets) {
    const { cells } = sheets.get(path)?.beside?.droppedLinks ?? {};
    if (!cells?.size) continue;
    const targets = new Map(
      (await readPartRelationships(source, path)).map(({ id, target }) => [id, target]),
    );
    for (const [ref, { id = '', place }] of cells) {
      const link = (targets.get(id) ?? '') + (place && `#${place}`);
      if (link) cellLinks.set(tableCellKey(sheetId, ref), link);
    }
  }
}

const sheetElements = (workbook: XmlElement) => children(child(workbook, 'sheets'), 'sheet');

async function replaceWordsInParts(
  edit: PackageEdit,
  isWanted: (name: string) => boolean,
  words: WordChanges,
  isRestore = false,
): Promise<void> {
  for (const name of edit.entries.keys()) {
    if (!isWanted(name)) continue;
    // What needs no change stays as the user wrote it.
    if (isRestore && !holdsWords((await buffer(edit.entryStream(name))).toString(), words)) continue;
    replaceWordsIn(await edit.edit(name), words);
  }
}

/** Of one sheet, or of all. */
function shownTexts(
  source: TableSource,
  masks: TableMasks,
  sheetId: string | undefined,
  signal: AbortSignal | undefined,
): FindShown {
  return async (texts) => {
    const shown = new Set<string>();
    for (const sheet of source.book.sheets) {
      if (sheetId !== undefined && sheet.id !== sheetId) continue;
      for await (const { cells } of source.iterate(sheet.id, signal)) {
        for (const cell of cells) {
          const found = [cell.text, cell.display].filter((text) => texts.has(text) && !shown.has(text));
          if (found.length === 0 || masks.coverText(sheet.id, cell.row, cell.col) !== undefined) continue;
          if (!masks.spansOn(sheet.id, cell)) for (const text of found) shown.add(text);
        }
      }
    }
    return shown;
  };
}

async function coverPictures(
  { book }: TableSource,
  { live }: TableMasks,
  edit: PackageEdit,
): Promise<(styleId: number) => number> {
  const covers = live.filter(({ target }) => target === 'image');
  if (covers.length === 0) return (styleId) => styleId;
  if (
    covers.some(
      ({ range }) =>
        range && (range.r2 - range.r1 > MAX_PICTURE_ROWS || range.c2 - range.c1 > MAX_PICTURE_COLUMNS),
    )
  ) {
    throw new Error('图片覆盖区域过大，首期无法处理');
  }
  const ids = new Set(covers.flatMap(({ imageIds = [] }) => imageIds));
  await removePictures(
    edit,
    book.sheets.flatMap(({ images }) => images.filter(({ id }) => ids.has(id))),
  );
  return pictureStyles(edit, isStreamed({ book }));
}

interface Masking {
  source: TableSource;
  masks: TableMasks;
  /** Whether a cell's formula becomes a value. */
  isFrozen(sheetId: string, cell: StoredCell): boolean;
  /** By cell key, the texts that a formatted table demands of its header cells. */
  headers: ReadonlyMap<string, string>;
  used: UsedStrings;
  coverStyle(styleId: number): number;
  restore: WorkbookRestore | undefined;
  signal: AbortSignal | undefined;
}

async function sheetEdits(sheetId: string, masking: Masking): Promise<SheetEdits> {
  const { source, masks, headers, used, coverStyle, signal } = masking;
  const rows: SheetEdits['rows'] = new Map();
  // A piece of a cell's text keeps the text of its whole block in memory; a clone has its own.
  const put = (row: number, col: number, edit: CellEdit) =>
    rows.set(row, (rows.get(row) ?? new Map()).set(col, structuredClone(edit)));
  const coverOf = (row: number, col: number, styleId: number): CellEdit | undefined => {
    const text = masks.coverText(sheetId, row, col);
    return text === undefined
      ? undefined
      : { ...inlineString(textElement(text)), coverStyle: coverStyle(styleId) };
  };
  for (const row of masks.coveredRows(sheetId)) {
    for (const col of masks.coveredColumns(sheetId, row)) put(row, col, coverOf(row, col, 0) as CellEdit);
  }

  const dissolved: SheetEdits['dissolved'] = new Map();
  const changed = {
    has: (row: number) => masks.isOnRow(sheetId, row),
    onLeftOut: (sharedIndex: number) => used.add(sharedIndex),
  };
  for await (const { cells } of source.iterate(sheetId, signal, changed)) {
    for (const cell of cells) {
      const edit = coverOf(cell.row, cell.col, cell.styleId) ?? valueEdit(sheetId, cell, masking);
      if (!edit) {
        if (cell.sharedIndex !== undefined) used.add(cell.sharedIndex);
        continue;
      }
      const header = headers.get(tableCellKey(sheetId, cell.ref));
      put(cell.row, cell.col, header ? { ...edit, ...inlineString(textElement(header)) } : edit);
      // The master, which alone names the group's range, holds the formula for all the others.
      const { formulaKind, formulaRange, formulaGroup = '', formula = '', ref } = cell;
      if (formulaKind === 'shared' && formulaRange) dissolved.set(formulaGroup, { formula, ref });
    }
  }
  return { rows, dissolved };
}

function valueEdit(
  sheetId: string,
  cell: StoredCell,
  { source, masks, isFrozen, restore }: Masking,
): CellEdit | undefined {
  if (cell.formula !== undefined && !isFrozen(sheetId, cell)) return undefined;
  const spans = masks.spansOn(sheetId, cell);
  if (spans) {
    const text = applyCellReplacements(cell.text, spans);
    demandFitsCell(text, { sheetId, cellRef: cell.ref });
    if (restore) {
      const tokens = spans.map((span) => span.text);
      const wasNumber = restore.heldNumber(cell.ref, tokens);
      const number = restoredNumber(text, cell.numberFormat, source.book.date1904, wasNumber);
      if (number !== undefined) return { type: 'n', content: `<v>${number}</v>` };
    }
    const runs = cell.sharedIndex === undefined ? cell.richXml : source.runsOfShared?.(cell.sharedIndex);
    return inlineString(runs ? replaceRichRuns(runs, spans, restore !== undefined) : textElement(text));
  }
  if (cell.formula === undefined) return undefined;
  // Many a library writes formulas without their results. Nobody would know what stood there.
  if (restore && !cell.hasCachedResult) return inlineString(textElement(`=${cell.formula}`));
  return TEXT_TYPES.includes(cell.type)
    ? inlineString(textElement(cell.text))
    : { type: cell.type, content: cell.text && `<v>${xmlEscape(cell.text)}</v>` };
}

/** A workbook with a longer text opens only after a repair, which cuts the text off. */
export function demandFitsCell(text: string, cell: CellAddress): void {
  const { cellText } = TABLE_LIMITS;
  if (text.length <= cellText) return;
  throw withCellIssue(
    new Error(`单元格 ${cell.cellRef} 替换后超过 ${cellText} 字符，请在副本中拆分该单元格后重试`),
    cell,
  );
}

function inlineString(xml: string): CellEdit {
  return { type: 'inlineStr', content: `<is>${xml}</is>` };
}

/** Of a sheet that isn't under review, but shares the strings. */
async function noteStringsOf(chunks: AsyncIterable<Uint8Array>, used: UsedStrings): Promise<void> {
  const rewrite = (_attributes: string, content: string) => {
    for (const [, , attributes, inner = ''] of content.matchAll(CELLS))
      used.add(sharedIndexOf(attributes, inner) ?? -1);
    return '';
  };
  for await (const _nothing of rewriteElements(chunks, { container: 'sheetData', element: 'row', rewrite }));
}

/** A string that no cell uses any more would still be in the file for anyone to read. */
function compactSharedStrings(chunks: AsyncIterable<Uint8Array>, used: UsedStrings): AsyncGenerator<string> {
  let index = 0;
  return rewriteElements(chunks, {
    container: 'sst',
    element: 'si',
    containerAttributes: (attributes) =>
      `${attributes.replace(STRING_COUNTS, '')} count="${used.count}" uniqueCount="${used.count}"`,
    rewrite: (attributes, content, prefix) =>
      used.has(index++) ? writeElement(prefix, 'si', attributes, withoutPhonetics(content)) : '',
  });
}

async function demandCalculation(edit: PackageEdit): Promise<void> {
  const workbook = await edit.edit(WORKBOOK_PART);
  let settings = child(workbook, 'calcPr');
  if (!settings) {
    settings = newChild(workbook, 'calcPr');
    const before = workbook.children.findLastIndex(
      (node) => isElement(node) && BEFORE_CALCULATION.test(localName(node.name)),
    );
    workbook.children.splice(before + 1, 0, settings);
  }
  settings.attributes.fullCalcOnLoad = '1';
}

/** It would name formulas that are gone, which a spreadsheet program takes for damage. */
async function dropCalculationChain(edit: PackageEdit): Promise<void> {
  const path = await workbookPart(edit, 'calcChain');
  if (!path) return;
  await edit.removeParts([path]);
  await edit.removeChildren(relationshipsPath(WORKBOOK_PART), ({ Type = '' }) => Type.endsWith('/calcChain'));
}
