// What the name model takes along on both sides of an organisation: a verb, a country, the next column.

import type { TextSpan } from '#shared/entities/pii-match.ts';

/** 登录市财政局, 中华人民共和国 青禾贸易有限公司 of two columns, 2015-2016学年青禾书院, 姓名或名称青禾贸易有限公司 of a form, 精通Photoshop */
const WORDS_IN_FRONT =
  /^(?:中华人民共和国\s*(?=.{4,}(?:公司|[）)])$)|学年(?=.{4})|(?:姓名或|单位|公司|企业|申请人)名称\s*(?=.{4})|(?:精通|熟[悉练]|掌握|使用)(?=[A-Za-z])|(?:登[录陆]|珍惜|感谢)(?=[省市区县]|学[院校]|公司|单位))/s;
/** NORDHAVEN PTY LTD海州, 青禾贸易有限公司 海州关, 青州大学 计算机: a place or a subject in the next column; 青州银行工 of 青州银行工资卡, 青禾客运祝您旅途愉快 */
const NEXT_COLUMN =
  /(?<=^[\x20-\x7e]{4,80}(?:LTD|LIMITED|INC|LLC|GMBH)\.?)[\u4e00-\u9fa5]{2,4}$|(?<=有限(?:责任)?公司|大学)[ \t\u3000]+[\u4e00-\u9fa5]{2,4}$|(?<=..银行)[工借储账帐]$|(?<=^[\u4e00-\u9fa5]{3,16})(?:祝您|欢迎(?:您|光临|乘坐)|谢谢惠顾)[\u4e00-\u9fa5]{0,8}$/i;
const PART_OF_FIRM = /(?:公司|[部院系处所店厂室行队会]|中心|集团)$/;

export function withoutNeighbours(text: string, { start, end }: TextSpan): TextSpan {
  const found = text.slice(start, end);
  const lead = WORDS_IN_FRONT.exec(found)?.[0].length ?? 0;
  const next = PART_OF_FIRM.test(found) ? 0 : (NEXT_COLUMN.exec(found)?.[0].length ?? 0);
  return { start: start + lead, end: end - next };
}
