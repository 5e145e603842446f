// The findings in the text and the tables of one scanned page, and what later pages add to them.
import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { normalizeOcrDetectionText } from '#main/canonical/ocr-whitespace.ts';
import { mergeVisualTableMatches } from '#main/canonical/tables/visual/visual-merge.ts';
import { detectVisualTableEntities } from '#main/canonical/tables/visual/visual-table-entities.ts';
import { propagateDocumentNameConsistency } from '#main/engine/consistency/name-consistency.ts';
import { isLegacyRuleMode } from '#main/engine/detection-mode.ts';
import { applyAddressLabelAnchors } from '#main/engine/finishing/address-anchors.ts';
import { finalizeDetectedTextMatches } from '#main/engine/finishing/match-filters.ts';
import { mapNormalizedMatchesToRawText } from '#main/engine/finishing/match-finalisation.ts';
import { applyHighConfidenceRescanToMainChain } from '#main/engine/rescan/seed-rescan.ts';
import type { StrategySelection } from '#main/engine/routing/document-type-router.ts';
import { shouldApplyOfficialLetterPatterns } from '#main/engine/routing/official-letter-gate.ts';
import {
  addedDocumentEntityOccurrences,
  completeDocumentEntityOccurrences,
  remapDocumentEntityReplacesSpans,
} from '#main/entities/document-occurrences.ts';
import { applyLawyerLetterPatterns } from '#main/entities/lawyer-letter/lawyer-letter-patterns.ts';
import { supplementScannedOrgConsistency } from '#main/entities/organisations/document-org-consistency.ts';
import { ocrLinesToLayoutTokens } from '#main/ocr/pages/layout-tokens.ts';
import { mapScannedPositionMatch, type ScannedPageContext } from '#main/ocr/pages/match-location.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { applyEvidenceScreenshotPatterns } from '../text/detection/evidence-patterns.ts';
import type { ScannedPage, ScannedRun } from './scanned-run.ts';

/** Up to here the type of the document is told from all text so far. */
const OPENING_PAGES = 3;

/** A page's text without the blanks that OCR puts into names and numbers. */
interface DetectionText {
  raw: string;
  text: string;
  offsetMap: number[];
  pageNumber: number;
}

type PageStage = (
  matches: PIIMatch[],
  page: DetectionText & StrategySelection,
  run: ScannedRun,
) => PIIMatch[];

const forceSkip: PageStage = (matches, _page, { engine }) => engine.applyWorkspaceForceSkip(matches);

const PAGE_STAGES: readonly PageStage[] = [
  (matches, page, run) =>
    page.strategy.name === 'ContractStrategy' ? forceSkip(matches, page, run) : matches,
  (matches, { text, detection }, { options, learned }) => {
    const found = applyEvidenceScreenshotPatterns(text, matches, detection, { hint: options.hint });
    if (found.hinted) learned.routeHint = 'screenshot';
    return found.matches;
  },
  (matches, { text }, { engine }) => engine.applyLearnedWhitelist(text, matches),
  (matches, { text, detection }, { fileName }) =>
    detection.type === 'official_letter' && shouldApplyOfficialLetterPatterns(text, fileName)
      ? applyLawyerLetterPatterns(text, matches)
      : matches,
  forceSkip,
  (matches, page, run) =>
    isLegacyRuleMode()
      ? applyHighConfidenceRescanToMainChain(page.text, matches, page.detection.type, (list) =>
          forceSkip(list, page, run),
        )
      : matches,
  withKnownNames,
  (matches, { text, detection }) => finalizeDetectedTextMatches(matches, text, detection.type),
  withKnownOccurrences,
  forceSkip,
  (matches, { text }) => (isLegacyRuleMode() ? applyAddressLabelAnchors(matches, text) : matches),
];

function withKnownNames(matches: PIIMatch[], { text, pageNumber }: DetectionText, { learned }: ScannedRun) {
  const withPeople = propagateDocumentNameConsistency(text, matches, learned.names, pageNumber);
  return supplementScannedOrgConsistency(text, withPeople, learned.organisations, pageNumber);
}

function withKnownOccurrences(
  matches: PIIMatch[],
  { text, pageNumber }: DetectionText,
  { learned }: ScannedRun,
) {
  return completeDocumentEntityOccurrences(text, matches, { registry: learned.occurrences, pageNumber });
}

function detectionTextOf({ text: raw, page }: ScannedPageContext): DetectionText {
  return { raw, ...normalizeOcrDetectionText(raw), pageNumber: page.pageNumber };
}

