import { ForcedPlaces } from '#main/entities/user-rules/forced-places.ts';
import { findRuleTexts } from '#main/entities/user-rules/rule-text-search.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';

/**
 * In this vocabulary "whitelist" means: always mask this text. "blacklist" is still sent by older callers and
 * stores nothing.
 */
export interface RuntimeRuleUpdate {
  entityType?: string;
  pattern?: string;
  ruleType?: string;
}

export interface RuntimeRuleAnswer {
  success: boolean;
  added: boolean;
  whitelistApplied: number;
  deprecated?: boolean;
  error?: string;
}

/** The texts that a task always masks or never masks, whatever the detectors say. Rules are only added. */
export class RuntimeRules {
  readonly #forceDetect = new Map<string, string[]>();
  readonly #forceSkip = new Map<string, Set<string>>();

  update({ entityType, pattern, ruleType }: RuntimeRuleUpdate): RuntimeRuleAnswer {
    if (ruleType === 'blacklist') {
      return { success: true, added: false, whitelistApplied: 0, deprecated: true };
    }
    const type = String(entityType ?? '').trim();
    const text = String(pattern ?? '').trim();
    if (!type || !text) {
      return { success: false, added: false, whitelistApplied: 0, error: '缺少 entityType 或 pattern' };
    }
    const patterns = this.#forceDetect.get(type);
    if (patterns) patterns.push(text);
    else this.#forceDetect.set(type, [text]);
    return { success: true, added: true, whitelistApplied: 1 };
  }

  registerForceSkip(entityType: string, text: string): void {
    const type = entityType.trim();
    const skipped = normalizeRuleMatchText(text);
    if (!type || !skipped) return;
    const texts = this.#forceSkip.get(type);
    if (texts) texts.add(skipped);
    else this.#forceSkip.set(type, new Set([skipped]));
  }

  /** Adds every occurrence of the texts to be masked that no match of the same type covers as a whole. */
  addForceDetected(text: string, matches: PIIMatch[]): PIIMatch[] {
    if (!text || this.#forceDetect.size === 0) return matches;
    const occurrences = findRuleTexts(text, [...this.#forceDetect.values()].flat());
    const places = new ForcedPlaces(matches, this.#forceDetect.keys(), text.length);
    const confirmed = new Set<PIIMatch>();
    const added: PIIMatch[] = [];
    for (const [type, patterns] of this.#forceDetect) {
      for (const span of [...new Set(patterns)].flatMap((pattern) => occurrences.get(pattern) ?? [])) {
        const { holder, span: place } = places.claim(type, span);
        if (!holder) {
          const match = forcedMatch(type, text.slice(place.start, place.end), place);
          places.add(match);
          added.push(match);
        } else if (isSamePlace(holder.position, span)) confirmed.add(holder);
      }
    }
    return [...matches, ...added]
      .filter((match) => !places.isReplaced(match))
      .map((match) =>
        // A detector that found the same place may not be believed later on.
        confirmed.has(match) ? { ...match, meta: { ...match.meta, forceDetected: true } } : match,
      );
  }

  /** What must be masked is never left out. */
  dropForceSkipped(matches: PIIMatch[]): PIIMatch[] {
    if (this.#forceSkip.size === 0) return matches;
    return matches.filter(
      ({ type, original, meta }) =>
        meta?.forceDetected || !this.#forceSkip.get(type)?.has(normalizeRuleMatchText(original)),
    );
  }
}

function isSamePlace(a: TextSpan, b: TextSpan): boolean {
  return a.start === b.start && a.end === b.end;
}

function forcedMatch(type: string, original: string, { start, end }: PIIMatch['position']): PIIMatch {
  return {
    type,
    original,
    position: { start, end },
    confidence: 0.99,
    meta: { forceDetected: true },
  };
}
