// What heads a column or a row and only says when: 一季度, 2023年1-6月, 本期. What its numbers are, the unit of the table tells.

const YEAR = '(?:(?:19|20)?\\d\\d[年./-]?度?)?';
const MONTH = '(?:1[0-2]|0?[1-9]|[一二三四五六七八九十]{1,2})';
const PERIOD = new RegExp(
  `^(?:${YEAR}(?:(?:${MONTH}月?[-~～—–至到])?${MONTH}月(?:份|(?:\\d{1,2}日)?)|(?:第?[一二三四1-4]|前[二三])季度|[一二三四]季|[HQ][1-4]|[上下]半年度?|全年度?|年[初末])|(?:19|20)\\d\\d(?:年?度?|[AE])|(?:[本上去今前当][年月期季]度?|[本上]半?年度|上?年?同期|下[年月期季]度?|[年月期][初末])(?:末|初|同期|累计)?)$`,
  'i',
);
const LONGEST = 14;
/** 一季度（1-3月） */
const NOTE = /[（(][^（）()]*[）)]$/;

export function isPeriod(heading: string): boolean {
  const text = heading.replace(/\s/g, '').replace(NOTE, '');
  return text.length <= LONGEST && PERIOD.test(text);
}
