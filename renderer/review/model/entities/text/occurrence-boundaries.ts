// Whether a place at which a finding's text stands is an occurrence of that finding, or a piece of something else.

import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';

const CODE_LIKE_ENTITY_TYPES: ReadonlySet<string> = new Set([
  'id_card',
  'phone',
  'mobile',
  'hotline_400_800',
  'bank_card',
  'bank_account',
  'email',
  'website_url',
  'uscc',
  'wechat_id',
  'securities_account',
  'cert_no',
  'patent_no',
  'filing_no',
  'plate_cn',
]);

const CODE_CHARACTER = /[\w@-]/;
/** "/page", ".cn": the address goes on. */
const ADDRESS_GOES_ON = /[./?=#%+]/;
const ADDRESS_BEGAN = /[./]/;

/** "1," before "200" */
const FIGURE_BEFORE = /\d[.,，]?$/;
/** ".5" or " %" after "200" */
const FIGURE_AFTER = /^(?:[.,，]?\d|\s*[%％])/;
const CURRENCY_WITHIN = /[元圆圓块角分￥¥$€£]|人民币|港币/;
/** "金额：" */
const CURRENCY_BEFORE =
  /(?:人民币|金额|价款|费用|总价|单价|合计|报酬|租金|保证金|赔偿金|[￥¥$€£])\s*[：:]?\s*$/;
const CURRENCY_AFTER = /^\s*(?:万元|亿元|元|美元|人民币)/;
const CUE_REACH = 18;

/** "《某某公司股权转让协议》" names a party; "《某某银行法》" doesn't. */
const AGREEMENT_TITLE = /(?:协议|合同|契约|备忘录|意向书|章程|约定)$/;
const TITLE_REACH = 500;
const BOILERPLATE = /示范文本|使用说明|表格格式|醒目位置|购物活动|服务窗口|邮政编码/;
const BOILERPLATE_REACH = 36;

function isAmountOccurrence(text: string, start: number, end: number, entityText: string): boolean {
  const before = text.slice(Math.max(0, start - CUE_REACH), start);
  const after = text.slice(end, end + CUE_REACH);
  if (FIGURE_BEFORE.test(before) || FIGURE_AFTER.test(after)) return false;
  return (
    CURRENCY_WITHIN.test(removeEntityTextSpaces(entityText)) ||
    CURRENCY_BEFORE.test(before) ||
    CURRENCY_AFTER.test(after)
  );
}

/** A bracket that is never closed opens no title: it would hide every name in the rest of the document. */
function titleAround(text: string, start: number, end: number): string | undefined {
  const before = text.slice(Math.max(0, start - TITLE_REACH), start + 1);
  const opening = before.lastIndexOf('《');
  if (opening <= before.lastIndexOf('》')) return undefined;
  const titleStart = start + 2 - before.length + opening;
  const rest = text.slice(titleStart, titleStart + TITLE_REACH);
  const closing = rest.indexOf('》', end - titleStart);
  return closing < 0 ? undefined : rest.slice(0, closing).trim();
}

function isOrganisationOccurrence(text: string, start: number, end: number): boolean {
  const title = titleAround(text, start, end);
  if (title !== undefined && !AGREEMENT_TITLE.test(title)) return false;
  return !BOILERPLATE.test(text.slice(Math.max(0, start - BOILERPLATE_REACH), end + BOILERPLATE_REACH));
}

export function isValidTypedOccurrenceContext(
  text: string,
  start: number,
  end: number,
  type: string,
  entityText: string,
): boolean {
  const folded = normalizeEntityType(type);
  if (folded === 'contract_amount') return isAmountOccurrence(text, start, end, entityText);
  if (folded === 'org_name') return isOrganisationOccurrence(text, start, end);
  if (!CODE_LIKE_ENTITY_TYPES.has(folded)) return true;
  const before = text.charAt(start - 1);
  const after = text.charAt(end);
  if (CODE_CHARACTER.test(before + after)) return false;
  const isAddress = folded === 'email' || folded === 'website_url';
  return !isAddress || !(ADDRESS_GOES_ON.test(after) || ADDRESS_BEGAN.test(before));
}
