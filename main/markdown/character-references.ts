import { decodeHTML } from 'entities/decode';

/** "&nbsp;", "&#20013;", "&#x4E2D", within the 64 characters that a reference may take. */
const REFERENCE = /&(?:#x[0-9a-f]{1,60}|#[0-9]{1,61}|[a-z][a-z0-9]{1,61});?/iy;

/** How many characters of the text a reference in the source stands for, and how long it is. */
export function readReference(
  source: string,
  at: number,
  text: string,
  index: number,
): { characters: number; length: number } | undefined {
  REFERENCE.lastIndex = at;
  const reference = REFERENCE.exec(source)?.[0];
  if (!reference) return undefined;
  const decoded = decodeHTML(reference);
  if (decoded === reference || !text.startsWith(decoded, index)) return undefined;
  return { characters: decoded.length, length: reference.length };
}
