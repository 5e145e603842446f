// What a run keeps of each chunk, and when a later run may take it over.

import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { valueKey } from '#main/entities/user-rules/match-values.ts';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { fnv1aBase36 } from '#shared/fnv-hash.ts';
import {
  assertExcelRecognitionProgress,
  type CheckpointMatch,
  NUMBERS_PER_MATCH,
  type PackedMatches,
  type RecognitionCheckpointChunk,
} from '#shared/tables/recognition-progress.ts';
import { CORRECTION_SOURCE, RULE_SET_SOURCE } from '#shared/user-rules/forced-finding.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';

type StoredMatches = RecognitionCheckpointChunk['matches'];

const NO_SOURCE = -1;
/** Stands for the source of what a rule pack masks. */
const FORCED = 'forced';
const rounded = (share: number) => Math.round(Math.min(1, Math.max(0, share)) * 10_000) / 10_000;

/** @param isReusable Whether a later run may take them over. */
export function packFindings(
  { text }: RecognitionChunk,
  findings: readonly PIIMatch[],
  isReusable = true,
): PackedMatches {
  const names: string[] = [];
  const indexOf = (name: string) => (names.includes(name) ? names.indexOf(name) : names.push(name) - 1);
  const numbers = findings.flatMap((match) => {
    const { type, position, confidence, meta } = match;
    const source = isForcedFinding(match) ? FORCED : meta?.source;
    return [
      indexOf(type),
      position.start,
      position.end,
      rounded(confidence || 0),
      source ? indexOf(source.slice(0, 256)) : NO_SOURCE,
      isSureFinding(match) ? rounded(meta?.ner?.score ?? 0) : 0,
    ];
  });
  // The hash of no text.
  return { textHash: isReusable ? fnv1aBase36(text) : '', names, numbers };
}

export function unpackFindings({ text }: RecognitionChunk, { names, numbers }: PackedMatches): PIIMatch[] {
  const findings: PIIMatch[] = [];
  for (let at = 0; at < numbers.length; at += NUMBERS_PER_MATCH) {
    const [type, start, end, confidence, source, sureScore] = numbers.slice(at, at + NUMBERS_PER_MATCH);
    const original = text.slice(start, end);
    findings.push(
      findingOf({
        type: names[type],
        text: original,
        start,
        end,
        confidence,
        source: names[source],
        sureScore,
      }),
    );
  }
  return findings;
}

function findingOf({ type, text, start, end, confidence = 0, source, sureScore }: CheckpointMatch): PIIMatch {
  const meta = {
    ...(source === FORCED ? { forceDetected: true } : source && { source: source as FindingSource }),
    ...(sureScore && { ner: { type, score: sureScore } }),
  };
  return { type, original: text, position: { start, end }, confidence, meta };
}

/** By chunk. A record that is damaged, or of another input, offers nothing. */
export function offeredMatches(
  resume: unknown,
  fingerprint: string,
  rangeCount: number,
): Map<number, StoredMatches> {
  try {
    assertExcelRecognitionProgress(resume);
  } catch {
    return new Map();
  }
  const { checkpoint } = resume;
  if (checkpoint?.fingerprint !== fingerprint || checkpoint.chunks.length > rangeCount) return new Map();
  return new Map(checkpoint.chunks.map(({ index, matches }) => [index, matches]));
}

/**
 * Undefined when the chunk has to be read again.
 * @param learned The keys of the texts that other documents teach. One that has gone may have hidden a finding.
 */
export function reusableFindings(
  chunk: RecognitionChunk,
  offered: StoredMatches | undefined,
  enabledTypes: ReadonlySet<string>,
  learned: ReadonlySet<string>,
): PIIMatch[] | undefined {
  const isPacked = offered !== undefined && !Array.isArray(offered);
  if (!offered || (isPacked && offered.textHash !== fnv1aBase36(chunk.text))) return undefined;
  const findings = isPacked ? unpackFindings(chunk, offered) : offered.map(findingOf);
  const isUsable = ({ type, original, position, meta }: PIIMatch) =>
    (enabledTypes.has(type) || meta?.source === RULE_SET_SOURCE) &&
    (meta?.source !== CORRECTION_SOURCE || learned.has(valueKey(type, original))) &&
    original !== '' &&
    chunk.text.slice(position.start, position.end) === original &&
    spanAround(chunk.spans, position) !== undefined;
  return findings.length <= chunk.text.length && findings.every(isUsable) ? findings : undefined;
}
