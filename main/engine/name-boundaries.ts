// Brings what the name model found and the people whom the text introduces together. The model often cuts a rare name
// short, takes a word along with it, or calls it an organisation; where the text itself shows the whole name, that counts.
import type { PIIMatch, TextSpan } from '../../src/shared/entities/pii-match.ts';
import { endsWithAny, words } from '../entities/word-matching.ts';
import { findPatternMatches } from '../entities/literal-finder.ts';
import { isPlausibleShortName, matchSurname } from '../entities/surnames.ts';
import { leadingRoleLength, mayBeginName } from './named-people.ts';
import { SpanIndex, spanContains } from './span-index.ts';
import { maskNameAfterFirst } from './text-windows.ts';
import { isFunctionWord, personNameEnd } from './validators/name-span.ts';

const ORG_ENDINGS = words(`
  公司 集团 银行 支行 分行 法院 检察院 公安局 派出所 学校 大学 学院 医院 事务所 委员会 中心 研究院 研究所 协会 厂 局 厅 院 所 社 店 行 部
  馆 队 科技 商贸 集团 餐厅 酒店 园
`);
/** More than this beside a known name is a text of its own. */
const MOST_EXTRA = 3;

interface KnownName extends TextSpan {
  confidence: number;
}

export function settleNameBoundaries(
  text: string,
  matches: readonly PIIMatch[],
  people: readonly PIIMatch[],
): PIIMatch[] {
  const certainty = new Map<string, number>();
  for (const { original, confidence } of people) {
    certainty.set(original, Math.max(confidence, certainty.get(original) ?? 0));
  }
  const names = [...certainty.keys()].sort((a, b) => b.length - a.length);
  const places = new SpanIndex<KnownName>();
  for (const [name, occurrences] of findPatternMatches(text, names)) {
    for (const { start, end } of occurrences) {
      places.add({ start, end }, { start, end, confidence: certainty.get(name)! });
    }
  }
  const settled = matches.map((match) => settle(text, match, places));
  const taken = new SpanIndex();
  for (const { position } of settled) taken.add(position, position);
  return [...settled, ...people.filter(({ position }) => !taken.overlaps(position))];
}

function settle(text: string, match: PIIMatch, names: SpanIndex<KnownName>): PIIMatch {
  const { type, original, position, meta } = match;
  if (meta?.source !== 'ner_direct' || (type !== 'name_cn' && type !== 'org_name')) return match;
  if (type === 'org_name' && endsWithAny(original, ORG_ENDINGS)) return match;
  const known = names.firstOverlapping(position, (span) => {
    const isLonger = spanContains(span, position);
    return isLonger || (spanContains(position, span) && original.length - (span.end - span.start) <= MOST_EXTRA);
  });
  if (known) return asName(text, match, known, known.confidence);
  const span = refit(text, match);
  return span ? asName(text, match, span) : match;
}

/** The span that the words around a model's name give it: 金大力 for 司机金, 江河 for 江河也. */
function refit(text: string, { type, original, position }: PIIMatch): TextSpan | undefined {
  if (!/^[\u4e00-\u9fa5]{1,5}$/.test(original)) return undefined;
  let start = position.start + leadingRoleLength(original);
  const isWithoutSurname =
    start === position.start &&
    original.length <= 2 &&
    start > 0 &&
    mayBeginName(text, start - 1) &&
    matchSurname(text[start - 1]!, 'full') &&
    personNameEnd(text, start - 1) === position.end;
  if (isWithoutSurname) start -= 1;
  const end = personNameEnd(text, start);
  if (end === undefined || end === start + 1) return undefined;
  // 沙玛曲比 is no 沙玛曲, but 刘姐那边 is 刘姐
  if (end < position.end && !isFunctionWord(text, end)) return undefined;
  // 税国强 as an organisation
  if (type === 'org_name') return isPlausibleShortName(text.slice(start, end)) && end === position.end ? { start, end } : undefined;
  return { start, end };
}

function asName(text: string, match: PIIMatch, { start, end }: TextSpan, confidence = 0): PIIMatch {
  const { original, meta } = match;
  const name = text.slice(start, end);
  return {
    ...match,
    type: 'name_cn',
    original: name,
    masked: maskNameAfterFirst(name),
    position: { start, end },
    confidence: Math.max(match.confidence, confidence),
    meta: name === original ? meta : { ...meta, boundaryNormalizedFrom: original },
  };
}
