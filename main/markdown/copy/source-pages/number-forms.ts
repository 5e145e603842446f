// The numerals in which a word processor counts.

type Numeral = (number: number) => string;

const CHINESE_UNITS = ['', '十', '百', '千'];
const ROMAN: readonly (readonly [number, string])[] = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
];

/** "一百零三"; plain digits from ten thousand on. */
function chinese(digits: string, units = CHINESE_UNITS): Numeral {
  const zeros = new RegExp(`${digits[0]}+`, 'g');
  const lastZero = new RegExp(`(?<=.)${digits[0]}$`);
  return (number) => {
    if (number >= 10_000) return String(number);
    const written = [...String(number)].map((digit, index, { length }) =>
      digit === '0' ? digits[0] : digits[Number(digit)] + units[length - 1 - index],
    );
    return written.join('').replace(zeros, digits[0]).replace(lastZero, '');
  };
}

const fullCounting = chinese('零一二三四五六七八九');
const counting: Numeral = (number) => fullCounting(number).replace(/^一十/, '十');

function roman(number: number): string {
  const step = ROMAN.find(([value]) => value <= number);
  return step ? step[1] + roman(number - step[0]) : '';
}

/** After "z" comes "aa", then "bb". */
const letters: Numeral = (number) =>
  String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));

/** Numerals of their own; plain digits where there are no more. */
const listed =
  (numerals: string): Numeral =>
  (number) =>
    numerals[number - 1] ?? String(number);

const circled = listed('①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳');

/** By the format's name in the file. */
const NUMERALS: Readonly<Record<string, Numeral>> = {
  decimalZero: (number) => String(number).padStart(2, '0'),
  decimalFullWidth: (number) =>
    String(number).replace(/\d/g, (digit) => '０１２３４５６７８９'[Number(digit)]),
  lowerLetter: letters,
  upperLetter: (number) => letters(number).toUpperCase(),
  lowerRoman: roman,
  upperRoman: (number) => roman(number).toUpperCase(),
  chineseCounting: counting,
  chineseCountingThousand: counting,
  taiwaneseCounting: counting,
  taiwaneseCountingThousand: counting,
  japaneseCounting: counting,
  chineseLegalSimplified: chinese('零壹贰叁肆伍陆柒捌玖', ['', '拾', '佰', '仟']),
  ideographTraditional: listed('甲乙丙丁戊己庚辛壬癸'),
  ideographZodiac: listed('子丑寅卯辰巳午未申酉戌亥'),
  decimalEnclosedCircle: circled,
  decimalEnclosedCircleChinese: circled,
};

/** A numeral that is not known here is written in plain digits. */
export function writeNumber(number: number, format: string | undefined): string {
  return number > 0 && format !== undefined && Object.hasOwn(NUMERALS, format)
    ? NUMERALS[format](number)
    : String(number);
}
