// 阳光 is a firm at three places and somebody at the fourth: of one name the surest finding says whose it is, or it would get two
// pseudonyms.

import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isModelMatch } from '../matches.ts';

const NAMES: ReadonlySet<string> = new Set(['name_cn', 'org_name']);

export function withOneType(matches: PIIMatch[]): PIIMatch[] {
  const surest = new Map<string, PIIMatch>();
  for (const match of matches) {
    const known = surest.get(match.original);
    if (NAMES.has(match.type) && (!known || match.confidence > known.confidence))
      surest.set(match.original, match);
  }
  return matches.map((match) => {
    const type = NAMES.has(match.type) ? surest.get(match.original)!.type : match.type;
    const isOpen = isModelMatch(match) && !isSureFinding(match) && !isForcedFinding(match);
    return type === match.type || !isOpen ? match : { ...match, type };
  });
}
