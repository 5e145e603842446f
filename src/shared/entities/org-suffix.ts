// Whether a text ends like the full name of an organisation.
import { normalizeEntityIdentityText } from './identity-text.ts';

// 甲科技有限公司, 甲投资中心(有限合伙): longer endings need no entry of their own when a shorter one ends them.
const ORG_SUFFIX =
  /(?:公司|有限合伙|合伙企业|人民政府|人民法院|人民检察院|律师事务所|法律服务所|会计师事务所|税务师事务所|仲裁委|委员会|管理局|公安局|司法局|分局|派出所|公证处|交易所|商会|联合会|协会|中心|研究院|研究所|医院|大学|学院|学校|银行|支行|分行|信用社|集团)(?:\([^()]{1,12}\))?$/;
const QUOTES_AROUND = /^["'“”‘’「『]+|["'“”‘’」』]+$/g;
const SHORTEST_NAME = 4;
/** 深圳市云帆智联科技有限公司 is the name that a register holds; 工商银行 is only what everybody calls it. */
const SHORTEST_REGISTERED = 7;

/** A name as names are compared, without the quotation marks around it. */
export function unquotedName(text: string): string {
  return normalizeEntityIdentityText(text).replace(QUOTES_AROUND, '');
}

export function hasOrgSuffix(text: string): boolean {
  const name = unquotedName(text);
  return name.length >= SHORTEST_NAME && ORG_SUFFIX.test(name);
}

export function isRegisteredName(text: string): boolean {
  return text.length >= SHORTEST_REGISTERED && hasOrgSuffix(text);
}
