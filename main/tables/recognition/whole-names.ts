// Of 手工皮具定制（吴先生）, amy_lin<amy_lin@nordhaven.com> and hangzhou yun lan technology Co.,LTD the engine sees a part only, and the
// rest tells as much.
import { isNoValue } from '#main/entities/fields/field-values.ts';
import { isDepartment } from '#main/entities/organisations/departments.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { NAME_FIELDS } from './header-fields.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { isPersonsName } from './sheet-structure.ts';
import { tableMatch } from './table-match.ts';

/** A shop by whoever answers for it; but 三楼住户（吴先生） says what he is. */
const SHOP_OF_PERSON =
  /^\s*([\p{L}\d·&-]{3,20}[^\s人方户长员者属友])\s*[（(]\p{Script=Han}{1,3}(?:先生|女士|小姐|太太|老板)[）)]\s*$/u;
const SHOWN_BEFORE_MAIL = /([A-Za-z][\w.-]{2,30})["”]?\s*[<＜]\s*\1@/gi;
/** 青禾大学林晓舟课题组, but not 新材料课题组 */
const LEADS_GROUP =
  /(?<=大学|学院|医院|研究[院所]|实验室)(\p{Script=Han}{2,4}?)(?:教授|老师|博士)?(?:课题组|科研团队)/u;
/** 云舟智能控制重点实验室, but not 省级重点实验室 */
const LABORATORY = /^\s*((?!国家|[省市校院部]|企业)\p{Script=Han}{4,30}重点实验室)\s*$/u;
const LATIN_FIRM =
  /^\s*([A-Za-z][A-Za-z&'.,()（）\s-]{2,80}[\s.,](?:Co\.?\s?[,，]?\s?Ltd|Pte\.? Ltd|LLC|GmbH)\.?)\s*$/i;

export function wholeNamesIn({ target, field, isUnderHeader, value, start }: RecognitionSpan): PIIMatch[] {
  if (target !== 'value') return [];
  const found = (type: string, original: string, at: number): PIIMatch =>
    tableMatch(type, original, { start: start + at, end: start + at + original.length });
  const shop = isUnderHeader && NAME_FIELDS.includes(field) && SHOP_OF_PERSON.exec(value)?.[1];
  if (shop && !isNoValue(shop) && !isDepartment(shop)) return [found('org_name', shop, value.indexOf(shop))];
  const firm = (LATIN_FIRM.exec(value) ?? LABORATORY.exec(value))?.[1];
  if (firm) return [found('org_name', firm, value.indexOf(firm))];
  const leader = LEADS_GROUP.exec(value);
  if (leader && isPersonsName(leader[1])) return [found('name_cn', leader[1], leader.index)];
  if (!value.includes('@')) return [];
  return [...value.matchAll(SHOWN_BEFORE_MAIL)].map(({ 1: name, index }) => found('name_cn', name, index));
}
