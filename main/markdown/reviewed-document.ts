// The reviewed replacements of a Markdown document, checked against its text and freed of overlaps.

import type { MarkdownRegion, MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import type { MarkdownWriteIssue } from '#shared/markdown/write-report.ts';
import { planReviewedMasks } from '#shared/reviewed-edits.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { findOverlappingSpans, isInside, type ScanSpan } from './source-mapping.ts';

/** One reviewed finding and what takes its place, in offsets of the scanned text. */
export interface MarkdownSourceOperation extends ScanSpan {
  operationId: string;
  original: string;
  replacement: string;
  /** The kind of the region that it lies in. */
  region: string;
  entityType: string;
}

/** A replacement that overlaps no other; several reviewed ones may have gone into it. */
export interface Replacement extends ScanSpan {
  ids: readonly string[];
  original: string;
  text: string;
  region: string;
  type: string;
}

export interface ReviewedDocument {
  source: string;
  scanText: string;
  sidecar: MarkdownSourceSidecar;
  /** In scan order. */
  replacements: readonly Replacement[];
}

export function readOperations(
  { scanText, sidecar }: Pick<ReviewedDocument, 'scanText' | 'sidecar'>,
  operations: readonly MarkdownSourceOperation[],
  fullStar = false,
): { replacements: Replacement[]; issues: MarkdownWriteIssue[] } {
  const named = withUniqueIds(operations);
  const issues = named
    .filter((operation) => !fitsText(operation, scanText, sidecar.regions))
    .map(({ operationId }) => ({
      code: 'invalid-operation',
      message: 'Markdown 审查操作与扫描文本不一致',
      operationId,
    }));
  if (issues.length > 0) return { replacements: [], issues };
  const byId = new Map(named.map((operation) => [operation.operationId, operation]));
  const edits = named.map(({ operationId, scanStart, scanEnd, replacement, entityType }) => ({
    id: operationId,
    start: scanStart,
    end: scanEnd,
    replacement,
    type: entityType,
  }));
  const replacements = planReviewedMasks(scanText, edits, fullStar).map((group): Replacement => {
    const { region, entityType, replacement } = byId.get(group.ids[0])!;
    // One star for each character would tell how large an amount is.
    const keepsOwnMask =
      fullStar && entityType === 'contract_amount' && group.effectiveIds.length === 1 && replacement !== '';
    return {
      ids: group.ids,
      scanStart: group.start,
      scanEnd: group.end,
      original: scanText.slice(group.start, group.end),
      text: keepsOwnMask ? replacement : group.replacement,
      region,
      type: entityType,
    };
  });
  return { replacements, issues };
}

function withUniqueIds(operations: readonly MarkdownSourceOperation[]): MarkdownSourceOperation[] {
  const used = new Set<string>();
  const numbers = new Map<string, number>();
  return operations.map((operation) => {
    let id = operation.operationId;
    if (used.has(id)) {
      let number = numbers.get(id) ?? 1;
      do number++;
      while (used.has(`${id}#duplicate-${number}`));
      numbers.set(id, number);
      id = `${id}#duplicate-${number}`;
    }
    used.add(id);
    return { ...operation, operationId: id };
  });
}

function fitsText(
  operation: MarkdownSourceOperation,
  scanText: string,
  regions: readonly MarkdownRegion[],
): boolean {
  const { operationId, original, replacement, scanStart, scanEnd } = operation;
  return (
    operationId !== '' &&
    original !== '' &&
    Number.isInteger(scanStart) &&
    Number.isInteger(scanEnd) &&
    scanStart >= 0 &&
    scanEnd > scanStart &&
    // Older reviews call a name that runs over a line end as it is written elsewhere.
    withoutSpace(scanText.slice(scanStart, scanEnd)) === withoutSpace(original) &&
    !replacement.includes('\0') &&
    findOverlappingSpans(regions, operation).length > 0
  );
}

export function replacementsInside({ replacements }: ReviewedDocument, range: ScanSpan): Replacement[] {
  return findOverlappingSpans(replacements, range).filter((replacement) => isInside(replacement, range));
}

export interface TextPatch {
  start: number;
  end: number;
  text: string;
}

/** Patches come in order; one that begins inside the one before it is left out. */
export function withoutNested<Patch extends TextPatch>(patches: readonly Patch[]): Patch[] {
  let end = 0;
  return patches.filter((patch) => {
    if (patch.start < end) return false;
    end = patch.end;
    return true;
  });
}

/** The same goes for these. */
export function applyPatches(text: string, patches: readonly TextPatch[]): string {
  if (patches.length === 0) return text;
  const parts: string[] = [];
  let cursor = 0;
  for (const { start, end, text: replacement } of patches) {
    if (start < cursor) continue;
    parts.push(text.slice(cursor, start), replacement);
    cursor = end;
  }
  parts.push(text.slice(cursor));
  return parts.join('');
}
