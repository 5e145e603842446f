// What the program that masks a Word document is given goes through its standard input. As files, the document and the
// names in it would stay readable on the disk when the application is killed.
import type { DocxMaskEntity, LinePlace } from '#shared/docx/masking-run.ts';

export interface MaskingRequest {
  document: Uint8Array;
  entities: readonly DocxMaskEntity[];
  keptPlaces?: readonly LinePlace[];
  /** Texts too short to be looked for within words and figures, which the user marked there. */
  markedPlaces?: readonly LinePlace[];
  /** Records with the lines of each picture, or just the names of pictures, which are then covered whole. */
  pictures?: readonly (string | { path: string; lines?: readonly unknown[] })[];
}

/** A line of JSON, and behind it the document. */
export function packMaskingRequest({ document, ...lists }: MaskingRequest): Buffer {
  return Buffer.concat([Buffer.from(`${JSON.stringify(lists)}\n`), document]);
}

export function unpackMaskingRequest(bytes: Buffer): MaskingRequest & { document: Buffer } {
  const end = bytes.indexOf('\n');
  return { ...JSON.parse(bytes.toString('utf8', 0, end)), document: bytes.subarray(end + 1) };
}
