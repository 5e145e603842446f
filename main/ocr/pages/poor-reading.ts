// A blurred photo is read as nonsense or not at all, and its few findings don't show that: people still read names and
// numbers in it easily. Only the confidence of its lines tells.
import { withoutSpace } from '#shared/without-space.ts';

const DOUBTFUL_LINE = 0.8;
/** From here on, half of a page's text is wrong or missing. Signatures and stamps on a page that is read well stay far below. */
const DOUBTFUL_SHARE = 0.35;
/** A code, a seal or a logo alone gives a few meaningless characters. */
const MIN_DOUBTFUL = 12;

/** @param lines Of one picture. Some engines say 0 where they know no confidence. */
export function isPoorlyRead(lines: readonly { text: string; confidence?: number }[]): boolean {
  let [all, doubtful] = [0, 0];
  for (const { text, confidence } of lines) {
    const { length } = withoutSpace(text);
    all += length;
    if (confidence && confidence < DOUBTFUL_LINE) doubtful += length;
  }
  return doubtful >= MIN_DOUBTFUL && doubtful >= DOUBTFUL_SHARE * all;
}
