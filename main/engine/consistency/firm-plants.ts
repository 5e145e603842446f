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
const REACH = 10;

/** How far the name of a plant reaches behind the firm that ends at `end`. */
export function plantBehind(text: string, firm: string, end: number): number {
  return /(?:公司|集团)$/.test(firm) ? (PLANT.exec(text.slice(end, end + REACH))?.[0].length ?? 0) : 0;
}

function siteBehind(text: string, brand: string, end: number): number {
  const isBrand = /^[\u4e00-\u9fa5A-Za-z]{2,8}$/.test(brand) && !hasOrgSuffix(brand);
  return isBrand ? (SITE.exec(text.slice(end, end + REACH))?.[0].length ?? 0) : 0;
}

export function withPlants(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const starts = new Set(matches.map(({ position }) => position.start));
  return matches.map((match) => {
    const { type, original, position, meta } = match;
    // Its box in a picture would stay as it is.
    if (type !== 'org_name' || isForcedFinding(match) || meta?.visualTable) return match;
    const more = plantBehind(text, original, position.end) || siteBehind(text, original, position.end);
    if (more === 0 || !text.startsWith(original, position.start)) return match;
    const end = position.end + more;
    // 青州砺岚贸易有限公司告东山水泥厂: two parties
    for (let at = position.end; at < end; at++) if (starts.has(at)) return match;
    return { ...match, original: text.slice(position.start, end), position: { ...position, end } };
  });
}
