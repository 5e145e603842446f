/** Pieces of this length stay in memory that was just used. */
const LENGTH = 4000;
const IDEOGRAPH = /[\u4E00-\u9FFF]/g;

/**
 * Changes a text piece by piece: each form of a whole document that lies between the first and the last would need new
 * memory from the system. No piece ends within a blank, an escape or a character with its marks, since the next begins
 * with an ideograph. `change` must not look across one.
 */
export function changeInPieces(text: string, change: (piece: string) => string): string {
  if (text.length <= LENGTH) return change(text);
  const pieces: string[] = [];
  for (let start = 0; start < text.length; ) {
    IDEOGRAPH.lastIndex = start + LENGTH;
    const end = IDEOGRAPH.exec(text)?.index ?? text.length;
    pieces.push(change(text.slice(start, end)));
    start = end;
  }
  return pieces.join('');
}
