/**
 * Cuts out a match with up to 30 characters on either side.
 */
const CONTEXT_LENGTH = 30;

export function getMainChainContext(text: string, start: number, length: number): string {
  return text.slice(Math.max(0, start - CONTEXT_LENGTH), start + length + CONTEXT_LENGTH);
}
