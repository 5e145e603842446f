import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { maskAddressByRegion } from '../../src/shared/entities/masked-text.ts';
import type { PIIMatch } from '../../src/shared/entities/pii-match.ts';
import { completeDocumentEntityOccurrences } from '../entities/document-occurrences.ts';
import { FragmentRecomposer } from '../entities/fragment-recomposer.ts';
import { applyLawyerLetterPatterns } from '../entities/lawyer-letter-patterns.ts';
import { maskOrgNameStarContext } from '../entities/org-mask.ts';
import { throwIfTaskCancelled } from './cancellation.ts';
import type { DesensitizationEngine } from './desensitization-engine.ts';
import { isLegacyRuleMode } from './detection-mode.ts';
import type { DocumentType } from './document-type-router.ts';
import { splitMatchToGranular } from './granular-split.ts';
import { finalizeDetectedTextMatches } from './match-filters.ts';
import { finalizeOutputMatches } from './match-finalisation.ts';
import { buildMaterialRoute, type MaterialRoute } from './material-route.ts';
import { detectKinshipAndRoleNames, propagateNameConsistency } from './name-consistency.ts';
import type { NerProgressCallback } from './ner-direct.ts';
import { shouldApplyOfficialLetterPatterns } from './official-letter-gate.ts';
import { backfillGlossaryAbbreviations } from './org-abbreviations.ts';
import { propagateOrgConsistency } from './org-consistency.ts';
import { applyPrimaryPartyConsistency } from './party-consistency.ts';
import { pipelineService } from './pipeline-services.ts';
import { detectRouteOnly, type RouteAnswer } from './route-detection.ts';
import { detectDocumentType } from './split-document-type.ts';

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
  | 'applyHighConfidenceRescanToMainChain'
>;

interface ChainRun {
  engine: TextChainHost;
  text: string;
  fileName: string;
  /** As the router chose it. */
  documentType: DocumentType;
}

type Stage = (matches: PIIMatch[], run: ChainRun) => PIIMatch[];

/** What the model can't see in the default mode and the rules have to find without it. */
const LEGACY_COMPLETION: readonly Stage[] = [
  (matches, { text, documentType }) => applyPrimaryPartyConsistency(matches, text, documentType),
  (matches, { text, documentType }) => propagateOrgConsistency(matches, text, documentType),
  (matches, { text, documentType }) => backfillGlossaryAbbreviations(matches, text, documentType),
  (matches, { text }) => detectKinshipAndRoleNames(matches, text),
  (matches, { text }) => propagateNameConsistency(matches, text),
  (matches) => pipelineService('text').resolveOverlappingNameMatches(matches),
  (matches, { engine, text, documentType }) =>
    engine.applyHighConfidenceRescanToMainChain(text, matches, documentType),
];

/** From the strategy's matches to the finished findings of the whole text, in this order. */
const STAGES: readonly Stage[] = [
  (matches, { engine, text }) => engine.applyLearnedWhitelist(text, matches),
  inLegacyMode(readOfficialLetter),
  inLegacyMode(recomposeNames),
  (matches, { engine }) => engine.applyWorkspaceForceSkip(matches),
  ...LEGACY_COMPLETION.map(inLegacyMode),
  (matches, { text }) => pipelineService('text').applyAddressLabelAnchors(matches, text),
  (matches, { text, documentType }) =>
    propagateOrgConsistency(matches, text, documentType, { allowJudgment: true }),
  (matches, { text, documentType }) => finalizeDetectedTextMatches(matches, text, documentType),
  (matches, { text }) => completeDocumentEntityOccurrences(text, matches),
  (matches, { engine }) => engine.applyWorkspaceForceSkip(matches),
  (matches) => matches.map(withFinalMask),
];

const MATCHES_PER_TURN = 250;
const ADDRESS_TYPES: ReadonlySet<string> = new Set(['address', 'address_label', 'address_inline']);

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
    const found = STAGES.reduce((matches, stage) => stage(matches, run), recognized);
    const pieces = (await splitAll(found, text, cancelSignal)).map((match) => withOrigin(match, sourceKind));
    const distinct = pipelineService('text').resolveOverlappingNameMatches(pieces);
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

function inLegacyMode(stage: Stage): Stage {
  return (matches, run) => (isLegacyRuleMode() ? stage(matches, run) : matches);
}

function readOfficialLetter(matches: PIIMatch[], { text, fileName, documentType }: ChainRun): PIIMatch[] {
  if (documentType !== 'official_letter' || !shouldApplyOfficialLetterPatterns(text, fileName))
    return matches;
  return applyLawyerLetterPatterns(text, matches);
}

function recomposeNames(matches: PIIMatch[], { engine, text, documentType }: ChainRun): PIIMatch[] {
  if (documentType === 'other' || !engine.featureFlags.fragmentRecomposer) return matches;
  const debug = process.env.DEBUG_MASK === '1';
  try {
    const added = FragmentRecomposer(text, matches, {
      enabled: true,
      maxAdd: 150,
      requireContext: true,
      debug,
    });
    return [...matches, ...added];
  } catch {
    // It only adds to what was found: a text is worth more without it than no result at all.
    return matches;
  }
}

function withFinalMask(match: PIIMatch): PIIMatch {
  if (!match.original) return match;
  if (match.type === 'org_name') return { ...match, masked: maskOrgNameStarContext(match.original) };
  return ADDRESS_TYPES.has(match.type) ? { ...match, masked: maskAddressByRegion(match.original) } : match;
}

/** The one loop that grows with the number of findings: it lets other requests in between. */
async function splitAll(matches: PIIMatch[], text: string, cancelSignal?: AbortSignal): Promise<PIIMatch[]> {
  const documentType = detectDocumentType(text);
  const pieces: PIIMatch[] = [];
  for (const [index, match] of matches.entries()) {
    pieces.push(...splitMatchToGranular(match, text, documentType));
    if ((index + 1) % MATCHES_PER_TURN !== 0) continue;
    throwIfTaskCancelled(cancelSignal);
    await yieldToEventLoop();
  }
  return pieces;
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
