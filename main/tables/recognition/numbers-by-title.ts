// 编号 may count anything. Below 获奖证书编号 or in a list of members it says whose number that is.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';

const BARE_NUMBER = /^\s*(?:编\s*号|号\s*码|编码|代码|No\.?|Number)\s*$/i;
/** 获奖证书, 操作证领取名单, but neither 保证金 nor 凭证 */
const OF_DOCUMENTS = /证[书件照号]|执照|(?<![保验认论查公凭求印佐举])证(?=[领发登名编信统汇一台（(]|$)/;
/** Only where names stand beside the numbers. */
const OF_PEOPLE = /会员|学员|考生|学生|员工|职工|教工|教师|医师|律师|患者|病人|党员|业主|客户|参赛|选手/;
/** HY2021-0377, but no 1, 2, 3 */
const LONG_CODE = /^(?=.*\d{3})\S{5,}$/;

/** `sample` lies below the header. */
export function addNumbersByTitle(
  { headers, fields }: SheetRegion,
  titles: readonly string[],
  sample: readonly SheetCell[],
): void {
  const bare = Object.keys(headers)
    .map(Number)
    .filter((col) => BARE_NUMBER.test(headers[col].at(-1) ?? ''));
  const isAnnounced = () => {
    const title = titles.join(' ');
    return OF_DOCUMENTS.test(title) || (OF_PEOPLE.test(title) && Object.values(fields).includes('姓名'));
  };
  if (bare.length === 0 || !isAnnounced()) return;
  for (const col of bare) {
    const values = sample.filter((cell) => cell.col === col);
    if (values.length > 0 && values.every(({ text }) => LONG_CODE.test(text.trim())))
      fields[col] = '证照编号';
  }
}
