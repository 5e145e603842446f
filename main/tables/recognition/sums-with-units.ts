// 4800 | 元/月 and 租金 | 万元 | 12.5: a unit in a cell of its own says what stands beside it.
import type { SheetCell } from '#shared/tables/workbook.ts';
import { TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { isDate } from './related-sums.ts';
import { isUnitOfSums } from './sums-by-heading.ts';

/** Asked first of every cell */
const MAY_BE_UNIT = /^\s*(?:人民币)?[百千万亿]{0,2}(?:元|[/／每])/;
/** 万/月 */
const WITHOUT_CURRENCY = /^\s*[百千]?[万亿][/／每](?:年|月|日|天|季度?)\s*$/;
/** 元/㎡, of which 45 is one as well */
const PRICE_OF_PIECE = /^\s*(?:人民币)?元\s?[/／每]\s?[^\d\s年月日天][^\d\s]{0,3}\d?\s*$/;
/** 1 | 万/月 */
const IN_THOUSANDS = /^\s*(?:人民币)?[百千万亿]/;
const LONGEST = 10;

const isUnit = ({ text }: SheetCell): boolean =>
  text.length <= LONGEST &&
  MAY_BE_UNIT.test(text) &&
  (isUnitOfSums(text) || WITHOUT_CURRENCY.test(text) || PRICE_OF_PIECE.test(text));

const isFigure = (cell: SheetCell | undefined): cell is SheetCell =>
  cell !== undefined &&
  TABLE_NUMERIC_TEXT_PATTERN.test(cell.text) &&
  !/[%％]/.test(cell.display) &&
  !isDate(cell);

/** By the cell whether its unit counts thousands or prices a piece, so that a 1 is a sum too. `cells` come row by row. */
export function sumsWithUnits(cells: readonly SheetCell[]): Map<SheetCell, boolean> {
  const found = new Map<SheetCell, boolean>();
  for (const [index, cell] of cells.entries()) {
    if (!isUnit(cell)) continue;
    const beside = (step: 1 | -1) => {
      const other = cells[index + step];
      return other?.row === cell.row && other.col === cell.col + step ? other : undefined;
    };
    const [left, right] = [beside(-1), beside(1)];
    // 3 | 元 | 15: one of them counts something.
    if (isFigure(left) === isFigure(right)) continue;
    const areLarge = IN_THOUSANDS.test(cell.text) || PRICE_OF_PIECE.test(cell.text);
    if (isFigure(left)) found.set(left, areLarge);
    // 营业收入 | 万元 | 1250 | 1310
    else
      for (let at = index + 1; cells[at]?.row === cell.row && isFigure(cells[at]); at++)
        found.set(cells[at], areLarge);
  }
  return found;
}

/** 13.4 | % */
export function percentagesIn(cells: readonly SheetCell[]): ReadonlySet<SheetCell> {
  const signs = cells.flatMap(({ text }, index) => (/^\s*[%％]\s*$/.test(text) ? index : []));
  const isBefore = (index: number) => {
    const [number, sign] = [cells[index - 1], cells[index]];
    return (
      isFigure(number) &&
      number.row === sign.row &&
      number.col === sign.col - 1 &&
      // 出资额 500000 | 出资比例 %, which nobody has filled in
      Math.abs(Number(number.text.replaceAll(',', ''))) <= 100
    );
  };
  return new Set(signs.filter(isBefore).map((index) => cells[index - 1]));
}

/** 人次, 间, 万次, 次/月, 小时 */
const OF_COUNTS =
  /^\s*[百千万亿]{0,2}(?:人次?|[名户家间套个条份分次度年月日天周]|小时|分钟|平方米|平米|㎡|m[²2])(?:[/／每][年月日天周人次])?\s*$/;
const PERCENT = /^\s*[%％]\s*$/;
/** 带看量, 新增粉丝, 回收期: what is counted or measured. 洗车 | 次 | 35 may be a price, and 缴费基数 and 工资总数 | 人 | 4200 are sums. */
const MEASURED =
  /(?:量|(?<!(?:[基款钱额费金资薪酬贴]|收入|支出|利润|成本)总?)数|(?<!费)率|(?:回收|[工租账周])期|占比|比例|百分比|人次|粉丝|频率|面积|时[间长]|得分)(?:[（(][^（）()]*[）)])?\s*$/;
const FEWEST_OF_ROW = 2;
/** 管理费 | % | 8 | 500 | 40 is no row of shares. */
const FEWEST_SHARES = 4;
const LARGEST_SHARE = 100;

/** 参会人数 | 人 | 12 | 350 | 4200: what a count makes with a price */
const areMultiplied = ([count, price, sum]: readonly number[]): boolean =>
  count > 1 && price > 1 && Math.abs(count * price - sum) < 1;

/** 带看量 | 人次 | 350 | 420 and 出租率 | % | 87 | 91: by its cells the figures of each row that holds no sums. */
export function figuresWithUnits(cells: readonly SheetCell[]): ReadonlyMap<SheetCell, readonly SheetCell[]> {
  const found = new Map<SheetCell, readonly SheetCell[]>();
  for (const [index, { text, row, col }] of cells.entries()) {
    if (text.length > LONGEST) continue;
    const isShare = PERCENT.test(text);
    const label = isShare || OF_COUNTS.test(text) ? cells[index - 1] : undefined;
    if (label?.row !== row || label.col !== col - 1) continue;
    const figures: SheetCell[] = [];
    for (let at = index + 1; cells[at]?.row === row && isFigure(cells[at]); at++) figures.push(cells[at]);
    const numbers = figures.map((figure) => Number(figure.text.replaceAll(',', '')));
    const areShares =
      isShare &&
      numbers.length >= FEWEST_SHARES &&
      numbers.every((number) => Math.abs(number) <= LARGEST_SHARE);
    const areMeasured = numbers.length >= FEWEST_OF_ROW && MEASURED.test(label.text);
    if ((areShares || areMeasured) && !areMultiplied(numbers))
      for (const figure of figures) found.set(figure, figures);
  }
  return found;
}
