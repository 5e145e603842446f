// A block of cells as it is stored: one list of numbers and one text. Stored one by one, nine tenths of the cells would be
// the same names and styles again, and reading their many short strings would take most of an export's time.
import { formulaLiterals } from '../formulas/formula-text.ts';
import type { RowChoice, StoredCell } from '../table-source.ts';

const NONE = -1;
/** For each cell: its kind, row (from the last cell's), column, lengths of its texts, and shared string. */
const NUMBERS = 7;
type Kind = Pick<StoredCell, 'type' | 'styleId' | 'numberFormat' | 'hasCachedResult' | 'css' | 'quoted'>;

export interface PackedCells {
  kinds: Kind[];
  numbers: Int32Array;
  /** CSV: where each field starts and ends, perhaps beyond what the other numbers can say. */
  places?: Float64Array;
  texts: string;
  /** Of cells with a formula or a formatted text. As objects they would each repeat the names of their fields. */
  rare: [
    index: number,
    richXml: string | undefined,
    formula: string | undefined,
    formulaKind: string | undefined,
    formulaGroup: string | undefined,
    formulaRange: string | undefined,
  ][];
}

export function packCells(cells: readonly StoredCell[]): PackedCells {
  const kinds: Kind[] = [];
  const numbers = new Int32Array(NUMBERS * cells.length);
  const places = cells[0].sourceStart === undefined ? undefined : new Float64Array(2 * cells.length);
  const rare: PackedCells['rare'] = [];
  let texts = '';
  let at = 0;
  let lastRow = 0;
  for (let index = 0; index < cells.length; index++) {
    const cell = cells[index];
    const { row, ref, text, display } = cell;
    numbers[at++] = kindOf(cell, kinds);
    numbers[at++] = row - lastRow;
    numbers[at++] = cell.col;
    numbers[at++] = ref.length;
    numbers[at++] = text.length;
    numbers[at++] = display === text ? NONE : display.length;
    numbers[at++] = cell.sharedIndex ?? NONE;
    if (places) {
      places[2 * index] = cell.sourceStart ?? 0;
      places[2 * index + 1] = cell.sourceEnd ?? 0;
    }
    texts += ref + text;
    if (display !== text) texts += display;
    lastRow = row;
    const { richXml, formula, formulaKind, formulaGroup, formulaRange } = cell;
    if (formula !== undefined || richXml)
      rare.push([index, richXml, formula, formulaKind, formulaGroup, formulaRange]);
  }
  return { kinds, numbers, places, texts, rare };
}

/** For `rows`, see `TableSource.iterate`. */
export function unpackCells(
  { kinds, numbers, places, texts, rare }: PackedCells,
  rows?: RowChoice,
): StoredCell[] {
  const cells: StoredCell[] = [];
  // What is rare names its cell by its place among all.
  const chosen = rare.length > 0 || places ? undefined : rows;
  let textEnd = 0;
  const nextText = (length: number) => {
    textEnd += length;
    return texts.slice(textEnd - length, textEnd);
  };
  for (let at = 0, row = 0; at < numbers.length; ) {
    const { type, styleId, numberFormat, hasCachedResult, css, quoted } = kinds[numbers[at++]];
    row += numbers[at++];
    if (chosen && !chosen.has(row)) {
      textEnd += numbers[at + 1] + numbers[at + 2] + Math.max(numbers[at + 3], 0);
      if (numbers[at + 4] !== NONE) chosen.onLeftOut?.(numbers[at + 4]);
      at += NUMBERS - 2;
      continue;
    }
    const col = numbers[at++];
    const ref = nextText(numbers[at++]);
    const text = nextText(numbers[at++]);
    const displayLength = numbers[at++];
    const display = displayLength === NONE ? text : nextText(displayLength);
    const cell: StoredCell = {
      ref,
      row,
      col,
      text,
      display,
      type,
      styleId,
      hasCachedResult,
      css,
      literals: [],
    };
    if (numberFormat !== undefined) cell.numberFormat = numberFormat;
    const sharedIndex = numbers[at++];
    if (sharedIndex !== NONE) cell.sharedIndex = sharedIndex;
    if (places) {
      cell.sourceStart = places[2 * cells.length];
      cell.sourceEnd = places[2 * cells.length + 1];
      cell.quoted = quoted;
    }
    cells.push(cell);
  }
  for (const [index, richXml, formula, formulaKind, formulaGroup, formulaRange] of rare) {
    const cell = cells[index];
    if (richXml) cell.richXml = richXml;
    if (formula !== undefined) Object.assign(cell, { formula, literals: formulaLiterals(formula) });
    if (formulaKind) cell.formulaKind = formulaKind;
    if (formulaGroup) cell.formulaGroup = formulaGroup;
    if (formulaRange) cell.formulaRange = formulaRange;
  }
  return cells;
}

function kindOf(
  { type, styleId, numberFormat, hasCachedResult, css, quoted }: StoredCell,
  kinds: Kind[],
): number {
  // Runs once for every cell, so it calls no function for each kind.
  for (let known = 0; known < kinds.length; known++) {
    const kind = kinds[known];
    if (
      kind.styleId === styleId &&
      kind.type === type &&
      kind.hasCachedResult === hasCachedResult &&
      kind.quoted === quoted
    )
      return known;
  }
  return kinds.push({ type, styleId, numberFormat, hasCachedResult, css, quoted }) - 1;
}
