// Lists what people have written beside the cells, as the sheet of a review that no file has. It is read by the function
// that replaces such words, so that each row is a text that an export can mask. Stored reviews name the rows: a change of
// what is listed, or of its order, would lose their marks.
import { localName } from '#main/base/xml/xml-reader.ts';
import { relationshipId, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { excelAddress } from '#shared/tables/cell-address.ts';
import { emptySheet, type TableSheet, TEXT_SHEET } from '#shared/tables/workbook.ts';
import type { PackageParts, StoredCell, StoredRow } from '../table-source.ts';
import { clearChartCaches } from './hidden-data.ts';
import { child, children, readPackageXml, readPartRelationships, WORKBOOK_PART } from './package-parts.ts';
import { isTelling, PLACE_OF_ELEMENT, placeOfPart, SHEET_NAME } from './places.ts';
import { isDefaultName, mayNameSomebody } from './sheet-names.ts';
import { COMMENTS, holdsWordsToReview, replaceWordsIn } from './words-beside-cells.ts';

const HEADINGS = ['工作表', '位置', '内容'];
const COLUMN_WIDTHS = { 0: 130, 1: 150, 2: 600 };
/** About as many letters fit into a line of the last column. */
const LINE_LETTERS = 42;
const LINE_PIXELS = 19;
const [PLAIN, BOLD] = [0, 1];
/** One that is not in the list of sheets was deleted. */
const SHEET_KIND = /\/\w*sheet$/i;

interface FoundText {
  sheetName: string;
  place: string;
  text: string;
}

export class TextSheet {
  readonly #sheetNames: string[] = [];
  readonly #comments: FoundText[] = [];
  readonly #others: FoundText[] = [];
  readonly #known = new Set<string>();

  /** `rest` is what the sheet holds beside its rows. */
  addSheet({ name, path }: TableSheet, rest: XmlElement): void {
    this.#add(rest, path, name);
  }

  async addParts(parts: PackageParts, workbook: XmlElement): Promise<void> {
    const links = await readPartRelationships(parts, WORKBOOK_PART);
    const sheetOf = new Map<string, string>();
    // A chart may have a sheet of its own, which has no cells to review.
    for (const sheet of children(child(workbook, 'sheets'), 'sheet')) {
      const { name = '' } = sheet.attributes;
      this.#sheetNames.push(name);
      const link = links.find(({ id }) => id === relationshipId(sheet));
      if (link) sheetOf.set(link.target, name);
    }
    // It leads to what belongs to no sheet. The list goes on with what is added meanwhile.
    sheetOf.set(WORKBOOK_PART, '');
    for (const [path, sheetName] of sheetOf) {
      if (holdsWordsToReview(path)) {
        // A damaged part costs its texts, not the workbook. No export in its format gets past it.
        const part = await readPackageXml(parts, path).catch(() => undefined);
        if (part) this.#add(part.root, path, sheetName);
      }
      for (const { external, target, type } of await readPartRelationships(parts, path))
        if (!external && !SHEET_KIND.test(type) && parts.entries.has(target) && !sheetOf.has(target))
          sheetOf.set(target, sheetName);
    }
  }

  /** Undefined where nothing stands beside the cells. */
  finish(): { sheet: TableSheet; rows: StoredRow[] } | undefined {
    const texts = [...this.#comments, ...this.#others];
    if (texts.length === 0 && !this.#sheetNames.some(mayNameSomebody)) return undefined;
    const names = this.#sheetNames.filter((name) => isTelling(name) && !isDefaultName(name));
    texts.push(...names.map((text) => ({ sheetName: text, place: SHEET_NAME, text })));
    const sheet = emptySheet(TEXT_SHEET.id, TEXT_SHEET.name, '');
    const rowHeights = texts.map(({ text }, index) => [index + 1, heightOf(text)]);
    Object.assign(sheet, {
      rows: texts.length + 1,
      cols: HEADINGS.length,
      freezeRows: 1,
      colWidths: COLUMN_WIDTHS,
      rowHeights: Object.fromEntries(rowHeights),
    });
    const rows = texts.map(({ sheetName, place, text }, index) =>
      rowOf(index + 1, [sheetName, place], PLAIN, text),
    );
    return { sheet, rows: [rowOf(0, HEADINGS, BOLD), ...rows] };
  }

  #add(root: XmlElement, path: string, sheetName: string): void {
    // An export drops them: they repeat cells.
    clearChartCaches(root);
    const isComment = COMMENTS.test(path);
    const note = (text: string, element: XmlElement | undefined): void => {
      // Comments keep their rows when their text is masked, so that a restore finds each where it was.
      if (isComment ? !text.trim() : !isTelling(text) || repeatsCells(element)) return;
      const place = placeOf(element, placeOfPart(path));
      const key = JSON.stringify([sheetName, place, text]);
      if (this.#known.has(key)) return;
      this.#known.add(key);
      (isComment ? this.#comments : this.#others).push({ sheetName, place, text });
    };
    replaceWordsIn(root, {
      replace(text, element) {
        note(text, element);
        return text;
      },
      renameSheets: (formula) => formula,
      keepsAddresses: false,
      removed: new Set(),
    });
  }
}

/** What a filter still shows, and the numbers of a chart. */
function repeatsCells(element: XmlElement | undefined): boolean {
  const local = localName(element?.name ?? '');
  return local === 'filter' || (local === 'v' && /^num/.test(localName(element?.parent?.parent?.name ?? '')));
}

/** 批注 B2 */
function placeOf(element: XmlElement | undefined, partPlace: string): string {
  let place: string | undefined;
  let range: string | undefined;
  for (let at = element; at; at = at.parent ?? undefined) {
    place ??= PLACE_OF_ELEMENT.get(localName(at.name));
    range ??= at.attributes.ref ?? at.attributes.sqref;
  }
  return [place ?? partPlace, range?.split(' ', 1)[0]].filter(Boolean).join(' ');
}

function heightOf(text: string): number {
  const lines = text.split('\n').map(({ length }) => Math.max(1, Math.ceil(length / LINE_LETTERS)));
  return LINE_PIXELS * lines.reduce((sum, count) => sum + count, 0);
}

/** Labels are only shown: nothing finds, marks or counts them. */
function rowOf(row: number, labels: readonly string[], styleId: number, text?: string): StoredRow {
  const cellAt = (col: number, display: string, own: string): StoredCell => ({
    ref: excelAddress(row, col),
    row,
    col,
    text: own,
    display,
    type: 'inlineStr',
    styleId,
    hasCachedResult: false,
    css: styleId === BOLD ? { fontWeight: '700' } : {},
    literals: [],
  });
  const cells = labels.map((label, col) => cellAt(col, label, ''));
  if (text !== undefined) cells.push(cellAt(cells.length, text, text));
  return { cells, weight: cells.reduce((sum, { display }) => sum + display.length, 0) };
}
