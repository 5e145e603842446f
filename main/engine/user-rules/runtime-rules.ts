import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isPartlyShown, maskMainChainEntity } from '../finishing/match-masks.ts';
import { findEveryOccurrence } from '../text/literal-occurrences.ts';
import { SpanIndex } from '../text/span-index.ts';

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

// The blanks that a user's text or an OCR result has between 北 京 and a text layer hasn't
const GAPS = [
  /([\u2e80-\u9fff])\s+([\u2e80-\u9fff])/g,
  /(\d)\s+([\u2e80-\u9fff])/g,
  /([\u2e80-\u9fff])\s+(\d)/g,
];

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
    const skipped = text.trim();
    if (!type || !skipped) return;
    const texts = this.#forceSkip.get(type);
    if (texts) texts.add(skipped);
    else this.#forceSkip.set(type, new Set([skipped]));
  }

  /** Adds every occurrence of the texts to be masked that no match of the same type covers. */
  addForceDetected(text: string, matches: PIIMatch[]): PIIMatch[] {
    if (!text || this.#forceDetect.size === 0) return matches;
    const variantsByType = [...this.#forceDetect].map(
      ([type, patterns]) => [type, [...new Set(patterns.flatMap(spellings))]] as const,
    );
    const occurrences = findEveryOccurrence(
      text,
      variantsByType.flatMap(([, variants]) => variants),
    );
    const forced = new Set<string>();
    const added: PIIMatch[] = [];
    for (const [type, variants] of variantsByType) {
      const taken = new SpanIndex();
      for (const match of matches) if (match.type === type) taken.add(match.position, match.position);
      for (const variant of variants) {
        for (const span of occurrences.get(variant) ?? []) {
          forced.add(placeOf(type, span));
          if (taken.overlaps(span)) continue;
          taken.add(span, span);
          added.push(forcedMatch(type, variant, span));
        }
      }
    }
    // A detector that found the same place may not be believed later on.
    const known = matches.map((match) =>
      forced.has(placeOf(match.type, match.position))
        ? { ...match, meta: { ...match.meta, forceDetected: true } }
        : match,
    );
    return [...known, ...added];
  }

  dropForceSkipped(matches: PIIMatch[]): PIIMatch[] {
    if (this.#forceSkip.size === 0) return matches;
    return matches.filter(({ type, original }) => !this.#forceSkip.get(type)?.has(original.trim()));
  }
}

/** The text as it was given, then with other parentheses, then the same without its blanks. */
function spellings(pattern: string): string[] {
  const compact = GAPS.reduce((text, gap) => text.replace(gap, '$1$2'), pattern);
  return [pattern, compact].flatMap((text) => [
    text,
    text.replaceAll('(', '（').replaceAll(')', '）'),
    text.replaceAll('（', '(').replaceAll('）', ')'),
  ]);
}

function placeOf(type: string, { start, end }: TextSpan): string {
  return `${type}:${start}:${end}`;
}

function forcedMatch(type: string, original: string, { start, end }: PIIMatch['position']): PIIMatch {
  return {
    type,
    original,
    masked: isPartlyShown(type) ? maskMainChainEntity(type, original) : '****',
    position: { start, end },
    confidence: 0.99,
    meta: { forceDetected: true },
  };
}
