// 12 | 120 | 350 under 一等奖, 二等奖 and 三等奖 may say how many have won, or what each of them got.

const PRIZE = /^(?:(?:[特一二三四五]等|[金银铜]|优秀|优胜|鼓励|入围)奖)$/;
export const isPrize = (heading: string): boolean => PRIZE.test(heading.replace(/\s/g, ''));

/** 奖励标准, 标准 and 奖励 over sums, but not 学生奖励情况统计 */
const NAMES_MONEY = /^标准$|元|奖金|奖励(?:金|标准|额|$)|支出|单价|金额|[￥¥$费款薪]|RMB|CNY/;
const NAMES_WINNERS =
  /获奖\p{Script=Han}{0,4}(?:人[数次]|数量|[项个件篇]数)|单位\s*[：:]\s*(?:人次?|[名项个件篇组队])(?=$|[\s，,；;、。)）])/u;
const FEWEST_ROWS = 2;
/** Nobody gets less than that for the first prize, and more for the third. */
const SMALL = 100;

const FROM_HIGHEST = '特一金二银三铜四';
const rankOf = (prize: string): number => (FROM_HIGHEST.indexOf(prize.trim()[0]) + 9) % 9;

/** The numbers under the prizes, and what says whose they are: the first word of their row, or a title */
interface PrizeRow {
  label?: string;
  numbers: readonly number[];
}

/** `texts` are those of the table and what stands above it. */
export function areWinners(
  texts: readonly string[],
  prizes: readonly string[],
  rows: readonly PrizeRow[],
): boolean {
  if (texts.some((text) => NAMES_MONEY.test(text))) return false;
  const counted = rows.filter(({ numbers }) => numbers.length > 1);
  // 获奖人数 | 120 | 80 | 60 and nothing else
  const areNamed = ({ label = '', numbers }: PrizeRow) =>
    NAMES_WINNERS.test(label) && !numbers.every((number) => number % SMALL === 0);
  if (counted.length > 0 && counted.every(areNamed)) return true;
  const isHighestFirst = prizes.every(
    (prize, index) => index === 0 || rankOf(prizes[index - 1]) <= rankOf(prize),
  );
  const areRising = (numbers: readonly number[]) =>
    numbers[0] < SMALL &&
    numbers[0] < numbers[numbers.length - 1] &&
    numbers.every((number, index) => index === 0 || number >= numbers[index - 1]);
  const filled = counted.map(({ numbers }) => numbers);
  const isFalling = (numbers: readonly number[]) =>
    numbers[0] >= SMALL && numbers[0] > numbers[numbers.length - 1];
  if (isHighestFirst && filled.some(isFalling)) return false;
  return (
    (texts.some((text) => NAMES_WINNERS.test(text)) && filled.some(([first]) => first < SMALL)) ||
    (isHighestFirst && filled.length >= FEWEST_ROWS && filled.every(areRising))
  );
}
