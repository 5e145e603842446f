// Enough of number formats to show a value recognisably in the review; the file keeps its own format.

const DAY_MS = 86_400_000;
/** In days since 1970. */
const EPOCH_1900 = Date.UTC(1899, 11, 30) / DAY_MS;
const EPOCH_1904 = Date.UTC(1904, 0, 1) / DAY_MS;
/** What follows the day in an ISO text. */
const TIME = 'T00:00:00.000Z';
const MAX_DECIMALS = 8;
const MAX_REMEMBERED_FORMATS = 1000;
const MAX_REMEMBERED_DAYS = 10_000;
/** -1.5e3 */
const DECIMAL = /^\s*[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?\s*$/i;
/** 4.40304199001011E+017: a whole number of 11 to 20 digits. */
const LONG_NUMBER = /^([1-9])(?:\.(\d+))?E\+?0*(1\d)$/i;

type Formatter = (text: string, value: number, date1904: boolean) => string;

const formatters = new Map<string, Formatter>();
/** A ledger names the same days over and over, and writing one out is dear. */
const writtenDays = new Map<number, string>();

export function readsAsNumber(text: string): boolean {
  return DECIMAL.test(text) && Number.isFinite(Number(text));
}

/** An identity or card number that was typed as a number is saved with an exponent, in which no rule would know it. */
export function withAllDigits(text: string): string {
  const found = LONG_NUMBER.exec(text);
  if (!found) return text;
  const [, first, rest = '', exponent] = found;
  return rest.length > Number(exponent) ? text : first + rest.padEnd(Number(exponent), '0');
}

export function isDateFormat(format: string): boolean {
  const codes = format.replace(/"[^"]*"|\[[^[\]]*\]/g, '').split(';')[0];
  return /[yd]/i.test(codes) && !/e[+-]/i.test(codes);
}

export function formatValue(text: string, type: string, format: string, date1904 = false): string {
  if (type !== 'n' || format === 'General' || !readsAsNumber(text)) return text;
  let formatter = formatters.get(format);
  if (!formatter) {
    if (formatters.size >= MAX_REMEMBERED_FORMATS) formatters.clear();
    formatter = formatterFor(format.split(';')[0].replace(/\[[^[\]]*\]/g, ''));
    formatters.set(format, formatter);
  }
  return formatter(text, Number(text), date1904);
}

function formatterFor(section: string): Formatter {
  const asNumber = numberFormatter(section);
  if (!isDateFormat(section)) return asNumber;
  return (text, value, date1904) =>
    writtenDay((date1904 ? EPOCH_1904 : EPOCH_1900) + Math.floor(value)) ?? asNumber(text, value, date1904);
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
