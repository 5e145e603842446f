import { decodeXML } from 'entities/decode';
import { parseXml } from '#main/base/xml/xml-tree.ts';
import { containsExcelCell, excelAddress, excelPosition, excelRange } from '#shared/tables/cell-address.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import { shiftedFormula } from '../formulas/formula-text.ts';
import { attributePattern, elementPattern, rewriteElements, writeElement } from './element-stream.ts';
import { ownText } from './package-parts.ts';
import type { RestoredLinks } from './restored-links.ts';
import { xmlEscape } from './xml-escape.ts';

const CELLS = elementPattern('c');
const VALUES = elementPattern('v');
const FORMULAS = elementPattern('f');
const [REF, TYPE, GROUP, STYLE] = ['r', 't', 'si', 's'].map((name) => attributePattern(name));
/**
 * <c r="A2" t="s"><v>7</v></c><c r="B2"/>: cells as nearly all programs write them. No value holds a quotation mark, so that
 * one stands in start tags only.
 */
const PLAIN_CELLS = /^(?:<c(?: [a-z]+="[^"<>]*")*(?:\/>|><v>[^<"]*<\/v><\/c>))*$/;
const SHARED = ' t="s"';
const VALUE = '<v>';
/** To test a longer row at once would take much memory. */
const MAX_PLAIN_ROW = 32 * 1024;
const LINK_LISTS = elementPattern('hyperlinks');
const LINKS = elementPattern('hyperlink');
const LINK_RANGE = attributePattern('ref');
const LINK_ID = attributePattern(String.raw`[\w.-]+:id`);
/** location="'8月 工资'!A1", which has a quotation mark within. */
const LINK_PLACE = /\slocation\s*=\s*(?:"([^"]*)"|'([^']*)')/;
/** In a view of the sheet, the part of a pivot table that was selected last. Pivot tables leave with every export. */
const PIVOT_SELECTIONS = elementPattern('pivotSelection');
/** What macros call the sheet, and none leaves. */
const CODE_NAME = attributePattern('codeName');
/** The type, and the links to metadata of the old value. */
const OF_OLD_VALUE = attributePattern('t|cm|vm', 'g');

export interface CellEdit {
  type: string;
  /** Without prefixes. */
  content: string;
  /** Under a masked picture, where a cell may have to be added. */
  coverStyle?: number;
}

/** The links that leave with the text of their cell. */
export interface DroppedLinks {
  /** Of their relationships. */
  ids: Set<string>;
  /** By the address of the cell; `place` is one within the target, or else in the workbook. */
  cells: Map<string, { id: string | undefined; place: string }>;
}

export interface SheetEdits {
  /** By row and column. */
  rows: Map<number, Map<number, CellEdit>>;
  /** The shared formula groups that lose their master. */
  dissolved: Map<string, { formula: string; ref: string }>;
  /** Where sheets change their names. */
  renameSheets?(formula: string): string;
  /** Of a restore: the formulas whose saved result may be wrong by now. */
  outdated?: {
    has(ref: string): boolean;
    restoreFormula(formula: string): string;
  };
  beside?: {
    clean(restOfSheet: string): Promise<string>;
    /** Takes those of an export. */
    droppedLinks?: DroppedLinks;
    restoredLinks?: RestoredLinks | undefined;
    /** Its pivot tables stay, and what macros call it. */
    isKept?: boolean;
  };
}

/** There may be a million formulas, and most are written as they read. */
const textOfXml = (xml: string) => (/[&<\r]/.test(xml) ? ownText(parseXml(`<f>${xml}</f>`).root) : xml);

/** What needs no change stays as it was written. */
const withFormulas = (cell: string, rewrite: (formula: string) => string) =>
  cell.replace(FORMULAS, (element, own, rest, written = '') => {
    const formula = textOfXml(written);
    const changed = rewrite(formula);
    return changed === formula ? element : writeElement(own, 'f', rest, xmlEscape(changed));
  });

/** The shared string that a cell element names. */
export function sharedIndexOf(attributes: string, content: string): number | undefined {
  if (TYPE.exec(attributes)?.[1] !== 's') return undefined;
  return Number(content.matchAll(VALUES).next().value?.[3] ?? 0);
}

