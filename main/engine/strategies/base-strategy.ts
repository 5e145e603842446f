// How every text is read: personal data and amounts by rules; people, organisations and addresses by the name model.

import { doInTurns } from '#main/base/long-work.ts';
import {
  buildFormattingScan,
  type FormattingScan,
  formattingSubjectWork,
  inputSpan,
  mergeFormattingMatches,
  projectFormattingMatch,
  structuredPiiWork,
  supplementFormattingWork,
} from '#main/entities/formatting-scan.ts';
import { contains } from '#main/entities/matches/match-list.ts';
import { isIdentifier, isPartOfOther } from '#main/entities/matches/part-of-other.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { MustRedactOptions } from '#main/entities/must-redact/options.ts';
import { repairLabeledOrganizationBounds } from '#main/entities/organisations/labelled-org-bounds.ts';
import { endBeforeGender } from '#main/entities/people/gender.ts';
import { isForeignName } from '#main/entities/people/transliterated-names.ts';
import { cutsLatinWord } from '#main/entities/word-matching.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { inScriptOf, isTraditional, toSimplified } from '#shared/entities/traditional-script.ts';
import { doAtOnce, type LongWork } from '#shared/long-work.ts';
import { gradeBefore, isOneFigure } from '../amounts/amount-forms.ts';
import { amountWork } from '../amounts/contract-amounts.ts';
import { endBeforeLabel } from '../names/bounds/addresses.ts';
import { namesSomething } from '../names/bounds/model-spans.ts';
import { type NamesInText, namesInTextWork, statedNamesWork } from '../names/reading.ts';
import {
  NER_WINDOW,
  type NerProgressCallback,
  type NerProgressUpdate,
  type NerReading,
  nerWindowStarts,
  report,
  runNerDirectPass,
  startNerReading,
} from '../ner/ner-direct.ts';
import { completeWrappedNames, startReadingWrappedNames } from '../ner/wrapped-names.ts';
import { tellOfStage, withOrigins } from '../stages.ts';
import { placesOf, SpanIndex } from '../text/span-index.ts';

export interface StrategyContext extends MustRedactOptions {
  /** Of the document, whose pages are read one by one. */
  totalPages?: number;
  /** The text lists the cells of a spreadsheet. */
  isTable?: boolean;
  cancelSignal?: AbortSignal;
  onNerProgress?: NerProgressCallback;
}

export interface DetectionStrategy {
  readonly name: string;
  processAsync?(text: string, context?: StrategyContext): Promise<PIIMatch[]>;
  process(text: string, context?: StrategyContext): PIIMatch[];
}

const CANCELLED_TEXT = '识别已取消';

export function inTurns<Result>(work: LongWork<Result>, context: StrategyContext): Promise<Result> {
  return doInTurns(work, () => throwIfAborted(context.cancelSignal, CANCELLED_TEXT));
}

/** Two matches that share more than this part of the later one are one finding. */
const SAME_FINDING = 0.7;

export class BaseStrategy implements DetectionStrategy {
  readonly name: string = 'BaseStrategy';

  /** What the rules alone find. */
  process(text: string, context: StrategyContext = {}): PIIMatch[] {
    const structured = doAtOnce(structuredPiiWork(text, context));
    const amounts = doAtOnce(findAmounts(text, structured, context));
    return this.deduplicateMatches(mergeFormattingMatches(structured, amounts));
  }

  /** What a kind of document needs beyond the common rules. */
  applyTypeSpecificRules(_text: string): PIIMatch[] {
    return [];
  }

