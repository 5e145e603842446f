// 青州砺岚机床有限公司配件制造厂: a registered name ends with its legal form, and the plant behind it says as well where somebody works.
// 砺岚好茶代理网: with the rest of its name anybody finds a site whose brand alone was found.

import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

/** But not 公司办厂 nor 公司的砖厂 */
const PLANT =
  /^(?![的与和及向在由为将已诉欠租]|承[租包]|收[购取到])[\u4e00-\u9fa5]{1,7}(?<![建租办开进出入到离工])厂(?=$|[^\u4e00-\u9fa5]|[的位在等和与及])/;
const SITE =
  /^[\u4e00-\u9fa5]{0,2}(?:代理|招商|加盟|招聘|人才|商机|资讯|采购|批发|交易|团购|旅游|家居|建材|健康|教育|文学|汽车|房产|特产|食品)网(?![络站址页上点格购约课红店民友])/;
/** 青岚大学⟧潮汐与泥沙重点实验室, but neither 大学国家重点实验室, 大学拥有两个重点实验室 nor 大学申报国家重点实验室 */
const LABORATORY =
  /^(?!(?:国家|教育部|科技部|[省市部校院])级?重点)(?:(?![的了个]|以及|[拥现建设共]有|建[设成立]|[组筹共]建|获[批得]|申[报请]|依托|参观|决定)[\u4e00-\u9fa5]){4,20}?重点(?:学科)?实验室/;
const REACH = 10;
const LONGEST_LABORATORY = 28;
/** 校友部联络⟧办⟦李青禾: between an office and somebody who works there only its own last character can stand. */
const OFFICE = /^[办处科局室]$/;

/** How far the name of a plant reaches behind the firm that ends at `end`. */
export function plantBehind(text: string, firm: string, end: number): number {
  return /(?:公司|集团)$/.test(firm) ? (PLANT.exec(text.slice(end, end + REACH))?.[0].length ?? 0) : 0;
}

function laboratoryBehind(text: string, school: string, end: number): number {
  const isSchool = /(?:大学|学院|研究[院所])$/.test(school);
  return isSchool ? (LABORATORY.exec(text.slice(end, end + LONGEST_LABORATORY))?.[0].length ?? 0) : 0;
}

function siteBehind(text: string, brand: string, end: number): number {
  const isBrand = /^[\u4e00-\u9fa5A-Za-z]{2,8}$/.test(brand) && !hasOrgSuffix(brand);
  return isBrand ? (SITE.exec(text.slice(end, end + REACH))?.[0].length ?? 0) : 0;
}

export function withPlants(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const starts = new Set(matches.map(({ position }) => position.start));
  const people = new Set(matches.flatMap(({ type, position }) => (type === 'name_cn' ? position.start : [])));
  const officeBehind = (name: string, end: number) =>
    people.has(end + 1) && OFFICE.test(text.charAt(end)) && !hasOrgSuffix(name) ? 1 : 0;
  return matches.map((match) => {
    const { type, original, position, meta } = match;
    // Its box in a picture would stay as it is.
    if (type !== 'org_name' || isForcedFinding(match) || meta?.visualTable) return match;
    const more =
      plantBehind(text, original, position.end) ||
      siteBehind(text, original, position.end) ||
      laboratoryBehind(text, original, position.end) ||
      officeBehind(original, position.end);
    if (more === 0 || !text.startsWith(original, position.start)) return match;
    const end = position.end + more;
    // 青州砺岚贸易有限公司告东山水泥厂: two parties
    for (let at = position.end; at < end; at++) if (starts.has(at)) return match;
    return { ...match, original: text.slice(position.start, end), position: { ...position, end } };
  });
}
