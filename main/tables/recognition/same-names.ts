// Whoever is masked in one column must not stand beside it again: a team Yunlan of the firm Yunlan, and in turn 高峰 | 常青, 常青 | 高峰.
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const NAME_TYPES = ['name_cn', 'org_name'];
/** A longer text is a remark, and AI no name. */
const NAME = /^(?=.*(?:\p{Script=Han}{2}|\p{L}{3})).{2,8}$/u;

export class SameNames {
  /** People who fill a cell, in the run so far. */
  readonly #people = new Set<string>();
  /** Clients and suppliers: 星空 is a word as well, and the whole cell of another list means the firm. */
  readonly #firms = new Set<string>();

  /** Cells that `findings` leave readable, though what they hold is masked as a whole cell elsewhere. */
  missedIn({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const found = new Set(findings.map(({ position }) => spanAround(spans, position)));
    const inRows = new Map<string, PIIMatch>();
    for (const match of findings) {
      const span = spanAround(spans, match.position);
      const name = match.original.trim();
      if (!span?.isUnderHeader || !NAME_TYPES.includes(match.type) || name !== span.value.trim()) continue;
      if (NAME.test(name)) inRows.set(`${rowOf(span.cellRef)}:${name}`, match);
      if (match.type === 'name_cn' && isPlausibleShortName(name)) this.#people.add(name);
      if (match.type === 'org_name' && span.field === '机构名称' && NAME.test(name)) this.#firms.add(name);
    }
    return spans.flatMap((span): PIIMatch[] => {
      if (span.target !== 'value' || !span.isUnderHeader || found.has(span)) return [];
      const original = span.value.trim();
      const type =
        inRows.get(`${rowOf(span.cellRef)}:${original}`)?.type ??
        (!span.field && this.#people.has(original) ? 'name_cn' : undefined) ??
        (!span.field && this.#firms.has(original) ? 'org_name' : undefined);
      if (!type) return [];
      const start = span.start + span.value.indexOf(original);
      const position = { start, end: start + original.length };
      return [tableMatch(type, original, position)];
    });
  }
}
