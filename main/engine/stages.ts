import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import type { DetectionMode } from './detection-mode.ts';
import type { NameSearch } from './name-search.ts';

/** What the task decides about its findings. */
export interface StageEngine {
  readonly detectionMode: DetectionMode;
  readonly nameSearch: NameSearch;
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

/** One step from the first findings of a text to its finished ones. Its name goes into what it finds or changes. */
export type Stage<Run = StageRun> = (matches: PIIMatch[], run: Run) => PIIMatch[] | LongWork<PIIMatch[]>;

/** Steps in their order, each under the name by which a finding tells of it. */
export type Stages<Run = StageRun> = Readonly<Record<string, Stage<Run>>>;

export type StageListener = (stage: string, before: readonly PIIMatch[], after: readonly PIIMatch[]) => void;

let listener: StageListener | undefined;

/** Hears what each step makes of the findings, for whoever asks why a word is masked. */
export function listenToStages(heard: StageListener | undefined): void {
  listener = heard;
}

/** For the steps before the first stage. */
export function tellOfStage(
  stage: string,
  before: readonly PIIMatch[],
  after: readonly PIIMatch[],
): PIIMatch[] {
  const named = withOrigins(stage, before, after);
  listener?.(stage, before, named);
  return named;
}

const placeOf = ({ type, original, position }: PIIMatch): string =>
  `${type} ${position?.start} ${position?.end} ${original}`;

/** What is new since the last stage says who has found it, and what was changed who changed it. */
export function withOrigins(
  stage: string,
  before: readonly PIIMatch[],
  after: readonly PIIMatch[],
): PIIMatch[] {
  const known = new Set(before);
  let places: ReadonlySet<string> | undefined;
  return after.map((match) => {
    if (known.has(match)) return match;
    places ??= new Set(before.map(placeOf));
    if (match.meta?.foundBy && (known.size === 0 || places.has(placeOf(match)))) return match;
    const origin = match.meta?.foundBy ? { changedBy: stage } : { foundBy: stage };
    return { ...match, meta: { ...match.meta, ...origin } };
  });
}

export function* runStages<Run>(
  stages: readonly Stage<Run>[],
  recognized: PIIMatch[],
  run: Run,
): LongWork<PIIMatch[]> {
  let matches = recognized;
  for (const stage of stages) {
    const next = stage(matches, run);
    const after = Array.isArray(next) ? next : yield* next;
    // A stage without a name only runs others.
    matches = stage.name && after !== matches ? tellOfStage(stage.name, matches, after) : after;
    yield;
  }
  return matches;
}
