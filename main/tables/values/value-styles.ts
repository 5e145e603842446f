/*
 * Builds the stylesheet of a value-only workbook. While the sheets are written, `indexOf` reduces
 * each cell's look to a few plain properties and gives equal looks the same number. `part` then
 * writes the collected looks in the order of those numbers, so it must run after the last cell has
 * asked: a later number would have no entry in the sheet of styles. Number formats that aren't
 * plain patterns are replaced on the way.
 */
import type { SheetCell } from '#shared/tables/workbook.ts';
import { plainFormat } from '../xlsx/number-format.ts';
import { xmlEscape } from '../xlsx/xml-escape.ts';

export const SPREADSHEET = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
/** #,##0.00, 0.0%, 0.00E+00, yyyy-mm-dd, @. Any other format may carry words of the source. */
const SIMPLE_FORMAT = /^(?:[#0?,.]+(?:%|e[+-]0+)?|[ymdhs/\-: .]+|General|@)$/i;
/** yyyy\-mm\-dd, as LibreOffice writes it */
const NEEDLESS_ESCAPE = /\\(?=[-/: ])/g;
/**
 * Lower ids belong to the built-in formats.
 */
const FIRST_OWN_FORMAT = 164;
/** Spreadsheet programs keep the first two fills for themselves. */
const RESERVED_FILLS = ['none', 'gray125'];

interface ValueStyle {
  format: string;
  fill: string;
  color: string;
  isBold: boolean;
  alignment: string;
}

const PLAIN: ValueStyle = {
  format: 'General',
  fill: 'FFFFFFFF',
  color: 'FF172B4D',
  isBold: false,
  alignment: 'general',
};
/**
 * Laid over the cell's own style, so its number format and bold type remain.
 */
const COVERED = { fill: 'FF000000', color: 'FFFFFFFF', alignment: 'center' };

/** The styles of a value-only workbook, numbered as the cells ask for them. */
export class ValueStyles {
  // Number 0 is also the style of every cell that isn't written.
  readonly #styles = new Map<string, { index: number; style: ValueStyle }>([
    [JSON.stringify(PLAIN), { index: 0, style: PLAIN }],
  ]);
  /**
   * A shortcut past building the style again. It relies on cells with the same `styleId` looking
   * alike, since the first one decides for the rest.
   */
  readonly #bySourceStyle = new Map<string, number>();

  indexOf(cell: SheetCell | undefined, isCovered: boolean): number {
    const sourceKey = `${cell?.styleId} ${isCovered}`;
    const known = this.#bySourceStyle.get(sourceKey);
    if (known !== undefined) return known;
    const style = { ...(cell ? styleOf(cell) : PLAIN), ...(isCovered && COVERED) };
    const key = JSON.stringify(style);
    // The size before the insertion is the next free number: 1 for the first look that differs
    // from the plain one.
    const entry = this.#styles.get(key) ?? { index: this.#styles.size, style };
    // Setting a known key again doesn't move it within the Map, so the order of entries stays the
    // order of their numbers.
    this.#styles.set(key, entry);
    this.#bySourceStyle.set(sourceKey, entry.index);
    return entry.index;
  }

  part(): string {
    const styles = [...this.#styles.values()].map(({ style }) => style);
    const list = (name: string, items: string[]) =>
      `<${name} count="${items.length}">${items.join('')}</${name}>`;
    // Each style gets its own format, font and fill even where they repeat, so one index leads to
    // all three. Style 2 uses format 166, font 2 and fill 4, as the two reserved fills come first.
    return [
      `<styleSheet xmlns="${SPREADSHEET}">`,
      list(
        'numFmts',
        styles.map(
          ({ format }, index) =>
            `<numFmt numFmtId="${FIRST_OWN_FORMAT + index}" formatCode="${xmlEscape(format)}"/>`,
        ),
      ),
      list(
        'fonts',
        styles.map(
          ({ isBold, color }) =>
            `<font>${isBold ? '<b/>' : ''}<sz val="11"/><color rgb="${color}"/><name val="Calibri"/></font>`,
        ),
      ),
      list('fills', [
        ...RESERVED_FILLS.map((type) => `<fill><patternFill patternType="${type}"/></fill>`),
        ...styles.map(
          ({ fill }) =>
            `<fill><patternFill patternType="solid"><fgColor rgb="${fill}"/></patternFill></fill>`,
        ),
      ]),
      list('borders', ['<border><left/><right/><top/><bottom/><diagonal/></border>']),
      list('cellStyleXfs', ['<xf numFmtId="0" fontId="0" fillId="0" borderId="0"/>']),
      list(
        'cellXfs',
        styles.map(
          ({ alignment }, index) =>
            `<xf numFmtId="${FIRST_OWN_FORMAT + index}" fontId="${index}" fillId="${index + RESERVED_FILLS.length}" borderId="0" xfId="0"` +
            ` applyNumberFormat="1" applyAlignment="1"><alignment horizontal="${alignment}" vertical="center" wrapText="1"/></xf>`,
        ),
      ),
      '</styleSheet>',
    ].join('');
  }
}

function styleOf({ numberFormat = '', css }: SheetCell): ValueStyle {
  // `SIMPLE_FORMAT` allows no backslash, so an escaped date would otherwise lose its format.
  const format = numberFormat.replace(NEEDLESS_ESCAPE, '');
  // Without any format a date would show as a count of days, and 12% as 0.12.
  const fallback = plainFormat(format) ?? PLAIN.format;
  // Turns '#1a2b3c' into 'FF1A2B3C', with full opacity in front. A missing colour or one written
  // in another way gives undefined, and the plain colour is used.
  const argb = (color = '') =>
    /^#[0-9a-f]{6}$/i.test(color) ? `FF${color.slice(1).toUpperCase()}` : undefined;
  // A missing or unknown weight becomes NaN, which isn't bold. Alignments other than the three
  // listed fall back to the plain one.
  return {
    format: SIMPLE_FORMAT.test(format) ? format : fallback,
    fill: argb(css.backgroundColor) ?? PLAIN.fill,
    color: argb(css.color) ?? PLAIN.color,
    isBold: css.fontWeight === 'bold' || Number(css.fontWeight) >= 600,
    alignment: ['left', 'right', 'center'].find((side) => side === css.textAlign) ?? PLAIN.alignment,
  };
}
