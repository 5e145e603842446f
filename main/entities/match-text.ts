type TextNormaliser = (text: string) => string;

let normaliser: TextNormaliser | undefined;

/** The canonical-document subsystem owns the comparison form of texts; start-up hands its function in here. */
export function setMatchTextNormaliser(normalise: TextNormaliser): void {
  normaliser = normalise;
}

/** The form in which two texts are compared, without the white space and the signs in which spellings differ. */
export function normalizeMatchText(text: string): string {
  if (!normaliser) throw new Error('setMatchTextNormaliser must be called before texts are compared');
  return normaliser(text);
}
