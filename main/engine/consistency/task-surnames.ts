// – 赵：, 架构设计（钱）：, 编码规范（孙负责）, Z：周，W：吴: a small group divides its work, and one character says who does what. The list is what
// shows them, since 黄： and （金） alone may be a colour or a metal.

import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { nameMatch } from '../named-by-text/named-people.ts';
import { surnameOf } from '../named-by-text/titled-names.ts';
import { SpanIndex } from '../text/span-index.ts';

/** With the mark beside them, since a single character is looked for nowhere. */
const PLACES =
  /(?<=^[^\u4e00-\u9fa5A-Za-z\d\n]{0,12})[\u4e00-\u9fa5][：:]|(?<=[\u4e00-\u9fa5A-Za-z])[（(][\u4e00-\u9fa5](?=(?:负责)?[）)])|(?<=(?<![A-Za-z])[A-Za-z])[：:][\u4e00-\u9fa5](?=[，,、；;。\s]|$)/gm;
const IN_CHARGE = /^\s?负责/;
/** 长：, 高：, 周：, 时： stand in lists of measures and dates, 原：, 代：, 申： in the records of courts. */
const ALSO_LABELS = '长高宽周时年方和单从于同全有空原双是支付审代申仲';
const FEWEST_PEOPLE = 2;
const CONFIDENCE = 0.86;
/** Y：黄，W：白: beside 白, which is nobody's surname here, the other letters stand for colours as well. */
const OF_LETTER = /(?<![A-Za-z])[A-Za-z][：:]([\u4e00-\u9fa5])(?=[，,、；;。\s]|$)/g;
const LEGEND = 30;

const surnameIn = (place: string): string => place.replace(/[（(：:]/, '');
const isSurname = (word: string): boolean => matchSurname(word, 'full') === word;

const isInLegend = (text: string, at: number): boolean =>
  [...text.slice(Math.max(0, at - LEGEND), at + LEGEND).matchAll(OF_LETTER)].some(
    ({ 1: word }) => !isSurname(word),
  );

/** In the whole document: a page of a PDF may hold but the last item of the list. */
export function findTaskSurnames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const known = new Set(matches.flatMap((match) => surnameOf(match) ?? []));
  const places = [...text.matchAll(PLACES)].filter(({ index, 0: place }) => {
    const surname = surnameIn(place);
    if (!isSurname(surname)) return false;
    return /^[：:]/.test(place) ? !isInLegend(text, index) : !ALSO_LABELS.includes(surname);
  });
  const surnames = places.map(({ 0: place }) => surnameIn(place));
  const people = new Set(surnames.filter((surname) => known.has(surname) || matchSurname(surname)));
  if (people.size < FEWEST_PEOPLE) return [];
  const isInCharge = places.some(({ index, 0: place }) => {
    const end = index + place.length;
    return IN_CHARGE.test(text.slice(end, end + 3));
  });
  const areKnown = [...people].filter((surname) => known.has(surname)).length >= FEWEST_PEOPLE;
  if (!isInCharge && !areKnown) return [];
  const taken = new SpanIndex();
  // 吴，s, of which the name model makes somebody, goes in the end.
  for (const { original, position } of matches) if (!/[，,]/.test(original)) taken.add(position, position);
  return places
    .map(({ index, 0: place }) => ({ start: index, end: index + place.length }))
    .filter((span) => !taken.overlaps(span))
    .map((span) => nameMatch(text, span, CONFIDENCE, 'nickname'));
}
