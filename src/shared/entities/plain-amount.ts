// What a written sum comes to: 350,000元, 35万元, 叁拾伍万元整.
import { withoutSpace } from '../without-space.ts';

export interface ParsedAmount {
  /** The currency in front. */
  prefix: string;
  sign: string;
  /** Decimal digits without grouping, in units of the scale word. */
  number: string;
  scaleExp: number;
  scaleWord: string;
  unit: string;
  chinese: boolean;
  thousands: boolean;
  /** Chinese numerals with 角 or 分. */
  hasFractions: boolean;
}

const LONGEST_AMOUNT = 120;
const SCALE_EXPONENTS: Record<string, number> = { '': 0, 百: 2, 千: 3, 万: 4, 亿: 8 };
const DIGIT_FORMS = ['零〇', '一壹', '二贰两', '三叁', '四肆', '五伍', '六陆', '七柒', '八捌', '九玖'];
const SMALL_UNITS: Record<string, bigint> = { 十: 10n, 拾: 10n, 百: 100n, 佰: 100n, 千: 1000n, 仟: 1000n };

const COLUMN_UNIT = /^(?:人民币|CNY|RMB|USD|HKD|EUR)?[亿万千百]?元$/i; // 人民币万元
// 约人民币-1,234.5万元整
const ARABIC_AMOUNT =
  /^约?(人民币|港币|美元|欧元|英镑|日元|CNY|RMB|USD|HKD|EUR|GBP|JPY|[¥$€£])?约?([+-])?((?:\d+|\d{1,3}(?:,\d{3})+)(?:\.\d+)?)([亿万千百])?([元圆块]|美元|港元|欧元|英镑|日元)?[整正]?$/i;
// 人民币壹万零伍元陆角整
const CHINESE_AMOUNT =
  /^约?(人民币)?约?([负-])?([零〇一壹二贰两三叁四肆五伍六陆七柒八捌九玖十拾百佰千仟万亿]+)[元圆](?:([零一壹二贰三叁四肆五伍六陆七柒八捌九玖])角)?(?:([零一壹二贰三叁四肆五伍六陆七柒八捌九玖])分)?[整正]?$/;
const DOUBLED_SCALE = /万亿|亿亿|万万/;

const digitOf = (character: string) => BigInt(DIGIT_FORMS.findIndex((forms) => forms.includes(character)));

/** Null for whatever could be read in two ways, such as 一零五. */
function readNumerals(numerals: string): bigint | null {
  if (DOUBLED_SCALE.test(numerals)) return null;
  let total = 0n;
  let section = 0n;
  let digit: bigint | null = null;
  let lastUnit = 10_000n;
  const scalesRead = new Set<string>();
  for (const character of numerals) {
    const unit = SMALL_UNITS[character];
    if (unit) {
      if (unit >= lastUnit || digit === 0n || (digit === null && unit !== 10n)) return null;
      section += (digit ?? 1n) * unit;
      digit = null;
      lastUnit = unit;
    } else if (character === '万' || character === '亿') {
      const isHundredMillion = character === '亿';
      const value = (isHundredMillion ? total : 0n) + section + (digit ?? 0n);
      if (value === 0n || scalesRead.has(character)) return null;
      total = isHundredMillion ? value * 100_000_000n : total + value * 10_000n;
      scalesRead.delete('万');
      scalesRead.add(character);
      section = 0n;
      digit = null;
      lastUnit = 10_000n;
    } else {
      if (digit) return null;
      digit = digitOf(character);
    }
  }
  return total + section + (digit ?? 0n);
}

function parseArabic(text: string, columnUnit: string): ParsedAmount | null {
  const parts = ARABIC_AMOUNT.exec(text);
  if (!parts) return null;
  const [, prefix = '', sign = '', written, scaleWord = '', unit = ''] = parts;
  if (!prefix && !scaleWord && !unit && !COLUMN_UNIT.test(columnUnit)) return null;
  return {
    prefix,
    sign,
    number: written.replaceAll(',', ''),
    scaleExp: SCALE_EXPONENTS[scaleWord],
    scaleWord,
    unit,
    chinese: false,
    thousands: written.includes(','),
    hasFractions: false,
  };
}

function parseChinese(text: string): ParsedAmount | null {
  const parts = CHINESE_AMOUNT.exec(text);
  if (!parts) return null;
  const [, prefix = '', sign, numerals, jiao, fen] = parts;
  const yuan = readNumerals(numerals);
  if (yuan === null) return null;
  const scaleWord = ['亿', '万'].find((word) => numerals.includes(word)) ?? '';
  const scaleExp = SCALE_EXPONENTS[scaleWord];
  const decimals = scaleExp + 2;
  const inFen = yuan * 100n + digitOf(jiao ?? '零') * 10n + digitOf(fen ?? '零');
  const digits = String(inFen).padStart(decimals + 1, '0');
  return {
    prefix,
    sign: sign ? '-' : '',
    number: `${digits.slice(0, -decimals)}.${digits.slice(-decimals)}`,
    scaleExp,
    scaleWord,
    unit: '元',
    chinese: true,
    thousands: false,
    hasFractions: Boolean(jiao || fen),
  };
}

/** Null for what is no plain amount. A unit that is written apart, as in the head of a column, makes one of a number. */
export function parsePlainAmount(text: string, columnUnit = ''): ParsedAmount | null {
  const compact = withoutSpace(text.normalize('NFKC'));
  if (!compact || compact.length > LONGEST_AMOUNT) return null;
  return parseArabic(compact, columnUnit) ?? parseChinese(compact);
}
