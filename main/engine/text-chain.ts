import { doInTurns } from '#main/base/long-work.ts';
import { documentOccurrenceWork } from '#main/entities/document-occurrences.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { detectKinshipAndRoleNames, propagateNameConsistency } from './consistency/name-consistency.ts';
import { backfillGlossaryAbbreviations } from './consistency/org-abbreviations.ts';
import { propagateOrgConsistency } from './consistency/org-consistency.ts';
import { applyPrimaryPartyConsistency } from './consistency/party-consistency.ts';
import { isLegacyRuleMode } from './detection-mode.ts';
import { applyAddressLabelAnchors } from './finishing/address-anchors.ts';
import { finalizeDetectedTextMatches } from './finishing/match-filters.ts';
import { finalizeOutputMatches } from './finishing/match-finalisation.ts';
import { resolveOverlappingNameMatches } from './finishing/overlapping-names.ts';
import type { NerProgressCallback } from './ner/ner-direct.ts';
import type { TextRecognitionCore } from './recognition-core.ts';
import { mainChainRescanWork } from './rescan/seed-rescan.ts';
import { buildMaterialRoute, type MaterialRoute } from './routing/material-route.ts';
import {
  maskFinally,
  readOfficialLetter,
  recomposeNames,
  runStages,
  type Stage,
  type StageEngine,
  type StageRun,
  splitMatches,
} from './stages.ts';

export interface TextDetectionOptions {
  /** The type that the user chose. */
  overrideDocType?: DocumentType;
  hint?: string;
  cancelSignal?: AbortSignal;
  /** "markdown" for the scan text of a Markdown file. */
  sourceKind?: string;
  onProgress?: NerProgressCallback;
}

export interface TextDetectionResult {
  fileName: string;
  fileType: string;
  success: true;
  matches: PIIMatch[];
  originalText: string;
  route: MaterialRoute;
  processingTime: number;
}

export interface TextChainHost extends StageEngine {
  readonly textRecognitionCore: TextRecognitionCore;
  whenReady(): Promise<void>;
}

/** What the model can't see in the default mode and the rules have to find without it. */
const LEGACY_COMPLETION: readonly Stage[] = [
  (matches, { text, documentType }) => applyPrimaryPartyConsistency(matches, text, documentType),
  (matches, { text, documentType }) => propagateOrgConsistency(matches, text, documentType),
  (matches, { text, documentType }) => backfillGlossaryAbbreviations(matches, text, documentType),
  (matches, { text }) => detectKinshipAndRoleNames(matches, text),
  (matches, { text }) => propagateNameConsistency(matches, text),
  (matches) => resolveOverlappingNameMatches(matches),
  (matches, { engine, text, documentType }) =>
    mainChainRescanWork(text, matches, documentType, (list) => engine.applyWorkspaceForceSkip(list)),
];

/** From the strategy's matches to the finished findings of the whole text, in this order. */
const STAGES: readonly Stage[] = [
  (matches, { engine, text }) => engine.applyLearnedWhitelist(text, matches),
  readOfficialLetter,
  recomposeNames,
  (matches, { engine }) => engine.applyWorkspaceForceSkip(matches),
  ...LEGACY_COMPLETION.map(inLegacyMode),
  (matches, { text }) => applyAddressLabelAnchors(matches, text),
  (matches, { text, documentType }) =>
    propagateOrgConsistency(matches, text, documentType, { allowJudgment: true }),
  (matches, { text, documentType }) => finalizeDetectedTextMatches(matches, text, documentType),
  (matches, { text }) => documentOccurrenceWork(text, matches),
  (matches, { engine }) => engine.applyWorkspaceForceSkip(matches),
  maskFinally,
  splitMatches,
];

/** Turns one plain text into the findings of a task. */
export class TextCorePipeline {
  readonly #engine: TextChainHost;

  constructor(engine: TextChainHost) {
    this.#engine = engine;
  }

  async processTextInput(
    text: string,
    fileName: string,
    options: TextDetectionOptions = {},
  ): Promise<TextDetectionResult> {
    const engine = this.#engine;
    const { overrideDocType, hint, cancelSignal, sourceKind, onProgress } = options;
    await engine.whenReady();
    const startedAt = Date.now();
    const { detection, matches: recognized } = await engine.textRecognitionCore.recognize({
      text,
      fileName,
      overrideDocType,
      routeHint: hint,
      cancelSignal,
      onProgress,
    });
    const run: StageRun = { engine, text, fileName, documentType: detection.type };
    const found = await doInTurns(runStages(STAGES, recognized, run), () =>
      throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT),
    );
    const distinct = resolveOverlappingNameMatches(found.map((match) => withOrigin(match, sourceKind)));
    return {
      fileName,
      fileType: sourceKind || 'text',
      success: true,
      matches: finalizeOutputMatches(finalizeDetectedTextMatches(distinct, text, detection.type)),
      originalText: text,
      route: buildMaterialRoute(detection, { fileName, overrideDocType }),
      processingTime: Date.now() - startedAt,
    };
  }
}

function inLegacyMode(stage: Stage): Stage {
  return (matches, run) => (isLegacyRuleMode() ? stage(matches, run) : matches);
}

function withOrigin(match: PIIMatch, sourceKind: string | undefined): PIIMatch {
  const { meta } = match;
  return {
    ...match,
    meta: {
      ...meta,
      region: meta?.region || 'body',
      source: meta?.source || sourceKind || 'text',
      ...(sourceKind === 'markdown' && { coordinateSpace: 'markdown_source' }),
    },
  };
}
