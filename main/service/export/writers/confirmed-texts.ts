// Where the confirmed texts stand in what is written, whoever marked them. Every export is held against it.
import { doInTurns } from '#main/base/long-work.ts';
import { documentOccurrenceWork } from '#main/entities/document-occurrences.ts';
import { contains, MatchList } from '#main/entities/matches/match-list.ts';
import { markedTextOf } from '#main/markdown/copy/review/reviewed-operations.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { UnmaskedFinding } from '#shared/docx/masking-run.ts';
import { isShortCode, standsAlone } from '#shared/entities/occurrence-boundaries.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { textSeeker } from '#shared/entities/sought-texts.ts';
import { groupBy } from '#shared/group-by.ts';
import { countPatternOccurrences, findPatternMatches } from '#shared/literal-finder.ts';
import { maskedParts } from '#shared/masked-parts.ts';
import { replaceSpans } from '#shared/replace-spans.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import type { ApplyTask } from './task.ts';

/** What was confirmed, and what was read in its place should the user have corrected it. */
export function readingsOf(match: PIIMatch): string[] {
  const { restoreOriginal, ocrTextCorrection, recognizedText } = match.meta ?? {};
  const correction = ocrTextCorrection as { recognizedText?: unknown } | undefined;
  const readings = [markedTextOf(match), restoreOriginal, correction?.recognizedText, recognizedText];
  return [...new Set(readings.map(trimmedTextOf))].filter((text) => text !== '');
}

/** What the user added himself is as good as any longer text. */
const isUsersOwn = ({ meta }: PIIMatch) => meta?.manual === true || meta?.operationSource !== undefined;

/** By the text without its blanks. */
export function confirmedTexts(matches: readonly PIIMatch[]): Map<string, { text: string; match: PIIMatch }> {
  const texts = new Map<string, { text: string; match: PIIMatch }>();
  for (const match of matches) {
    if (hasOnlyLabel(match) || isRejectedEntity(match)) continue;
    for (const text of readingsOf(match)) {
      const key = withoutSpace(text);
      const known = texts.get(key);
      const isBetter = !known || (isUsersOwn(match) && !isUsersOwn(known.match));
      if (key.length > 1 && isBetter) texts.set(key, { text, match });
    }
  }
  return texts;
}

export interface ConfirmedPlace extends TextSpan {
  match: PIIMatch;
}

/** "may" is another word than "May". */
const SMALL_WORD = /^[a-z]+$/;

/** With the other ways in which the text writes them, as the question before an export finds them: Acme for ACME. */
function withSpellings(
  text: string,
  confirmed: ReadonlyMap<string, { text: string; match: PIIMatch }>,
): Map<string, { text: string; match: PIIMatch }> {
  const all = new Map(confirmed);
  const seek = textSeeker([...confirmed.values()].map(({ text, match: { type } }) => ({ text, type })));
  for (const { start, end, sought } of seek(text)) {
    const written = text.slice(start, end);
    const key = withoutSpace(written);
    // 35万元 is no other spelling of 350,000元.
    const isSpelling = normalizeRuleMatchText(written) === normalizeRuleMatchText(sought.text);
    if (!isSpelling || all.has(key) || SMALL_WORD.test(key)) continue;
    all.set(key, { text: written, match: confirmed.get(withoutSpace(sought.text))!.match });
  }
  return all;
}

/** The places where a confirmed text means what was confirmed: 高明 is nobody in 高明区. */
export async function findConfirmedPlaces(
  text: string,
  matches: readonly PIIMatch[],
  signal?: AbortSignal,
): Promise<ConfirmedPlace[]> {
  const confirmed = withSpellings(text, confirmedTexts(matches));
  // A name that was found first would leave no place for the company around it.
  const longestFirst = [...confirmed.values()].sort((a, b) => b.text.length - a.text.length);
  const seeds = longestFirst.map(({ text, match }): PIIMatch => {
    const position = { start: 0, end: 0 };
    const meta = { forceDetected: isUsersOwn(match) };
    return { type: match.type, original: text, masked: '', position, confidence: 1, meta };
  });
  const work = documentOccurrenceWork(text, seeds, { keepsCrossing: true });
  const found = await doInTurns(work, () => throwIfAborted(signal));
  return found.flatMap(({ original, position }) => {
    const match = confirmed.get(withoutSpace(original))?.match;
    if (!match || position.end <= position.start) return [];
    if (isShortCode(original) && !standsAlone(text, position)) return [];
    return [{ ...position, match }];
  });
}