export function rewriteSheet(
  chunks: AsyncIterable<Uint8Array>,
  { rows, dissolved, beside, renameSheets, outdated }: SheetEdits,
  renumber?: (sharedIndex: number) => number,
): AsyncGenerator<string> {
  const pending = [...rows].sort(([a], [b]) => b - a);

  const keptCell = (whole: string, prefix: string, attributes: string, content = ''): string => {
    let changed = content;
    if (renumber && TYPE.exec(attributes)?.[1] === 's') {
      changed = changed.replace(VALUES, (_, own, rest, index = '') =>
        writeElement(own, 'v', rest, String(renumber(Number(index)))),
      );
    }
    if (dissolved.size > 0) {
      changed = changed.replace(FORMULAS, (formula, own, rest) => {
        const master = dissolved.get(GROUP.exec(rest)?.[1] ?? '');
        const ref = REF.exec(attributes)?.[1] ?? '';
        return master
          ? writeElement(own, 'f', '', xmlEscape(shiftedFormula(master.formula, master.ref, ref)))
          : formula;
      });
    }
    if (renameSheets && changed.includes('!')) changed = withFormulas(changed, renameSheets);
    if (outdated?.has(REF.exec(attributes)?.[1] ?? '')) {
      const formula = withFormulas(changed.replace(VALUES, ''), outdated.restoreFormula);
      return writeElement(prefix, 'c', attributes.replace(OF_OLD_VALUE, ''), formula);
    }
    return changed === content ? whole : writeElement(prefix, 'c', attributes, changed);
  };

  const isOnlyRenumbered = dissolved.size === 0 && !renameSheets && !outdated;
  const keptCells = (content: string): string => {
    if (!isOnlyRenumbered || content.length > MAX_PLAIN_ROW || !PLAIN_CELLS.test(content))
      return content.replace(CELLS, keptCell);
    return renumber ? renumberedPlainCells(content, renumber) : content;
  };

  const editedCells = (
    row: number,
    edits: Map<number, CellEdit>,
    content: string,
    prefix: string,
  ): string => {
    const cells = new Map<number, string>();
    const rest = content.replace(CELLS, (whole, own, attributes, inner) => {
      const { col } = excelPosition(REF.exec(attributes)?.[1] ?? '');
      const edit = edits.get(col);
      cells.set(col, edit ? editedCell(own, attributes, edit) : keptCell(whole, own, attributes, inner));
      return '';
    });
    for (const [col, edit] of edits) {
      if (cells.has(col)) continue;
      // The reader saw this cell: if it can't be found here, its text would stay in the file.
      if (edit.coverStyle === undefined)
        throw new Error('输出单元格与磁盘索引不一致，请先保存审查进度，再重新打开');
      cells.set(col, editedCell(prefix, ` r="${excelAddress(row, col)}"`, edit));
    }
    return (
      [...cells]
        .sort(([a], [b]) => a - b)
        .map(([, xml]) => xml)
        .join('') + rest
    );
  };

  const addedRowsBefore = (end: number, prefix: string): string => {
    let xml = '';
    for (let next = pending.at(-1); next && next[0] < end; next = pending.at(-1)) {
      pending.pop();
      xml += writeElement(prefix, 'row', ` r="${next[0] + 1}"`, editedCells(...next, '', prefix));
    }
    return xml;
  };

  let row = -1;
  return rewriteElements(chunks, {
    container: 'sheetData',
    element: 'row',
    rewrite(attributes, written, prefix) {
      row = Number(REF.exec(attributes)?.[1] ?? row + 2) - 1;
      const added = addedRowsBefore(row, prefix);
      const own = pending.at(-1)?.[0] === row ? pending.pop() : undefined;
      const content = own || outdated || dissolved.size > 0 ? withAddresses(row, written) : written;
      return (
        added +
        writeElement(
          prefix,
          'row',
          attributes,
          own ? editedCells(...own, content, prefix) : keptCells(content),
        )
      );
    },
    tail: (prefix) => addedRowsBefore(Number.POSITIVE_INFINITY, prefix),
    ...(beside && {
      before: (xml) => (beside.isKept ? xml : xml.replace(PIVOT_SELECTIONS, '').replace(CODE_NAME, '')),
      after: async (xml) => {
        const cleaned = await beside.clean(xml);
        if (beside.restoredLinks) return beside.restoredLinks.addTo(cleaned);
        return beside.droppedLinks ? withoutLinksOf(rows, cleaned, xml, beside.droppedLinks) : cleaned;
      },
    }),
  });
}

