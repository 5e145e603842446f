/** The first place of a text that lies wholly inside [from, to); −1 when there is none. */
export function indexInWindow(text: string, needle: string, from: number, to: number): number {
  const start = Math.max(0, from);
  const index = text.slice(start, Math.max(start, to)).indexOf(needle);
  return index < 0 ? -1 : start + index;
}

/** The text around a span, clipped to the document. */
export function textAround(text: string, start: number, end: number, before: number, after = before): string {
  return text.slice(Math.max(0, start - before), end + after);
}
