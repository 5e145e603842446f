// A black and white list that is picked in a review, imposed on a document that has been read without it.
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { yieldToPage } from '#renderer/shell/yield-to-page.ts';
import { syncExcelPseudonymEntries } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import { type BatchItem, isSheetDraft, type ReviewDraft } from '#renderer/workbench/documents/batch-item.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import { textOfTable } from '#renderer/workbench/kinds/audit/sheets.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { isShortCode } from '#shared/entities/occurrence-boundaries.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { tableCellKey } from '#shared/tables/cell-address.ts';
import { cellsInScope } from '#shared/tables/cell-search.ts';
import { isLiveMark, type TableEntity } from '#shared/tables/table-entities.ts';
import { showsOther } from '#shared/tables/table-text.ts';
import { type FoldedRuleText, foldRuleText, rulePlace } from '#shared/user-rules/folded-rule-text.ts';
import { RULE_SET_SOURCE } from '#shared/user-rules/forced-finding.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { RuleEntryV1, RuleKind, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import { isDecidedEntity } from '#shared/workspace/finding-origin.ts';
import { applyEdit, isReviewed } from './document-edits.ts';

type Finding = ReviewEntity | TableEntity;

/** In a long document some milliseconds. */
const ENTRIES_AT_ONCE = 100;

export interface RuleSetEffect {
  masked: number;
  /** Of those, the places that the user had left readable before. */
  regained: number;
  left: number;
  /** Only an earlier black list had them masked. */
  released: number;
  /** Stands in the document, but could not be found there. */
  unplaced: string[];
}

/** What an earlier list has done to a document on this page, as long as the user has made no decision of it. */
interface OwnChanges {
  /** They count only as long as the document reads the same. */
  documentText: string;
  added: Set<string>;
  removed: Finding[];
  /** Of those, what its white list left readable. The others gave way to longer ones. */
  left: ReadonlySet<Finding>;
  /** What its black list names, and detection had found without one. */
  traced: ReadonlySet<string>;
}
const ownChanges = new WeakMap<BatchItem, OwnChanges>();

const isSheetMark = (finding: Finding): finding is TableEntity => 'cellRef' in finding;
const isDecided = (finding: Finding) =>
  isSheetMark(finding) ? finding.manual || finding.deleted : isDecidedEntity(finding);
/** What lies under another mark of a table masks nothing itself. */
const isMasking = (finding: Finding) =>
  isSheetMark(finding) ? isLiveMark(finding) : finding.deleted !== true;
const keyOf = (type: string, text: string) =>
  `${normalizeRuleEntityType(type)}|${normalizeRuleMatchText(text)}`;
const entriesOf = (ruleSet: RuleSetV1 | null, kind: RuleKind) =>
  // Invisible characters alone are no text.
  ruleSet?.entries.filter(
    (entry) => entry.enabled && entry.kind === kind && normalizeRuleMatchText(entry.pattern),
  ) ?? [];

export const blackListForms = (ruleSet: RuleSetV1 | null): string[] =>
  entriesOf(ruleSet, 'forceDetect').map(({ pattern }) => normalizeRuleMatchText(pattern));

/** The black list masks its texts within longer ones too, and under any type. */
export function blackListTest(ruleSet: RuleSetV1 | null): (text: string) => boolean {
  const listed = blackListForms(ruleSet);
  return (text) => {
    const form = normalizeRuleMatchText(text);
    return listed.some((own) => form.includes(own));
  };
}

/** The white list leaves a text under the type alone that it names. */
export function whiteListTest(
  ruleSet: RuleSetV1 | null,
): (text: Pick<RuleEntryV1, 'entityType' | 'pattern'>) => boolean {
  const listed = new Set(
    entriesOf(ruleSet, 'forceSkip').map(({ entityType, pattern }) => keyOf(entityType, pattern)),
  );
  return ({ entityType, pattern }) => listed.has(keyOf(entityType, pattern));
}

function withFindings(item: BatchItem, draft: ReviewDraft, findings: readonly Finding[]): ReviewDraft {
  if (!isSheetDraft(draft)) return { ...draft, entities: findings as ReviewEntity[] };
  const marked = { ...draft, entities: findings as TableEntity[], formulaConsent: false };
  return syncExcelPseudonymEntries(marked, amountDisplayOf(resolveItemProfile(item)));
}

function traceOf({ id: ruleId, source, kind: action, matchMode }: RuleEntryV1, ruleSet: RuleSetV1) {
  return { ruleId, rulesetId: ruleSet.id, source, action, matchMode };
}