function toRawText(matches: PIIMatch[], { raw, text, offsetMap }: DetectionText): PIIMatch[] {
  return mapNormalizedMatchesToRawText(matches, raw, text, offsetMap, 'pdf_rendered_page').map((match) =>
    remapDocumentEntityReplacesSpans(match, raw, text, offsetMap),
  );
}

/** Once chosen it stays; a type that the first pages leave open is not chosen yet. */
export function chooseStrategy(
  run: ScannedRun,
  earlier: readonly ScannedPage[],
  context: ScannedPageContext,
): void {
  if (run.learned.selection) return;
  const { pageNumber } = context.page;
  const isOpening = pageNumber <= OPENING_PAGES;
  const text = isOpening ? [...earlier, context].map((page) => page.text).join('\n') : context.text;
  if (text.trim().length <= (isOpening ? 200 : 100)) return;
  const selection = run.engine.router.selectStrategy(text, run.fileName);
  const mayWait = pageNumber < OPENING_PAGES && pageNumber < run.targetPages.length;
  if (selection.detection.type !== 'other' || !mayWait) run.learned.selection = selection;
}

/** With positions in the page's text, and without boxes. */
export async function detectScannedPage(run: ScannedRun, context: ScannedPageContext): Promise<PIIMatch[]> {
  const { engine, fileName, learned } = run;
  const { hint, cancelSignal } = run.options;
  const page = detectionTextOf(context);
  const { text, pageNumber } = page;
  if (!text.trim()) return [];
  // A short page is searched like any other: a cover sheet holds little else than names.
  const selection = learned.selection ?? engine.router.selectStrategy(text, fileName);
  const { strategy, detection } = selection;
  const totalPages = run.targetPages.length;
  const given = { pageNumber, totalPages, fullText: text, documentType: detection.type, hint, cancelSignal };
  const found = strategy.processAsync
    ? await strategy.processAsync(text, given)
    : strategy.process(text, given);
  const finished = PAGE_STAGES.reduce(
    (matches, stage) => stage(matches, { ...page, ...selection }, run),
    found,
  );
  return withTableFindings(toRawText(finished, page), context, run);
}

async function withTableFindings(
  matches: PIIMatch[],
  context: ScannedPageContext,
  run: ScannedRun,
): Promise<PIIMatch[]> {
  const { pageNumber } = context.page;
  try {
    const own = ocrLinesToLayoutTokens(context.items, pageNumber, 'pdf-ocr', context.ranges);
    const tables = await detectVisualTableEntities([...run.learned.tokens, ...own], context.text, 'pdf_ocr', {
      targetPageNumbers: new Set([pageNumber]),
    });
    const isOnPage = (match: PIIMatch) => (match.pageNumber ?? match.meta.pageNumber) === pageNumber;
    run.learned.tokens = [
      ...run.learned.tokens.filter((token) => token.pageNumber === pageNumber - 1),
      ...own,
    ];
    return mergeVisualTableMatches(matches, {
      matches: run.engine.applyWorkspaceForceSkip(tables.matches.filter(isOnPage)),
      amountExclusions: tables.amountExclusions.filter(isOnPage),
    }).matches;
  } catch (error) {
    // Tables only add to what the text has given.
    appendCrashLog(`tables not searched format=scan code=${crashLogCode(error)}`);
    return matches;
  }
}

/** What the whole document knows, applied to one of its pages: the matches that stay, and new ones with boxes. */
export function supplementScannedPage(
  run: ScannedRun,
  context: ScannedPageContext,
  matches: readonly PIIMatch[],
): { kept: PIIMatch[]; added: PIIMatch[] } {
  const page = detectionTextOf(context);
  const indexOf = (rawIndex: number) => {
    const index = page.offsetMap.findIndex((raw) => raw >= rawIndex);
    return index < 0 ? page.text.length : index;
  };
  const rawOf = new Map<PIIMatch, PIIMatch>();
  for (const match of matches) {
    const position = { start: indexOf(match.position.start), end: indexOf(match.position.end) };
    const original = page.text.slice(position.start, position.end);
    if (original) rawOf.set({ ...match, position, original }, match);
  }
  const before = [...rawOf.keys()];
  const after = withKnownOccurrences(withKnownNames([...before], page, run), page, run);
  const removed = new Set(addedDocumentEntityOccurrences(after, before).map((match) => rawOf.get(match)));
  const added = run.engine.applyWorkspaceForceSkip(addedDocumentEntityOccurrences(before, after));
  return {
    kept: matches.filter((match) => !removed.has(match)),
    added: toRawText(added, page).map((match) => mapScannedPositionMatch(match, context)),
  };
}
