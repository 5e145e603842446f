import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { maskedParts } from '#shared/masked-parts.ts';
import { replaceSpans } from '#shared/replace-spans.ts';
import { withoutSpace } from '#shared/without-space.ts';

/** Puts the mask of each match in the place of its text. Where matches overlap, all that they cover goes. */
export function applyDesensitization(
  text: string,
  matches: readonly Pick<PIIMatch, 'position' | 'masked'>[],
): string {
  const marks = matches
    .filter(({ position }) => position.end > position.start)
    .map(({ position, masked = '' }) => ({ ...position, replacement: masked }));
  return replaceSpans(text, maskedParts(text, marks));
}

const GARBAGE = /[~`^|{}\\<>§¥\ufffd\0-\x08\x0b\x0c\x0e-\x1f]/g;
const MIN_JUDGED_LENGTH = 40;
const GARBAGE_SHARE = 0.06;

/** Some scanned PDFs carry a hidden text layer that an OCR run filled with rubbish. */
export function isLikelyCorruptHiddenPdfText(text: string): boolean {
  const visible = withoutSpace(text);
  if (visible.length < MIN_JUDGED_LENGTH) return false;
  return (visible.match(GARBAGE)?.length ?? 0) / visible.length >= GARBAGE_SHARE;
}