/** Of `PLAIN_CELLS`. A pattern would take twice as long as to search for each piece. */
function renumberedPlainCells(cells: string, renumber: (sharedIndex: number) => number): string {
  let written = '';
  let done = 0;
  for (let type = cells.indexOf(SHARED); type >= 0; type = cells.indexOf(SHARED, done)) {
    const tagEnd = cells.indexOf('>', type) + 1;
    const isEmpty = cells[tagEnd - 2] === '/';
    const start = isEmpty ? tagEnd : tagEnd + VALUE.length;
    written += cells.slice(done, start);
    done = isEmpty ? start : cells.indexOf('<', start);
    if (!isEmpty) written += renumber(Number(cells.slice(start, done)));
  }
  return written + cells.slice(done);
}

/** mailto:zhang@example.com under a masked address. In `written` no sheet has got a new name yet. */
function withoutLinksOf(
  rows: SheetEdits['rows'],
  xml: string,
  written: string,
  { ids: dropped, cells }: DroppedLinks,
): string {
  const editedIn = (range: CellRange): string[] => {
    const inRow = (row: number) =>
      [...(rows.get(row)?.keys() ?? [])]
        .filter((col) => containsExcelCell(range, row, col))
        .map((col) => excelAddress(row, col));
    const height = range.r2 - range.r1 + 1;
    if (height > rows.size) return [...rows.keys()].flatMap(inRow);
    return Array.from({ length: height }, (_, index) => range.r1 + index).flatMap(inRow);
  };
  let places: Map<string, string> | undefined;
  const kept = new Set<string | undefined>();
  const cleaned = xml.replace(LINK_LISTS, (_list, prefix, listAttributes, links = '') => {
    const left = links.replace(LINKS, (link: string, _prefix: string, attributes: string) => {
      const id = LINK_ID.exec(attributes)?.[1];
      const range = LINK_RANGE.exec(attributes)?.[1] ?? '';
      const edited = editedIn(excelRange(range));
      if (edited.length === 0) {
        kept.add(id);
        return link;
      }
      if (id) dropped.add(id);
      places ??= placesOfLinks(written);
      for (const cell of edited) cells.set(cell, { id, place: places.get(range) ?? '' });
      return '';
    });
    // An empty list would be taken for damage.
    return left.trim() && writeElement(prefix, 'hyperlinks', listAttributes, left);
  });
  for (const id of dropped) if (kept.has(id)) dropped.delete(id);
  return cleaned;
}

/** By the range of the link. */
function placesOfLinks(xml: string): Map<string, string> {
  const links = Array.from(xml.matchAll(LINKS), ([, , attributes]): [string, string] => {
    const [, quoted, quotedSingly = ''] = LINK_PLACE.exec(attributes) ?? [];
    return [LINK_RANGE.exec(attributes)?.[1] ?? '', decodeXML(quoted ?? quotedSingly)];
  });
  return new Map(links);
}

/** A cell without an address follows the one before it. */
function withAddresses(row: number, content: string): string {
  let previous: string | undefined;
  return content.replace(CELLS, (whole, prefix, attributes, inner = '') => {
    const own = REF.exec(attributes)?.[1];
    previous = own ?? excelAddress(row, previous ? excelPosition(previous).col + 1 : 0);
    return own ? whole : writeElement(prefix, 'c', ` r="${previous}"${attributes}`, inner);
  });
}

function editedCell(prefix: string, attributes: string, { type, content, coverStyle }: CellEdit): string {
  const kept = attributes.replace(OF_OLD_VALUE, '').trimEnd();
  const styled = coverStyle === undefined ? kept : `${kept.replace(STYLE, '')} s="${coverStyle}"`;
  return writeElement(
    prefix,
    'c',
    `${styled} t="${xmlEscape(type)}"`,
    prefix ? content.replace(/<\/?/g, `$&${prefix}`) : content,
  );
}
