import { isPlausibleNameToken } from '#main/engine/validators/person-name.ts';
import { literalPattern } from '#main/entities/word-matching.ts';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const CONTEXT_LENGTH = 20;
/** A name that only follows a label, with nothing to end it, is a little less certain. */
const OPEN_END_PENALTY = 0.02;
/** Two names that start no further apart than this are the same one. */
const SAME_NAME_DISTANCE = 2;

export interface LabeledNameOptions {
  type: string;
  confidence: number;
  source: FindingSource;
}

interface StrategyName {
  name: string;
  nameStart: number;
  options: LabeledNameOptions;
  confidenceDelta?: number;
}

function makeStrategyNameMatch(
  text: string,
  { name, nameStart, options, confidenceDelta = 0 }: StrategyName,
): PIIMatch {
  const end = nameStart + name.length;
  return {
    type: options.type,
    original: name,
    position: { start: nameStart, end },
    confidence: options.confidence + confidenceDelta,
    context: text.slice(Math.max(0, nameStart - CONTEXT_LENGTH), end + CONTEXT_LENGTH),
    meta: { source: options.source },
  };
}

export function isNearStart(starts: ReadonlySet<number>, start: number): boolean {
  for (let place = start - SAME_NAME_DISTANCE; place <= start + SAME_NAME_DISTANCE; place += 1) {
    if (starts.has(place)) return true;
  }
  return false;
}

/** Names that stand right behind one of the labels. */
export function findLabeledNames(
  text: string,
  labels: readonly string[],
  options: LabeledNameOptions,
): PIIMatch[] {
  const found: PIIMatch[] = [];
  const starts = new Set<number>();
  const add = (match: RegExpExecArray, confidenceDelta?: number) => {
    const name = match[1];
    const nameStart = match.index + match[0].indexOf(name);
    const isKnown = confidenceDelta !== undefined && isNearStart(starts, nameStart);
    if (isKnown || !isPlausibleNameToken(name)) return;
    starts.add(nameStart);
    found.push(makeStrategyNameMatch(text, { name, nameStart, options, confidenceDelta }));
  };
  for (const label of labels.map(literalPattern)) {
    // 签发人：李明，
    const closed = new RegExp(`${label}[：:、]?([\\u4e00-\\u9fa5]{2,4})(?:[，,。\\s、）)]|$)`, 'g');
    // 签发人: 李明二〇二四年
    const open = new RegExp(`${label}\\s*[：:]\\s*([\\u4e00-\\u9fa5]{2,4})`, 'g');
    for (const match of text.matchAll(closed)) add(match);
    for (const match of text.matchAll(open)) add(match, -OPEN_END_PENALTY);
  }
  return found;
}