  async processAsync(text: string, context: StrategyContext = {}): Promise<PIIMatch[]> {
    throwIfAborted(context.cancelSignal, CANCELLED_TEXT);
    const simplified = toSimplified(text);
    if (simplified === text) return this.#readWithModel(text, context);
    const { onNerProgress } = context;
    const found = await this.#readWithModel(simplified, {
      ...context,
      isTraditional: isTraditional(text),
      onNerProgress:
        onNerProgress &&
        ((update) => onNerProgress({ ...update, matches: inScriptOf(text, update.matches) })),
    });
    return inScriptOf(text, found);
  }

  async #readWithModel(text: string, context: StrategyContext): Promise<PIIMatch[]> {
    const scan = buildFormattingScan(text, context);
    // The model gets everything that it has to read first, and reads while the rules run.
    const { cancelSignal } = context;
    const reading = await startNerReading(text, undefined, cancelSignal);
    const worthReading = windowsWorthReading(text, scan);
    const scanReading = await startNerReading(scan.text, worthReading, cancelSignal);
    const otherWindows = windowsWithOtherMarks(text, scan, worthReading, context);
    const otherReading = await startNerReading(scan.text, otherWindows, cancelSignal);
    const wrappedNames = await startReadingWrappedNames(text, cancelSignal);
    const ruleMatches = await inTurns(findByRules(text, context), context);
    const stated = await inTurns(statedNamesWork(text, context), context);
    const seen = await readWithProgress(text, reading, ruleMatches, context.onNerProgress);
    const nerMatches = await completeWrappedNames(text, seen, wrappedNames);
    const scanMatches = await readScan(text, scan, scanReading, context);
    const otherNames = await readScan(text, scan, otherReading, context);
    const all = tellOfStage('findByRulesAndModel', [], [...ruleMatches, ...nerMatches]);
    const found = tellOfStage(
      'deduplicateMatches',
      all,
      joinCrossingAddresses(text, this.deduplicateMatches(all)),
    );
    const known = { scan, stated };
    const taken = placesOf([...found, ...scanMatches]);
    // A second look at the same words adds names and changes none: of 红桃六OEM it may make OEM事业部.
    const fromScan = [...scanMatches, ...otherNames.filter(({ position }) => !taken.overlaps(position))];
    const matches = await inTurns(completeFindings(text, found, fromScan, known, context), context);
    const end = { processedTextEnd: text.length, totalTextLength: text.length };
    await report(context.onNerProgress, { matches, ...end });
    return matches;
  }

  /**
   * Keeps the first of two findings in one place; a more certain one of the same type takes over its place. Which of
   * two types masks a place is decided when it is known which of them the user wants.
   */
  deduplicateMatches(matches: readonly PIIMatch[]): PIIMatch[] {
    const kept: PIIMatch[] = [];
    const apart = withoutRecipients(besideSureNames(matches));
    for (const match of apart.sort((a, b) => a.position.start - b.position.start)) {
      const place = findSameFinding(kept, match);
      const other = kept[place];
      if (!other || isPartOfOther(match, other) || isPartOfOther(other, match)) kept.push(match);
      else if (isSureFinding(other) && !contains(match.position, other.position)) {
        // Two windows of the model may each have seen a part of one name.
        if (isSureFinding(match) && !contains(other.position, match.position)) kept.push(match);
      } else if (other.type === match.type && isBetter(match, other)) kept[place] = match;
      else if (isSureFinding(match) && !contains(other.position, match.position)) kept.push(match);
    }
    return kept;
  }
}

/** 约定钱多多在天府三街199号: an address rule takes the sentence before the place along, and would hide who is in it. */
function besideSureNames(matches: readonly PIIMatch[]): PIIMatch[] {
  const names = new SpanIndex<TextSpan>();
  for (const match of matches)
    if (match.type === 'name_cn' && isSureFinding(match)) names.add(match.position, match.position);
  return matches.map((match) => {
    const { type, original, position } = match;
    if (type !== 'address' || isSureFinding(match)) return match;
    const name = names.firstOverlapping(position, (span) => contains(position, span));
    // 第三法庭 审判长：王强 has its place in front of the name.
    if (!name || name.end === position.end || original.length !== position.end - position.start) return match;
    // What is in front of the name has to be a sentence, not a district.
    if (/[省市区县镇路街号\d]/.test(original.slice(0, name.start - position.start))) return match;
    const cut = name.end - position.start;
    return {
      ...match,
      original: original.slice(cut),
      position: { start: position.start + cut, end: position.end },
    };
  });
}