/** What the list asks for is no decision about this text: nothing is learned from it, and the list may change. */
function asListed(finding: Finding, entry: RuleEntryV1, ruleSet: RuleSetV1): Finding {
  if (isSheetMark(finding)) return { ...finding, manual: false };
  const { manual: _manual, operationSource: _source, reviewState: _state, ...meta } = finding.meta;
  const ruleTrace = [traceOf(entry, ruleSet)];
  const listedMeta = { ...meta, source: RULE_SET_SOURCE, ruleTrace };
  return { ...finding, confirmed: false, userAdded: false, meta: listedMeta };
}

/** The form of a finding's text, of a date and a sum in a table as their cell shows them. */
function formReader({ excelDocument }: BatchItem): (finding: Finding) => string {
  const shown = new Map(
    Array.from(cellsInScope({ sheets: excelDocument?.book.sheets ?? [] }))
      .filter(({ cell }) => showsOther(cell))
      .map(({ sheet, cell }) => [tableCellKey(sheet.id, cell.ref), cell]),
  );
  return (finding) => {
    const cell = isSheetMark(finding) && shown.get(tableCellKey(finding.sheetId, finding.cellRef));
    const isWhole = cell && isSheetMark(finding) && finding.end - finding.start === cell.text.length;
    return normalizeRuleMatchText(isWhole ? cell.display : finding.text);
  };
}

interface KnownText {
  text: string;
  folded: FoldedRuleText;
}

/** All that is known of a document's text. Of a large table that is nothing. */
function* knownTexts({ documentText, pages, ocrImageInfos, excelDocument }: BatchItem): Generator<KnownText> {
  const texts = [
    documentText,
    ...pages.cachePages.map(({ ocrText = '' }) => ocrText),
    ocrImageInfos.flatMap(({ lines }) => lines.map(({ text }) => text)).join('\n'),
    excelDocument ? textOfTable(excelDocument.book).text : '',
  ];
  for (const text of texts) if (text) yield { text, folded: foldRuleText(text) };
}

/** A text of the black list that stands in a document. */
interface ListedText {
  entry: RuleEntryV1;
  form: string;
  /** As the document writes it, once for each writing that its own search tells apart. */
  spellings: string[];
  /** How often it stands there, in the text that says it most often. */
  count: number;
}

async function listedTextsOf(item: BatchItem, ruleSet: RuleSetV1 | null): Promise<ListedText[]> {
  const entries = entriesOf(ruleSet, 'forceDetect');
  const texts = entries.length > 0 ? [...knownTexts(item)] : [];
  const listed: ListedText[] = [];
  for (const [index, entry] of entries.entries()) {
    if (index % ENTRIES_AT_ONCE === 0) await yieldToPage();
    const rule = foldRuleText(entry.pattern);
    const { form } = rule;
    const spellings = new Map<string, string>();
    let count = 0;
    for (const { text, folded } of texts) {
      let own = 0;
      for (let at = folded.form.indexOf(form); at >= 0; at = folded.form.indexOf(form, at + 1)) {
        const place = rulePlace(folded, rule, at);
        if (!place) continue;
        const written = text.slice(place.start, place.end).replace(/\s*[\r\n]\s*/g, '');
        // ACME is found in ACME2031 only as it stands there.
        spellings.set(isShortCode(written) ? written : '', written);
        own++;
      }
      count = Math.max(count, own);
    }
    if (count > 0) listed.push({ entry, form, spellings: [...spellings.values()], count });
  }
  // The longest first: what they hold is masked with them.
  return listed.sort((a, b) => b.form.length - a.form.length);
}

/** With the traces of this list in place of those of an earlier one: they keep a finding masked where its kind isn't. */
function traced(finding: Finding, listed: readonly ListedText[], ruleSet: RuleSetV1 | null): Finding {
  if (isSheetMark(finding)) return finding;
  const form = normalizeRuleMatchText(finding.text);
  const type = normalizeRuleEntityType(finding.type);
  const isHeld = (text: ListedText) =>
    text.form === form ||
    (normalizeRuleEntityType(text.entry.entityType) === type && form.includes(text.form));
  const own = ruleSet ? listed.filter(isHeld) : [];
  if (own.length === 0 && !finding.meta.ruleTrace) return finding;
  const ruleTrace = ruleSet ? own.map(({ entry }) => traceOf(entry, ruleSet)) : [];
  return { ...finding, meta: { ...finding.meta, ruleTrace } };
}

