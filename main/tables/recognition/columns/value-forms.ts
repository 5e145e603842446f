// How a value looks, whatever stands over it.
import { oncePer } from '#main/base/lazily.ts';
import { isListedAsNoName } from '#main/engine/validators/listed-words.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { isDate, isNoValue } from '#main/entities/fields/field-values.ts';
import { isLoneSurname, isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { isForeignName } from '#main/entities/people/transliterated-names.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import type { SheetCell } from '#shared/tables/workbook.ts';

/** -1,200.5e3 */
const NUMBER = /^\s*[+-]?\d[\d,]*(?:\.\d+)?(?:[eE][+-]?\d+)?\s*$/;
/** 2025-11-03, 08:58 */
const DAY_OR_TIME = /^\d{2,4}[-/年.]\d{1,2}[-/月.]\d{1,2}|^\d{4}[-/年]\d{1,2}|^\d{1,2}:\d\d/;
/**
 * Tested on the bare digits, so a number grouped by spaces or hyphens fits too.
 */
const MOBILE = /^1[3-9]\d{9}$/;
/**
 * Tested on the text as written: one separator may follow the area code, but none may split the
 * seven or eight digits behind it.
 */
const LANDLINE = /^(?:0\d{2,3}[-\s]?)?[2-8]\d{6,7}$/;
const IDENTITY = /^\d{17}[\dX]$/i;
/** SP-2041, HT20310507 */
const CODE = /^(?=.*\d)(?=.*[A-Za-z])[\w/.#-]{3,40}$/;
/** 长宁路8号, 云杉苑3栋501 */
const ADDRESS =
  /[路街巷弄镇乡村][^路街巷弄]{0,12}\d|\d+[号栋幢室楼]|小区|花园|开发区|工业园|[路街巷弄]\p{Script=Han}{2,8}$/u;
/**
 * The lookbehind keeps 青禾超市 from passing as a city, which leaves it to SHOP.
 */
const REGION = /^\p{Script=Han}{1,8}(?:省|(?<!超)市|自治区|[区县州盟旗])$/u;
/** 青禾水果店, 云舟食品厂 */
const SHOP = /^\p{Script=Han}{2,18}(?:[店馆铺厂社行场城坊]|超市|工作室|物流|快递|科技|集团|贸易|餐饮|酒店)$/u;
const MEASURED = /^[约共]?\d[\d.,]*\s?(?:[a-z]{1,4}\d?|\p{Script=Han}{1,2}|[%％㎡°])(?:[/／]\S{1,4})?$/iu;
/** ¥1,200, 300元, 8千-1万/月, 18.59-31.39万, 8k-16k */
const MONEY =
  /^[¥￥$€£]\s?\d|^\d[\d.,]*\s?[百千万亿kK]?(?:\s?[-~～—]\s?\d[\d.,]*\s?[百千万亿kK]?)?(?:[元块]|(?<=[千万kK])(?:$|[/／]|以上))/;
/** 老仇, 小巢, 阿六, 李师傅 */
const FAMILIAR_NAME =
  /^(?:[老小阿]\p{Script=Han}|\p{Script=Han}(?:[总工姐哥叔姨]|师傅|经理|主任|老师|律师|会计))$/u;
/** Ines Ortega, John F. Reed */
const LATIN_NAME = /^[A-Z][a-z'-]+(?: [A-Z][a-z.'-]*){1,3}$/;
const LONGEST_PHRASE = 14;
const LONGEST_VALUE = 80;

/**
 * Each limit is exclusive and the order must rise, since the first one above the number wins: 1000
 * is 'thousands', 999 'hundreds'.
 */
const SIZES: readonly [number, string][] = [
  [1, 'below one'],
  [10, 'below ten'],
  [100, 'below a hundred'],
  [1000, 'hundreds'],
  [10_000, 'thousands'],
  [1e7, 'ten thousands'],
];

/** 44496.7431944444 counts days, as programs do: those of 2000 to 2050 */
const [FIRST_DAY, LAST_DAY] = [36_526, 54_789];

/** 6901234567892: every shop that sells the goods has it. The last digit checks the others, whose weights are 1 and 3 in turn. */
export function isBarcode(text: string): boolean {
  if (!/^\d{8}(?:\d{4,5})?$/.test(text)) return false;
  // Reversed, so that the check digit has weight 1 whatever the length. For 6901234567892 the even
  // places give 28 and the odd ones 34 × 3 = 102; 130 ends in 0.
  const digits = [...text].reverse().map(Number);
  return digits.reduce((sum, digit, place) => sum + digit * (place % 2 ? 3 : 1), 0) % 10 === 0;
}

export const isPlainNumber = (text: string): boolean => NUMBER.test(text);
/**
 * Only commas are taken out, so a text that isPlainNumber refuses may give NaN.
 */
export const numberIn = (text: string): number => Number(text.replaceAll(',', ''));

/** How large a number is, and how it is written. */
export function formsOfNumber(text: string): string[] {
  const size = Math.abs(numberIn(text));
  const forms = [size === 0 ? 'zero' : (SIZES.find(([limit]) => size < limit)?.[1] ?? 'millions')];
  // Closing zeros do not count: 3.00 is 'whole', and 12.50 has the fraction 5, 'with cents'.
  const fraction = (/\.(\d+)/.exec(text)?.[1] ?? '').replace(/0+$/, '');
  // 44496.7431944444 lies between the two days and has ten decimals; 44496.74 has only two and
  // stays 'with cents'.
  if (fraction.length > 2 && size > FIRST_DAY && size < LAST_DAY) forms.push('day and time');
  else if (fraction) forms.push(fraction.length > 2 ? 'with a long fraction' : 'with cents');
  else forms.push('whole', ...(size >= 10 && size % 5 === 0 ? ['round'] : []));
  return forms;
}

/** Several pieces of evidence ask it of the same cells. */
export const formOf = oncePer(({ text, display }: SheetCell): string => formOfValue(text.trim(), display));

/** The number of a day, which the cell shows as a date. */
export const isShownAsDay = ({ text, display }: SheetCell): boolean =>
  display !== text && DAY_OR_TIME.test(display);

/**
 * The first test that fits decides, so their order is part of the result.
 */
export function formOfValue(text: string, display = text): string {
  if (text.length > LONGEST_VALUE) return 'long text';
  // #N/A, =SUM(A2) as text
  if (/^[#=]/.test(text)) return 'sign';
  // The text of such a cell may be 45964 and its display 2025-11-03; further down it would be a
  // plain 'number'.
  if (display !== text && DAY_OR_TIME.test(display)) return 'day';
  if (/[%％]$/.test(display)) return 'share';
  // Has to come before NUMBER, which would take any unbroken run of digits. If no long form fits,
  // the tests below go on.
  if (/^\d[\d\s-]{6,}/.test(text)) {
    const form = formOfLongNumber(text);
    if (form) return form;
  }
  if (NUMBER.test(text)) return 'number';
  // Before MEASURED, which would read 2025年 as a figure with its unit.
  if (isDate(text) || DAY_OR_TIME.test(text) || /^\d{1,4}[年月日]/.test(text)) return 'day';
  if (text.includes('@')) return 'mail';
  if (/^https?:|^www\.|\.(?:com|cn)\b/i.test(text)) return 'site';
  // From the narrow to the wide: 300元 would also fit MEASURED, and 20kg would also fit CODE.
  if (MONEY.test(text)) return 'money';
  if (MEASURED.test(text)) return 'measured';
  if (CODE.test(text)) return 'code';
  if (!/\p{Script=Han}/u.test(text)) {
    if (LATIN_NAME.test(text)) return 'Latin name';
    return /\p{L}/u.test(text) ? 'foreign word' : 'sign';
  }
  return formOfWords(text);
}

function formOfLongNumber(text: string): string | undefined {
  const digits = text.replace(/[\s-]/g, '');
  if (MOBILE.test(digits)) return 'mobile';
  if (IDENTITY.test(digits)) return 'identity';
  // Eight digits such as 20251103 also fit LANDLINE, so isDate is asked first.
  if (isDate(text)) return 'day';
  // An identity number has returned by now; its 18 digits would fit here as well.
  if (/^\d{15,}$/.test(digits)) return 'account';
  if (LANDLINE.test(text)) return 'landline';
  return /^\d{9,}$/.test(digits) ? 'long number' : undefined;
}

function formOfWords(text: string): string {
  if (isNoValue(text)) return 'no value';
  if (hasOrgSuffix(text)) return 'firm';
  if (text.length === 1) return isLoneSurname(text) ? 'surname' : 'character';
  // Names are often spaced out to equal width, as 王 小满. The tests for regions, addresses and shops
  // below still see the text as written.
  const name = text.replace(/\s/g, '');
  const isWord = isDictionaryWord(name) || REGIONS.has(name);
  if (FAMILIAR_NAME.test(name)) return 'name or word';
  // A plausible name that is also a word or a region stays undecided as 'name or word'; one listed
  // as no name goes on to the tests below.
  if (isPlausibleShortName(name) && !isListedAsNoName('name_cn', name))
    return isWord ? 'name or word' : 'name';
  if (isForeignName(text)) return 'foreign name';
  if (isWord) return 'word';
  if (REGION.test(text)) return 'region';
  // 小区 or 花园 alone fits ADDRESS, so at least five characters are asked for.
  if (text.length > 4 && ADDRESS.test(text)) return 'address';
  if (SHOP.test(text)) return 'shop';
  if (/[，。；！？\n]/.test(text)) return 'sentence';
  if (text.length > LONGEST_PHRASE) return 'long phrase';
  // One single character or one unknown word among the parts is enough for 'coined word'.
  const isPlain = wordsOf(text).every(({ word }) => word.length > 1 && isDictionaryWord(word));
  return isPlain ? 'phrase' : 'coined word';
}
