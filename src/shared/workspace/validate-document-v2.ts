import {
  demand,
  demandNumber,
  demandNumbers,
  demandText,
  demandTexts,
  isAbsentOr,
  isAbsentOrOneOf,
  isBoolean,
  isList,
  isListOf,
  isText,
} from '../demand.ts';
import type { MarkdownSourceSidecar } from '../markdown/source-sidecar.ts';
import { EXPORT_MODES } from '../profiles/desensitization-profile.ts';
import { assertExcelRecognitionProgress } from '../tables/recognition-progress.ts';
import { excelSourceFormat, isExcelInput } from '../tables/table-format.ts';
import { type Fields, isOneOf, isRecord } from '../unknown-values.ts';
import { validateOccurrenceAnchorV2 } from './anchors.ts';
import { MARKDOWN_EXTENSIONS, markdownExtensionOf, TABLE_OUTPUT_FORMATS } from './documents.ts';
import { CSV_DELIMITERS, EXCEL_ACTIONS, EXCEL_TARGETS } from './drafts.ts';
import { isIssuedPseudonyms } from './pseudonyms.ts';
import { validatePdfOcrProgress } from './validate-progress.ts';

/** A document whose outline is checked. */
interface Outline {
  id: string;
  fileName: string;
  sourceEntry: string;
  detection: Fields;
  review: Fields;
  exportState: Fields;
}

type SidecarOutline = Pick<MarkdownSourceSidecar, 'originalExtension' | 'sourceLength' | 'blockers'>;

/** Adds the document's id to `ids`. */
export function validateDocumentV2(document: unknown, ids: Set<string>): void {
  demand(isRecord(document), 'Workspace v2 document must be an object');
  const id = demandText(document, 'id');
  demand(!ids.has(id), `Workspace v2 contains duplicate document id: ${id}`);
  ids.add(id);
  const [fileName, sourceEntry] = demandTexts(document, 'fileName', 'sourceEntry');
  const { fileKind, detection, review, exportState } = document;
  demand(
    isOneOf(fileKind, ['docx', 'pdf', 'image', 'markdown', 'excel']),
    'Workspace v2 document kind is invalid',
  );
  demand(
    isRecord(detection) && isList(detection.entities) && isList(detection.bboxes),
    'Workspace v2 detection snapshot is invalid',
  );
  demand(
    isAbsentOr(detection.searchedTypes, (types) => isListOf(types, isText)),
    'Workspace v2 searched types are invalid',
  );
  demand(
    isAbsentOr(detection.missingRulePacks, (packs) => isListOf(packs, isText)),
    'Workspace v2 missing rule packs are invalid',
  );
  if (detection.pdfOcrProgress !== undefined) validatePdfOcrProgress(detection.pdfOcrProgress);
  for (const entity of detection.entities) {
    demand(isRecord(entity), 'Workspace v2 detection entity is invalid');
    validateOccurrenceAnchorV2(entity.anchor);
  }
  demand(isRecord(review) && isRecord(exportState), 'Workspace v2 review/export state is invalid');
  demand(
    isAbsentOr(exportState.issuedPseudonyms, isIssuedPseudonyms),
    'Workspace v2 issued pseudonyms are invalid',
  );
  demand(
    isAbsentOr(exportState.keptReadable, (places) => isListOf(places, isText)),
    'Workspace v2 readable places are invalid',
  );
  const outline = { id, fileName, sourceEntry, detection, review, exportState };
  if (fileKind === 'markdown') checkMarkdownDocument(outline);
  else if (fileKind === 'excel') checkExcelDocument(outline);
  else
    demand(
      review.kind === fileKind && exportState.kind === fileKind,
      'Workspace v2 document review/export kind mismatch',
    );
}

function validateMarkdownSourceSidecar(sidecar: unknown): asserts sidecar is MarkdownSourceSidecar {
  demand(
    isRecord(sidecar) && sidecar.schemaId === 'markdown-source' && sidecar.schemaVersion === 1,
    'Markdown source sidecar is missing or unsupported',
  );
  demand(
    sidecar.offsetEncoding === 'utf16-code-unit' && sidecar.encoding === 'utf8',
    'Markdown source sidecar encoding is invalid',
  );
  demandTexts(sidecar, 'sourceSha256', 'scanTextSha256');
  const sourceLength = demandNumber(sidecar, 'sourceLength');
  const { regions, sourceMap, syntaxContainers, blockers } = sidecar;
  demand(
    isList(sourceMap) && [regions, syntaxContainers, blockers].every(isList),
    'Markdown source sidecar collections are invalid',
  );
  for (const segment of sourceMap) {
    demand(isRecord(segment), 'Markdown source map segment is invalid');
    const offsets = demandNumbers(segment, 'scanStart', 'scanEnd', 'sourceStart', 'sourceEnd');
    demand(liesInSource(offsets, sourceLength), 'Markdown source map range is invalid');
  }
}

function liesInSource([scanStart, scanEnd, start, end]: number[], sourceLength: number): boolean {
  return scanStart >= 0 && scanStart < scanEnd && start >= 0 && start < end && end <= sourceLength;
}

/** A document that still waits for its detection, or failed in it: it has its source, and no place in it. */
function isUnread(
  { markdownSourceSidecar, documentText, recognitionProgress }: Fields,
  review: Fields,
): boolean {
  const isUnfinished = isRecord(recognitionProgress) && recognitionProgress.status !== 'complete';
  const hasNoFindings = isList(review.entities) && review.entities.length === 0;
  return markdownSourceSidecar === undefined && !documentText && isUnfinished && hasNoFindings;
}

