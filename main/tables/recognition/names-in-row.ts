// 晋煤二期 beside 山西晋城无烟煤矿业集团: a project named by a short form of the client in its row tells who the client is.
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { groupBy } from '#shared/group-by.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const LEGAL_FORM = /(?:股份|有限|责任|公司|集团|[（()）])+/g;
const SHORTEST_FIRM = 4;
/** 晋煤二期, 云阳钢铁项目（云钢） */
const SHORT_FORM =
  /(?<!\p{Script=Han})(\p{Script=Han}{2,4}?)(?=(?:第?[一二三四五六七八九十\d]{1,3}[期标]|项目|工程)?(?:$|[（()）]))/gu;
const LONGEST_CELL = 20;

/** Some of its characters in their order */
function isShortFormOf(short: string, firm: string): boolean {
  let at = -1;
  for (const character of short) {
    at = firm.indexOf(character, at + 1);
    if (at < 0) return false;
  }
  return short !== firm;
}

/** What `findings` leave readable of the short forms of a firm that stands in the same row. */
export function shortFormsInRows({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const bySpan = groupBy(findings, ({ position }) => spanAround(spans, position));
  const rows = groupBy(spans, ({ cellRef }) => rowOf(cellRef));
  return [...rows.values()].flatMap((row) => {
    const firms = row
      .flatMap((span) => bySpan.get(span) ?? [])
      .filter(({ type, original }) => type === 'org_name' && hasOrgSuffix(original))
      .map(({ original }) => original.replace(LEGAL_FORM, ''))
      .filter((firm) => firm.length >= SHORTEST_FIRM);
    if (firms.length === 0) return [];
    return row.flatMap((span) => {
      if (span.target !== 'value' || span.value.length > LONGEST_CELL) return [];
      const taken = bySpan.get(span) ?? [];
      return [...span.value.matchAll(SHORT_FORM)].flatMap(({ 1: original, index }): PIIMatch[] => {
        const position = { start: span.start + index, end: span.start + index + original.length };
        const isFree = !taken.some((match) => spansOverlap(match.position, position));
        const isShortForm =
          isFree &&
          !isDictionaryWord(original) &&
          !REGIONS.has(original) &&
          firms.some((firm) => isShortFormOf(original, firm));
        // What the row shows to be a firm is none of its products.
        const meta = { occurrenceCompletion: true };
        return isShortForm ? [tableMatch('org_name', original, position, meta)] : [];
      });
    });
  });
}
