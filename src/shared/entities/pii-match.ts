import type { PageBox } from '../geometry/boxes.ts';
import type { FindingSource } from './finding-source.ts';

/** A stretch of a text in UTF-16 code units, `end` exclusive. */
export interface TextSpan {
  start: number;
  end: number;
}

export interface OriginalSpan extends TextSpan {
  original: string;
}

/** Where a match stood at one step; only what was known then is present. */
export interface PositionSnapshot extends Partial<TextSpan> {
  pageNumber?: number;
  bbox?: PageBox;
  bboxes?: PageBox[];
}

/** One step in the making of a match. */
export interface SourceChainStep {
  phase?: string;
  source?: string;
  action?: string;
  reason?: string;
  positionSnapshot?: PositionSnapshot;
}

export interface MatchEvidence {
  previewText?: string;
  contextPreview?: string;
  pageNumber?: number;
  bboxCount?: number;
  seedTPCount?: number;
  seedSources?: string[];
  [fact: string]: unknown;
}

/** The rule-set entry that forced or confirmed a match. */
export interface RuleTraceEntry {
  ruleId?: string;
  rulesetId?: string;
  source?: string;
  action?: string;
  matchMode?: string;
}

interface NerVerdict {
  version?: string;
  supported?: boolean;
  type?: string;
  score?: number;
  /** The text introduces somebody of this name, so that it is one although the lists know it as a word. */
  introduced?: boolean;
}

/** Evidence that a glossary or definition clause defines an organisation. */
export interface GlossaryEvidence {
  definedFullOrg?: string;
  confirmedByNer?: boolean;
  confirmedByDefinition?: boolean;
  strictDefinition?: boolean;
  confirmationText?: string;
  confirmationScore?: number;
  confirmationSource?: string;
}

/**
 * Where a match comes from, where it lies and what it was made of. Table detection and the review screen
 * add fields of their own, which travel with the match untouched.
 */
export interface PIIMatchMeta {
  // Origin
  source?: FindingSource;
  detectionSource?: FindingSource;
  operationSource?: string;
  manual?: boolean;
  ruleId?: string;
  pattern?: string;
  subtype?: string;
  label?: string;
  amountKind?: string;
  accountType?: string;
  /** In a spreadsheet: the field of its cell, or its check digit, proves it. */
  excelFieldEvidence?: boolean;
  generalFallback?: boolean;
  /** The value goes on in the next line. */
  acrossLines?: boolean;
  wechatId?: string;
  timestamp?: string | number;

  // Location
  region?: string;
  pageNumber?: number;
  bbox?: PageBox;
  bboxes?: PageBox[];
  coordinateSpace?: string;
  sourceTextSpace?: string;
  normalizedOriginal?: string;
  normalizedSpan?: TextSpan;
  canonicalSpan?: TextSpan;
  anchorStatus?: string;
  anchorReason?: string;
  /** How the box was obtained; the review page still locates "default" and "block-proportional" ones. */
  bboxSource?: 'default' | 'text-layer' | 'block-proportional' | 'line-refined' | 'block';
  blockType?: 'table' | 'text';
  pdfSourceVersion?: string;
  pdfSourceOccurrenceId?: string;
  pdfSourceRole?: string;
  ocrImageWidth?: number;
  ocrImageHeight?: number;
  ocrTextStart?: number;
  ocrTextEnd?: number;
  ocrCropBoxX?: number;
  ocrCropBoxY?: number;
  ocrCropWidthPts?: number;
  ocrCropHeightPts?: number;
  visualTable?: boolean;
  tableCellBBox?: PageBox;
  visualTableBBox?: PageBox;
  visualTableBboxes?: PageBox[];
  verticalOffset?: number;

  // Lineage
  sourceChain?: SourceChainStep[];
  evidence?: MatchEvidence;
  seedSource?: string;
  seedStart?: number;
  seedPageNumber?: number;
  seedTier?: string;
  seedSources?: string;
  seedTPCount?: number;
  isHeader?: boolean;
  isHighFrequency?: boolean;
  occurrenceCompletion?: boolean;
  documentOccurrenceReconciled?: boolean;
  replacesSpans?: OriginalSpan[];
  supersededBy?: OriginalSpan;
  orgPropagationContextGuard?: boolean;
  matchMode?: string;
  boundaryNormalizedFrom?: string;
  boundaryNormalizedReason?: string;
  truncatedFrom?: string;
  variantFrom?: string;
  formattingNormalized?: boolean;
  formattingSeedSource?: string;
  formattingSubjectVariant?: boolean;
  formattingFieldBounds?: boolean;
  ner?: NerVerdict;
  glossaryEvidence?: GlossaryEvidence;
  definedFullOrg?: string;
  definedInDocument?: boolean;
  fullName?: string;
  ruleTrace?: RuleTraceEntry[];
  workspaceCorrectionId?: string;
  /** The task was told to find this text, as by a capability pack. */
  forceDetected?: boolean;
  forceDetectUnanchored?: boolean;
  forceDetectPatternKey?: string;

  // Review
  isUserAdded?: boolean;
  userAdjusted?: boolean;
  rangeAdjusted?: boolean;
  syntheticOccurrence?: boolean;
  entityId?: string;
  normalized?: string;
  fileName?: string;
  sourceFile?: string;
  context?: string;

  // Debugging
  patternMatch?: string;
  reasoning?: string[];

  [field: string]: unknown;
}

/** One finding: the record that every detector, strategy and pipeline passes on, up to the page. */
export interface PIIMatch {
  /** An `EntityType` or a finer subtype of it. */
  type: string;
  /** Exactly the characters of the scanned text at `position`. */
  original: string;
  masked: string;
  position: TextSpan;
  /** 0 to 1; forced matches have 1. */
  confidence: number;
  context?: string;
  /** Counted from 1. */
  pageNumber?: number;
  bbox?: PageBox;
  bboxes?: PageBox[];
  meta: PIIMatchMeta;

  // Records forced by a rule set repeat their text, offsets and source at the top level.
  text?: string;
  start?: number;
  end?: number;
  source?: string;
}
