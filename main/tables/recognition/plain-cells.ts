import type { SheetCell } from '#shared/tables/workbook.ts';

/** What it was read from, where blanks stand for some of its text. */
export interface PlainCell extends SheetCell {
  written?: string;
}

/** A line break of Windows, as .NET programs write it into a workbook. _x005F_x000D_ stands for these very letters. */
const ESCAPED_RETURN = /(?<!_x005F)_x000D_/gi;
/** ="86712345" and '86712345: programs keep a spreadsheet from taking a number for a sum. */
const KEPT_AS_TEXT = /^(?:="([^"]*)"|'(?=[\w-]+\s*$)(?=\D*\d)(.*))$/s;

const blanked = ({ length }: string): string => ' '.repeat(length);

/** Without the signs that only say how it is to be read. All else keeps its place, as marks of the cell do. */
export const plainCell = (cell: SheetCell): PlainCell => {
  const { text: written, formula } = cell;
  if (formula !== undefined || !/^[='].|_x000D_/i.test(written)) return cell;
  const text = written
    .replace(ESCAPED_RETURN, blanked)
    .replace(KEPT_AS_TEXT, (whole, quoted?: string, number?: string) =>
      quoted === undefined ? ` ${number}` : `  ${quoted}${blanked(whole.slice(quoted.length + 3))}`,
    );
  return text === written ? cell : { ...cell, text, display: text, written };
};
