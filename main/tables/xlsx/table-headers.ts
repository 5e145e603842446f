// A formatted table repeats its header cells as the names of its columns, and a spreadsheet program takes a difference
// between the two for damage.
import { localName } from '#main/base/xml/xml-reader.ts';
import { isElement, visitElements } from '#main/base/xml/xml-tree.ts';
import { excelAddress, tableCellKey } from '#shared/tables/cell-address.ts';
import type { TableSheet } from '#shared/tables/workbook.ts';
import { rangeOrNothing } from '../formulas/formula-references.ts';
import type { TableMasks } from '../output/table-masks.ts';
import type { TableSource } from '../table-source.ts';
import type { PackageEdit } from './package-edit.ts';
import {
  child,
  children,
  ofKind,
  readPackageXml,
  readPartRelationships,
  TABLE_PART,
  WORKBOOK_PART,
} from './package-parts.ts';

/** [单价], also within [[#This Row],[单价]]. An apostrophe stands before a sign that belongs to the name. */
const BRACKETS = /\[(?:[^[\]']|'.)*\]/g;

/** Answers, by cell key, the headers whose text has to differ from the masked one: no two may be alike, none empty. */
export async function renameTableColumns(
  source: TableSource,
  masks: TableMasks,
  edit: PackageEdit,
  isExport: boolean,
  signal?: AbortSignal,
): Promise<Map<string, string>> {
  const adjusted = new Map<string, string>();
  const renamed = new Map<string, string>();
  for (const sheet of source.book.sheets) {
    for (const { target: path } of ofKind(await readPartRelationships(source, sheet.path), 'table')) {
      if (!source.entries.has(path)) continue;
      const { ref = '', headerRowCount } = (await readPackageXml(source, path)).root.attributes;
      const range = headerRowCount === '0' ? undefined : rangeOrNothing(ref);
      if (!range) continue;
      const texts = await changedTexts(source, masks, sheet, range.r1, signal);
      if (![...texts.keys()].some((col) => range.c1 <= col && col <= range.c2)) continue;

      const columns = children(child(await edit.edit(path), 'tableColumns'), 'tableColumn');
      const keyOf = (col: number) => tableCellKey(sheet.id, excelAddress(range.r1, col));
      const taken = new Set(columns.map(({ attributes }) => attributes.name?.toLowerCase()));
      for (const [index, { attributes }] of columns.entries()) {
        const col = range.c1 + index;
        const text = texts.get(col);
        if (text === undefined) continue;
        // In an export such a formula reads the masked header, and so becomes its result.
        if (!isExport && (await isInFormula(source, attributes.name, signal))) {
          adjusted.set(keyOf(col), attributes.name.replaceAll('_x000a_', '\n'));
          continue;
        }
        taken.delete(attributes.name?.toLowerCase());
        let name = text;
        for (let number = 2; !name || taken.has(name.toLowerCase()); number++) name = `${text}${number}`;
        taken.add(name.toLowerCase());
        renamed.set(`[${inFormula(attributes.name ?? '')}]`, `[${inFormula(name)}]`);
        attributes.name = name.replaceAll('\n', '_x000a_');
        if (name !== text) adjusted.set(keyOf(col), name);
      }
    }
  }
  if (renamed.size > 0) await renameInFormulas(edit, renamed);
  return adjusted;
}

/** As a formula writes the name of a column. */
const inFormula = (name: string) => name.replace(/['#@[\]]/g, "'$&");

/** In defined names, such as the choices for a cell, and in what a table says of its columns. */
async function renameInFormulas(edit: PackageEdit, names: ReadonlyMap<string, string>): Promise<void> {
  const parts = [...edit.entries.keys()].filter((name) => name === WORKBOOK_PART || TABLE_PART.test(name));
  for (const path of parts) {
    visitElements(await edit.edit(path), (element) => {
      if (!/^(?:definedName|(?:calculatedColumn|totalsRow)Formula)$/.test(localName(element.name))) return;
      element.children = element.children.map((child) =>
        isElement(child) ? child : child.replace(BRACKETS, (found) => names.get(found) ?? found),
      );
    });
  }
}

/** Of one row, by column. */
async function changedTexts(
  source: TableSource,
  masks: TableMasks,
  { id }: TableSheet,
  row: number,
  signal?: AbortSignal,
): Promise<Map<number, string>> {
  const texts = new Map<number, string>();
  for await (const { cells } of source.iterate(id, signal)) {
    for (const cell of cells) {
      const text = cell.row === row && (masks.coverText(id, row, cell.col) ?? masks.maskedText(id, cell));
      if (typeof text === 'string') texts.set(cell.col, text);
    }
    if (cells.some((cell) => cell.row > row)) break;
  }
  return texts;
}

/** In a returned workbook, a formula such as SUM(表1[张三]) would lose its column, so that one keeps its name, and its header with it. */
async function isInFormula(source: TableSource, name: string, signal?: AbortSignal): Promise<boolean> {
  const namesIt = ({ formula }: { formula?: string }) => formula?.includes(`[${name}]`);
  if (!source.book.hasFormulas) return false;
  for await (const { cells } of source.iterate(undefined, signal)) if (cells.some(namesIt)) return true;
  return false;
}
