// 学号 | A201234501 | A201234502: in a form with a column for each member the first cell of a row tells whose numbers all of them
// are.
import type { SheetCell } from '#shared/tables/workbook.ts';
import { isDate } from './related-sums.ts';

const NUMBERS_OF_PEOPLE =
  /^(?:身份证号|证件号码|证照编号|[工学]号|员工编号|车牌号|微信号|电子邮箱|证券账号)$/;
/** A number of QQ may have any length. */
const LONG_NUMBER = /0{6,}/;

/** A201234501 and A201234502 are written alike, and no other cell beside them is. */
const formOf = (text: string): string =>
  text
    .trim()
    .replace(/\d/g, '0')
    .replace(LONG_NUMBER, '0')
    .replace(/[a-z]+/gi, 'A');

/** Of the row that is being read. */
export class CodesInRow {
  #label: string | undefined;
  #form = '';

  reset(): void {
    this.#label = undefined;
  }

  /** 队员一 over one of them says whose it is, so that a name may be expected there. */
  labelOf(cell: SheetCell, column: string | undefined): string | undefined {
    const mayBe = column === undefined || column === '姓名' || column === '机构名称';
    if (this.#label && mayBe && !isDate(cell) && formOf(cell.text) === this.#form) return this.#label;
    if (cell.text.trim()) this.reset();
    return undefined;
  }

  /** `label` stands right before the cell. */
  learn({ text }: SheetCell, label: string): void {
    if (!/\d/.test(text) || !NUMBERS_OF_PEOPLE.test(label)) return;
    this.#label = label;
    this.#form = formOf(text);
  }
}
