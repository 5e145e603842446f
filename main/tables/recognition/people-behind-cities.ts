// 海州林晓舟 under 签名 says from where somebody comes, and the engine may take 海州 for his name.
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { CITY_NAMES } from '#shared/entities/region-names.ts';
import type { RecognitionChunk } from './recognition-chunks.ts';
import { isPersonsName } from './sheet-structure.ts';
import { tableMatch } from './table-match.ts';

const CITY_AND_PERSON = new RegExp(`^\\s*(?:${CITY_NAMES.join('|')})市?\\s?(\\p{Script=Han}{2,3})\\s*$`, 'u');

/** What `findings` leave readable. */
export function peopleBehindCities({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  return spans.flatMap(({ target, field, isUnderHeader, value, start }): PIIMatch[] => {
    const original =
      target === 'value' && field === '姓名' && isUnderHeader && CITY_AND_PERSON.exec(value)?.[1];
    if (!original || !isPersonsName(original) || isDictionaryWord(original)) return [];
    const from = start + value.lastIndexOf(original);
    const position = { start: from, end: from + original.length };
    const isFree = !findings.some((match) => spansOverlap(match.position, position));
    return isFree ? [tableMatch('name_cn', original, position)] : [];
  });
}
