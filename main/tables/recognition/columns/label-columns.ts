// The columns of a form. 姓名, 电话 and 合同金额 below 项目 say what stands to their right, though 甲方 and 乙方 stand over it.
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import {
  classifyHeaderField,
  fieldOfColumn,
  GOODS,
  isCountHeader,
  isPhoneOrAccount,
  isSilent,
  NAME_FIELDS,
  NOTHING,
} from '../header-fields.ts';
import type { Column } from './column.ts';
import { matterOf } from './evidence.ts';
import { formOf, isPlainNumber } from './value-forms.ts';

/** 借款二, 费用3 */
const NUMBERED = /[\d一二三四五六七八九十]\s*$/;
/** 联系方式 and 付款渠道 over 电话, 微信 and 银行卡 */
const WAYS = /(?:方式|渠道|途径|来源)\s*$/;
const LONGEST_LABEL = 14;
const FEWEST_LABELS = 2;
const MOSTLY = 0.6;

/** 人数, 单据张数 and 计息天数 */
const COUNT = /数量?$/;
const countsThings = (label: string): boolean => {
  const text = label.trim().replace(/[（(][^（）()]*[）)]$/, '');
  return isCountHeader(text) || (COUNT.test(text) && fieldOfColumn(text) === NOTHING);
};

/** 经理, 股东 and 供应商 in a column may all be values, and so may 房租 and 工资. 部门 and 类型 tell nothing. */
function kindOf(label: string): string | undefined {
  if (countsThings(label)) return 'count';
  const field = fieldOfColumn(label);
  if (NAME_FIELDS.includes(field)) return field && '姓名';
  if (field?.endsWith('金额')) return '金额';
  return isSilent(field) ? undefined : field;
}

/** 名称, 收费标准 and 规模 may have a firm or a sum behind them, which the column tells better. */
const OPEN = /(?:标准|规模|数据|信息|结果|情况|额|基金|国债|黄金)\s*$/;
export function leavesOpen(label: string): boolean {
  const field = fieldOfColumn(label);
  return field === GOODS || (field === NOTHING && OPEN.test(label));
}

/** Over a form only 金额 and 数量 outweigh the labels of its rows: 内容, 甲方, 变更后 and 借款二 say whose or which. */
export function outweighsLabels(heading: string): boolean {
  const matter = matterOf(heading);
  return matter === 'total' || (/金额$/.test(matter) && !NUMBERED.test(heading)) || countsThings(heading);
}

const NEARLY_ALL = 0.9;
/** How nearly all values of a column look: 联系人 has names. */
function commonForm({ cells }: Column): string | undefined {
  const forms = cells.map((cell) => (isPlainNumber(cell.text) ? 'number' : formOf(cell)));
  return forms.find((form) => forms.filter((other) => other === form).length >= NEARLY_ALL * forms.length);
}

/** 合同编号, 发票号 and 订单号, but not the names 星河一号, 恒源商号 and 远洋号 */
const NUMBER_OF_PAPER = /(?:编|合同|发票|单)号$/;
/** 电话, 账号, 天数 and 合同编号 */
const speaksOfOtherNumbers = (label: string): boolean =>
  isPhoneOrAccount(classifyHeaderField(label)) ||
  (countsThings(label) && (!label.endsWith('号') || NUMBER_OF_PAPER.test(label)));

/** Labels of one kind are the values of a list: 职务, 费用项目. `beside` is the next column. */
export function holdsLabels({ headings, cells }: Column, beside?: Column): boolean {
  const texts = new Set(cells.map(({ text }) => text.trim()));
  if (texts.size < FEWEST_LABELS || 2 * texts.size < cells.length || WAYS.test(headings.at(-1) ?? ''))
    return false;
  // 工商银行 ends as a label may.
  const labels = [...texts].filter(
    (text) =>
      text.length <= LONGEST_LABEL &&
      fieldOfColumn(text) !== undefined &&
      (!hasOrgSuffix(text) || classifyHeaderField(text) !== undefined),
  );
  const kinds = new Set(labels.flatMap((text) => kindOf(text) ?? []));
  if (labels.length < MOSTLY * texts.size || kinds.size < 2) return false;
  // 青禾投资 and 城东店 have a sum each, or somebody to call. Beside labels stand values of several kinds.
  const form = beside && commonForm(beside);
  return !form || (form === 'number' && labels.some(speaksOfOtherNumbers));
}
