// Where characters stand in a line of which only the whole box is known.

const WIDE_RANGES: readonly (readonly [number, number])[] = [
  [0x2e80, 0x9fff],
  [0xf900, 0xfaff],
  [0xfe30, 0xfe4f],
  [0xff01, 0xff60],
  [0xffe0, 0xffe6],
  [0x20000, 0x2fa1f],
];

export function isWideChar(character: string): boolean {
  const code = character.codePointAt(0) ?? 0;
  return WIDE_RANGES.some(([first, last]) => code >= first && code <= last);
}

/** Where a range of characters stands in a text block of which only the width is known. Counts characters. */
export function estimateCharRangeGeometry(
  text: string,
  start: number,
  end: number,
  blockWidth: number,
): { offset: number; width: number } {
  const units = Array.from(text, (character) => (isWideChar(character) ? 2 : 1));
  const sum = (part: readonly number[]) => part.reduce((total, value) => total + value, 0);
  const unitWidth = blockWidth / Math.max(1, sum(units));
  return { offset: sum(units.slice(0, start)) * unitWidth, width: sum(units.slice(start, end)) * unitWidth };
}

/** The share of a recognised line that a character takes, where OCR gave no character boxes. */
export function ocrCharacterWeight(character: string): number {
  if (/[\u3400-\u9fff]/.test(character)) return 1;
  return /\s/.test(character) ? 0.3 : 0.55;
}
