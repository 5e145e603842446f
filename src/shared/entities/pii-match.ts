import type { PageBox, Rect } from '../geometry/boxes.ts';
import type { PdfRegionEvidence } from '../pdf/canonical-sidecar.ts';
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

/** What the structure of a table says about a name that the model found in it. */
export interface StructuralEvidence {
  source?: string;
  label?: string;
  matchMode?: string;
  definedFullOrg?: string;
}

/** Whether boxes were found for every part of a text that was read from a picture. */
export interface SpanCoverage {
  complete: boolean;
  requiredFragments?: number;
  coveredFragments?: number;
  reason?: string;
}

/** What recognition read, and what the user says it is. */
export interface OcrTextCorrection {
  recognizedText: string;
  correctedText: string;
  /** The type before the first correction. */
  originalType: string;
  correctedType: string;
  source: 'manual-draw' | 'highlight-context-menu';
  /** ISO 8601; empty when unknown. */
  correctedAt: string;
}

// The notes on a finding are grouped by how far they go. Whoever adds one to a group that is saved has to name it in the
// list of that group too, or the list doesn't compile.

/** Go with every export and into every review file: `EXPORTED_META`. */
export interface ExportedMeta {
  // What it is
  /** The part of the document: "body", "table", "image_ocr" and the like. */
  region?: string;
  /** Of an organisation that goes by a short name here. */
  fullName?: string;
  /** The document itself says so. Only reviews of earlier versions hold this. */
  definedInDocument?: boolean;
  /** The type under which its pseudonym is numbered. */
  pseudonymBaseType?: string;
  /** Of an amount, when it is written apart from it. */
  unit?: string;
  evidence?: MatchEvidence;
  /** Only its box is masked: its text is a label, or stands in a picture. */
  no_text_replace?: boolean;
  /** Its text is the label of a region that the user drew. */
  manualRegionOnly?: boolean;

  // What the user did to it
  /** "occurrence": the decision holds for this place only. */
  reviewDecisionScope?: string;
  rangeAdjusted?: boolean;
  userAdjusted?: boolean;
  recognizedText?: string;
  /** Of findings that lie under an addition, and are masked by no other. */
  coveredTexts?: string[];
  ocrTextCorrection?: OcrTextCorrection;
  /** Whether its text is that of the page or was read from a picture. */
  textSource?: string;

  // Where it stands in a note or a picture of a Word file
  noteId?: number;
  noteOccurrenceIndex?: number;
  imagePath?: string;
  /** "manual_input" for what the user drew. */
  imageAnnotationSource?: string;
  imageDomId?: string;
  imageDomIndex?: number;
  imageWidth?: number;
  imageHeight?: number;
  imageBbox?: Rect;
  imageDisplayRatioBbox?: Rect;
  /** The `imageBbox` of reviews of earlier versions. */
  bboxOriginal?: Rect;

  // Where it stands on a page
  bbox?: PageBox;
  bboxes?: PageBox[];
  /** Of the boxes; without one they are measured as `PageBox` says. */
  bboxCoordinateSpace?: string;
  shape?: string;
  ocrImageWidth?: number;
  ocrImageHeight?: number;
  /** Added to the height at which the mask is drawn. */
  verticalOffset?: number;
}

/** Stay in the review files of all kinds of document: `KEPT_META`. */
export interface StoredMeta {
  /** The detector, when `source` names what a later step made of it. */
  detectionSource?: FindingSource;
  ruleTrace?: RuleTraceEntry[];
  /** The task was told to find this text, as by a capability pack. */
  forceDetected?: boolean;
  /** The review made it, where the text of another finding stands again. */
  syntheticOccurrence?: boolean;
  /** Its text no longer stands at its place. */
  invalidOccurrence?: boolean;
  /** Where the finding stood when it was first taken into review. */
  docxRecognitionOccurrenceKey?: string;
  orgPropagationContextGuard?: boolean;
  documentOccurrenceReconciled?: boolean;
  /** The pseudonym key of the full name that this text is short for. */
  canonicalKey?: string;
  definedFullOrg?: string;
  /** What a restore writes, when it isn't the text that was found. */
  restoreOriginal?: string;
  amountFuzzContextBefore?: string;
  amountFuzzContextAfter?: string;
  ocrLineIndex?: number;
  ocrOccurrenceIndex?: number;
  manualRegionId?: string;
}