/** Wherever its letters stand, whatever they mean there: it counts only where a mask covers a part of it. */
export function findByLetters(text: string, matches: readonly PIIMatch[]): ConfirmedPlace[] {
  const offsets: number[] = [];
  for (let at = 0; at < text.length; at += 1) if (text[at].trim() !== '') offsets.push(at);
  const confirmed = confirmedTexts(matches);
  return [...findPatternMatches(withoutSpace(text), [...confirmed.keys()])].flatMap(([key, found]) =>
    found.flatMap(({ start, end }) => {
      const span = { start: offsets[start], end: offsets[end - 1] + 1 };
      const isOther = isShortCode(key) && !standsAlone(text, span);
      return isOther ? [] : [{ ...span, match: confirmed.get(key)!.match }];
    }),
  );
}

interface ReadableText {
  /** In reading order. */
  places: ConfirmedPlace[];
  /** How often it may stand there: the user kept some places, or a mask is written so. */
  allowed: number;
}

async function findReadable(
  { request, signal }: ApplyTask,
  text: string,
  matches: readonly PIIMatch[],
): Promise<ReadableText[]> {
  const places = await findConfirmedPlaces(text, matches, signal);
  const byText = groupBy(places, ({ start, end }) => withoutSpace(text.slice(start, end)));
  const allowedTexts = [
    ...matches.map(({ masked }) => masked ?? ''),
    ...(request.keptMatches ?? []).flatMap(readingsOf),
  ];
  const allowed = countPatternOccurrences(withoutSpace(allowedTexts.join('\0')), [...byText.keys()]);
  return [...byText].map(([key, found]) => ({ places: found, allowed: allowed.get(key) ?? 0 }));
}

const asFindings = (texts: readonly ReadableText[]): UnmaskedFinding[] =>
  texts.flatMap(
    ({
      places: {
        0: { match },
        length,
      },
      allowed,
    }) => {
      const [text] = readingsOf(match);
      return length > allowed ? [{ type: match.type, text, place: 'body', count: length - allowed }] : [];
    },
  );

/** The confirmed texts that a written text still shows. */
export async function findUnmaskedTexts(
  ...written: Parameters<typeof findReadable>
): Promise<UnmaskedFinding[]> {
  return asFindings(await findReadable(...written));
}

/**
 * The matches, and one more for each place of a confirmed text that carries no mark. A copy is searched for them too,
 * but by then a mask that overlaps such a place has left a part that no search knows.
 */
export async function withUnmarkedPlaces(
  { request, signal }: ApplyTask,
  text: string,
  matches: readonly PIIMatch[],
): Promise<PIIMatch[]> {
  const formOf = ({ start, end }: TextSpan) => withoutSpace(text.slice(start, end));
  const marked = new MatchList(text.length);
  for (const match of matches) marked.addMatch(match);
  const kept = new MatchList(text.length);
  /** The user left one of their places readable, and nobody can tell which. */
  const unclear = new Set<string>();
  for (const match of request.keptMatches ?? []) {
    const forms = readingsOf(match).map(withoutSpace);
    if (match.position && forms.includes(formOf(match.position))) kept.addMatch(match);
    else for (const form of forms) unclear.add(form);
  }
  const places = await findConfirmedPlaces(text, matches, signal);
  const known = new Set(places.map(({ start, end }) => `${start}:${end}`));
  const cut = findByLetters(text, matches).filter((place) => {
    const over = marked.overlapping(place);
    const isCut = over.length > 0 && over.every(({ position }) => contains(place, position));
    return isCut && !known.has(`${place.start}:${place.end}`);
  });
  const unmarked = [...places, ...cut].filter(
    (place) => !marked.hasSpan(place) && !unclear.has(formOf(place)) && kept.overlapping(place).length === 0,
  );
  return [
    ...matches,
    ...unmarked.map(({ match: { type, masked, meta }, ...position }): PIIMatch => {
      const original = text.slice(position.start, position.end);
      const { pseudonym, mixedAction, subjectId } = meta ?? {};
      const marks = { pseudonym, mixedAction, subjectId };
      return { type, original, masked, position, confidence: 1, meta: marks };
    }),
  ];
}

/**
 * Masks what a text copy still shows of the confirmed texts. Where some places may show one, nobody can tell which: then
 * the others are only counted.
 */
export async function maskTextCopy(
  task: ApplyTask,
  text: string,
  matches: readonly PIIMatch[],
  written = (mask: string): string => mask,
): Promise<{ text: string; unmaskedFindings: UnmaskedFinding[] }> {
  const readable = await findReadable(task, text, matches);
  const marks = readable
    .flatMap(({ places, allowed }) => (allowed === 0 ? places : []))
    .map(({ start, end, match }) => ({ start, end, replacement: match.masked || '***' }));
  const parts = maskedParts(text, marks);
  return {
    text: replaceSpans(
      text,
      parts.map((part) => ({ ...part, replacement: written(part.replacement) })),
    ),
    unmaskedFindings: asFindings(readable.filter(({ allowed }) => allowed > 0)),
  };
}
