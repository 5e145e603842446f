const MAX_NAME_BYTES = 1024;

/** /etc/passwd, C:a */
export const ABSOLUTE_NAME = /^(?:\/|[A-Za-z]:)/;
/** a//b, a/./b, a/../b */
export const ODD_SEGMENT = /(?:^|\/)\.{0,2}(?:\/|$)/;

/** Why a name may not stand in the archive of a workspace file; each layout has its own words for it. */
export function entryNameFault(name: string): 'length' | 'form' | 'traversal' | undefined {
  if (name === '' || Buffer.byteLength(name) > MAX_NAME_BYTES) return 'length';
  if (name.includes('\\') || ABSOLUTE_NAME.test(name) || name.endsWith('/')) return 'form';
  return ODD_SEGMENT.test(name) ? 'traversal' : undefined;
}
