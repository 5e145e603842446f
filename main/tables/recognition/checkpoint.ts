// What a run keeps of each chunk, and when a later run may take it over.
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  assertExcelRecognitionProgress,
  type RecognitionCheckpointChunk,
} from '#shared/tables/recognition-progress.ts';
import { RULE_SET_SOURCE } from '#shared/user-rules/forced-finding.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';

export type CheckpointMatch = RecognitionCheckpointChunk['matches'][number];

export function toCheckpointMatch(match: PIIMatch): CheckpointMatch {
  const { type, original: text, position, confidence, meta } = match;
  return {
    type,
    text,
    start: position.start,
    end: position.end,
    ...(Number.isFinite(confidence) && { confidence: Math.min(1, Math.max(0, confidence)) }),
    ...(meta?.source && { source: meta.source.slice(0, 256) }),
    ...(isSureFinding(match) && { sureScore: meta.ner?.score }),
  };
}

export function fromCheckpointMatch(match: CheckpointMatch): PIIMatch {
  const { type, text, start, end, confidence = 0, source, sureScore } = match;
  const meta = { ...(source && { source }), ...(sureScore && { ner: { type, score: sureScore } }) };
  return { type, original: text, masked: '', position: { start, end }, confidence, meta };
}

/** By chunk. A record that is damaged, or of another input, offers nothing. */
export function offeredMatches(
  resume: unknown,
  fingerprint: string,
  rangeCount: number,
): Map<number, CheckpointMatch[]> {
  try {
    assertExcelRecognitionProgress(resume);
  } catch {
    return new Map();
  }
  const { checkpoint } = resume;
  if (checkpoint?.fingerprint !== fingerprint || checkpoint.chunks.length > rangeCount) return new Map();
  return new Map(checkpoint.chunks.map(({ index, matches }) => [index, matches]));
}

export function isReusable(
  chunk: RecognitionChunk,
  matches: readonly CheckpointMatch[],
  enabledTypes: ReadonlySet<string>,
): boolean {
  return (
    matches.length <= chunk.text.length &&
    matches.every(
      (match) =>
        (enabledTypes.has(match.type) || match.source === RULE_SET_SOURCE) &&
        Number.isFinite(match.confidence) &&
        chunk.text.slice(match.start, match.end) === match.text &&
        spanAround(chunk.spans, match),
    )
  );
}
