import { foldedCodeAt, foldedText } from '#main/office/reading/folded-text.ts';
import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { isShortCode, joinsOtherWords, standsAlone } from '#shared/entities/occurrence-boundaries.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { freeParts } from '#shared/free-parts.ts';
import { overlappingRuns, withoutHidden } from '#shared/masked-parts.ts';
import { withoutFullStop } from '#shared/narrow-marks.ts';
import {
  getReplacement,
  pseudonymToken,
  searchText,
  usesOrgPropagationContextGuard,
} from './masking-entities.ts';

/** An entity text made ready for the search. Entities that differ in nothing that the search sees share one. */
export interface Literal {
  entity: DocxMaskEntity;
  search: string;
  normalized: string;
  /** Its place in the order of the entities: a lower one wins where two overlap. */
  order: number;
  isGuarded: boolean;
  /** What is written in place of the text, with the shorter entities inside a mask masked as well. */
  written?: string;
}

interface TrieNode {
  next: Map<number, TrieNode>;
  /** The literals whose folded text ends here. */
  literals: Literal[] | null;
}

export type LiteralLookup = TrieNode;

export interface Hit {
  literal: Literal;
  start: number;
  end: number;
  /** The text stands in the document exactly as the entity has it. */
  isExact: boolean;
  /** The whole text of the entity, of which a longer one beside it may have left but a rest. */
  place: Place;
}

interface Place extends TextSpan {
  literal: Literal;
  /** Of one that others reach into. */
  written?: string;
}

/** Says whether a literal may be used for its nth occurrence (from 0) in the text. */
export type HitFilter = (literal: Literal, start: number, end: number, nth: number) => boolean;

function newNode(): TrieNode {
  return { next: new Map(), literals: null };
}

let last: { entities: readonly DocxMaskEntity[]; lookup: LiteralLookup } | undefined;

/** The entities come longest first. Each part of a document asks for its own, which are nearly always the same. */
export function createLookup(entities: readonly DocxMaskEntity[]): LiteralLookup {
  const isSame =
    last?.entities.length === entities.length &&
    entities.every((entity, at) => entity === last?.entities[at]);
  if (!last || !isSame) last = { entities: [...entities], lookup: buildLookup(entities) };
  return last.lookup;
}

function buildLookup(entities: readonly DocxMaskEntity[]): LiteralLookup {
  const root = newNode();
  const known = new Set<string>();
  entities.forEach((entity, order) => {
    const search = searchText(entity);
    const normalized = foldedText(search);
    if (!normalized) return;
    const isGuarded = usesOrgPropagationContextGuard(entity);
    const { noteId, noteOccurrenceIndex } = entity.meta ?? {};
    const key = JSON.stringify([search, isGuarded, noteId, noteOccurrenceIndex]);
    if (known.has(key)) return;
    known.add(key);

    let node = root;
    for (let index = 0; index < normalized.length; index++) {
      const code = normalized.charCodeAt(index);
      let child = node.next.get(code);
      if (!child) node.next.set(code, (child = newNode()));
      node = child;
    }
    node.literals ??= [];
    node.literals.push({ entity, search, normalized, order, isGuarded });
  });
  return root;
}

function literalsOf(lookup: LiteralLookup, text: string): Literal[] | null {
  let node: TrieNode | undefined = lookup;
  const folded = foldedText(text);
  for (let index = 0; node && index < folded.length; index++) node = node.next.get(folded.charCodeAt(index));
  return node?.literals ?? null;
}

/** Every occurrence of every literal, in one pass; those of one literal don't overlap each other. */
function findOccurrences(lookup: LiteralLookup, text: string): Map<Literal[], TextSpan[]> {
  const found = new Map<Literal[], TextSpan[]>();
  for (let start = 0; start < text.length; start++) {
    let node = lookup.next.get(foldedCodeAt(text, start));
    for (let end = start + 1; node; end++) {
      if (node.literals) {
        const occurrences = found.get(node.literals);
        if (!occurrences) found.set(node.literals, [{ start, end }]);
        else if (start >= occurrences[occurrences.length - 1].end) occurrences.push({ start, end });
      }
      while (end < text.length && foldedCodeAt(text, end) === 0) end++;
      if (end >= text.length) break;
      node = node.next.get(foldedCodeAt(text, end));
    }
  }
  return found;
}

/**
 * What has to be replaced in a text, in reading order and without overlaps. Where two entities overlap, the longer one
 * is whole, and the rest of the other is a hit of its own: nothing of either may stay. `covered` is taken already.
 * Short texts count only where they stand alone, or where they are `marked`.
 */