/** 东楼路33号（收件人 */
const PLACE_BEFORE_RECIPIENT = /^(.{3,}[\d号室层楼栋幢村组])[（(，,；;、\s][^\d号室层楼栋幢村组]*$/s;

/** 东楼路33号（收件人薛桂芳，电话0532-86712345: an address rule takes along who receives the post there. */
function withoutRecipients(matches: PIIMatch[]): PIIMatch[] {
  const others = new SpanIndex<TextSpan>();
  for (const { type, position } of matches.toSorted((a, b) => a.position.start - b.position.start))
    if (type === 'name_cn' || isIdentifier(type)) others.add(position, position);
  return matches.map((match) => {
    const { type, original, position } = match;
    if (type !== 'address' || original.length !== position.end - position.start) return match;
    const other = others.firstOverlapping(position, (span) => span.start > position.start);
    if (!other) return match;
    const place = PLACE_BEFORE_RECIPIENT.exec(original.slice(0, other.start - position.start))?.[1];
    if (!place) return match;
    return {
      ...match,
      original: place,
      position: { start: position.start, end: position.start + place.length },
    };
  });
}

/** 名下的南通市人民路117号文苑 and 南通市人民路117号文苑5幢1103室: a rule and the model saw one address. */
function joinCrossingAddresses(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const joined: PIIMatch[] = [];
  let last = -1;
  for (const match of matches.toSorted((a, b) => a.position.start - b.position.start)) {
    const { start, end } = match.position;
    const other = match.type === 'address' ? joined[last] : undefined;
    if (other && start < other.position.end && end > other.position.end) {
      const lead = text.slice(other.position.start, start);
      const from = /[省市区县旗镇乡村路街道\d]/.test(lead) ? other.position.start : start;
      const surer = isSureFinding(match) ? match : other;
      joined[last] = { ...surer, original: text.slice(from, end), position: { start: from, end } };
      continue;
    }
    joined.push(match);
    if (match.type === 'address' && end > (joined[last]?.position.end ?? 0)) last = joined.length - 1;
  }
  return joined;
}

function isBetter(match: PIIMatch, kept: PIIMatch): boolean {
  // Without the rule's word for it, 山谷的回声 in a chat would be dropped as no name.
  const isNickname = kept.type === 'name_cn' && kept.meta?.source === 'nickname';
  if (isNickname && !isSureFinding(match) && contains(kept.position, match.position)) return false;
  const isWider = isSureFinding(match) && match.position.end > kept.position.end;
  return match.confidence > kept.confidence || (isWider && contains(match.position, kept.position));
}

function findSameFinding(kept: readonly PIIMatch[], { position }: PIIMatch): number {
  const length = Math.max(1, position.end - position.start);
  for (let index = kept.length - 1; index >= 0; index -= 1) {
    const other = kept[index].position;
    if (other.end <= position.start) return -1;
    const shared = Math.min(other.end, position.end) - Math.max(other.start, position.start);
    if (shared / length > SAME_FINDING) return index;
  }
  return -1;
}

/** Shown around a finding */
const CONTEXT_LENGTH = 20;
const MONEY_BEFORE = /(?:[¥￥]|人民币)\s*$/;
const MONEY_BEHIND = /^\s*[万亿]?元/;

/** The text with its identifiers covered, so that no amount takes their digits. Nothing moves. */
export function withoutIdentifiers(text: string, found: readonly PIIMatch[]): string {
  const pieces: string[] = [];
  let done = 0;
  for (const { type, position } of found.toSorted((a, b) => a.position.start - b.position.start)) {
    const start = Math.max(done, position.start);
    if (position.end <= start || !isIdentifier(type)) continue;
    // 货款12345678元 may look like an account.
    if (MONEY_BEFORE.test(text.slice(Math.max(0, position.start - 5), position.start))) continue;
    if (MONEY_BEHIND.test(text.slice(position.end, position.end + 4))) continue;
    pieces.push(text.slice(done, start), '■'.repeat(position.end - start));
    done = position.end;
  }
  pieces.push(text.slice(done));
  return pieces.join('');
}

function withoutGrade(text: string, match: PIIMatch): PIIMatch {
  const grade = gradeBefore(text, match.position);
  if (!grade) return match;
  const position = { ...match.position, start: match.position.start + grade };
  const original = text.slice(position.start, position.end);
  // One price of several, so that neither a label nor a unit needs to stand beside it.
  const meta = { ...match.meta, source: 'contract_amount:listed' as const };
  return { ...match, original, position, meta };
}

function* findAmounts(
  text: string,
  structured: readonly PIIMatch[],
  context: StrategyContext,
): LongWork<PIIMatch[]> {
  const searched = withoutIdentifiers(text, structured);
  const canJoinStructuredValue = (start: number, end: number) =>
    isOneFigure(text.slice(start, end)) && (context.canJoinStructuredValue?.(start, end) ?? true);
  const found = yield* amountWork(searched);
  const options = { ...context, canJoinStructuredValue };
  const amounts = yield* supplementFormattingWork(searched, found, amountWork, options);
  return amounts.map((found) => {
    const match = withoutGrade(text, found);
    const { start, end } = match.position;
    return match.context
      ? { ...match, context: text.slice(Math.max(0, start - CONTEXT_LENGTH), end + CONTEXT_LENGTH) }
      : match;
  });
}

function* findByRules(text: string, context: StrategyContext): LongWork<PIIMatch[]> {
  const structured = yield* structuredPiiWork(text, context);
  return [
    ...withOrigins('structuredPiiWork', [], structured),
    ...withOrigins('findAmounts', [], yield* findAmounts(text, structured, context)),
  ];
}

function* completeFindings(
  text: string,
  found: PIIMatch[],
  scanMatches: readonly PIIMatch[],
  known: { scan: FormattingScan; stated: NamesInText },
  context: StrategyContext,
): LongWork<PIIMatch[]> {
  yield;
  const merged = mergeFormattingMatches(found, scanMatches);
  yield;
  const bounded = repairLabeledOrganizationBounds(text, merged);
  yield;
  const named = yield* namesInTextWork(text, bounded, context, undefined, known.stated);
  yield;
  return yield* formattingSubjectWork(text, named, context, known.scan);
}

/** Rule matches reach the listener together with the stretch of text that the model has just finished. */
async function readWithProgress(
  text: string,
  reading: NerReading,
  ruleMatches: readonly PIIMatch[],
  onProgress: NerProgressCallback | undefined,
): Promise<PIIMatch[]> {
  if (!onProgress) return runNerDirectPass(text, undefined, reading);
  const waiting = ruleMatches.toSorted((a, b) => a.position.start - b.position.start);
  let sent = 0;
  const sendUpTo = (end: number, update: NerProgressUpdate) => {
    const from = sent;
    while (sent < waiting.length && waiting[sent].position.end <= end) sent += 1;
    return onProgress({ ...update, matches: [...waiting.slice(from, sent), ...update.matches] });
  };
  const matches = await runNerDirectPass(
    text,
    (update) => sendUpTo(update.processedTextEnd, update),
    reading,
  );
  if (sent < waiting.length) {
    const end = { processedTextEnd: text.length, totalTextLength: text.length };
    await report(onProgress, { matches: waiting.slice(sent), ...end });
  }
  return matches;
}

/** 张 三, Ａ座, 华信 （集团）: the scan mends these. Full-width marks alone seldom mislead the model. */
const MENDED_WORD =
  /[Ａ-Ｚａ-ｚ＆]|[\p{L}()（）·][\p{Zs}\p{Cf}]{1,3}[\p{L}\d()（）·]|\d[\p{Zs}\p{Cf}]{1,3}\p{L}/u;

/** The windows of the scan that hold other words than the text. */
export function windowsWorthReading(text: string, scan: FormattingScan): number[] {
  if (!scan.changed) return [];
  return nerWindowStarts(scan.text.length).filter((start) => {
    const end = Math.min(scan.text.length, start + NER_WINDOW);
    if (start === end) return false;
    const input = inputSpan(scan, { start, end });
    return MENDED_WORD.test(text.slice(input.start, input.end));
  });
}

/** So many characters the model reads once more within a second. */
const SHORT_DOCUMENT = 40_000;

/**
 * The other windows in which the scan differs: there the model sees a name now and then that it has overlooked in the text. The cells
 * of a table it knows only with their wide marks, and takes many a word for a name without them.
 */
function windowsWithOtherMarks(
  text: string,
  scan: FormattingScan,
  read: readonly number[],
  { totalPages = 1, isTable }: StrategyContext,
): number[] {
  if (!scan.changed || isTable || text.length * totalPages > SHORT_DOCUMENT) return [];
  return nerWindowStarts(scan.text.length).filter((start) => {
    const end = Math.min(scan.text.length, start + NER_WINDOW);
    if (start === end || read.includes(start)) return false;
    const input = inputSpan(scan, { start, end });
    return scan.text.slice(start, end) !== text.slice(input.start, input.end);
  });
}

async function readScan(
  text: string,
  scan: FormattingScan,
  reading: NerReading,
  context: StrategyContext,
): Promise<PIIMatch[]> {
  throwIfAborted(context.cancelSignal, CANCELLED_TEXT);
  const found = await runNerDirectPass(
    scan.text,
    () => throwIfAborted(context.cancelSignal, CANCELLED_TEXT),
    reading,
  );
  return found
    .flatMap((match) => projectFormattingMatch(text, scan, match, context) ?? [])
    .map((match) => withoutNextWord(text, match))
    .filter((match) => namesSomething(match.original) && !runsWordsTogether(text, match));
}

/** The scan has no blanks between a value and the next label, or between a name and the gender. */
function withoutNextWord(text: string, match: PIIMatch): PIIMatch {
  const { start } = match.position;
  const label = endBeforeLabel(text, match.position);
  const end = match.type === 'name_cn' ? endBeforeGender(text, { start, end: label }) : label;
  return { ...match, original: text.slice(start, end), position: { start, end } };
}

/** disclosedbySainuotoKessler: without its blanks an English sentence tells less than the text itself. */
function runsWordsTogether(text: string, { type, original, position }: PIIMatch): boolean {
  // Michael Tan is one name in either text.
  const isSentence = /[A-Za-z][ .,]{1,4}[A-Za-z]/.test(original);
  return (isSentence && !(type === 'name_cn' && isForeignName(original))) || cutsLatinWord(text, position);
}
