import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import type { DetectionMode } from './detection-mode.ts';

/** What the task decides about its findings. */
export interface StageEngine {
  readonly detectionMode: DetectionMode;
  applyLearnedWhitelist(text: string, matches: PIIMatch[]): PIIMatch[];
  applyWorkspaceForceSkip(matches: PIIMatch[]): PIIMatch[];
}

export interface StageRun {
  engine: StageEngine;
  text: string;
  fileName: string;
  /** As the router chose it. */
  documentType: DocumentType;
  /** The text of a spreadsheet. */
  isTable?: boolean;
  /** Where pages begin in the text. */
  pageStarts?: readonly number[];
  /** Whether a span stays inside one paragraph or table cell. */
  canPropagateSpan?: (start: number, end: number) => boolean;
}

/** One step from the first findings of a text to its finished ones. */
export type Stage<Run = StageRun> = (matches: PIIMatch[], run: Run) => PIIMatch[] | LongWork<PIIMatch[]>;

export function* runStages<Run>(
  stages: readonly Stage<Run>[],
  recognized: PIIMatch[],
  run: Run,
): LongWork<PIIMatch[]> {
  let matches = recognized;
  for (const stage of stages) {
    const next = stage(matches, run);
    matches = Array.isArray(next) ? next : yield* next;
    yield;
  }
  return matches;
}
