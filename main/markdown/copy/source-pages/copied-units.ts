// Which of a Word file's units its copy is made of: every text once, and nothing that the user had removed.
import { openOfficeArchive } from '#main/office/reading/docx-package.ts';
import { readDocxPartUnits } from '#main/office/reading/structured-input.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import { compactForPageMatch } from './page-text.ts';

/** Detection reads these once more beside the body, which has their paragraphs already. */
const REPEATING: ReadonlySet<string> = new Set(['table', 'textbox']);
/** What can be left out of a masked copy, by the region that the findings in it have. */
const REMOVABLE: Readonly<Record<string, readonly string[]>> = {
  header_footer: ['header', 'footer'],
  comment: ['comment'],
  image_ocr: ['image'],
};
const PICTURE = /^word\/media\//i;

export function withCopiedUnits(request: MarkdownExportRequest): MarkdownExportRequest {
  const { canonicalDocument, sanitizedSourceBuffer, matches } = request;
  if (!canonicalDocument) return request;
  const removed = sanitizedSourceBuffer ? removedRegions(sanitizedSourceBuffer) : [];
  const removedUnits = new Set(removed.flatMap((region) => REMOVABLE[region]));
  const remaining = canonicalDocument.units.filter(({ sourceRegion }) => !removedUnits.has(sourceRegion));
  return {
    ...request,
    canonicalDocument: { ...canonicalDocument, units: withoutRepeats(remaining) },
    matches: matches.filter(({ meta }) => !removed.includes(meta?.region ?? '')),
  };
}

/** The regions of which the masked copy holds nothing; none for a copy that can't be read. */
function removedRegions(maskedDocx: Uint8Array): string[] {
  try {
    const held = new Set<string>(readDocxPartUnits(maskedDocx).map(({ sourceRegion }) => sourceRegion));
    const names = [...openOfficeArchive(maskedDocx).entries.keys()];
    if (names.some((name) => PICTURE.test(name))) held.add('image');
    return Object.keys(REMOVABLE).filter((region) => !REMOVABLE[region].some((name) => held.has(name)));
  } catch {
    return [];
  }
}

function withoutRepeats(units: readonly CanonicalSidecarUnit[]): CanonicalSidecarUnit[] {
  const body = units
    .filter(({ sourceRegion }) => sourceRegion === 'body')
    .map(({ text }) => compactForPageMatch(text))
    .join('');
  return units.filter(
    ({ sourceRegion, text }) => !REPEATING.has(sourceRegion) || !body.includes(compactForPageMatch(text)),
  );
}
