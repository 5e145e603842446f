/**
 * Indexes the known texts by first character and length once, so that scanning a haystack tries at
 * each position only the lengths that can begin there.
 */
export interface FoundText {
  text: string;
  start: number;
  end: number;
}

/** For many texts to be found in many short cells: left to right, without overlap, at each place the longest. */
export function textFinder(texts: Iterable<string>): (haystack: string) => FoundText[] {
  const known = new Set(texts);
  const lengthsByFirst = new Map<string, number[]>();
  for (const text of known) {
    const lengths = lengthsByFirst.get(text[0]) ?? [];
    if (text && !lengths.includes(text.length))
      lengthsByFirst.set(
        text[0],
        [...lengths, text.length].sort((a, b) => b - a),
      );
  }
  return (haystack) => {
    const found: FoundText[] = [];
    for (let start = 0; start < haystack.length; ) {
      const length = lengthsByFirst
        .get(haystack[start])
        ?.find(
          (candidate) =>
            start + candidate <= haystack.length && known.has(haystack.slice(start, start + candidate)),
        );
      if (length) found.push({ text: haystack.slice(start, start + length), start, end: start + length });
      // A match is skipped as a whole, a failed position by one character: with 张三 and 三丰 known,
      // 张三丰 yields 张三 alone.
      start += length ?? 1;
    }
    return found;
  };
}
