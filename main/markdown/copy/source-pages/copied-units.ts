// Which of a Word file's units its copy is made of: every text once, and nothing that the user had removed.
import { openOfficeArchive } from '#main/office/reading/docx-package.ts';
import { readDocxDrawingText, readDocxWatermarks } from '#main/office/reading/drawings.ts';
import { readDocxPartUnits } from '#main/office/reading/structured-input.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import { compactForPageMatch } from './page-text.ts';

/** Detection reads these once more beside the body, which has their paragraphs already. */
const REPEATING: ReadonlySet<string> = new Set(['table', 'textbox']);
const DRAWN = '图表';
/** What can be left out of a masked copy, by the region that the findings in it have. */
const REMOVABLE: Readonly<Record<string, { units: readonly string[]; labels: readonly string[] }>> = {
  header_footer: { units: ['header', 'footer'], labels: ['页眉', '页脚'] },
  comment: { units: ['comment'], labels: ['批注'] },
  image_ocr: { units: ['image'], labels: ['图片OCR'] },
  drawing: { units: ['drawing'], labels: [DRAWN] },
};
const PICTURE = /^word\/media\//i;
const LABELLED_LINE = /^\[([^\]\d]+)(?: -?\d+)?\] /; // [脚注 2] 见合同第三条

export function withCopiedUnits(request: MarkdownExportRequest): MarkdownExportRequest {
  const { canonicalDocument, sanitizedSourceBuffer, removedRegions = [], matches } = request;
  const removed = new Set(removedRegions);
  if (sanitizedSourceBuffer) for (const region of regionsNotIn(sanitizedSourceBuffer)) removed.add(region);
  const gone = [...removed].flatMap((region) => REMOVABLE[region] ?? []);
  const goneUnits = new Set(gone.flatMap(({ units }) => units));
  const isLeft = ({ sourceRegion }: CanonicalSidecarUnit) => !goneUnits.has(sourceRegion);
  const labels = new Set(gone.flatMap((region) => region.labels));
  const watermarks = watermarksOf(request.sourceBuffer);
  const originalText = withoutLines(
    request.originalText,
    (label, text) => labels.has(label) || (label === DRAWN && watermarks.has(text)),
  );
  return {
    ...request,
    originalText,
    ...(canonicalDocument && {
      canonicalDocument: {
        ...canonicalDocument,
        units: withoutRepeats(canonicalDocument.units.filter(isLeft)),
      },
    }),
    matches: matchesIn(originalText, matches, removed),
  };
}

/** Whether the request still speaks of something that the masked copy has lost, beside what the user had removed. */
export function hasLostMore(request: MarkdownExportRequest, maskedDocx: Uint8Array): boolean {
  const { canonicalDocument, originalText, removedRegions = [], matches } = request;
  const spoken = new Set([
    ...(canonicalDocument?.units ?? []).map(({ sourceRegion }) => sourceRegion),
    ...matches.map(({ meta }) => meta?.region),
  ]);
  const isSpokenOf = (region: string) => {
    const { units, labels } = REMOVABLE[region];
    const isNamed = [region, ...units].some((name) => spoken.has(name));
    return isNamed || labels.some((label) => originalText.includes(`[${label}`));
  };
  const doubtful = Object.keys(REMOVABLE).filter(
    (name) => !removedRegions.includes(name) && isSpokenOf(name),
  );
  return doubtful.length > 0 && regionsNotIn(maskedDocx, doubtful).length > 0;
}

/** Those of some regions of which the masked copy holds nothing; none for a copy that can't be read. */
function regionsNotIn(maskedDocx: Uint8Array, regions = Object.keys(REMOVABLE)): string[] {
  try {
    const held = new Set<string>(readDocxPartUnits(maskedDocx).map(({ sourceRegion }) => sourceRegion));
    const names = [...openOfficeArchive(maskedDocx).entries.keys()];
    if (names.some((name) => PICTURE.test(name))) held.add('image');
    const isDrawn = () => readDocxDrawingText(maskedDocx).includes(`[${DRAWN}]`);
    if (regions.includes('drawing') && isDrawn()) held.add('drawing');
    return regions.filter((region) => !REMOVABLE[region].units.some((name) => held.has(name)));
  } catch {
    return [];
  }
}

/** They belong to the page and not to its text, and may go with the headers that hold them. */
function watermarksOf(docx: Uint8Array | undefined): ReadonlySet<string> {
  try {
    return docx ? readDocxWatermarks(docx) : new Set();
  } catch {
    return new Set();
  }
}

/** The lines behind the body say what they are. Blanks take their place, so that all other offsets stay true. */
function withoutLines(text: string, isGone: (label: string, text: string) => boolean): string {
  const lines = text.split('\n');
  for (let at = lines.length - 1; at > 0; at--) {
    const [prefix, label] = LABELLED_LINE.exec(lines[at]) ?? [];
    if (prefix === undefined || label === undefined) break;
    if (isGone(label, lines[at].slice(prefix.length))) lines[at] = ' '.repeat(lines[at].length);
  }
  return lines.join('\n');
}

/** Where its text stands elsewhere without a mark of its own, it stays as readable as in the masked Word file. */
function matchesIn(text: string, matches: PIIMatch[], removed: ReadonlySet<string>): PIIMatch[] {
  // What the user added names no region, but its place is blank by now. In a picture it has none, and lies behind the text.
  const isBlank = ({ original, position }: PIIMatch) =>
    position?.end > position?.start &&
    position.start < text.length &&
    !!original.trim() &&
    !text.slice(position.start, position.end).trim();
  return matches.filter((match) => !removed.has(match.meta?.region ?? '') && !isBlank(match));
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
