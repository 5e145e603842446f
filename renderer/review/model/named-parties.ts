// Whom a document may name as a party, in whatever form. Roles and pseudonyms need a declaration without any doubt; here a
// doubt only costs that a name is masked.

import { isContractParty, isSideInCourt, PARTY_ROLE_TERMS } from './pseudonyms/parties/role-terms.ts';

const MORE_PARTIES = `贷款人 贷款方 借款方 出借方 担保人 担保方 采购人 采购方 采购单位 供应商 供货方 供方 需方 招标人 投标人 中标人 发包单位
  承包单位 委托单位 受托单位 转让人 转让方 受让人 受让方 出让人 出让方 质权人 出质人 保险人 投保人 被保险人 赔偿义务机关 戊方`;
const PARTIES = [
  ...PARTY_ROLE_TERMS.filter((term) => isSideInCourt(term) || isContractParty(term)),
  ...MORE_PARTIES.split(/\s+/),
];
const BLANK = '[ \\t\\u00a0\\u3000]';
const PARTY = `(?:${PARTIES.map((term) => [...term].join(`${BLANK}{0,4}`)).join('|')})[一二三四五六七八九十\\d]{0,2}`;
const REMARK = '[（(][^（）()\\n]{1,20}[）)]';
/** 甲　方（采购人）：, 被告一：, 用人单位（甲方）： */
const DECLARED = new RegExp(
  `(?:${PARTY}(?:${BLANK}{0,4}${REMARK}){0,2}|[人方位构关][（(]${PARTY}[）)])${BLANK}{0,4}[：:][_ \\t\\u00a0\\u3000]{0,20}(?=(?<names>[^：:，,。；;\\n]{2,200}))`,
  'g',
);
/** 被告甲市公安局，住所地甲市… */
const DESCRIBED = new RegExp(
  `(?<=(?:^|[\\n。；;])${BLANK}{0,8})${PARTY}(?:${REMARK})?${BLANK}{0,2}(?<names>[^：:，,。；;、\\s]{4,40})[，,]${BLANK}?(?:住所|地址|法定代表人|负责人|统一社会信用代码)`,
  'g',
);
const REMARKS = new RegExp(REMARK, 'g');
/** 甲市人民医院乙方：, where the blanks between them are gone */
const NEXT_LABEL = new RegExp(`(?:${PARTY}|${PARTY_ROLE_TERMS.join('|')}|开户行|住所地?|地址|电话)$`);

/** Of 张三、甲市人民医院 each name on its own. */
export function namedParties(text: string): string[] {
  const lists = [DECLARED, DESCRIBED].flatMap((form) =>
    Array.from(text.matchAll(form), ({ groups }) => groups!.names!),
  );
  return lists.flatMap((names) =>
    names
      .replace(REMARKS, '')
      .replace(NEXT_LABEL, '')
      .split(/ {2}|[\t\u3000]/, 1)[0]
      .split('、')
      .map((name) => name.trim().split(/[\s_]/, 1)[0]),
  );
}
