// A masked form of the document, and how the renderers are asked for its Markdown.

import type { CroppedPicture } from '#shared/docx/masking-run.ts';
import { holdsCentre } from '#shared/geometry/box-math.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { buildCanonicalStructureLayout } from '../layout/structure-layout.ts';
import { type SanitizationInput, sanitizeCanonicalForMarkdown } from '../masking/sanitize-canonical.ts';
import { applyUnitEdits } from '../masking/unit-edits.ts';
import type {
  MarkdownExportRequest,
  MarkdownGateError,
  MarkdownSanitizationSummary,
} from '../records/export-request.ts';
import type { CanonicalSanitization, SanitizationOptions } from '../records/sanitization.ts';
import type { StructureLayoutBlock } from '../records/structure-layout.ts';
import { buildOfficeStructureLayout } from '../source-pages/office-layout.ts';
import { officePlaceOf, pictureBoxOf } from '../source-pages/office-unit.ts';

/**
 * The two parts belong together: the blocks of the layout name units by the ids that they have in
 * the sanitized document.
 */
export interface MaskedDocument {
  sanitization: CanonicalSanitization;
  /** What its Markdown is expected to show. */
  layout: StructureLayoutBlock[];
}

type MaskingRequest = SanitizationInput &
  Pick<MarkdownExportRequest, 'structureLayout' | 'sourcePageLabels' | 'croppedPictures'>;

/**
 * The masking runs first, because the layout has to be checked against the document that comes out
 * of it, and the lines of cropped pictures go last.
 */
export function maskDocument(request: MaskingRequest, options?: SanitizationOptions): MaskedDocument {
  const sanitization = sanitizeCanonicalForMarkdown(request, options);
  const masked = { sanitization, layout: structureLayoutFor(request, sanitization.document) };
  return withoutCroppedLines(masked, request.croppedPictures);
}

/** Only now: what was reviewed in them has had its place. */
export function withoutCroppedLines(
  masked: MaskedDocument,
  pictures: readonly CroppedPicture[] = [],
): MaskedDocument {
  const { sanitization } = masked;
  // Pictures are looked up by path; if two have the same path, the later one counts.
  const shown = new Map(pictures.map((picture) => [picture.path, picture]));
  // A unit is dropped only when its picture is listed, its box is known and the centre test fails.
  // A unit that lacks one of these stays, so ordinary text isn't touched.
  const cropped = sanitization.document.units.filter((unit) => {
    const area = shown.get(officePlaceOf(unit).sourceImagePath ?? '');
    const box = area && pictureBoxOf(unit);
    return box && !holdsCentre(area, box);
  });
  if (cropped.length === 0) return masked;
  // Each edit covers a whole unit: a line of 5 characters gets one from 0 to 5 with an empty
  // replacement.
  const edits = new Map(
    cropped.map(({ unitId, text }) => [unitId, [{ start: 0, end: text.length, replacement: '' }]]),
  );
  const edited = applyUnitEdits(sanitization.document, edits, sanitization.replaced);
  // The given record isn't changed. The layout is carried over as it was, so it still names the
  // emptied units.
  return { ...masked, sanitization: { ...sanitization, ...edited } };
}

/** The layout found before the masking still holds, unless the masking had to build a document of its own. */
function structureLayoutFor(
  { structureLayout = [], sourcePageLabels }: MaskingRequest,
  document: CanonicalDocumentSidecar,
): StructureLayoutBlock[] {
  const unitIds = new Set(document.units.map(({ unitId }) => unitId));
  // A single unknown id is enough to give up the whole layout. If a block names "u3:column-1" and
  // the document only has "u3", the layout is read anew.
  const isKnown = structureLayout.every((block) => block.unitIds.every((unitId) => unitIds.has(unitId)));
  // The length has to be asked separately, because every() is also true for an empty list.
  return structureLayout.length > 0 && isKnown ? structureLayout : readLayout(document, sourcePageLabels);
}

/** Word files say themselves what a heading or a table is; on other pages the eye has to tell. */
export function readLayout(
  document: CanonicalDocumentSidecar | undefined,
  sourcePageLabels: MarkdownExportRequest['sourcePageLabels'] = [],
): StructureLayoutBlock[] {
  // A missing document and one without units both give an empty layout.
  if (!document?.units.length) return [];
  // The page labels decide here, not the kind of the source. A caller that passes none gets the
  // layout told from the page.
  return sourcePageLabels.length > 0
    ? buildOfficeStructureLayout(document)
    : buildCanonicalStructureLayout(document);
}

/** The export's request with the masked document in place of the reviewed one, and without the source's bytes. */
export function renderRequestFor(
  request: MarkdownExportRequest,
  { sanitization: { document }, layout }: MaskedDocument,
): MarkdownExportRequest {
  // The overwriting fields must stay after the spread, or the reviewed text and the bytes would
  // come back. The text is taken from the masked document, so that its offsets and those of the
  // units speak of the same string.
  return {
    ...request,
    sourceBuffer: undefined,
    sanitizedSourceBuffer: undefined,
    canonicalDocument: document,
    originalText: document.text,
    structureLayout: layout,
  };
}

export function summarizeSanitization(
  { ledger }: CanonicalSanitization,
  mode: MarkdownSanitizationSummary['mode'],
): MarkdownSanitizationSummary {
  const { operationCount, accountedOperationCount, overRedactedOperationCount, durationMs } = ledger;
  return { mode, operationCount, accountedOperationCount, overRedactedOperationCount, durationMs };
}

/**
 * One ledger entry may stand for several operations, so the list can be longer than the number of
 * unresolved entries.
 */
export function unresolvedOperationIds({ ledger }: CanonicalSanitization): string[] {
  return ledger.entries.flatMap(({ status, operationIds }) => (status === 'unresolved' ? operationIds : []));
}

export function incompleteSanitizationErrors({
  complete,
  ledger,
}: CanonicalSanitization): MarkdownGateError[] {
  // Gives one error for each operation, not for each entry: an unresolved entry with two
  // operations makes two errors with the same message.
  const errors: MarkdownGateError[] = ledger.entries
    .filter(({ status }) => status === 'unresolved')
    .flatMap(({ operationIds, reason }) =>
      operationIds.map((operationId) => ({
        code: 'mapping-missing',
        message: reason ?? '规范化文档锚点无法定位',
        operationId,
      })),
    );
  // Asked apart from the entries, so a run can report missing places and incomplete coverage
  // together. With 3 of 4 operations accounted for, the message ends in 3/4.
  if (!complete) {
    const message = `锚点脱敏操作覆盖 ${ledger.accountedOperationCount}/${ledger.operationCount}`;
    errors.push({ code: 'operation-coverage', message });
  }
  return errors;
}

/** The texts that a gate still found, by the operations that it named. */
export function residualOriginals(
  { operations }: CanonicalSanitization,
  errors: readonly MarkdownGateError[],
): string[] {
  const named = residualOperationIds(errors);
  // Two operations with the same original give it twice; nothing is made unique here.
  return operations.flatMap(({ operationId, original }) => (named.has(operationId) ? original : []));
}

/**
 * Other codes, and residual errors that name no operation, fall through to an empty list, which
 * flatMap drops.
 */
export function residualOperationIds(errors: readonly MarkdownGateError[]): Set<string> {
  return new Set(
    errors.flatMap(({ code, operationId }) => (code === 'original-residual' && operationId) || []),
  );
}
