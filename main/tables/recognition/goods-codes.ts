// 4006381333931 under 条形码: a shop scans it to tell its goods. A parcel or a sample has a bar code as well, which may lead to somebody,
// but none with this check digit.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { headsOfColumns, NOTHING } from './header-fields.ts';

const HEADS_CODES = /条形?码|bar_?code|(?:^|[^a-z])(?:EAN|UPC|GTIN)(?:$|[^a-z])/i;
const CODE = /^\s*(?:\d{8}|\d{12,14})\s*$/;
const FEWEST = 2;
const SHARE = 0.8;

/** Every second digit counts three times. */
export function isCodeOfGoods(text: string): boolean {
  if (!CODE.test(text)) return false;
  const digits = Array.from(text.trim(), Number).reverse();
  return digits.reduce((sum, digit, index) => sum + digit * (index % 2 === 0 ? 1 : 3), 0) % 10 === 0;
}

interface Cell {
  field?: string;
  heading?: string;
  value: string;
}

/** 036000291452, which looks like a telephone */
export const isUnderCodesOfGoods = ({ field, heading, value }: Cell): boolean =>
  field === NOTHING && heading !== undefined && HEADS_CODES.test(heading) && isCodeOfGoods(value);

/** Leaves their column without a field. `rows` lie below the header. */
export function dropCodesOfGoods(region: SheetRegion, rows: readonly (readonly SheetCell[])[]): void {
  for (const { col, header } of headsOfColumns(region)) {
    if (!HEADS_CODES.test(header)) continue;
    const codes = rows.flatMap((cells) => cells.filter((cell) => cell.col === col && /\d/.test(cell.text)));
    const ofGoods = codes.filter(({ text }) => isCodeOfGoods(text)).length;
    if (ofGoods >= FEWEST && ofGoods >= SHARE * codes.length) region.fields[col] = NOTHING;
  }
}
