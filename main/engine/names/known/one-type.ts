// 阳光 is a firm at three places and somebody at the fourth: of one name the surest finding says whose it is, or it would get two
// pseudonyms. It keeps the other type beside that, since the user may look for people and not for firms.

import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isModelMatch } from '../matches.ts';

const NAMES: ReadonlySet<string> = new Set(['name_cn', 'org_name']);

export function withOneType(matches: PIIMatch[]): PIIMatch[] {
  const surest = new Map<string, PIIMatch>();
  const isBoth = new Set<string>();
  for (const match of matches) {
    if (!NAMES.has(match.type)) continue;
    const known = surest.get(match.original);
    if (known && known.type !== match.type) isBoth.add(match.original);
    if (!known || match.confidence > known.confidence) surest.set(match.original, match);
  }
  return matches.map((match) => {
    if (!NAMES.has(match.type) || !isBoth.has(match.original)) return match;
    const isOpen = isModelMatch(match) && !isSureFinding(match) && !isForcedFinding(match);
    const type = isOpen ? surest.get(match.original)!.type : match.type;
    const alsoType = type === 'name_cn' ? 'org_name' : 'name_cn';
    return { ...match, type, meta: { ...match.meta, alsoType } };
  });
}
