/*
 * Takes one text from recognition to a finished result. The engine's recognition core first yields
 * a detection of the document type and raw matches; the stage list of the engine's current mode
 * then works on those matches with one shared run record. What the stages leave is tagged with its
 * origin, rid of overlapping names, cleaned up and finalised, in that order. A cancelled signal
 * ends the call with an error, not with partial findings.
 */
import { doInTurns } from '#main/base/long-work.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  anchorAddresses,
  cleanUp,
  inOrder,
  readOfficialLetter,
  type StagesOfModes,
  splitMatches,
  spreadOrganisations,
} from './detection-order.ts';
import { finalizeOutputMatches } from './finishing/match-finalisation.ts';
import { resolveOverlappingNameMatches } from './names/dropped/overlapping-names.ts';
import type { NerProgressCallback } from './ner/ner-direct.ts';
import type { TextRecognitionCore } from './recognition-core.ts';
import { buildMaterialRoute, type MaterialRoute } from './routing/material-route.ts';
import { COMPLETE_NAMES, recomposeNames } from './rule-mode/rule-mode.ts';
import { runStages, type StageEngine, type StageRun } from './stages.ts';

export interface TextDetectionOptions {
  /** The type that the user chose. */
  overrideDocType?: DocumentType;
  cancelSignal?: AbortSignal;
  /** For the scan text of a Markdown file. */
  sourceKind?: 'markdown';
  /** For the text of a spreadsheet. */
  isTable?: boolean;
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

/**
 * Shared by both modes, so a stage added here runs in each of them.
 */
const FINISH = [splitMatches];
/**
 * Looked up by the engine's detection mode. Only rule mode has pattern stages, and it completes
 * names before addresses are anchored and organisations spread.
 */
const STAGES: StagesOfModes = {
  model: inOrder({ agreement: [anchorAddresses, spreadOrganisations], finish: FINISH }),
  rules: inOrder({
    patterns: [readOfficialLetter, recomposeNames],
    agreement: [...COMPLETE_NAMES, anchorAddresses, spreadOrganisations],
    finish: FINISH,
  }),
};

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
    const { overrideDocType, cancelSignal, sourceKind, isTable, onProgress } = options;
    // Awaited before the clock starts, so waiting for the engine doesn't count as processing time.
    await engine.whenReady();
    const startedAt = Date.now();
    const { detection, matches: recognized } = await engine.textRecognitionCore.recognize({
      text,
      fileName,
      overrideDocType,
      isTable,
      cancelSignal,
      onProgress,
    });
    const run: StageRun = { engine, text, fileName, documentType: detection.type, isTable };
    // Recognition gets the signal itself; for the stages this callback throws once the signal is
    // aborted.
    const found = await doInTurns(runStages(STAGES[engine.detectionMode], recognized, run), () =>
      throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT),
    );
    const distinct = resolveOverlappingNameMatches(found.map((match) => withOrigin(match, sourceKind)));
    return {
      fileName,
      fileType: sourceKind || 'text',
      success: true,
      matches: finalizeOutputMatches(cleanUp(distinct, run)),
      originalText: text,
      route: buildMaterialRoute(detection, { fileName, overrideDocType }),
      processingTime: Date.now() - startedAt,
    };
  }
}

/**
 * Copies the match and fills in only what is missing. Without meta, a Markdown match gets region
 * "body", source "markdown" and the coordinate space "markdown_source"; for other texts a
 * coordinate space already present stays.
 */
function withOrigin(match: PIIMatch, sourceKind: 'markdown' | undefined): PIIMatch {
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
