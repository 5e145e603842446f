// The labels of a licence stand without colons, wide apart, and are read as part of what is around them. An address that
// begins with the name of the firm and runs on over 类型 and 经营场所 would hide all three fields.
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const LABEL = /经\s?营\s?场\s?所|营业场所|住\s?所(?!地)|(?:注册|经营|营业)地址/g;
/** Two addresses in one finding: the first has to stay hidden as well. */
const ADDRESS_BEFORE = /[路街巷弄村镇乡号栋幢室]/;
const LEAST_ADDRESS = 6;

export function beginBehindLabels(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  return matches.map((match) => {
    const { start, end } = match.position;
    const label = match.type === 'address' ? [...text.slice(start, end).matchAll(LABEL)].at(-1) : undefined;
    if (!label || label.index === 0) return match;
    const labelStart = start + label.index;
    let from = labelStart + label[0].length;
    while (/[\s:：]/.test(text[from])) from++;
    // The firm was found by itself, and stays hidden.
    const isFoundBefore = matches.some(
      ({ type, position }) =>
        type !== 'address' &&
        position.start < labelStart &&
        position.end > start &&
        position.end <= labelStart,
    );
    if (!isFoundBefore || ADDRESS_BEFORE.test(text.slice(start, labelStart)) || end - from < LEAST_ADDRESS)
      return match;
    const original = text.slice(from, end);
    return { ...match, original, position: { start: from, end } };
  });
}
