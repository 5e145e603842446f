// What a table notes of the documents that left with its pseudonyms. 【姓名001】 stands in most tables, so only the
// words around the pseudonyms tell to which of them a returned document belongs, whatever its name is by then.
import { sha256 } from '#main/base/sha256.ts';
import { contextOf } from '#main/office/pseudonyms/place-context.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { textOf } from '#shared/unknown-values.ts';
import type { CopyNote, FormPlace } from './table.ts';

/** Characters of text that make one print. */
const WINDOW = 12;
/** Of these so many are no part of a pseudonym: a list of nothing but pseudonyms is like any other. */
const LEAST_OWN = 5;
const MOST_PRINTS = 2048;
const LEAST_PRINTS = 4;
const ALIKE = 0.5;
/** Some sixty characters that were taken over from another document: parts of it were joined, not just a clause. */
const PASSAGE = 50;
/** Enough to know a document by, and read in a moment. */
const MOST_CHARACTERS = 1_000_000;
const FACTOR = 0x01000193;
const FACTOR_OF_LAST = Array.from({ length: WINDOW }, () => FACTOR).reduce(Math.imul, 1);
const MOST_PRINT = 0xffff_ffff;
const ENDS_OR_WORDS = /[。；！？]|【[^【】\n]{1,40}】|[\p{L}\p{N}]+/gu;
const END = /^[。；！？]/;
const TOKEN = /【[^【】\n]{1,40}】/g;
/** Assistants and PDF readers write 2024 年 3 月 5 日, and the latter end a line within it. */
const BLANK_AT_FIGURE = /(?<=\d)\s+(?=\p{Script=Han})|(?<=\p{Script=Han})\s+(?=\d)/gu;
/** 2024年3月5日, 38,000.00 */
const DATE_OR_NUMBER = /(\d{4}[年./-]\d{1,2})([月./-]\d{1,2})?|\d[\d,]*(?:\.\d+)?/g;
const FIGURE_DIGITS = 4;
const LEAST_FIGURES = 3;
/** The text beside a figure, where it tells that laws, forms and letterheads have it whoever the client is. */
const BEFORE_FIXED =
  /(?:第|版本?号?|表[格单]?编号|GBT?|\/T|ISO|IEC|GF|V|电话|传真|热线|邮编|邮政编码|[账帐]号|许可证号|执业证号|Tel|Fax)[^\p{L}\p{N}]{0,3}$/iu;
const AFTER_FIXED =
  /^[日\s]{0,2}(?:条|款|项|年?版|年?修[正订]|第.{1,4}届|起?[施实]行|起?实施|通过|公布|颁布|发布|印发|制定|启用|起使用|号[令公])/u;
const BESIDE = 12;
const YEAR = /^(?:19|20)\d\d$/;
/** 50,000 */
const ROUND = /^\d{1,2}0*$/;
/** 45064: a spreadsheet counts the days. */
const DAY_IN_CELL = /^[34]\d{4}$/;
/** 38650元, 30250公斤 */
const UNIT = /[元公千吨斤件个只台套箱米张份]/;
/** 20240305 */
const DAY = /^(?:19|20)\d\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])$/;
/**
 * 项目编号：XM20240317, 主合同编号：〔2024〕青借字第0132号, 型号HX-4520, 1220×2440: what a client builds, owes or orders, and has in
 * his contracts with others as well
 */
const SHARED_BY_CONTRACTS =
  /(?:(?:项目|工程|招标|标段|主合同)(?:编号|代码|号)|规格|型号|(?:总建筑|占地|用地)面积)[^\p{L}\p{N}\n]{0,6}[^\s：:，,。；;、]{3,30}|(?<![\d.])\d[\d.]*(?:\s?[×xX*]\s?\d[\d.]*)+/gu;
/** 合同编号：CG-2024-017, 协议号：青采〔2024〕第017号, but not that of a model contract: GF-2017-0201 */
const NUMBER_OF_CONTRACT =
  /(?:合同|协议|订单)(?:编号|号码?)(?!\P{L}{0,6}GF)[^\p{L}\p{N}\n]{0,6}([^\s：:，,。；;、]{3,30})/gu;
const LEAST_DIGITS_OF_CONTRACT = 3;
const WEB_ADDRESS = /(?:(?:https?|ftps?):\/\/|www\.)[^\s<>，。；：、！？（）《》“”]+/giu;
const BEHIND_ADDRESS = /[^\p{L}\p{N}】/]+$/u;
/** Beyond these a place is another one. */
const AROUND = 40;
const PLACES_COMPARED = 8;

/** Ascending and distinct. */
export type Prints = Uint32Array;

