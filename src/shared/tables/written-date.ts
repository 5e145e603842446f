// A date lies in a workbook as a count of days. People know it, and its pseudonym table and its restored copies hold it,
// as the cell shows it: 2025-11-03, not 45964.
import type { SheetCell } from './workbook.ts';

export const DAY_MS = 86_400_000;
const DAY_SECONDS = 86_400;
/** In days since 1970. */
export const EPOCH_1900 = Date.UTC(1899, 11, 30) / DAY_MS;
export const EPOCH_1904 = Date.UTC(1904, 0, 1) / DAY_MS;
/** 2025-11-03, 2025-11-03 08:58 and 26:30:15 */
const WRITTEN = /^(?:(\d{4})-(\d\d)-(\d\d)(?: (?=\d)|$))?(?:(\d{2,4}):(\d\d)(?::(\d\d))?)?$/;

/** What a cell keeps for a date or a time of day. */
export function daysOf(written: string, date1904 = false): number | undefined {
  const found = written ? WRITTEN.exec(written) : null;
  if (!found) return undefined;
  const [year, month, day, hours, minutes, seconds] = found.slice(1).map((part) => Number(part ?? 0));
  const days = found[1] ? Date.UTC(year, month - 1, day) / DAY_MS - (date1904 ? EPOCH_1904 : EPOCH_1900) : 0;
  return days + (hours * 3600 + minutes * 60 + seconds) / DAY_SECONDS;
}

/** Nothing for other cells, and for a date that is shown without the time that belongs to it. */
export function writtenDateOf({
  type,
  text,
  display,
}: Pick<SheetCell, 'type' | 'text' | 'display'>): string | undefined {
  if (type !== 'n' || display === text) return undefined;
  const value = Number(text);
  const isWhole = [false, true].some(
    (date1904) => Math.abs((daysOf(display, date1904) ?? Number.NaN) - value) < 0.5 / DAY_SECONDS,
  );
  return isWhole ? display : undefined;
}
