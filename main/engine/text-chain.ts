import { doInTurns } from '#main/base/long-work.ts';
import { documentOccurrenceWork } from '#main/entities/document-occurrences.ts';
import type { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import { pipelineService } from '#main/pipelines/pipeline-services.ts';
import { detectRouteOnly, type RouteAnswer } from '#main/pipelines/route-detection.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { throwIfTaskCancelled } from './cancellation.ts';
import { detectKinshipAndRoleNames, propagateNameConsistency } from './consistency/name-consistency.ts';
import { backfillGlossaryAbbreviations } from './consistency/org-abbreviations.ts';
import { propagateOrgConsistency } from './consistency/org-consistency.ts';
import { applyPrimaryPartyConsistency } from './consistency/party-consistency.ts';
import { isLegacyRuleMode } from './detection-mode.ts';
import { finalizeDetectedTextMatches } from './finishing/match-filters.ts';
import { finalizeOutputMatches } from './finishing/match-finalisation.ts';
import type { NerProgressCallback } from './ner/ner-direct.ts';
import { mainChainRescanWork } from './rescan/seed-rescan.ts';
import type { DocumentType } from './routing/document-type-router.ts';
import { buildMaterialRoute, type MaterialRoute } from './routing/material-route.ts';
import {
  maskFinally,
  readOfficialLetter,
  recomposeNames,
  runStages,
  type Stage,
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

export type TextChainHost = Pick<
  DesensitizationEngine,
  | 'whenReady'
  | 'router'
  | 'pdfClassifier'
  | 'textRecognitionCore'
  | 'featureFlags'
  | 'applyLearnedWhitelist'
  | 'applyWorkspaceForceSkip'
>;

interface ChainRun extends StageRun {
  engine: TextChainHost;
}

/** What the model can't see in the default mode and the rules have to find without it. */
const LEGACY_COMPLETION: readonly Stage<ChainRun>[] = [
  (matches, { text, documentType }) => applyPrimaryPartyConsistency(matches, text, documentType),
  (matches, { text, documentType }) => propagateOrgConsistency(matches, text, documentType),
  (matches, { text, documentType }) => backfillGlossaryAbbreviations(matches, text, documentType),
  (matches, { text }) => detectKinshipAndRoleNames(matches, text),
  (matches, { text }) => propagateNameConsistency(matches, text),
  (matches) => pipelineService('text').resolveOverlappingNameMatches(matches),
  (matches, { engine, text, documentType }) =>
    mainChainRescanWork(text, matches, documentType, (list) => engine.applyWorkspaceForceSkip(list)),
];

/** From the strategy's matches to the finished findings of the whole text, in this order. */
const STAGES: readonly Stage<ChainRun>[] = [
  (matches, { engine, text }) => engine.applyLearnedWhitelist(text, matches),
  readOfficialLetter,
  recomposeNames,
  (matches, { engine }) => engine.applyWorkspaceForceSkip(matches),
  ...LEGACY_COMPLETION.map(inLegacyMode),
  (matches, { text }) => pipelineService('text').applyAddressLabelAnchors(matches, text),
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
    const run: ChainRun = { engine, text, fileName, documentType: detection.type };
    const found = await doInTurns(runStages(STAGES, recognized, run), () =>
      throwIfTaskCancelled(cancelSignal),
    );
    const distinct = pipelineService('text').resolveOverlappingNameMatches(
      found.map((match) => withOrigin(match, sourceKind)),
    );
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

  detectRouteOnly(
    bytes: Uint8Array,
    fileName: string,
    options: Pick<TextDetectionOptions, 'overrideDocType'> = {},
  ): Promise<RouteAnswer> {
    return detectRouteOnly(this.#engine, bytes, fileName, options.overrideDocType);
  }
}

function inLegacyMode(stage: Stage<ChainRun>): Stage<ChainRun> {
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