/** None reaches over the end of a sentence: the clauses of a template follow each other in many documents. */
export function printsOf(text: string): Prints {
  const prints = new Uint32Array(Math.min(text.length, MOST_CHARACTERS));
  const codes = new Uint16Array(prints.length);
  const isOwn = new Uint8Array(prints.length);
  let count = 0;
  let length = 0;
  const endSentence = () => {
    let print = 0;
    let own = 0;
    for (let at = 0; at < length; at++) {
      // What leaves the window leaves its number too.
      const left = at - WINDOW;
      print =
        (Math.imul(print, FACTOR) + codes[at] - (left < 0 ? 0 : Math.imul(codes[left], FACTOR_OF_LAST))) | 0;
      own += isOwn[at] - (left < 0 ? 0 : isOwn[left]);
      // A short sentence has one print.
      if ((left >= -1 || at === length - 1) && own >= LEAST_OWN) prints[count++] = scattered(print);
    }
    length = 0;
  };
  for (const [written] of text.slice(0, MOST_CHARACTERS).matchAll(ENDS_OR_WORDS)) {
    if (END.test(written)) {
      endSentence();
      continue;
    }
    const isToken = written.startsWith('【');
    const piece = isToken ? removeEntityTextSpaces(written) : written;
    for (let at = isToken ? 1 : 0; at < piece.length - (isToken ? 1 : 0); at++) {
      isOwn[length] = isToken ? 0 : 1;
      codes[length++] = piece.charCodeAt(at);
    }
  }
  endSentence();
  const sorted = prints.subarray(0, count).sort();
  return sorted.filter((one, index) => index === 0 || one !== sorted[index - 1]);
}

/** Only the smallest are noted, so they have to be a fair sample. */
function scattered(print: number): number {
  let mixed = Math.imul(print ^ (print >>> 16), 0x85ebca6b);
  mixed = Math.imul(mixed ^ (mixed >>> 13), 0xc2b2ae35);
  return (mixed ^ (mixed >>> 16)) >>> 0;
}

export const withJoinedFigures = (text: string): string => text.replace(BLANK_AT_FIGURE, '');

const readableIn = (text: string) =>
  withJoinedFigures(text.slice(0, MOST_CHARACTERS)).replace(TOKEN, ({ length }) => ' '.repeat(length));

/**
 * Those that a template doesn't bring with it, as prints. Two matters may share one, and with it nearly every word; whole
 * dates and exact sums they don't share.
 */
const ownFiguresOf = (text: string): Prints => figuresAt(ownFigurePlaces(text));

export const figuresAt = (places: ReadonlyMap<number, unknown>): Prints =>
  Uint32Array.from(places.keys()).sort().slice(0, MOST_PRINTS);

interface FigurePlace extends TextSpan {
  /** The client's other documents of that day or project may have it as well, whoever the other party is. */
  isShared: boolean;
  /** Only its label makes it one. Notes of earlier versions have none of these. */
  isLabelled?: boolean;
}

/** By print. The places are those in a text with joined figures. */
export function ownFigurePlaces(text: string): Map<number, FigurePlace[]> {
  const places = new Map<string, FigurePlace[]>();
  const read = readableIn(text);
  const own = read.replace(SHARED_BY_CONTRACTS, ({ length }) => ' '.repeat(length));
  const add = (figure: string, place: FigurePlace) => {
    const known = places.get(figure);
    if (known) known.push(place);
    else places.set(figure, [place]);
  };
  for (const { written, start, end, isDate, isFixed } of figuresIn(read)) {
    if (isFixed) continue;
    const figure = written.replace(/\D/g, '');
    const isDay =
      isDate || DAY.test(figure) || (DAY_IN_CELL.test(written) && !UNIT.test(read.slice(end, end + 1)));
    add(figure, { start, end, isShared: isDay || own[start] === ' ' });
  }
  // Its digits may be too few, or look like a month.
  for (const { 0: labelled, 1: number, index } of own.matchAll(NUMBER_OF_CONTRACT)) {
    const figure = number.replace(/\D/g, '');
    if (figure.length < LEAST_DIGITS_OF_CONTRACT || YEAR.test(figure)) continue;
    const end = index + labelled.length;
    add(figure, { start: end - number.length, end, isShared: false, isLabelled: true });
  }
  return new Map([...places].map(([figure, own]) => [Number.parseInt(sha256(figure).slice(0, 8), 16), own]));
}

interface Figure extends TextSpan {
  written: string;
  isDate: boolean;
  /** A template, a law or a letterhead may bring it with it. */
  isFixed: boolean;
}

