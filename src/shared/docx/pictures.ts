// The pictures inside a Word file, as detection reports them to the review.

import { normalizeEntityType } from '../entities/entity-type.ts';
import type { PIIMatchMeta } from '../entities/pii-match.ts';

/** Other pictures get no line in the document's text: of a logo or a photograph some stray characters are read. */
export function isPictureText(text: string): boolean {
  // The name under a signature is two characters long.
  return text.length >= 6 || /\p{Script=Han}\s*\p{Script=Han}/u.test(text);
}

/** Found in the column of a table: only its own box is masked, since the 1200 of a wage means something else elsewhere. */
export function isPictureSum({ type, meta }: { type?: string; meta?: PIIMatchMeta }): boolean {
  const { imageBbox, imageAnnotationSource } = meta ?? {};
  return !!imageBbox && !imageAnnotationSource && normalizeEntityType(type ?? '') === 'contract_amount';
}

export interface DocxImageCandidate {
  path: string;
  /** In bytes. */
  size: number;
  width?: number;
  height?: number;
}

export interface DocxImageScan {
  count: number;
  candidates: DocxImageCandidate[];
}

/** What was read in one embedded picture. */
export interface DocxOcrImageInfo {
  /** The archive entry: word/media/image1.png */
  path: string;
  width: number;
  height: number;
  lines: DocxOcrLine[];
}

export interface DocxOcrLine {
  text: string;
  /** In pixels of the picture. */
  bbox: unknown;
  charBoxes?: unknown;
  /** For what is no text: "face" or "qr_code". */
  type?: string;
}
