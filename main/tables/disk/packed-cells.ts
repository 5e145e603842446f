// A block of cells as it is stored: one list of numbers and one text. As JSON of their own, nine tenths of the cells
// would be the same names and styles again, and parsing their many short strings would take most of an export's time.
import type { StoredCell } from '../table-source.ts';

const NONE = -1;

type Kind = Pick<StoredCell, 'type' | 'styleId' | 'numberFormat' | 'hasCachedResult' | 'css' | 'quoted'>;

export interface PackedCells {
  kinds: Kind[];
  /** For each cell, in the order in which `unpackCells` takes them. */
  numbers: number[];
  texts: string;
  /** Formulas and formatted texts, by the cell's place in the block. */
  rare: [number, Partial<StoredCell>][];
}

export function packCells(cells: readonly StoredCell[]): PackedCells {
  const packed: PackedCells = { kinds: [], numbers: [], texts: '', rare: [] };
  let lastRow = 0;
  for (const [index, cell] of cells.entries()) {
    const { row, col, ref, text, display, sourceStart, sourceEnd = 0, sharedIndex = NONE } = cell;
    const displayLength = display === text ? NONE : display.length;
    packed.numbers.push(
      kindOf(cell, packed.kinds),
      row - lastRow,
      col,
      ref.length,
      text.length,
      displayLength,
    );
    if (sourceStart === undefined) packed.numbers.push(NONE, sharedIndex);
    else packed.numbers.push(sourceStart, sourceEnd - sourceStart);
    packed.texts += displayLength === NONE ? ref + text : ref + text + display;
    lastRow = row;
    if (cell.formula === undefined && !cell.richXml) continue;
    const { richXml, formula, formulaKind, formulaGroup, formulaRange, literals } = cell;
    packed.rare.push([index, { richXml, formula, formulaKind, formulaGroup, formulaRange, literals }]);
  }
  return packed;
}

export function unpackCells({ kinds, numbers, texts, rare }: PackedCells): StoredCell[] {
  const cells: StoredCell[] = [];
  let textEnd = 0;
  const nextText = (length: number) => {
    textEnd += length;
    return texts.slice(textEnd - length, textEnd);
  };
  for (let at = 0, row = 0; at < numbers.length; ) {
    const { type, styleId, numberFormat, hasCachedResult, css, quoted } = kinds[numbers[at++]];
    row += numbers[at++];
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
    const sourceStart = numbers[at++];
    const lengthOrIndex = numbers[at++];
    if (sourceStart !== NONE)
      Object.assign(cell, { sourceStart, sourceEnd: sourceStart + lengthOrIndex, quoted });
    else if (lengthOrIndex !== NONE) cell.sharedIndex = lengthOrIndex;
    cells.push(cell);
  }
  for (const [index, fields] of rare) Object.assign(cells[index], fields);
  return cells;
}

function kindOf(
  { type, styleId, numberFormat, hasCachedResult, css, quoted }: StoredCell,
  kinds: Kind[],
): number {
  const known = kinds.findIndex(
    (kind) =>
      kind.styleId === styleId &&
      kind.type === type &&
      kind.hasCachedResult === hasCachedResult &&
      kind.quoted === quoted,
  );
  return known >= 0 ? known : kinds.push({ type, styleId, numberFormat, hasCachedResult, css, quoted }) - 1;
}
