// Forms in which two readings of a text are equal although OCR took one character for another.

/** Undoes what OCR makes of 0 and 1, capital L included, so the result is for comparing only. */
export function normalizeNumericConfusables(text = ''): string {
  return text.replace(/[OoＯｏ〇○]/g, '0').replace(/[ILlｌ１丨|￨]/g, '1');
}

const IGNORED_SIGNS = /[\s｜，,、:：;；·•.．\-—_()（）【】[\]「」『』“”‘’"'《》<>〈〉{}！？!?]/g;

/** The form in which numbers and names read by OCR are compared. */
export function normalizeForMatching(text = ''): string {
  return normalizeNumericConfusables(text).replace(IGNORED_SIGNS, '');
}
