import { isTextType, normalizeEntityType } from '#shared/entities/entity-type.ts';
import {
  CODE_LIKE_ENTITY_TYPES,
  isAmountOccurrence,
  isWholeCode,
} from '#shared/entities/occurrence-boundaries.ts';
import type { OriginalSpan, PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { doAtOnce, type LongWork } from '#shared/long-work.ts';
import { clamp } from '#shared/numbers.ts';
import { UNSEEN } from '#shared/unseen.ts';
import { isUserSource } from '#shared/workspace/finding-origin.ts';
import { findSpacedLabeledEmails, findTokenIndexInOcrLine } from './fields/contact-extractors.ts';
import { contains, MatchList } from './matches/match-list.ts';
import { isPartOfOther } from './matches/part-of-other.ts';
import { isSureFinding, withoutLoneGuesses } from './matches/sure-finding.ts';
import { GENERIC_ORG_SURFACES, orgPropagationContext } from './organisations/org-surface-tiers.ts';
import { isPlainWord } from './people/person-places.ts';
import { isCitedAuthor, isForeignName } from './people/transliterated-names.ts';
import { isBesideWord, isWholeWord, type PlaceTest, repeatedNameTest } from './people/word-names.ts';
import { cutsLatinWord } from './word-matching.ts';

// An entity that was recognised with confidence in one place is hidden wherever the document repeats it.

/** For each type and text, the surest match; a pipeline may carry one from page to page. */
export type DocumentEntityRegistry = Map<string, PIIMatch>;

export interface DocumentOccurrenceOptions {
  registry?: DocumentEntityRegistry;
  /** Set on added matches. */
  pageNumber?: number;
  /** False forbids an occurrence there, such as one that would run over two table cells. */
  canPropagateSpan?: (start: number, end: number) => boolean;
  /** Of two texts that share some characters, the surer one counts, unless all that they cover is to be hidden. */
  keepsCrossing?: boolean;
}

const INVISIBLE = new RegExp(`[\\s${UNSEEN}]+`, 'g');

function compact(text: string | undefined): string {
  return (text ?? '').replace(INVISIBLE, '');
}

// ---- Seeds

const NAME_TYPES = new Set(['name_cn', 'org_name']);
const SEED_LENGTH = { min: 2, max: 200 };
const LIKELY_ORGANISATION = 0.9;
const PERSON_NAME = /^[\u4e00-\u9fff]{2,4}$/;
/** Also 澜川公司木渎店, whose end would tell where it is */
const ORGANISATION_END =
  /(?:公司|集团|企业|银行|支行|分行|法院|检察院|公安局|派出所|学校|大学|医院|事务所|委员会|中心|研究院|研究所|协会|厂|局|厅|院|所|公司[\u4e00-\u9fff]{2,6}店)$/;
/** 青禾贸易有限公司 is nothing but that firm, whatever stands around it. */
const REGISTERED_NAME = /^.{4,}(?:有限(?:责任)?公司|律师事务所|会计师事务所|[（(](?:有限|普通)合伙[）)])$/;
const ORGANISATION_SOURCE = /org_consistency|org_short_form/;

function isUserMatch({ meta }: PIIMatch): boolean {
  if (!meta) return false;
  const isMarked =
    meta.isUserAdded || meta.manual || meta.userAdjusted || meta.rangeAdjusted || meta.syntheticOccurrence;
  return Boolean(isMarked) || isUserSource(meta.source) || isUserSource(meta.operationSource);
}

/** 太子奶: no ending tells that it is a company, but the name model is nearly sure. */
function isLikelyOrganisation({ type, confidence, meta }: PIIMatch): boolean {
  return meta?.ner?.type === type && (meta.ner.score ?? confidence) >= LIKELY_ORGANISATION;
}

function isDocumentEntitySeed(match: PIIMatch): boolean {
  const type = normalizeEntityType(match.type);
  if (!isTextType(type) || (type === 'other' && match.type !== 'other')) return false;
  const text = compact(match.original);
  if (text.length < SEED_LENGTH.min || text.length > SEED_LENGTH.max || isUserMatch(match)) return false;
  if (!Number.isFinite(match.confidence) || match.confidence < 0.8) return false;
  if (isSureFinding(match) && type !== 'address') return true;
  switch (type) {
    case 'name_cn':
      return (
        (PERSON_NAME.test(text) || isForeignName(match.original.trim()) || isCitedAuthor(text)) &&
        match.confidence >= 0.85
      );
    case 'org_name':
      // 中国 and 苏州, too, are taken for a firm now and then.
      if (isLikelyOrganisation(match)) return !GENERIC_ORG_SURFACES.has(text) && !REGIONS.has(text);
      return (
        text.length >= 3 &&
        text.length <= 80 &&
        (ORGANISATION_END.test(text) || ORGANISATION_SOURCE.test(match.meta?.source ?? ''))
      );
    case 'address':
    // Four digits behind a name say nothing elsewhere.
    case 'cert_no':
      return text.length >= 5;
    case 'other':
      // The password 123456 counts something elsewhere.
      return text.length >= 4 && match.confidence >= 0.9 && !/^(?:\d+|[a-z]+)$/i.test(text);
    default:
      return true;
  }
}

function seedKey(match: PIIMatch): string {
  return `${match.type}\0${compact(match.original)}`;
}

export function registerDocumentEntitySeeds(
  matches: readonly PIIMatch[],
  registry: DocumentEntityRegistry,
): void {
  for (const match of withoutLoneGuesses(matches)) {
    if (!isDocumentEntitySeed(match)) continue;
    const key = seedKey(match);
    const known = registry.get(key);
    if (!known || match.confidence > known.confidence) registry.set(key, match);
  }
}

// ---- Finding the occurrences

/** Between two characters of one occurrence: some spaces, then at most one line end and its indentation. */
const LAYOUT_GAP = new RegExp(`^[ \\t\\u00a0\\u3000${UNSEEN}]{0,4}(?:\\r?\\n[ \\t\\u00a0\\u3000]{0,4})?$`);
/** Where one block of a recognised page ends, its last line is full and a sentence goes on in the next. */
const END_OF_BLOCK =
  /(?<=[^\n]{24}[\u4e00-\u9fa5])[ \t]{0,4}\r?\n[ \t]{0,4}\r?\n[ \t]{0,4}(?=[\u4e00-\u9fa5]{2})/y;

/** A page may end within a text. Two paragraphs never make one as long as this by chance. */
const PAGE_END = /^[ \t]{0,4}\r?\n[ \t]{0,4}\r?\n[ \t]{0,4}$/;
const CLEAR_LENGTH = 8;

/** Whether nothing but the layout parts two characters of a text. */
function isLayout(text: string, { start, end }: TextSpan, length: number): boolean {
  const gap = text.slice(start, end);
  if (LAYOUT_GAP.test(gap) || (length >= CLEAR_LENGTH && PAGE_END.test(gap))) return true;
  END_OF_BLOCK.lastIndex = start;
  return END_OF_BLOCK.test(text) && END_OF_BLOCK.lastIndex === end;
}

/** For each seed text, its places in a text, found in one pass whatever their number. */
function findSeedPlaces(text: string, seedTexts: string[]): Map<string, TextSpan[]> {
  const visible = compact(text);
  const places: number[] = [];
  // Nothing but what is invisible lies between two characters of the other text.
  for (let index = 0; index < text.length; index++) {
    if (text.charCodeAt(index) === visible.charCodeAt(places.length)) places.push(index);
  }
  const isJoined = (first: number, end: number): boolean => {
    for (let at = first + 1; at < end; at++) {
      const gapStart = places[at - 1] + 1;
      if (places[at] > gapStart && !isLayout(text, { start: gapStart, end: places[at] }, end - first))
        return false;
    }
    return true;
  };
  const found = new Map<string, TextSpan[]>();
  for (const [seedText, occurrences] of findPatternMatches(visible, seedTexts)) {
    found.set(
      seedText,
      occurrences
        .filter(({ start, end }) => isJoined(start, end))
        .map(({ start, end }) => ({ start: places[start], end: places[end - 1] + 1 })),
    );
  }
  return found;
}

/** Tells whether a text that was found elsewhere means the same at a place. */
function placeTest(
  type: string,
  seed: PIIMatch,
  seedText: string,
  text: string,
  places: readonly TextSpan[],
): PlaceTest {
  if (type === 'name_cn') return repeatedNameTest(seedText, text, places);
  if (type !== 'org_name' || ORGANISATION_END.test(seedText)) return () => true;
  const isSure = isSureFinding(seed);
  // 大地 is a word as well: where a text tells of a firm of that name, 收到大地的货物 mostly means the firm.
  // Of 苏州方言 the model may have taken the first three characters for a firm, and a column of projects may hold 开源社.
  const { ner, source = '' } = seed.meta ?? {};
  const isGuess = !isSure && (ner?.score !== undefined || source.startsWith('table_column'));
  const isPlace = isGuess ? isWholeWord : isBesideWord;
  return (text, span) => isPlace(text, span) && (isSure || !isPlainWord(text, span));
}

type FindOccurrences = (seed: PIIMatch) => TextSpan[];

function occurrenceFinder(
  text: string,
  registry: DocumentEntityRegistry,
  options: DocumentOccurrenceOptions,
): FindOccurrences {
  const seedTexts = [...registry.values()].map((seed) => compact(seed.original));
  const places = findSeedPlaces(text, [...new Set(seedTexts)]);
  const namesParty = orgPropagationContext(text);
  const cache = new Map<string, TextSpan[]>();
  const mayStandAt = (type: string, span: TextSpan, seedText: string): boolean => {
    if (options.canPropagateSpan && !options.canPropagateSpan(span.start, span.end)) return false;
    // 3-1102 is no part of 13-11025
    const isCode = (type === 'address' || type === 'other') && !/\p{Script=Han}/u.test(seedText);
    if (isCode || CODE_LIKE_ENTITY_TYPES.has(type)) return isWholeCode(text, span, type);
    if (cutsLatinWord(text, span) && NAME_TYPES.has(type)) return false;
    if (type === 'contract_amount') return isAmountOccurrence(text, span, seedText);
    return type !== 'org_name' || REGISTERED_NAME.test(seedText) || namesParty(span.start, span.end);
  };
  return (seed) => {
    const key = seedKey(seed);
    let occurrences = cache.get(key);
    if (!occurrences) {
      const seedText = compact(seed.original);
      const type = normalizeEntityType(seed.type);
      const candidates = places.get(seedText) ?? [];
      const meansSeed = placeTest(type, seed, seedText, text, candidates);
      occurrences = candidates.filter((span) => mayStandAt(type, span, seedText) && meansSeed(text, span));
      cache.set(key, occurrences);
    }
    return occurrences;
  };
}

// ---- Completing a list of matches

function holdsItsText(text: string, match: PIIMatch): boolean {
  const { start, end } = match.position ?? {};
  const isValid = Number.isInteger(start) && Number.isInteger(end) && start >= 0 && end <= text.length;
  return isValid && compact(text.slice(start, end)) === compact(match.original);
}

function hasBoxes({ meta }: PIIMatch): boolean {
  return Boolean(meta?.bbox || meta?.bboxes);
}

function withoutRepeats(matches: readonly PIIMatch[]): PIIMatch[] {
  const known = new Set<string>();
  return matches.filter((match) => {
    if (isUserMatch(match)) return true;
    const { start, end } = match.position ?? {};
    const key = `${normalizeEntityType(match.type)}|${start}|${end}|${compact(match.original)}`;
    const isNew = !known.has(key);
    known.add(key);
    return isNew;
  });
}

function reconciled(match: PIIMatch, supersededBy?: OriginalSpan): PIIMatch {
  const meta = { ...match.meta, documentOccurrenceReconciled: true };
  return { ...match, meta: supersededBy ? { ...meta, supersededBy } : meta };
}

function toSpan({ original, position }: PIIMatch): OriginalSpan {
  return { start: position.start, end: position.end, original };
}

function occurrenceMatch(
  text: string,
  seed: PIIMatch,
  span: TextSpan,
  replaced: PIIMatch[],
  pageNumber: number | undefined,
): PIIMatch {
  const match: PIIMatch = {
    type: seed.type,
    original: text.slice(span.start, span.end),
    position: { ...span },
    confidence: seed.confidence,
    meta: {
      source: 'document_entity_consistency',
      seedSource: seed.meta?.source,
      seedPageNumber: seed.pageNumber,
      occurrenceCompletion: true,
    },
  };
  if (pageNumber !== undefined) match.pageNumber = pageNumber;
  if (normalizeEntityType(seed.type) === 'org_name') match.meta.orgPropagationContextGuard = true;
  // What showed that the seed is an organisation shows it for its other places.
  if (seed.meta?.glossaryEvidence) match.meta.glossaryEvidence = seed.meta.glossaryEvidence;
  if (seed.meta?.ner) match.meta.ner = seed.meta.ner;
  if (seed.meta?.alsoType) match.meta.alsoType = seed.meta.alsoType;
  if (replaced.length > 0) match.meta.replacesSpans = replaced.map(toSpan);
  return match;
}

/** 岚私刻公司 in 邵向岚私刻公司印章: a guess that reaches into a name of which the model is sure elsewhere. */
function isStrayNeighbour(match: PIIMatch, seed: PIIMatch, span: TextSpan): boolean {
  const isGuess = !isUserMatch(match) && !isSureFinding(match) && NAME_TYPES.has(match.type);
  return isSureFinding(seed) && isGuess && !contains(match.position, span);
}

/** 大嫂千 over a part of 千惠: what it leaves readable of a known name is masked beside it. */
function leavesRest(match: PIIMatch, seed: PIIMatch, span: TextSpan): boolean {
  const isGuess = !isUserMatch(match) && !isSureFinding(match) && NAME_TYPES.has(match.type);
  return seed.type === 'name_cn' && isGuess && !contains(match.position, span);
}

/**
 * Adds a match wherever a recognised entity stands and none covers it yet; shorter finds inside such a place
 * give way to it. Every match comes back marked, so that the review pages don't complete it a second time.
 */
export function completeDocumentEntityOccurrences(
  text: string,
  matches: PIIMatch[],
  options: DocumentOccurrenceOptions = {},
): PIIMatch[] {
  return doAtOnce(documentOccurrenceWork(text, matches, options));
}

export function* documentOccurrenceWork(
  text: string,
  matches: PIIMatch[],
  options: DocumentOccurrenceOptions = {},
): LongWork<PIIMatch[]> {
  if (!text) return matches;
  const registry: DocumentEntityRegistry = options.registry ?? new Map();
  registerDocumentEntitySeeds(matches, registry);
  if (registry.size === 0) return matches.map((match) => reconciled(match));
  yield;
  const occurrencesOf = occurrenceFinder(text, registry, options);
  yield;

  // A seed with stale offsets comes back at the places where its text really stands.
  const isMisplaced = (match: PIIMatch) =>
    !hasBoxes(match) &&
    !holdsItsText(text, match) &&
    isDocumentEntitySeed(match) &&
    occurrencesOf(match).length > 0;
  const working = new MatchList(text.length);
  for (const match of withoutRepeats(matches.filter((match) => !isMisplaced(match)))) working.addMatch(match);

  const superseded = new Map<PIIMatch, OriginalSpan>();
  for (const seed of registry.values()) {
    const type = normalizeEntityType(seed.type);
    const seedText = compact(seed.original);
    const seedLength = seedText.length;
    const hidesCrossing = options.keepsCrossing || (type === 'org_name' && REGISTERED_NAME.test(seedText));
    const givesWay = (match: PIIMatch, span: TextSpan) =>
      !isUserMatch(match) &&
      normalizeEntityType(match.type) === type &&
      contains(span, match.position) &&
      compact(match.original).length < seedLength;
    for (const span of occurrencesOf(seed)) {
      // 逄远帆海鲜店 holds a place of 逄远帆, which counts when companies stay readable.
      const isAround = (match: PIIMatch) =>
        (type !== 'name_cn' || match.type === 'org_name') && isPartOfOther({ type, position: span }, match);
      const isBeside = (match: PIIMatch) =>
        hidesCrossing &&
        !contains(match.position, span) &&
        !contains(span, match.position) &&
        (options.keepsCrossing || !isStrayNeighbour(match, seed, span));
      const present = working
        .overlapping(span)
        .filter((match) => !superseded.has(match) && !isAround(match) && !isBeside(match));
      const rivals = present.filter((match) => !givesWay(match, span));
      const isStray = (match: PIIMatch) => isStrayNeighbour(match, seed, span);
      if (!rivals.every((match) => isStray(match) || leavesRest(match, seed, span))) continue;
      // A neighbour that is no name itself may hide something else, and stays.
      const replaced = present.filter(
        (match) => !rivals.includes(match) || (match.type === seed.type && isStray(match)),
      );
      const added = occurrenceMatch(text, seed, span, replaced, options.pageNumber);
      for (const match of replaced) {
        if (match.meta?.visualTable) superseded.set(match, toSpan(added));
        else working.remove(match);
      }
      working.addMatch(added);
    }
    yield;
  }
  return working.list().map((match) => reconciled(match, superseded.get(match)));
}

// ---- Services for pipelines that work page by page

function matchKey(match: PIIMatch): string {
  return `${match.type}|${match.position?.start}|${match.position?.end}|${compact(match.original)}`;
}

/** The matches of the second list that the first one lacks. */
export function addedDocumentEntityOccurrences(
  first: readonly PIIMatch[],
  second: readonly PIIMatch[],
): PIIMatch[] {
  const known = new Set(first.map(matchKey));
  return second.filter((match) => !known.has(matchKey(match)));
}

function moved(span: OriginalSpan, offset: number): OriginalSpan {
  return { ...span, start: span.start + offset, end: span.end + offset };
}

export function translateDocumentEntityReplacesSpans(match: PIIMatch, offset: number): PIIMatch {
  const { replacesSpans, supersededBy } = match.meta ?? {};
  if (offset === 0 || !(replacesSpans?.length || supersededBy)) return match;
  const meta = { ...match.meta };
  if (replacesSpans) meta.replacesSpans = replacesSpans.map((span) => moved(span, offset));
  if (supersededBy) meta.supersededBy = moved(supersededBy, offset);
  return { ...match, meta };
}

/** Moves the spans of a match found in a normalised text back to the raw text behind it. */
export function remapDocumentEntityReplacesSpans(
  match: PIIMatch,
  rawText: string,
  normalisedText: string,
  offsetMap: readonly number[],
): PIIMatch {
  const { replacesSpans, supersededBy } = match.meta ?? {};
  if (!replacesSpans && !supersededBy) return match;
  if (!Array.isArray(offsetMap) || offsetMap.length === 0) return match;
  if (!normalisedText || normalisedText === rawText) return match;
  const remap = (span: OriginalSpan): OriginalSpan | undefined => {
    const lastIndex = offsetMap.length - 1;
    const first = clamp(Math.trunc(span.start), 0, lastIndex);
    const last = clamp(Math.trunc(span.end) - 1, first, lastIndex);
    const start = offsetMap[first];
    const end = offsetMap[last] + 1;
    if (!Number.isFinite(start) || !Number.isFinite(end) || end < start) return undefined;
    return { start, end, original: rawText.slice(start, end) || span.original };
  };
  const meta = { ...match.meta };
  meta.replacesSpans = (replacesSpans ?? []).flatMap((span) => remap(span) ?? []);
  if (supersededBy) meta.supersededBy = remap(supersededBy) ?? supersededBy;
  return { ...match, meta };
}

// ---- The e-mail address around a place on a recognised line

const VISIBLE = new RegExp(`[^\\s${UNSEEN}]`, 'g');
/** zhangsan@example.com */
const EMAIL = /(?<![a-z0-9._%+-])[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}/gi;

/** Here `end` is the index of the last character. */
function pickSpan(spans: readonly TextSpan[], position: number): TextSpan | null {
  return spans.find(({ start, end }) => start <= position && position <= end) ?? spans[0] ?? null;
}

/** Also where recognition has put blanks into the address, or took an o for a zero. */
function readEmailSpans(lineText: string, address: string): TextSpan[] {
  const wanted = compact(address);
  if (!wanted.includes('@')) return [];
  const places = [...lineText.matchAll(VISIBLE)].map(({ index }) => index);
  const line = places.map((place) => lineText[place]).join('');
  return places.flatMap((start, at) => {
    const read = line.slice(at, at + wanted.length);
    const isSame = findTokenIndexInOcrLine(read, wanted, 'email') === 0;
    return isSame ? { start, end: places[at + wanted.length - 1] } : [];
  });
}

/** Finds the address that covers a position; the `end` of the answer is the index of its last character. */
export function findEmailOccurrenceForPosition(
  lineText: string,
  position: number,
  address?: string | null,
): TextSpan | null {
  const read = address ? pickSpan(readEmailSpans(lineText, address), position) : null;
  if (read) return read;
  const plain = [...lineText.matchAll(EMAIL)].map(({ 0: { length }, index }) => ({
    start: index,
    end: index + length - 1,
  }));
  const spaced = findSpacedLabeledEmails(lineText).map(({ start, end }) => ({ start, end: end - 1 }));
  return pickSpan(
    [...plain, ...spaced].sort((a, b) => a.start - b.start || b.end - a.end),
    position,
  );
}