function* figuresIn(read: string): Generator<Figure> {
  for (const { 0: written, 1: month, 2: day, index } of read.matchAll(DATE_OR_NUMBER)) {
    const figure = written.replace(/\D/g, '');
    const end = index + written.length;
    const isVague = month ? !day : figure.length < FIGURE_DIGITS || YEAR.test(figure) || ROUND.test(figure);
    const isFixed =
      isVague ||
      BEFORE_FIXED.test(read.slice(Math.max(0, index - BESIDE), index)) ||
      AFTER_FIXED.test(read.slice(end, end + BESIDE));
    yield { written, start: index, end, isDate: Boolean(month), isFixed };
  }
}

/**
 * The dates and numbers of a text, each in one form however it was written: "2023-5-18", "38650". True for those that come
 * from the matter itself.
 */
export function readFigures(text: string): Map<string, boolean> {
  const read = readableIn(text);
  const figures = new Map<string, boolean>();
  for (const { written, end, isDate, isFixed } of figuresIn(read)) {
    const figure = isDate
      ? written.match(/\d+/g)!.map(Number).join('-')
      : String(Number(written.replaceAll(',', '')));
    const isOwn = !isFixed && !(DAY_IN_CELL.test(written) && read[end] !== '元');
    figures.set(figure, isOwn && figures.get(figure) !== false);
  }
  return figures;
}

/** So many figures of its own a document must share with a copy to be known by them. */
export const areTelling = (figures: { length: number }): boolean => figures.length >= LEAST_FIGURES;

/** `places`: where pseudonyms stand, in ascending order. */
function noteOf(sourceFile: string, text: string, places: readonly TextSpan[]): CopyNote {
  const addresses = [...text.matchAll(WEB_ADDRESS)]
    .filter(({ 0: { length }, index }) => {
      const next = places[firstPassing(places.length, (at) => places[at].end > index)];
      return next?.start < index + length;
    })
    .map(([address]) => bareAddress(address));
  return {
    sourceFile,
    prints: packed(printsOf(text).slice(0, MOST_PRINTS)),
    ownFigures: packed(ownFiguresOf(text)),
    ...(addresses.length > 0 && { addresses: [...new Set(addresses)] }),
  };
}

/** Without what may stand behind it: a quote, a bracket, a full stop. */
export const bareAddress = (address: string): string => address.replace(BEHIND_ADDRESS, '');

const packed = (prints: Prints): string => Buffer.from(prints.buffer).toString('base64');

function unpacked(noted: string | undefined): Prints {
  const bytes = Uint8Array.from(Buffer.from(textOf(noted), 'base64'));
  return new Uint32Array(bytes.buffer, 0, bytes.length >> 2);
}

export const notedFigures = ({ ownFigures }: CopyNote): Prints => unpacked(ownFigures);

/** Up to this one, a text that is like the noted one has the same prints. */
function lastCompared(noted: Prints): number {
  return noted.length < MOST_PRINTS ? MOST_PRINT : noted[noted.length - 1];
}

function printsUpTo(prints: Prints, last: number): Prints {
  return prints.subarray(
    0,
    firstPassing(prints.length, (index) => prints[index] > last),
  );
}

export function sharedPrints(a: Prints, b: Prints): Prints {
  let at = 0;
  return a.filter((print) => {
    while (b[at] < print) at++;
    return b[at] === print;
  });
}

/** How much of a returned text stood in this copy, and which prints say so. */
export function likeness(copy: CopyNote, returned: Prints) {
  const noted = unpacked(copy.prints);
  const last = lastCompared(noted);
  const comparable = printsUpTo(returned, last);
  const shared = sharedPrints(comparable, noted);
  return {
    noted,
    lastCompared: last,
    shared,
    ofReturned: shared.length / Math.max(comparable.length, 1),
    ofNoted: shared.length / Math.max(noted.length, 1),
  };
}

/**
 * Whether a pseudonym stands where that copy had it: another export of the same document may have numbered its people
 * differently. Undefined where the notes hold nothing of its places.
 */
export function isInPlace(
  { noted, lastCompared: last }: ReturnType<typeof likeness>,
  text: string,
  places: readonly TextSpan[],
): boolean | undefined {
  let isCompared = false;
  for (const { start, end } of places.slice(0, PLACES_COMPARED)) {
    const before = text.slice(Math.max(0, start - AROUND), start);
    const after = text.slice(end, end + AROUND);
    const beside = new Set([...printsOf(before), ...printsOf(after)]);
    const own = printsOf(before + text.slice(start, end) + after).filter((print) => !beside.has(print));
    const comparable = printsUpTo(own, last);
    if (sharedPrints(comparable, noted).length > 0) return true;
    isCompared ||= comparable.length > 0;
  }
  return isCompared ? false : undefined;
}

/** So much of one stands in the other. */
export function isAlike({ shared, ofReturned, ofNoted }: ReturnType<typeof likeness>): boolean {
  return shared.length >= LEAST_PRINTS && Math.max(ofReturned, ofNoted) >= ALIKE;
}