/** With the text: one place may have a short finding and a long one. */
function placeOf(finding: Finding): string {
  const { text } = finding;
  if (isSheetMark(finding))
    return [finding.sheetId, finding.cellRef, finding.target, finding.start, text].join();
  const box = finding.meta.bbox ?? finding.bbox;
  return [finding.pageNumber, box ? [box.x, box.y].map(Math.round) : finding.startOffset, text].join();
}

/** Takes back what an earlier list did, and takes out what this one leaves readable. */
function revise(
  item: BatchItem,
  listed: readonly ListedText[],
  ruleSet: RuleSetV1 | null,
): Pick<RuleSetEffect, 'masked' | 'left' | 'released'> {
  const { documentText } = item;
  const changes = ownChanges.get(item);
  const earlier = changes?.documentText === documentText ? changes : undefined;
  const wanted = new Set(listed.map(({ form }) => form));
  const formOf = formReader(item);
  const skipped = new Set(
    entriesOf(ruleSet, 'forceSkip')
      .filter(({ pattern }) => !wanted.has(normalizeRuleMatchText(pattern)))
      .map(({ entityType, pattern }) => keyOf(entityType, pattern)),
  );
  const removed: Finding[] = [];
  const ownTraces = new Set<string>();
  let masked = 0;
  let released = 0;
  const stays = (finding: Finding) => {
    if (isDecided(finding)) return true;
    if (earlier?.added.has(finding.id)) {
      if (!wanted.has(formOf(finding))) released++;
      return false;
    }
    const isSkipped = skipped.has(keyOf(finding.type, formOf(finding)));
    if (isSkipped) removed.push(finding);
    return !isSkipped;
  };
  applyEdit(item, (draft) => {
    const before: readonly Finding[] = draft.entities;
    const isListed = ({ id }: Finding) => earlier?.added.has(id) === true;
    const known = new Set(before.flatMap((finding) => (isListed(finding) ? [] : placeOf(finding))));
    const restored = (earlier?.removed ?? []).filter((finding) => !known.has(placeOf(finding)));
    const staying = [...before, ...restored].filter(stays);
    const returned = new Set(restored.filter((finding) => earlier?.left.has(finding)));
    masked = staying.filter((finding) => returned.has(finding) && isMasking(finding)).length;
    const after = staying.map((finding) => {
      const next = traced(finding, listed, ruleSet);
      if (isSheetMark(next) || isSheetMark(finding)) return next;
      if (finding.meta.ruleTrace && !earlier?.traced.has(finding.id)) return next;
      if (next.meta.ruleTrace?.length) ownTraces.add(next.id);
      else if (next !== finding) return { ...next, meta: { ...next.meta, ruleTrace: undefined } };
      return next;
    });
    const isSame = after.length === before.length && after.every((finding, at) => finding === before[at]);
    return isSame ? draft : withFindings(item, draft, after);
  });
  const left = new Set(removed);
  ownChanges.set(item, { documentText, added: new Set(), removed, left, traced: ownTraces });
  return { masked, left: removed.filter(isMasking).length, released };
}

/** To search a document takes far longer than to see that detection has found the text at each of its places. */
function isMaskedThroughout({ form, count }: ListedText, findings: readonly Finding[]): boolean {
  const own = findings.filter((one) => isMasking(one) && normalizeRuleMatchText(one.text) === form);
  return new Set(own.map(placeOf)).size >= count;
}

/** A page that is left out may come back, and nobody imposes the list on it then. */
const withAllPages = (draft: ReviewDraft): ReviewDraft =>
  'deletedPageNumbers' in draft ? { ...draft, deletedPageNumbers: [] } : draft;

/** Answers how many findings were added; nothing when the text is nowhere to be found. */
async function maskText(
  item: BatchItem,
  text: string,
  entry: RuleEntryV1,
  ruleSet: RuleSetV1,
): Promise<number | undefined> {
  if (!isReviewed(item)) return 0;
  const { audit } = kindOf(item);
  const wanted = { text, type: normalizeRuleEntityType(entry.entityType) };
  const { places } = await audit.find(item, withAllPages(item.reviewDraft), wanted);
  if (places.length === 0) return undefined;
  const form = normalizeRuleMatchText(text);
  const open = places.filter(
    ({ covering }) => !covering || !normalizeRuleMatchText(covering.entityText).includes(form),
  );
  if (open.length === 0) return 0;
  const addition = await audit.prepareAdditions(item, [{ ...wanted, places: open, origin: 'audit' }]);
  const own = ownChanges.get(item);
  return applyEdit(item, (draft) => {
    const known = new Set(draft.entities.map(({ id }) => id));
    const whole = withAllPages(draft);
    const next = addition.addTo(whole);
    if (next === whole) return draft;
    // Shorter findings and earlier deletions give way, and come back when the list goes.
    const staying = new Set(next.entities.map(({ id }) => id));
    own?.removed.push(...draft.entities.filter(({ id }) => !staying.has(id)));
    const findings = (next.entities as readonly Finding[]).map((finding) => {
      if (known.has(finding.id)) return finding;
      own?.added.add(finding.id);
      return asListed(finding, entry, ruleSet);
    });
    const pages = 'deletedPageNumbers' in draft ? { deletedPageNumbers: draft.deletedPageNumbers } : {};
    return { ...next, ...pages, entities: findings } as ReviewDraft;
  });
}

