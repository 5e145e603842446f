// On which pages the units of a document stand.
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';

const PDF_TYPES: ReadonlySet<string> = new Set(['pdf', 'mixed', 'scanned_pdf']);

export function positivePage(value: unknown): number | undefined {
  const page = Math.floor(Number(value ?? Number.NaN));
  return Number.isFinite(page) && page > 0 ? page : undefined;
}

export function canonicalUnitPageNumber(unit: CanonicalSidecarUnit): number {
  return positivePage(unit.pageNumber ?? unit.anchors?.[0]?.pageNumber) ?? 1;
}

export function canonicalPageNumbers(
  document: Pick<CanonicalDocumentSidecar, 'units' | 'pages'> | null | undefined,
): number[] {
  const pages = new Set((document?.units ?? []).map(canonicalUnitPageNumber));
  for (const record of document?.pages ?? []) {
    const page = positivePage(record.pageNumber);
    if (page !== undefined) pages.add(page);
  }
  return [...pages].sort((a, b) => a - b);
}

export function isPdfCanonical(
  document: Pick<CanonicalDocumentSidecar, 'fileType'> | null | undefined,
): boolean {
  return PDF_TYPES.has(document?.fileType ?? '');
}
