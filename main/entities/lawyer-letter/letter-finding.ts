import type { PIIMatch, PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';
import { createSpanCover } from '../matches/span-cover.ts';

export interface LetterFinding extends TextSpan {
  type: 'case_number' | 'org_name' | 'name_cn';
  /** Which pattern found it. */
  pattern: string;
  confidence: number;
  meta?: PIIMatchMeta;
}

export function toMatch(text: string, finding: LetterFinding): PIIMatch {
  const { type, start, end, pattern, confidence, meta } = finding;
  return {
    type,
    original: text.slice(start, end),
    position: { start, end },
    confidence,
    meta: { source: 'lawyer_letter_pattern', pattern, ...meta },
  };
}

/** The findings that overlap none made before them. */
export function addApart(
  text: string,
  earlier: LetterFinding[],
  later: readonly LetterFinding[],
): LetterFinding[] {
  const taken = createSpanCover(text.length);
  for (const finding of earlier) taken.add(finding);
  const result = [...earlier];
  for (const finding of later) {
    if (taken.touches(finding)) continue;
    taken.add(finding);
    result.push(finding);
  }
  return result;
}

export function nameFinding(pattern: string, confidence: number, start: number, name: string): LetterFinding {
  return { type: 'name_cn', pattern, confidence, start, end: start + name.length };
}

const PARTY_ROLE =
  '(?:信息|案件|当事人)?(?:原告|被告|上诉人|被上诉人|申请人|被申请人|答辩人|申诉人|被申诉人)';
export const BARE_PARTY_ROLE = new RegExp(`^${PARTY_ROLE}$`);
/** 案件原告张明 */
export const PARTY_ROLE_AND_NAME = new RegExp(`^${PARTY_ROLE}([一-龥]{2,3})$`);
