// How sums of money are written. The constants are pieces of patterns.
import type { TextSpan } from '#shared/entities/pii-match.ts';

/** Of invoices and cheques, where nobody can turn one into another. */
export const CAPITAL = '壹贰叁肆伍陆柒捌玖';
const PLAIN = '一二两三四五六七八九';
export const NUMERALS = '零一二三四五六七八九十壹贰叁肆伍陆柒捌玖拾百佰千仟万萬亿億';

/** 参拾伍万元, 柒拾参元, but not 海参拾元 */
const OTHER_THREE =
  /(?<![人海沙党丹洋])[参叄參](?=[拾佰仟]|[万萬][元圆零壹贰叁肆伍陆柒捌玖])|(?<=[拾佰仟万萬零])[参叄參](?=[万萬元圆圓角分])/g;

/** Recognition often takes 叁 for 参, and hasty people write it so. Nothing moves. */
export const withUsualThrees = (text: string): string => text.replace(OTHER_THREE, '叁');

/** 1,200.50; a full-width comma may also end a clause. */
export const FIGURE = '\\d+(?:[,.]\\d+|，\\d{3}(?!\\d))*';
const MAGNITUDE = '(?:[千仟百佰]?[万萬亿億]|[千仟百佰])';
/** 5千 of 3万5千, 5,000 of 12万5,000, 零300 of 1亿零300万; also with blanks where the first 万 has one: 12 万 5,000 */
const FURTHER_FIGURE =
  '(?:(?<=[ \\u00a0][万萬亿億])[ \\u00a0])?零?(?:\\d{1,3}[,，]\\d{3}(?!\\d)|\\d{1,4})(?:\\.\\d{1,4})?';
/** 万, 余万, 千万多, 余, 万5千, 万3千4百, 亿2000万, 亿2,300万5,000 */
export const COMPOUND_UNIT = `(?:[余多]?${MAGNITUDE}[余多]?(?:${FURTHER_FIGURE}[ \\u00a0]?${MAGNITUDE}[余多]?){0,3}(?:${FURTHER_FIGURE}[余多]?)?|[余多])`;

/** But neither 元旦 nor the 元器件 in the eighth row of a list; 5000元器件款 is money. */
export const PLAIN_YUAN = '元(?![旦素件音宵]|(?<=(?<![\\d,.])\\d{1,2}元)器件)';
/** 圆桌, 圆珠笔 and 圆通快递 are no money, but 伍仟圆通过银行, 500圆珠宝款 and 3000圆管道费 are. */
export const YUAN = `(?:元圆|${PLAIN_YUAN}|[圆圓](?![形桌周满心柱环弧锥筒凳葱梦]|白菜|珠[笔筆]|[管钢鋼规規](?![\\u4e00-\\u9fa5])|通(?![过過知])))`;
export const CURRENCY = '(?:人民币|港币|美元|[¥￥$€£]|(?<![A-Za-z])(?:RMB|CNY|USD|HKD|EUR|GBP|JPY))';
/** As it stands behind a sum */
export const FOREIGN_CURRENCY =
  '(?:[美欧日港澳韩加]元|美金|[港澳]币|新?台币|新加坡元|英镑|瑞士法郎|卢布|泰铢)';
const CENT = '分(?![之钟别局公行])';
/** 3角5分 */
export const DIGIT_CENTS = `(?:\\d角)?(?:\\d${CENT})?`;
const CENTS = `(?:零?[${CAPITAL}${PLAIN}]角)?(?:零?[${CAPITAL}${PLAIN}]${CENT})?`;

/** 元整, 圆捌角叁分 */
export const WRITTEN_YUAN = `${YUAN}${CENTS}[整正]?`;
/** 伍仟元整, 柒仟零壹拾捌圆捌角叁分, 十几万元, 叁元 */
export const WRITTEN_AMOUNT = `(?:[两几${NUMERALS}]{2,}|[${CAPITAL}])${WRITTEN_YUAN}`;
/** 陆角肆分, 伍分整 */
export const CAPITAL_CENTS = `[${CAPITAL}](?:角(?:零?[${CAPITAL}]${CENT})?|分(?=[整正]))[整正]?`;

