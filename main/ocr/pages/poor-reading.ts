// A blurred photo is read as nonsense or not at all, and its few findings don't show that: people still read names and
// numbers in it easily. Only the confidence of its lines tells.
import { withoutSpace } from '#shared/without-space.ts';

const DOUBTFUL_LINE = 0.8;
/** From here on, a fifth of a page's text or more is wrong or missing. Signatures and stamps on a page that is read well stay below. */
const DOUBTFUL_SHARE = 0.3;
/** A code, a seal or a logo alone gives a few meaningless characters. */
const MIN_DOUBTFUL = 12;
/** The grain of a coloured background is read as hundreds of shorter lines. */
const SHORTEST_LINE = 3;

/** @param lines Of one picture. Some engines say 0 where they know no confidence. */
export function isPoorlyRead(lines: readonly { text: string; confidence?: number }[]): boolean {
  let [all, doubtful] = [0, 0];
  for (const { text, confidence } of lines) {
    const { length } = withoutSpace(text);
    all += length;
    if (length >= SHORTEST_LINE && confidence && confidence < DOUBTFUL_LINE) doubtful += length;
  }
  return doubtful >= MIN_DOUBTFUL && doubtful >= DOUBTFUL_SHARE * all;
}
