// 房建 under 项目类型 is nobody. What the engine has marked elsewhere only because it stood there is nobody either; and 云雀 under
// 商品名称 is no firm in "云雀_红色" under 规格.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';
import { mayBeNameAmongGoods } from './goods-columns.ts';
import { isSilent, NOTHING } from './header-fields.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';

const NAMES = ['name_cn', 'org_name'];
/** The sources of what was found by its likeness to another finding. */
const COPIES = [
  'formatting_consistency_variant',
  'org_consistency_propagation',
  'document_entity_consistency',
] as const;
/** A single cell may have somebody's name in the wrong column. */
const FEWEST_CELLS = 3;

/** Of the findings of a chunk, those that its columns have left. */
export function withoutCopies(
  { spans }: RecognitionChunk,
  findings: readonly PIIMatch[],
  possible: readonly PIIMatch[],
): PIIMatch[] {
  const kept = new Set(possible);
  const refused = new Map<string, number>();
  for (const match of findings) {
    if (kept.has(match) || !NAMES.includes(match.type)) continue;
    const span = spanAround(spans, match.position);
    if (span?.field === NOTHING && span.isUnderHeader && span.value.trim() === match.original.trim())
      refused.set(match.original, (refused.get(match.original) ?? 0) + 1);
  }
  const isCopy = ({ meta }: PIIMatch) => isOneOf(meta?.source, COPIES);
  const seen = new Set(possible.filter((match) => !isCopy(match)).map(({ original }) => original));
  let goods: ReadonlySet<string> | undefined;
  const isOfGoods = (match: PIIMatch) => {
    // What other cells have shown to be a name is one here too.
    if (!match.meta?.ner || match.meta.occurrenceCompletion || mayBeNameAmongGoods(match)) return false;
    if (!isSilent(spanAround(spans, match.position)?.field)) return false;
    goods ??= new Set(spans.flatMap(({ isGoods, value }) => (isGoods ? value.trim() : [])));
    return goods.has(match.original.trim());
  };
  return possible.filter((match) => {
    if (!NAMES.includes(match.type) || isWantedByUser(match)) return true;
    const isRefused = isCopy(match) && (refused.get(match.original) ?? 0) >= FEWEST_CELLS;
    return !(isRefused && !seen.has(match.original)) && !isOfGoods(match);
  });
}