const ENGLISH_NUMERAL =
  '(?:one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|(?:thir|four|fif|six|seven|eigh|nine)teen|(?:twen|thir|for|fif|six|seven|eigh|nine)ty|hundred|thousand|million|billion)';
/** seven thousand five hundred yuan, US Dollars Two Million Only */
export const ENGLISH_SUM = new RegExp(
  `\\b${ENGLISH_NUMERAL}(?:[ -](?:and )?${ENGLISH_NUMERAL}){1,14} (?:yuan|RMB|renminbi|(?:(?:US|U\\.S\\.|Hong Kong) )?dollars|euros?|pounds)\\b|(?<=\\b(?:RMB|yuan|renminbi|dollars|euros|pounds):? )${ENGLISH_NUMERAL}(?:[ -](?:and )?${ENGLISH_NUMERAL}){1,14}(?= only\\b)`,
  'gi',
);

const AMOUNT_DIGIT = /[0-9０-９¥￥零一二三四五六七八九十壹贰叁肆伍陆柒捌玖拾佰仟萬億]/;

/** Whether a text may hold a sum at all. For callers outside the application. */
export const hasAmountDigits = (text: string): boolean => AMOUNT_DIGIT.test(text);

const CAPITAL_NUMERAL = new RegExp(`[${CAPITAL}]`);
const ANY_DIGIT = new RegExp(`[${CAPITAL}${PLAIN}\\d]`);
const PLAIN_SUM = new RegExp(`[${PLAIN}十拾][${NUMERALS}两几]*[十百千万亿佰仟萬億]|元.*[角分]`);

/** 拾 万 仟 佰 拾 元 on a delivery note, between which nobody has written anything */
export const isBlankSum = (text: string): boolean =>
  /万\s*[仟千]|[仟千]\s*[佰百]\s*拾/.test(text) && !ANY_DIGIT.test(text);

/** 三元 is no amount, 三百元 and 拾万元 are; 叁元 counts too. */
export function isWrittenAmount(text: string): boolean {
  if (isBlankSum(text)) return false;
  return CAPITAL_NUMERAL.test(text) || PLAIN_SUM.test(text);
}

const WELL_FORMED = /^(?:\d+|\d{1,3}(?:[,，]\d{3})+)(?:\.\d{1,6})?$/;

/** Whether 912, and 340.00, or 3,5 and 00, say one number, and not each one of its own. */
export function areHalvesOfFigure(pieces: readonly string[]): boolean {
  const isWhole = (piece: string) => WELL_FORMED.test(piece) && !/^0\d/.test(piece);
  return isWhole(pieces.join('')) && !pieces.every(isWhole);
}

/** Whether a text with blanks between its digits says one number: 200 6217857300012345676 and two columns don't. */
export function isOneFigure(text: string): boolean {
  const pieces = text.match(/[\d,，.]+/g) ?? [];
  if (pieces.length < 2 || pieces.every((piece) => piece.length === 1)) return true;
  const isGrouped =
    /^\d{1,3}$/.test(pieces[0]!) && /^(?: \d{3})+(?:\.\d{1,6})?$/.test(` ${pieces.slice(1).join(' ')}`);
  return isGrouped || areHalvesOfFigure(pieces);
}

const GRADE = /^\d{1,3}[ \u00a0\u3000]+(?=\d)/;

/**
 * So many characters of 30 299元 belong to the C30 before it: a kind of concrete, steel or paper, and no thousands. The Y
 * of Y15 000元 is how recognition or a hasty hand writes ¥.
 */
export function gradeBefore(text: string, { start, end }: TextSpan): number {
  const isBehindLetter = /(?:^|[^A-Za-z])[A-XZ]$/.test(text.slice(Math.max(0, start - 2), start));
  return isBehindLetter ? (GRADE.exec(text.slice(start, end))?.[0].length ?? 0) : 0;
}
