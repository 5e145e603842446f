import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { createSpanCover } from '../matches/span-cover.ts';
import { findFileNumbers } from './file-numbers.ts';
import { findCourts, findLawFirms } from './firms-and-courts.ts';
import { toMatch } from './letter-finding.ts';
import { findLawyerNames, findOfficialNames, findPartyNames } from './letter-names.ts';
import { findOfficialOrganisations } from './official-organisations.ts';

const FAMILIES = [
  findFileNumbers,
  findLawFirms,
  findCourts,
  findLawyerNames,
  findPartyNames,
  findOfficialNames,
  findOfficialOrganisations,
];

/** 青禾路执字〔2023〕5号 was taken for an address. */
const FILE_NUMBER_IN_ADDRESS =
  /律字第|律函字第|晋存律|粤深律|公通字|公刑立|刑立|民初|行初|行赔|执|调|案号|文号|文件号|字[〔【(（]?20\d\d[〕】)）]?\d{1,6}号/;

/** Of overlapping matches the more confident one stays; on a tie the one that begins first. */
function mergeByConfidence(matches: readonly PIIMatch[]): PIIMatch[] {
  const merged: PIIMatch[] = [];
  // Starts only grow, so a match that ended before one start can't overlap a later one.
  let open = 0;
  for (const match of [...matches].sort((a, b) => a.position.start - b.position.start)) {
    while (open < merged.length && merged[open].position.end <= match.position.start) open += 1;
    const overlapped = merged[open];
    if (!overlapped) merged.push(match);
    else if (match.confidence > overlapped.confidence) merged[open] = match;
  }
  return merged;
}

/** Finds what lawyer letters and official documents name in ways of their own, and merges it with what is known. */
export function applyLawyerLetterPatterns(text: string, existing: readonly PIIMatch[] = []): PIIMatch[] {
  const findings = FAMILIES.flatMap((find) => find(text)).map((finding) => toMatch(text, finding));
  const found = createSpanCover(text.length);
  for (const { position } of findings) found.add(position);
  const kept = existing.filter(
    ({ type, original, position }) =>
      type !== 'address' || !found.touches(position) || !FILE_NUMBER_IN_ADDRESS.test(withoutSpace(original)),
  );
  return mergeByConfidence([...kept, ...findings]);
}