export function findHits(
  lookup: LiteralLookup,
  text: string,
  accepts: HitFilter = () => true,
  { covered = [], marked = [] }: { covered?: readonly TextSpan[]; marked?: readonly TextSpan[] } = {},
): Hit[] {
  const found = findOccurrences(lookup, text);
  for (const span of marked) {
    const literals = literalsOf(lookup, text.slice(span.start, span.end));
    const others =
      literals && found.get(literals)?.filter(({ start, end }) => end <= span.start || span.end <= start);
    if (others)
      found.set(
        literals,
        [...others, span].sort((a, b) => a.start - b.start),
      );
  }
  if (found.size === 0) return [];
  const hits: Hit[] = [];
  /** Those that reach into each other. */
  const crossing: Place[] = [];
  const taken = found.size > 1 || covered.length > 0 ? new Uint8Array(text.length) : undefined;
  const begins = taken && new Uint8Array(text.length);
  for (const { start, end } of covered) taken?.fill(1, start, end);
  const byOrder = [...found].sort(([a], [b]) => a[0].order - b[0].order);
  for (const [literals, occurrences] of byOrder) {
    const isShort = isShortCode(literals[0].normalized);
    const sought = literals.map(({ search }) => search);
    occurrences.forEach((occurrence, nth) => {
      const span = withoutFullStop(text, occurrence, sought);
      if (!span) return;
      const { start, end } = span;
      const parts = taken ? freeParts(taken, { start, end }) : [{ start, end }];
      const isUnderOne = parts.length === 0 && !begins?.subarray(start + 1, end).includes(1);
      if (isUnderOne) return;
      if (isShort && !marked.includes(occurrence) && !standsAlone(text, occurrence)) return;
      const isOther = ({ search }: Literal) => joinsOtherWords(text, occurrence, search);
      if (!marked.includes(occurrence) && literals.every(isOther)) return;
      // Of Ltd。, found for Ltd., there is left Ltd, which may have a replacement of its own.
      const left = end < occurrence.end ? (literalsOf(lookup, text.slice(start, end)) ?? []) : [];
      const usable = [...left, ...literals].filter((literal) => accepts(literal, start, end, nth));
      if (usable.length === 0) return;
      const source = text.slice(start, end);
      const exact = usable.find((literal) => literal.search === source);
      const literal = exact ?? usable[0];
      const place: Place = { start, end, literal };
      for (const part of parts) {
        hits.push({ literal, ...part, isExact: exact !== undefined, place });
        begins?.fill(1, part.start, part.start + 1);
      }
      if (parts.length !== 1 || parts[0].end - parts[0].start < end - start) crossing.push(place);
      taken?.fill(1, start, end);
    });
  }
  if (crossing.length > 0) settle(lookup, text, [...crossing, ...hits.map(({ place }) => place)]);
  return hits.sort((a, b) => a.start - b.start);
}

/** Of entities that share text none may show what another one hides of it. */
function settle(lookup: LiteralLookup, text: string, places: readonly Place[]): void {
  for (const run of overlappingRuns([...new Set(places)])) {
    if (run.length === 1) continue;
    const marks = run.map(({ start, end, literal }) => ({
      start,
      end,
      replacement: wholeText(lookup, literal),
    }));
    run.forEach((place, index) => {
      place.written = withoutHidden(text, marks[index], marks);
    });
  }
}

export function writtenText(lookup: LiteralLookup, { literal, start, end, place }: Hit): string {
  const isRest = end - start < place.end - place.start;
  if (isRest && getReplacement(literal.entity).includes('*')) return '*'.repeat(end - start);
  return place.written ?? wholeText(lookup, literal);
}

/**
 * A mask may keep part of the text: 小米***公司 still shows the company 小米, which may have to be masked itself.
 * A pseudonym token stays as it is, or nobody could put the original back.
 */
function wholeText(lookup: LiteralLookup, literal: Literal): string {
  if (literal.written !== undefined) return literal.written;
  const replacement = getReplacement(literal.entity);
  literal.written = replacement;
  if (pseudonymToken(literal.entity)) return replacement;
  const isWithin = (other: Literal): boolean =>
    other.order > literal.order &&
    other.normalized !== literal.normalized &&
    !isShortCode(other.normalized) &&
    other.entity.meta?.noteId === undefined;
  const under = findHits(lookup, literal.search, isWithin).map((hit) => ({
    start: hit.start,
    end: hit.end,
    replacement: writtenText(lookup, hit),
  }));
  const own = { start: 0, end: literal.search.length, replacement };
  const shown = withoutHidden(literal.search, own, under);
  literal.written = replaceHits(lookup, shown, findHits(lookup, shown, isWithin));
  return literal.written;
}

export function replaceHits(
  lookup: LiteralLookup,
  text: string,
  hits: readonly Hit[],
  adapt = (replacement: string): string => replacement,
): string {
  let out = '';
  let done = 0;
  for (const hit of hits) {
    out += text.slice(done, hit.start) + adapt(writtenText(lookup, hit));
    done = hit.end;
  }
  return out + text.slice(done);
}
