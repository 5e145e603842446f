import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { contains, MatchList } from '../matches/match-list.ts';

/** Where the findings of some types stand, while texts that must be masked are put among them. */
export class ForcedPlaces {
  readonly #lists = new Map<string, MatchList>();
  readonly #replaced = new Set<PIIMatch>();

  constructor(matches: readonly PIIMatch[], types: Iterable<string>, textLength: number) {
    for (const type of types) this.#lists.set(normalizeRuleEntityType(type), new MatchList(textLength));
    for (const match of matches) this.#listOf(match.type)?.addMatch(match);
  }

  #listOf(type: string): MatchList | undefined {
    return this.#lists.get(normalizeRuleEntityType(type));
  }

  /**
   * Answers the finding that masks the whole place already, or the span for a new one. That one takes the place of what
   * was found of the text before: behind 公司 the rest of a name would stay readable.
   */
  claim(type: string, span: TextSpan): { holder?: PIIMatch; span: TextSpan } {
    const list = this.#listOf(type);
    const around = list?.overlapping(span) ?? [];
    const holder = around.find(({ position }) => contains(position, span));
    if (holder) return { holder, span };
    for (const part of around) {
      list?.remove(part);
      this.#replaced.add(part);
    }
    const start = Math.min(span.start, ...around.map(({ position }) => position.start));
    const end = Math.max(span.end, ...around.map(({ position }) => position.end));
    return { span: { start, end } };
  }

  add(match: PIIMatch): void {
    this.#listOf(match.type)?.addMatch(match);
  }

  isReplaced(match: PIIMatch): boolean {
    return this.#replaced.has(match);
  }
}