export const isListedIn = (entries: readonly RuleEntryV1[], { type, original }: PIIMatch): boolean =>
  entries.some(({ entityType, pattern }) => keyOf(entityType, pattern) === keyOf(type, original));

/**
 * What earlier lists left readable in a document and this one doesn't. Where such a list was in force from the start,
 * detection has never told of these texts.
 */
export function releasedEntries(
  item: BatchItem,
  earlier: readonly (RuleSetV1 | null)[],
  ruleSet: RuleSetV1 | null,
): RuleEntryV1[] {
  const isSkipped = whiteListTest(ruleSet);
  const released = earlier
    .flatMap((list) => entriesOf(list, 'forceSkip'))
    .filter((entry) => !isSkipped(entry));
  if (released.length === 0 || !isReviewed(item)) return [];
  const findings: readonly Finding[] = item.reviewDraft.entities;
  const found = new Set(findings.map(({ text }) => normalizeRuleMatchText(text)));
  const texts = [...knownTexts(item)];
  return released.filter(({ pattern }) => {
    const { form } = foldRuleText(pattern);
    return (
      !found.has(normalizeRuleMatchText(pattern)) && texts.some(({ folded }) => folded.form.includes(form))
    );
  });
}

/**
 * What only an earlier black list has masked, as far as this one doesn't: detection did it for that list, or the page
 * before the review was stored. To be asked when this list has been imposed.
 */
export function formerlyListed(
  item: BatchItem,
  earlier: readonly (RuleSetV1 | null)[],
  ruleSet: RuleSetV1 | null,
): readonly Finding[] {
  if (!isReviewed(item)) return [];
  const isOpen = (finding: Finding) => !isDecided(finding) && isMasking(finding);
  if (!isSheetDraft(item.reviewDraft))
    return item.reviewDraft.entities.filter(
      (finding) => isOpen(finding) && finding.meta.ruleTrace?.length === 0,
    );
  // The marks of a table don't say who has made them.
  const former = new Set(earlier.flatMap(blackListForms));
  for (const form of blackListForms(ruleSet)) former.delete(form);
  const own = ownChanges.get(item)?.added;
  const formOf = formReader(item);
  return former.size === 0
    ? []
    : item.reviewDraft.entities.filter(
        (mark) => isOpen(mark) && !own?.has(mark.id) && former.has(formOf(mark)),
      );
}

/** Whether detection finds something in the place of such a text. */
export function formerTextTest(former: readonly Finding[]): (match: PIIMatch) => boolean {
  const forms = former.map(({ text }) => normalizeRuleMatchText(text));
  return ({ original }) => {
    const own = normalizeRuleMatchText(original);
    return own !== '' && forms.some((form) => form.includes(own) || own.includes(form));
  };
}

/** The list wins over an earlier deletion, and over the choice of types. The user's own marks stay. */
export async function imposeRuleSet(
  item: BatchItem,
  ruleSet: RuleSetV1 | null,
  signal: AbortSignal,
): Promise<RuleSetEffect> {
  const listed = await listedTextsOf(item, ruleSet);
  const effect: RuleSetEffect = { ...revise(item, listed, ruleSet), regained: 0, unplaced: [] };
  if (!ruleSet || !isReviewed(item)) return effect;
  const findings: readonly Finding[] = item.reviewDraft.entities;
  const deleted = new Set(findings.flatMap((one) => (one.deleted ? normalizeRuleMatchText(one.text) : [])));
  for (const text of listed.filter((one) => !isMaskedThroughout(one, findings))) {
    for (const spelling of text.spellings) {
      await yieldToPage();
      if (signal.aborted) return effect;
      const added = await maskText(item, spelling, text.entry, ruleSet).catch(() => undefined);
      if (added === undefined) effect.unplaced.push(spelling);
      effect.masked += added ?? 0;
      if (deleted.has(text.form)) effect.regained += added ?? 0;
    }
  }
  return effect;
}