function unreadOutline(fileName: string): SidecarOutline {
  return { originalExtension: markdownExtensionOf(fileName), sourceLength: 0, blockers: [] };
}

function checkedSidecar({ markdownSourceSidecar }: Fields): SidecarOutline {
  validateMarkdownSourceSidecar(markdownSourceSidecar);
  return markdownSourceSidecar;
}

function checkMarkdownDocument({ id, fileName, sourceEntry, detection, review, exportState }: Outline): void {
  demand(
    review.kind === 'markdown' && review.schemaVersion === 2 && exportState.kind === 'markdown',
    'Markdown workspace document review/export kind is invalid',
  );
  const sidecar = isUnread(detection, review) ? unreadOutline(fileName) : checkedSidecar(detection);
  demand(
    isList(review.entities) && isList(review.blockerDecisions),
    'Markdown review draft collections are invalid',
  );
  demand(isOneOf(review.exportMode, EXPORT_MODES), 'Markdown review export mode is invalid');
  demandText(review, 'pseudonymTableName');
  const extension = sidecar.originalExtension;
  demand(sourceEntry === `documents/${id}/source${extension}`, 'Markdown sourceEntry is not controlled');
  demand(fileName.toLowerCase().endsWith(extension), 'Markdown filename extension is inconsistent');
  checkBlockerDecisions(review.blockerDecisions, sidecar);
  for (const entity of review.entities) {
    demand(isRecord(entity), 'Markdown review entity is invalid');
    const offsets = demandNumbers(entity, 'startOffset', 'endOffset', 'sourceStart', 'sourceEnd');
    demandTexts(entity, 'text', 'textHash', 'region', 'customReplacement');
    demand(isBoolean(entity.usePseudonym), 'Markdown review entity pseudonym choice is invalid');
    demand(liesInSource(offsets, sidecar.sourceLength), 'Markdown review entity range is invalid');
  }
  demand(
    isOneOf(extension, MARKDOWN_EXTENSIONS) && exportState.sourceExtension === extension,
    'Markdown export source extension is invalid',
  );
  demand(
    review.exportMode === exportState.mode && review.pseudonymTableName === exportState.pseudonymTableName,
    'Markdown review/export state is inconsistent',
  );
}

function checkBlockerDecisions(decisions: unknown[], { blockers }: SidecarOutline): void {
  const known = new Set(blockers.map((blocker) => blocker?.id));
  const decided = new Set<string>();
  for (const decision of decisions) {
    demand(
      isRecord(decision) &&
        decision.action === 'remove' &&
        isText(decision.blockerId) &&
        known.has(decision.blockerId),
      'Markdown blocker decision is invalid',
    );
    demand(!decided.has(decision.blockerId), 'Markdown blocker decision is duplicated');
    decided.add(decision.blockerId);
  }
}

function checkExcelDocument({ id, fileName, sourceEntry, review, exportState }: Outline): void {
  const format = excelSourceFormat(fileName);
  demand(
    review.kind === 'excel' &&
      review.schemaVersion === 1 &&
      exportState.kind === 'excel' &&
      sourceEntry === `documents/${id}/source.${format}` &&
      isExcelInput(fileName),
    'Excel workspace source or kind is invalid',
  );
  const { entities, recognitionProgress: progress, automaticDetectionIncomplete } = review;
  demand(
    isList(entities) && isList(review.enabledTypes) && isList(review.pseudonymEntries),
    'Excel review collections are invalid',
  );
  demand(
    isAbsentOrOneOf(review.csvDelimiter, format === 'csv' ? CSV_DELIMITERS : []) &&
      isAbsentOr(automaticDetectionIncomplete, isBoolean),
    'Table import/review settings are invalid',
  );
  if (progress !== undefined) {
    assertExcelRecognitionProgress(progress);
    demand(
      progress.status === 'complete' || automaticDetectionIncomplete,
      'Incomplete Excel ranges must remain incomplete',
    );
  }
  demand(
    isAbsentOrOneOf(review.exportMode, EXPORT_MODES) &&
      isAbsentOrOneOf(exportState.mode, EXPORT_MODES) &&
      isAbsentOr(exportState.csvUtf8, isBoolean) &&
      isAbsentOrOneOf(exportState.outputFormat, TABLE_OUTPUT_FORMATS),
    'Excel export settings are invalid',
  );
  entities.forEach(checkExcelEntity);
}

const MARK_TEXTS = ['id', 'sheetId', 'cellRef', 'type', 'text', 'replacement'];
const MARK_OFFSETS = ['start', 'end'];

/** A large table has hundreds of thousands, so that it makes no lists. */
function checkExcelEntity(entity: unknown): void {
  demand(
    isRecord(entity) && isOneOf(entity.target, EXCEL_TARGETS) && isOneOf(entity.action, EXCEL_ACTIONS),
    'Excel review entity is invalid',
  );
  for (const key of MARK_TEXTS) demandText(entity, key);
  for (const key of MARK_OFFSETS) demand(demandNumber(entity, key) >= 0, 'Excel entity offset is invalid');
  demand(
    isBoolean(entity.deleted) && isBoolean(entity.selected) && isBoolean(entity.manual),
    'Excel entity decision is invalid',
  );
  demand(
    entity.target !== 'image' || (isList(entity.imageIds) && isRecord(entity.range)),
    'Excel image locator is invalid',
  );
}