/** None when two are equally like it. */
export function mostAlike(copies: readonly CopyNote[], returned: Prints): string | undefined {
  const [first, second] = copies
    .map((copy) => ({ copy, ...likeness(copy, returned) }))
    .filter(isAlike)
    .sort((a, b) => b.ofReturned - a.ofReturned);
  return first && first.ofReturned !== second?.ofReturned ? first.copy.sourceFile : undefined;
}

/** In one pass and without a copy: each of several hundred letters is compared with all the others. */
function countOnlyIn(prints: Prints, { noted, lastCompared: last }: ReturnType<typeof likeness>): number {
  let count = 0;
  let at = 0;
  for (const print of prints) {
    if (print > last) break;
    while (noted[at] < print) at++;
    if (noted[at] !== print) count++;
  }
  return count;
}

/** Of those that the returned text has. */
export const printsOnlyIn = (one: ReturnType<typeof likeness>, other: ReturnType<typeof likeness>): number =>
  countOnlyIn(one.shared, other);

/** How much of what the first copy says and not the second came back. */
function ownShare(
  one: ReturnType<typeof likeness>,
  other: ReturnType<typeof likeness>,
  ofNothing = 1,
): number {
  const own = countOnlyIn(one.noted, other);
  return own === 0 ? ofNothing : printsOnlyIn(one, other) / own;
}

/**
 * The documents of which a returned text is made. None for a new text, which may quote them: most of it has to come from the
 * copy, or it still has to bear its name. Contracts may share a template, so that only what they don't have in common tells
 * which of them came back. Of two drafts it may be either, when nothing is left of what one says and the other doesn't.
 */
export function documentsIn(
  copies: readonly CopyNote[],
  returned: Prints,
  { known, named }: { known?: string; named?: string },
): string[] {
  const all = copies
    .map((copy) => ({ name: copy.sourceFile, ...likeness(copy, returned) }))
    .sort((a, b) => b.ofReturned - a.ofReturned);
  const likes = all.filter(isAlike);
  const main = known === undefined ? likes.at(0) : likes.find(({ name }) => name === known);
  const isIt = main && (main.ofReturned >= ALIKE || main.name === named);
  if (!isIt || likes.some((other) => ownShare(main, other) < ALIKE)) return [];
  // Letters may differ in their addressee alone. Then only a name tells them apart.
  const isNamed = main.name === named;
  const mayBeMain = (other: typeof main) =>
    ownShare(other, main, isNamed ? 0 : 1) >= ownShare(main, other) * ALIKE ||
    (!isNamed && printsOnlyIn(main, other) === 0);
  const isPart = (other: typeof main) =>
    other === main || printsOnlyIn(other, main) >= PASSAGE || (isAlike(other) && mayBeMain(other));
  return all.filter(isPart).map(({ name }) => name);
}

interface Sighting {
  match: PIIMatch;
  occurrence: { token: string; original: string };
}

/** `text`: the document as it was reviewed. */
export function noteCopy(
  sourceFile: string,
  text: string,
  matches: readonly PIIMatch[],
  sightings: readonly Sighting[],
): { copy: CopyNote; forms: FormPlace[] } {
  const replacements = new Map<string, string>();
  for (const match of matches) {
    for (const written of writtenTextsOf(match)) if (match.masked) replacements.set(written, match.masked);
  }
  const occurrences = new Map(
    sightings.flatMap(({ match, occurrence }) =>
      writtenTextsOf(match).map((written) => [written, occurrence] as const),
    ),
  );
  const hits = [...findPatternMatches(text, [...replacements.keys()]).values()].flat();
  let masked = '';
  let copied = 0;
  const places: { start: number; end: number; written: string }[] = [];
  for (const { pattern, start, end } of hits.sort((a, b) => a.start - b.start || b.end - a.end)) {
    if (start < copied) continue;
    masked += text.slice(copied, start);
    places.push({
      start: masked.length,
      end: masked.length + replacements.get(pattern)!.length,
      written: pattern,
    });
    masked += replacements.get(pattern);
    copied = end;
  }
  masked += text.slice(copied);

  const formsOf = new Map<string, Set<string>>();
  for (const { token, original } of occurrences.values())
    formsOf.set(token, (formsOf.get(token) ?? new Set()).add(original));
  const forms = places.flatMap(({ start, end, written }): FormPlace[] => {
    const { token = '', original = '' } = occurrences.get(written) ?? {};
    if ((formsOf.get(token)?.size ?? 0) < 2) return [];
    return [{ token, original, sourceFile, ...contextOf(masked, start, end) }];
  });
  return { copy: noteOf(sourceFile, masked, places), forms };
}

function writtenTextsOf({ original, text, meta }: PIIMatch): string[] {
  return [...new Set([original || text || '', textOf(meta?.restoreOriginal)])].filter(Boolean);
}
