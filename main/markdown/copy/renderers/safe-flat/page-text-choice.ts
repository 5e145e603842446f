// For each page the better of two texts: as its layout shows it, or as it was reviewed. Joining what stands apart must
// not bring a reviewed text about, so the layout is dropped wherever it shows more of them.

import { withPlainBreaks } from '#main/markdown/copy/layout/block-texts.ts';
import { buildReviewedOperations } from '#main/markdown/copy/review/reviewed-operations.ts';
import { normalizeAnchoredSensitiveText } from '#main/markdown/copy/text-forms.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { countPatternOccurrences } from '#shared/literal-finder.ts';

export interface PageTexts {
  pageNumber: number;
  /** As the layout shows it. */
  visual: string;
  /** As it was reviewed. */
  source: string;
}

/** A reviewed text, on one page or wherever it stands. */
export interface SensitiveOriginal {
  text: string;
  pageNumber?: number;
}

const SHORTEST_ORIGINAL = 2;
const SHORT_LINE = 2;
const SHORT_LINE_COST = 4;
const ROUNDS = 3;

export function sensitiveOriginalsFor(matches: readonly PIIMatch[]): SensitiveOriginal[] {
  return buildReviewedOperations(matches)
    .filter(({ manualGeometricAnchor }) => !manualGeometricAnchor)
    .map(({ original, pageNumber }) => ({ text: normalizeAnchoredSensitiveText(original), pageNumber }))
    .filter(({ text }) => text.length >= SHORTEST_ORIGINAL);
}

export function choosePageTexts(
  pages: readonly PageTexts[],
  originals: readonly SensitiveOriginal[],
): { pageNumber: number; text: string }[] {
  const chosen = new Map(
    pages.map((page) => [page, chooseSafeFlatPageText(page, originalsOn(page, originals))]),
  );
  const isSafe = originals.length === 0 || dropTellingLayouts(chosen, originals);
  return [...chosen].map(([{ pageNumber, source }, text]) => ({ pageNumber, text: isSafe ? text : source }));
}

function chooseSafeFlatPageText({ visual, source }: PageTexts, originals: readonly string[]): string {
  if (!visual || !source) return visual || source;
  if (findExcess(visual, source, originals).length > 0) return source;
  return lineFragmentationCost(source) < lineFragmentationCost(visual) ? source : visual;
}

/** What reads badly: many lines, and above all lines of a character or two. */
function lineFragmentationCost(text: string): number {
  const lines = withPlainBreaks(text)
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '');
  const shortCount = lines.filter((line) => [...line].length <= SHORT_LINE).length;
  return lines.length > 0 ? lines.length + SHORT_LINE_COST * shortCount : Number.POSITIVE_INFINITY;
}

/** The pages may show together what none shows alone. Whether the chosen texts can stay in the end. */
function dropTellingLayouts(
  chosen: Map<PageTexts, string>,
  originals: readonly SensitiveOriginal[],
): boolean {
  const source = joinPages([...chosen.keys()].map((page) => page.source));
  const texts = originals.map(({ text }) => text);
  for (let round = 0; round < ROUNDS; round++) {
    const excess = findExcess(joinPages([...chosen.values()]), source, texts);
    if (excess.length === 0) return true;
    const telling = [...chosen].filter(
      ([page, text]) =>
        text !== page.source &&
        page.source !== '' &&
        (originalsOn(page, originals).some((original) => excess.includes(original)) ||
          findExcess(text, '', excess).length > 0),
    );
    if (telling.length === 0) return false;
    for (const [page] of telling) chosen.set(page, page.source);
  }
  return false;
}

const joinPages = (texts: readonly string[]) => texts.join('\n\n');

/** The originals that a text shows more often than the reviewed one. */
function findExcess(text: string, reviewed: string, originals: readonly string[]): string[] {
  const before = countPatternOccurrences(normalizeAnchoredSensitiveText(reviewed), originals);
  const after = countPatternOccurrences(normalizeAnchoredSensitiveText(text), originals);
  return [...after]
    .filter(([original, count]) => count > before.get(original)!)
    .map(([original]) => original);
}

function originalsOn({ pageNumber }: PageTexts, originals: readonly SensitiveOriginal[]): string[] {
  return originals
    .filter((original) => original.pageNumber === undefined || original.pageNumber === pageNumber)
    .map(({ text }) => text);
}
