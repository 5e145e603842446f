/*
 * Collects the front matter keys together with the replacements inside them, then works out how
 * each masked key will read and compares that with the keys already taken. Only on a collision
 * does a number go behind the key's last replacement. The changed replacements are swapped into
 * the full list at the end.
 */
import {
  applyPatches,
  type Replacement,
  type ReviewedDocument,
  replacementsInside,
} from './reviewed-document.ts';

/** A front matter with two equal keys can't be read. Where different keys get the same mask, the later get a number. */
export function withDistinctKeys(document: ReviewedDocument): readonly Replacement[] {
  const { scanText, sidecar, replacements } = document;
  const keys = sidecar.regions
    .filter(({ nodeType }) => nodeType === 'yamlKey')
    .map((key) => ({ ...key, text: scanText.slice(key.scanStart, key.scanEnd) }))
    .map((key) => ({ ...key, own: replacementsInside(document, key) }));
  // Keys without a replacement are taken from the start, wherever they stand, as they can't give
  // way.
  const taken = new Set(keys.filter(({ own }) => own.length === 0).map(({ text }) => text));
  const endings = new Map<string, string>();
  const nextNumbers = new Map<string, number>();
  const numbered = new Map<Replacement, Replacement>();
  for (const { text, own, scanStart } of keys) {
    const last = own.at(-1);
    if (!last) continue;
    const written = (ending: string) =>
      applyPatches(
        text,
        own.map((item) => ({
          start: item.scanStart - scanStart,
          end: item.scanEnd - scanStart,
          text: item === last ? item.text + ending : item.text,
        })),
      );
    const masked = written('');
    // Equal keys with equal masks share one ending, so a key repeated in several entries stays the
    // same key.
    const identity = `${text}\0${masked}`;
    let ending = endings.get(identity);
    if (ending === undefined) {
      let number = nextNumbers.get(masked) ?? 1;
      ending = number > 1 ? String(number) : '';
      // Two different keys that both become X are written X and X2. Where an unmasked X exists,
      // the first of them is X2 already.
      while (taken.has(written(ending))) ending = String(++number);
      nextNumbers.set(masked, number + 1);
      taken.add(written(ending));
      endings.set(identity, ending);
    }
    if (ending) numbered.set(last, { ...last, text: last.text + ending });
  }
  // Found by object identity, so order and length of the list stay.
  return numbered.size > 0 ? replacements.map((item) => numbered.get(item) ?? item) : replacements;
}
