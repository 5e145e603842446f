// Enough of number formats to show a value recognisably in the review; the file keeps its own format.

import { DAY_MS, daysOf, EPOCH_1900, EPOCH_1904 } from '#shared/tables/written-date.ts';

const DAY_SECONDS = 86_400;
/** What follows the day in an ISO text. */
const TIME = 'T00:00:00.000Z';
const MAX_DECIMALS = 8;
/** Of more digits a spreadsheet program forgets the last. */
const LONGEST_EXACT = 1e15;
const MAX_REMEMBERED_FORMATS = 1000;
const MAX_REMEMBERED_DAYS = 10_000;
/** -1.5e3 */
const DECIMAL = /^\s*[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?\s*$/i;
/** [Red], [>=100], but not [h]:mm, which counts hours beyond the day. */
const COLOR_OR_CONDITION = /\[(?!(?:h+|m+|s+)\])[^[\]]*\]/gi;

type Formatter = (text: string, value: number, date1904: boolean) => string;

const formatters = new Map<string, Formatter>();
/** A ledger names the same days over and over, and writing one out is dear. */
const writtenDays = new Map<number, string>();

export function readsAsNumber(text: string): boolean {
  return DECIMAL.test(text) && Number.isFinite(Number(text));
}

/** Without what is only written out: "元", \-, and the room that _) leaves. */
function codesOf(section: string): string {
  return section.replace(COLOR_OR_CONDITION, '').replace(/"[^"]*"|\\.|_.|\*./g, '');
}

/** aaaa is the day of the week in Chinese lists. */
function isDateFormat(format: string): boolean {
  const codes = codesOf(format.split(';')[0]);
  return /[ydhs]|aaa|^[^0#?]*m[^0#?]*$/i.test(codes) && !/e[+-]/i.test(codes) && !/general/i.test(codes);
}

interface DateParts {
  hasDay: boolean;
  hasTime: boolean;
  hasSeconds: boolean;
  /** Hours that count on beyond the day. */
  isElapsed: boolean;
}

function datePartsOf(format: string): DateParts | undefined {
  if (!isDateFormat(format)) return undefined;
  const codes = codesOf(format.split(';')[0]);
  const hasTime = /[hs]/i.test(codes);
  return {
    hasDay: /[yd]|aaa/i.test(codes) || !hasTime,
    hasTime,
    hasSeconds: /s/i.test(codes),
    isElapsed: codes.includes('['),
  };
}

/** 0.0% */
const PERCENTAGE = /^[#0?,]+(?:\.[#0?]+)?%$/;

/** Shows the same day and time, or the same percentage, without any words of its own. */
export function plainFormat(format: string): string | undefined {
  const parts = datePartsOf(format);
  if (!parts) return PERCENTAGE.exec(codesOf(format.split(';')[0]).trim())?.[0];
  const time = `${parts.isElapsed ? '[h]' : 'hh'}:mm${parts.hasSeconds ? ':ss' : ''}`;
  return [parts.hasDay && 'yyyy-mm-dd', parts.hasTime && time].filter(Boolean).join(' ');
}

/**
 * What a cell that got its original back keeps for it. As a text, a date could neither be sorted nor counted with, nor a
 * sum added up. Where nobody knows `wasNumber`, what may be an identity or a phone number stays a text.
 */
export function restoredNumber(
  text: string,
  format = 'General',
  date1904 = false,
  wasNumber?: boolean,
): string | undefined {
  if (wasNumber === false) return undefined;
  const isDate = datePartsOf(format) !== undefined;
  const days = isDate ? daysOf(text, date1904) : undefined;
  if (days !== undefined) return String(days);
  if (wasNumber) return readsAsNumber(text) ? text : undefined;
  const isQuantity = isDate || /[0#][.,]|%/.test(codesOf(format.split(';')[0]));
  return isQuantity && String(Number(text)) === text && Math.abs(Number(text)) < LONGEST_EXACT
    ? text
    : undefined;
}

export function formatValue(text: string, type: string, format: string, date1904 = false): string {
  if (type !== 'n' || format === 'General' || !readsAsNumber(text)) return text;
  let formatter = formatters.get(format);
  if (!formatter) {
    if (formatters.size >= MAX_REMEMBERED_FORMATS) formatters.clear();
    formatter = formatterFor(format.split(';')[0].replace(COLOR_OR_CONDITION, ''));
    formatters.set(format, formatter);
  }
  return formatter(text, Number(text), date1904);
}

function formatterFor(section: string): Formatter {
  const asNumber = numberFormatter(section);
  const parts = datePartsOf(section);
  if (!parts) return asNumber;
  const { hasDay, hasTime, hasSeconds, isElapsed } = parts;
  return (text, value, date1904) => {
    const seconds = Math.round(value * DAY_SECONDS);
    // 08:58 is kept as 0.37361111: only whole seconds carry over to the next day.
    const days = hasTime ? Math.floor(seconds / DAY_SECONDS) : Math.floor(value);
    const day = hasDay ? writtenDay((date1904 ? EPOCH_1904 : EPOCH_1900) + days) : '';
    if (day === undefined || (isElapsed && value < 0)) return asNumber(text, value, date1904);
    const time = hasTime ? clockTime(isElapsed ? seconds : seconds - days * DAY_SECONDS, hasSeconds) : '';
    return day && time ? `${day} ${time}` : day || time;
  };
}

/** 08:58, and 26:30 of elapsed hours */
function clockTime(seconds: number, hasSeconds: boolean): string {
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  return parts
    .slice(0, hasSeconds ? 3 : 2)
    .map((part) => String(part).padStart(2, '0'))
    .join(':');
}

/** Nothing for a day beyond the calendar. */
function writtenDay(day: number): string | undefined {
  const known = writtenDays.get(day);
  if (known) return known;
  const date = new Date(day * DAY_MS);
  if (Number.isNaN(date.getTime())) return undefined;
  if (writtenDays.size >= MAX_REMEMBERED_DAYS) writtenDays.clear();
  const written = date.toISOString().slice(0, -TIME.length);
  writtenDays.set(day, written);
  return written;
}

function numberFormatter(section: string): Formatter {
  const decimals = Math.min(/\.([0#]*)/.exec(section)?.[1].length ?? 0, MAX_DECIMALS);
  if (section.includes('%')) return (_text, value) => `${(value * 100).toFixed(decimals)}%`;
  if (!/[0#]/.test(section)) return (text) => text;
  const { format } = new Intl.NumberFormat('en-US', {
    minimumFractionDigits: decimals,
    maximumFractionDigits: decimals,
    useGrouping: section.includes(','),
  });
  const isPadded = /^0{2,}$/.test(section);
  return (text, value) => {
    if (!isPadded || !Number.isInteger(value)) return format(value);
    return value < 0 ? `-${text.slice(1).padStart(section.length, '0')}` : text.padStart(section.length, '0');
  };
}
