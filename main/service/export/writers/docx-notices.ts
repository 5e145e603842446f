// What the user has to know about a masked Word file before it goes out.
import type { DocxNotices } from '#bridge/contract/export.ts';
import { type OriginalFacts, runDocxTask } from '#main/office/docx-thread.ts';
import { type ConfirmedFinding, findUnmaskedInText } from '#main/office/masking/unmasked-findings.ts';
import type { DocxResult } from '#main/pipelines/document-results.ts';
import type { DocxMaskStats, ShownPicture, UnmaskedFinding } from '#shared/docx/masking-run.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

/** What tells which pictures the review has seen the text of, and what of it has no place to cover. */
interface PictureEvidence {
  /** Not known of a reopened review. */
  readPictures?: readonly string[];
  reviewedText?: string;
  uncoveredInPictures?: readonly UnmaskedFinding[];
}

/** For the check of the masked copy; needs only the original, and so runs beside the masking. */
export function readOriginalFacts(
  bytes: Uint8Array,
  matches: readonly PIIMatch[],
  signal?: AbortSignal,
): Promise<OriginalFacts> {
  return runDocxTask('readOriginal', { bytes, findings: confirmedFindings(matches) }, signal);
}

export async function collectDocxNotices(
  output: Uint8Array,
  original: OriginalFacts,
  evidence: PictureEvidence,
  stats: Partial<DocxMaskStats> = {},
  signal?: AbortSignal,
): Promise<DocxNotices> {
  const audit = await runDocxTask('audit', { bytes: output, original }, signal);
  const { unexaminedContent, comments } = audit;
  const unmaskedFindings = [...audit.unmaskedFindings, ...(evidence.uncoveredInPictures ?? [])];
  // A name that stands only in a picture is found by detection or not at all.
  const uncheckedImages =
    (stats.images_unexamined ?? 0) + countUnreadPictures(stats.images_shown ?? [], evidence);
  return {
    ...(unmaskedFindings.length > 0 && { unmaskedFindings }),
    ...(Object.values(unexaminedContent).some(Boolean) && { unexaminedContent }),
    ...(uncheckedImages > 0 && { uncheckedImages }),
    ...(comments.count > 0 && { keptComments: comments.count }),
    ...(comments.authors.length > 0 && { commentAuthors: comments.authors }),
    ...(stats.files_emptied && { emptiedFiles: stats.files_emptied }),
    ...(stats.kept_places_missed && { unsparedPlaces: stats.kept_places_missed }),
    ...(stats.sites_linked?.length && { linkedSites: stats.sites_linked }),
    ...(stats.hidden_data_removed?.length && { removedHiddenData: stats.hidden_data_removed }),
  };
}

function countUnreadPictures(
  shown: readonly ShownPicture[],
  { readPictures, reviewedText = '' }: PictureEvidence,
): number {
  const telling = shown.filter(({ isTextless }) => !isTextless);
  if (readPictures) return telling.filter(({ path }) => !readPictures.includes(path)).length;
  // A reopened review has only its text, with one line for each picture in which something was read.
  const readCount = reviewedText.match(/^\[图片OCR\] /gm)?.length ?? 0;
  return readCount === 0 ? shown.length : Math.max(0, telling.length - readCount);
}

/** For the plain document that is written when the layout can't be kept. */
export function collectPlainTextNotices({
  originalText = '',
  desensitizedText = '',
  matches,
}: DocxResult): DocxNotices {
  const unmaskedFindings = findUnmaskedInText(originalText, desensitizedText, confirmedFindings(matches));
  return unmaskedFindings.length > 0 ? { unmaskedFindings } : {};
}

/** Two findings on one place are one occurrence. */
function confirmedFindings(matches: readonly PIIMatch[]): ConfirmedFinding[] {
  const findings = new Map<string, ConfirmedFinding>();
  for (const { type, original, text: shown, masked, position, meta } of matches) {
    if (meta?.no_text_replace === true) continue;
    const text = original || shown || '';
    const replacement = typeof meta?.pseudonym === 'string' ? meta.pseudonym : (masked ?? '');
    findings.set(`${position?.start} ${text}`, { type, text, replacement, region: meta?.region });
  }
  return [...findings.values()];
}