/** Go with the export of PDF files and pictures, and into their review files: `PLACE_META`. */
export interface PlaceMeta {
  /** Only reviews of earlier versions hold boxes as they stood on the screen, with its scale. */
  __bboxUnits?: string;
  bboxViewportScale?: number;
  ocrCropWidthPts?: number;
  ocrCropHeightPts?: number;
  ocrTextStart?: number;
  ocrTextEnd?: number;
  /** "ok", "approximate" or "missing". */
  anchorStatus?: string;
  anchorReason?: string;
  ocrSpanCoverage?: SpanCoverage;
  /** Of an amount that was read from a region. */
  regionAmountEvidence?: PdfRegionEvidence;
}

/** Stay in the review files of PDF files and pictures: `PAGE_META`. */
export interface StoredPageMeta {
  // By which a later detection knows it again
  pdfSourceVersion?: string;
  pdfSourceOccurrenceId?: string;
  pdfSourceRole?: string;
  /** Only reviews of earlier versions hold this. */
  pdfUserReviewed?: boolean;
  manual?: boolean;
  forceDetectUnanchored?: boolean;
  forceDetectPatternKey?: string;

  // How sure its place is
  /** In the text: "exact", "normalized" or "bbox-only"; "invalid" in reviews of earlier versions. */
  textAnchorStatus?: string;
  /** How the box was obtained; the review page still locates "default" and "block-proportional" ones. */
  bboxSource?: 'default' | 'text-layer' | 'block-proportional' | 'line-refined' | 'block';
  ocrTightenedV4?: boolean;
  /** Its boxes before the user first dragged one, in page units. */
  movedFrom?: PageBox[];

  // An amount that was read from a region
  regionAmountBatchId?: string;
  regionAmountStatus?: string;
  /** Where its text stands; its mask may lie elsewhere. */
  regionAmountSourceBbox?: PageBox;
}

/** How an export writes it. The review decides that anew each time. */
interface ReplacementMeta {
  /** The token itself in requests of earlier versions. */
  pseudonym?: boolean | string;
  /** In a spreadsheet. */
  pseudonymToken?: string;
  /** How it is masked when that is not by a pseudonym. */
  mixedAction?: string;
  /** "star-fallback": a document with pseudonyms has none for it. */
  pseudonymCoverage?: string;
  subjectId?: string;
  identityPolicy?: string;
  amountTier?: string;
  amountTierFallback?: boolean;
  amountTierUnchanged?: boolean;
  pseudonymKey?: string;
  pseudonymKeySource?: string;
  /** Whether the review or the export chose the token. */
  pseudonymSource?: string;
  /** In the first finding: where several pseudonyms were written as one. */
  markdownRestoreGroups?: { token: string; original: string }[];
  pdfRegionCoordinatesUnresolved?: boolean;
  /** The rest of its text stood on a page that the user deleted. */
  isCutOff?: boolean;
}

/** What table detection knows of the cell. */
interface TableMeta {
  tableId?: number;
  rowIndex?: number;
  colIndex?: number;
  markdownTableCellId?: string;
  cellTextStart?: number;
  cellTextEnd?: number;
  /** In the text of the cell without its white space. */
  cellCompactStart?: number;
  columnLabel?: string;
  rowLabel?: string;
  parentRowLabel?: string;
  rowHeaderText?: string;
  colHeaderText?: string;
  /** What the labels say that the cell holds. */
  field?: string;
  columnProfile?: { type: string; hitCount: number; nonEmptyCount: number; ratio: number; colIndex: number };

  // Of an amount in a financial table
  tableContext?: string;
  rawValue?: string;
  normalizedValue?: string;
  evidenceScore?: number;
  semanticCategories?: string[];

  // Of what is spread over several cells
  /** The columns of a signature. */
  fragmentColumns?: number[];
  fragmentedBodyText?: string;
  /** Of an address: which part of how many. */
  continuationPart?: number;
  continuationParts?: number;

  // What speaks for it
  /** The text in which the name model read the cell. */
  contextId?: string;
  contextText?: string;
  ner?: NerVerdict;
  structuralEvidence?: StructuralEvidence;
  glossaryEvidence?: GlossaryEvidence;
  strictGlossaryDefinition?: boolean;
  definedAliases?: string[];
  /** All that found the same. */
  duplicateSources?: FindingSource[];

  // Tables and diagrams that are drawn on a page
  visualTable?: boolean;
  visualRelationDiagram?: boolean;
  heading?: string;
  structureConfidence?: number;
  tokenIds?: string[];
  tableCellBBox?: PageBox;
  visualTableBBox?: PageBox;
  visualTableBboxes?: PageBox[];
  /** Where the box comes from, when the finding itself comes from the text. */
  geometrySource?: FindingSource;
  /** "constrained": its boxes were cut at the borders of its cell. */
  tableBoundaryStatus?: string;

