import { relationshipId, replaceElement, type XmlElement } from '#main/base/xml/xml-tree.ts';
import type { DocxMaskStats } from '#shared/docx/masking-run.ts';
import {
  findHits,
  type Hit,
  type HitFilter,
  type LiteralLookup,
  writtenText,
} from '../literals/literal-lookup.ts';
import { unwrapsHyperlinks } from '../literals/masking-entities.ts';
import { orgPropagationContextPasses } from '../literals/org-context-guard.ts';
import { isEmptyRun, type StoryParagraph, setPieceText, type TextPiece, textPieces } from './story-text.ts';

/** What the passes over one part add up to. */
export interface PartChanges {
  stats: DocxMaskStats;
  /** The relationships of the hyperlinks that were taken away. */
  droppedLinks: Set<string>;
}

const COURT_SIGNATURES = ['审判长', '审判员', '书记员', '代理审判员'];

function detectJudgeSignatureFormat(text: string): boolean {
  const line = text.replace(/[ \t]/g, '');
  return COURT_SIGNATURES.some((title) => line.includes(title));
}

/** A text to replace, with what takes its place. */
interface Replacement extends Pick<Hit, 'start' | 'end'> {
  written: string;
  original: string;
  /** Missing for a text that runs over several paragraphs. */
  hit?: Hit;
}

/** Replaces every entity in a paragraph. Answers whether anything was replaced. */
export function redactParagraph(
  paragraph: StoryParagraph,
  lookup: LiteralLookup,
  changes: PartChanges,
): boolean {
  const pieces = paragraph.runs.flatMap(textPieces);
  const text = pieces.map((piece) => piece.text).join('');
  if (!text.trim()) return false;
  changes.stats.paragraphs_processed += 1;

  // The names under a judgment are those of the court; neither context nor links matter there.
  let isSignature: boolean | undefined;
  const { shares, kept, marked } = paragraph;
  const accepts: HitFilter = (literal, start, end) => {
    if (kept.some((place) => place.start === start && place.end === end)) return false;
    if (!literal.isGuarded) return true;
    isSignature ??= detectJudgeSignatureFormat(text);
    return isSignature || orgPropagationContextPasses(text, start, end);
  };
  const replacements: Replacement[] = findHits(lookup, text, accepts, { covered: shares, marked }).map(
    (hit) => ({
      start: hit.start,
      end: hit.end,
      written: writtenText(lookup, hit),
      original: text.slice(hit.start, hit.end),
      hit,
    }),
  );
  if (shares.length > 0) replacements.push(...shares);
  if (replacements.length === 0) return false;
  replacements.sort((a, b) => a.start - b.start);

  const runs = replaceInRuns(pieces, text, replacements);
  isSignature ??= detectJudgeSignatureFormat(text);
  replacements.forEach(({ written, original, hit }, index) => {
    const { run, isAcrossRuns } = runs[index];
    // The later paragraphs of a text hold nothing of their own.
    if (original) {
      countReplacement(hit, isAcrossRuns, changes.stats);
      paragraph.occurrences.push({ token: written, original });
    }
    if (isSignature || !hit || !unwrapsHyperlinks(hit.literal.entity)) return;
    if (unwrapHyperlink(run.parent, changes.droppedLinks)) changes.stats.hyperlinks_removed += 1;
  });
  return true;
}

function countReplacement(hit: Hit | undefined, isAcrossRuns: boolean, stats: DocxMaskStats): void {
  stats.total_replacements += 1;
  if (isAcrossRuns || !hit) stats.cross_run_replacements += 1;
  if (hit?.isExact) return;
  stats.normalized_replacements += 1;
  stats.fuzzy_matches += 1;
}

/**
 * Writes the replacements into the runs. One of a text over several runs goes to the first of them, what is left of
 * the others keeps its format, and runs that end up empty disappear. Answers the run that took each replacement.
 */
function replaceInRuns(
  pieces: readonly TextPiece[],
  text: string,
  replacements: readonly Replacement[],
): { run: XmlElement; isAcrossRuns: boolean }[] {
  const written: string[] = pieces.map(() => '');
  const touched = new Set<number>();
  let piece = 0;
  let pieceEnd = pieces[0]?.text.length ?? 0;
  let done = 0;
  const moveTo = (offset: number): void => {
    while (pieceEnd <= offset && piece < pieces.length - 1) pieceEnd += pieces[++piece].text.length;
  };
  const copyUntil = (end: number): void => {
    while (done < end) {
      moveTo(done);
      const stop = Math.min(end, pieceEnd);
      written[piece] += text.slice(done, stop);
      done = stop;
    }
  };

  const runs = replacements.map((replacement) => {
    copyUntil(replacement.start);
    moveTo(replacement.start);
    const first = piece;
    moveTo(replacement.end - 1);
    written[first] += replacement.written;
    for (let reached = first; reached <= piece; reached++) touched.add(reached);
    done = replacement.end;
    return { run: pieces[first].run, isAcrossRuns: pieces[first].run !== pieces[piece].run };
  });
  copyUntil(text.length);

  for (const index of touched) {
    setPieceText(pieces[index], written[index]);
    clearReading(pieces[index].run);
  }
  for (const index of touched) {
    const { run } = pieces[index];
    if (!written[index] && isEmptyRun(run)) replaceElement(run);
  }
  return runs;
}

/** A rare character often has its reading written above it, which gives the name away as well. */
function clearReading(run: XmlElement): void {
  if (run.parent?.tag !== 'w:rubyBase') return;
  for (const child of run.parent.parent?.children ?? []) {
    if (typeof child !== 'string' && child.tag === 'w:rt') child.children = [];
  }
}

/** Puts the content of a hyperlink in its place. */
export function unwrapHyperlink(element: XmlElement | null, droppedLinks: Set<string>): boolean {
  if (element?.tag !== 'w:hyperlink' || !element.parent) return false;
  const id = relationshipId(element);
  if (id) droppedLinks.add(id);
  replaceElement(element, element.children);
  return true;
}
