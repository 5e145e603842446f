// What a stored choice of entity types says about those that came later.

export const DEFAULT_OFF_ENTITY_TYPES: ReadonlySet<string> = new Set(['qr_code']);

const FACE_SELECTION_SINCE = Date.parse('2026-08-31T00:00:00+08:00');
const SIGNATURE_SELECTION_SINCE = Date.parse('2026-10-19T00:00:00+08:00');

/** A choice that is older than a type, or of unknown age (NaN), wasn't made against that type. */
export function migrateEntitySelection(
  selection: { add(type: 'face' | 'signature'): unknown },
  savedAt: number,
): void {
  if (!(savedAt >= FACE_SELECTION_SINCE)) selection.add('face');
  if (!(savedAt >= SIGNATURE_SELECTION_SINCE)) selection.add('signature');
}