  // A value that is not what it seems: no finding, but a reason to drop one
  exclusion?: boolean;
  reason?: string;
  exclusionReason?: string;
}

/** What was seen in a picture: a seal, a signature, a face, a code. */
interface VisualMeta {
  method?: string;
  confidenceTier?: string;
  /** "QRCode" or "Barcode". */
  format?: string;
  sealColor?: string;
  sealShape?: string;
  sealSubclass?: string;
  atEdge?: boolean;
  colorRatio?: number;
  darkRatio?: number;
  suggestReview?: boolean;
}

/**
 * Where a finding comes from, where it lies and what it was made of. What is declared here itself ends with detection or
 * with the review at the latest, but for what review files hold in fields of their own: `source`, `sourceChain`,
 * `operationSource`, `normalizedText` and the review state.
 */
export interface PIIMatchMeta
  extends ExportedMeta,
    StoredMeta,
    PlaceMeta,
    StoredPageMeta,
    ReplacementMeta,
    TableMeta,
    VisualMeta {
  // Origin
  source?: FindingSource;
  /** The step of detection that found it, and the one that changed its text or type last. */
  foundBy?: string;
  changedBy?: string;
  operationSource?: string;
  ruleId?: string;
  pattern?: string;
  subtype?: string;
  /** The same name is of this type elsewhere in the document: somebody is called 阳光, and so is a firm. */
  alsoType?: string;
  label?: string;
  amountKind?: string;
  /** Nothing but its unit in the next cell tells that it is a sum. */
  hasUnitBeside?: boolean;
  accountType?: string;
  /** In a spreadsheet: the field of its cell, or its check digit, proves it. */
  excelFieldEvidence?: boolean;
  generalFallback?: boolean;
  /** The value goes on in the next line. */
  acrossLines?: boolean;
  wechatId?: string;
  timestamp?: string | number;

  // Location
  pageNumber?: number;
  coordinateSpace?: string;
  sourceTextSpace?: string;
  normalizedOriginal?: string;
  normalizedSpan?: TextSpan;
  canonicalSpan?: TextSpan;
  blockType?: 'table' | 'text';
  ocrCropBoxX?: number;
  ocrCropBoxY?: number;
  bboxMappingStatus?: string;
  /** Whether an estimated box has room for its text. */
  bboxCoverage?: { valid: boolean; ratio: number; textLength: number; estimatedCapacity: number };
  bboxRejectedReason?: string;
  bboxAnchorRecovered?: boolean;
  /** Read from a picture of a PDF page with text, whatever detector found it there. */
  transportSource?: string;
  contextBefore?: string;
  contextAfter?: string;
  textHash?: string;

  // Location in a Markdown file: in its source, and in the text that is searched
  markdownSourceStart?: number;
  markdownSourceEnd?: number;
  markdownScanStart?: number;
  markdownScanEnd?: number;
  markdownSourceExact?: boolean;

  // Lineage
  sourceChain?: SourceChainStep[];
  seedSource?: string;
  seedStart?: number;
  seedPageNumber?: number;
  seedTier?: string;
  seedSources?: string;
  seedTPCount?: number;
  isHeader?: boolean;
  isHighFrequency?: boolean;
  occurrenceCompletion?: boolean;
  replacesSpans?: OriginalSpan[];
  supersededBy?: OriginalSpan;
  matchMode?: string;
  boundaryNormalizedFrom?: string;
  boundaryNormalizedReason?: string;
  addressBoundaryExpanded?: boolean;
  crossLineSuffixCompleted?: boolean;
  orgFragmentMergedCount?: number;
  truncatedFrom?: string;
  variantFrom?: string;
  formattingNormalized?: boolean;
  formattingSeedSource?: string;
  formattingSubjectVariant?: boolean;
  formattingFieldBounds?: boolean;
  workspaceCorrectionId?: string;

  // Review
  reviewTypeAdded?: boolean;
  isUserAdded?: boolean;
  entityId?: string;
  normalized?: string;
  fileName?: string;
  sourceFile?: string;
  context?: string;

  // Debugging
  patternMatch?: string;
  reasoning?: string[];
}

/** One finding: the record that every detector, strategy and pipeline passes on, up to the page. */
export interface PIIMatch {
  /** An `EntityType` or a finer subtype of it. */
  type: string;
  /** Exactly the characters of the scanned text at `position`. */
  original: string;
  /** What takes its place. Detectors leave it to `withMasks`, since it depends on all that they have found together. */
  masked?: string;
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

export type MaskedMatch = PIIMatch & { masked: string };
