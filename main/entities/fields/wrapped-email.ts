// An e-mail address that goes on in the next line: what is found of it else is half of it.
import { rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';

interface PlacedLine {
  text: string;
  rect?: Rect;
}

const LAST_TOKEN = /[\w.%+@-]*$/;
const FIRST_TOKEN = /^[\w.%+@-]*/;
/** ouyang.li@example.com */
const ADDRESS = /^[\w.%+-]+@[a-z0-9.-]+\.[a-z]{2,}/i;
const PHONE = /^1\d{10}$/;

export function isWrappedEmail(upper: PlacedLine, lower: PlacedLine): boolean {
  const [[start], [end]] = [LAST_TOKEN.exec(upper.text)!, FIRST_TOKEN.exec(lower.text)!];
  if (!start || !end || ADDRESS.test(start) || !ADDRESS.test(start + end)) return false;
  // Else the lower line may hold a whole address, below a word or a phone number.
  return start.includes('@') || end.startsWith('@') || (fillsItsLine(upper, lower) && !PHONE.test(start));
}

function fillsItsLine({ rect: upper }: PlacedLine, { rect: lower }: PlacedLine): boolean {
  if (!upper || !lower) return false;
  const isBelow = lower.y > upper.y + upper.height / 2 && lower.x < upper.x + upper.height;
  return isBelow && rightOf(upper) > rightOf(lower) - upper.height;
}
