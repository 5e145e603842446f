// 青州砺岚机床有限公司配件制造厂: a registered name ends with its legal form, and the plant behind it says as well where somebody works.

import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

/** But not 公司办厂 nor 公司的砖厂 */
const PLANT =
  /^(?![的与和及向在由为将已诉欠租]|承[租包]|收[购取到])[\u4e00-\u9fa5]{1,7}(?<![建租办开进出入到离工])厂(?=$|[^\u4e00-\u9fa5]|[的位在等和与及])/;
const REACH = 10;

/** How far the name of a plant reaches behind the firm that ends at `end`. */
export function plantBehind(text: string, firm: string, end: number): number {
  return /(?:公司|集团)$/.test(firm) ? (PLANT.exec(text.slice(end, end + REACH))?.[0].length ?? 0) : 0;
}

export function withPlants(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const starts = new Set(matches.map(({ position }) => position.start));
  return matches.map((match) => {
    const { type, original, position, meta } = match;
    // Its box in a picture would stay as it is.
    if (type !== 'org_name' || isForcedFinding(match) || meta?.visualTable) return match;
    const more = plantBehind(text, original, position.end);
    if (more === 0 || !text.startsWith(original, position.start)) return match;
    const end = position.end + more;
    // 青州砺岚贸易有限公司告东山水泥厂: two parties
    for (let at = position.end; at < end; at++) if (starts.has(at)) return match;
    return { ...match, original: text.slice(position.start, end), position: { ...position, end } };
  });
}
