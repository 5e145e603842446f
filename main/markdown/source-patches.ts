// Finds, for everything that the export changes, the stretch of source that has to change.

import { findPatternMatches } from '#shared/literal-finder.ts';
import type {
  MarkdownRegion,
  MarkdownSourceSegment,
  MarkdownSyntaxContainer,
  MarkdownTable,
} from '#shared/markdown/source-sidecar.ts';
import type { MarkdownWriteIssue } from '#shared/markdown/write-report.ts';
import { fitColumns } from './drawn-tables/fitted-columns.ts';
import { wrappedCells } from './drawn-tables/wrapped-cells.ts';
import { guardMarks, isLetter } from './emphasis-marks.ts';
import { writeHtmlTable } from './html-table-output.ts';
import { breakInCell, collectHtmlTexts, hardBreak, writeHtmlText } from './html-text-output.ts';
import { collectReferences, containerOf, type FlattenedLink, labelText } from './link-labels.ts';
import { escapeForRegion, isVerbatimRegion } from './markdown-escapes.ts';
import {
  applyPatches,
  type Replacement,
  type ReviewedDocument,
  replacementsInside,
  type TextPatch,
  withoutNested,
} from './reviewed-document.ts';
import {
  alignEscapedText,
  clipExactSegment,
  findOverlappingSpans,
  isInside,
  isMarkupOnly,
  mapEscapedScanRange,
  type ScanSpan,
} from './source-mapping.ts';
import type { SourceRange } from './value-location.ts';

interface SourcePatch extends TextPatch {
  /** What it carries out. */
  replacements: readonly Replacement[];
}

/**
 * The state that the steps share. A replacement enters `applied` as soon as some patch carries it
 * out, and replaceTexts then passes over it.
 */
interface PatchPlan {
  document: ReviewedDocument;
  inlineLinks: ReadonlyMap<MarkdownRegion, FlattenedLink>;
  guarded: boolean;
  patches: SourcePatch[];
  applied: Set<Replacement>;
  issues: MarkdownWriteIssue[];
}

/**
 * A replacement that begins with a letter or digit gets no quotes from missingQuote.
 */
const READS_AS_TEXT = /^[\p{L}\p{N}]/u;

/**
 * The order matters: steps that rewrite a larger stretch claim the replacements inside it before
 * replaceTexts handles what is left, and refuseOverlaps can judge only when all patches are there.
 */
const STEPS = [
  numberLabels,
  writeHtmlTexts,
  writeLineBreaks,
  removeBlockers,
  rewriteHtmlTables,
  flattenLinks,
  replaceTexts,
  refuseOverlaps,
];

/** With `guarded`, the marks and texts beside the patches are written so that they go on meaning what they meant. */
export function planSourcePatches(
  document: ReviewedDocument,
  inlineLinks: ReadonlyMap<MarkdownRegion, FlattenedLink>,
  guarded: boolean,
): { patches: readonly TextPatch[]; issues: MarkdownWriteIssue[] } {
  const plan: PatchPlan = {
    document,
    inlineLinks,
    guarded,
    patches: [],
    applied: new Set(),
    issues: [],
  };
  for (const step of STEPS) step(plan);
  const { patches, issues } = plan;
  if (!guarded) return { patches: fitColumns(document.source, patches), issues };
  // guardMarks gets each stretch once, without the patches nested in it. The first replacement of
  // a patch decides whether it counts as verbatim; a patch without replacements passes undefined.
  const outermost = withoutNested(patches).map(({ start, end, text, replacements }) => {
    return { start, end, text, isVerbatim: isVerbatimRegion(replacements[0]?.region) };
  });
  return { patches: fitColumns(document.source, guardMarks(document, outermost)), issues };
}

function addPatch(
  plan: PatchPlan,
  range: SourceRange,
  text: string,
  replacements: Iterable<Replacement>,
): void {
  // The replacements are copied into an array, since callers also pass sets and refuseOverlaps
  // reads the list again.
  const own = [...replacements];
  plan.patches.push({ ...range, text, replacements: own });
  for (const replacement of own) plan.applied.add(replacement);
}

/**
 * Does not mark the replacement as applied, so a later replaceTexts still tries to place it. Only
 * the first of its ids is named.
 */
function addIssue({ issues }: PatchPlan, message: string, { ids }: Replacement): void {
  issues.push({ code: 'mapping-missing', message, operationId: ids[0] });
}

function numberLabels(plan: PatchPlan): void {
  for (const { sourceStart, sourceEnd, text } of plan.document.sidecar.labels ?? []) {
    // Carries out no replacement, so refuseOverlaps lets it lie inside any larger patch.
    addPatch(plan, { start: sourceStart, end: sourceEnd }, text, []);
  }
}

function writeHtmlTexts(plan: PatchPlan): void {
  const { document } = plan;
  for (const text of collectHtmlTexts(document)) {
    // The whole container is written anew, so the replacements inside count as done and must not
    // be patched a second time.
    addPatch(plan, text.container, writeHtmlText(document, text), replacementsInside(document, text));
  }
}

function writeLineBreaks(plan: PatchPlan): void {
  const { source, sidecar } = plan.document;
  for (const region of sidecar.regions) {
    if (region.nodeType !== 'htmlBreak' || containerOf(region)) continue;
    const range = { start: region.sourceStart, end: region.sourceEnd };
    const patches = region.kind === 'table' ? breakInCell(source, range) : hardBreak(source, range);
    for (const { text, ...place } of patches) addPatch(plan, place, text, []);
  }
}

function removeBlockers(plan: PatchPlan): void {
  const { document } = plan;
  for (const { sourceStart, sourceEnd, altScanStart, altScanEnd } of document.sidecar.blockers) {
    // Replacements in an alternative text vanish together with the blocker and count as carried
    // out. Without both ends of the alt range there are none to claim.
    const inAlt =
      altScanStart === undefined || altScanEnd === undefined
        ? []
        : replacementsInside(document, { scanStart: altScanStart, scanEnd: altScanEnd });
    addPatch(plan, { start: sourceStart, end: sourceEnd }, '', inAlt);
  }
}

function partsOf({ caption, cells }: MarkdownTable): ScanSpan[] {
  // Parts with a negative scanStart have no place in the scanned text and are left out of the
  // search.
  return [...(caption ? [caption] : []), ...cells].filter(({ scanStart }) => scanStart >= 0);
}

function rewriteHtmlTables(plan: PatchPlan): void {
  const { document } = plan;
  for (const table of document.sidecar.tables) {
    if (table.format !== 'html') continue;
    const inside = new Set<Replacement>();
    // A replacement that reaches over two cells is found once for each of them; the set keeps it
    // to one issue.
    const across = new Set<Replacement>();
    for (const part of partsOf(table)) {
      for (const replacement of findOverlappingSpans(document.replacements, part)) {
        (isInside(replacement, part) ? inside : across).add(replacement);
      }
    }
    for (const replacement of across) {
      addIssue(plan, 'HTML 表格实体跨越多个单元格，无法安全回填', replacement);
    }
    const range = { start: table.sourceStart, end: table.sourceEnd };
    addPatch(plan, range, writeHtmlTable(document, table), inside);
  }
}

/**
 * Turns links whose destination is a region into their label. An inline link is one patch that
 * carries out the replacements in label and address; a reference link needs a patch for each use
 * and another that deletes the definition.
 */
function flattenLinks(plan: PatchPlan): void {
  const { document, inlineLinks } = plan;
  const references = collectReferences(document);
  const flatten = (link: FlattenedLink, inAddress: readonly Replacement[]) => {
    const inLabel = replacementsInside(document, link.label);
    addPatch(
      plan,
      link.container,
      labelText(document, link, plan.guarded),
      new Set([...inLabel, ...inAddress]),
    );
  };
  for (const region of document.sidecar.regions) {
    if (region.kind !== 'link_destination') continue;
    const inAddress = replacementsInside(document, region);
    const container = containerOf(region);
    const inlineLink = inlineLinks.get(region);
    if (!container) {
      for (const replacement of inAddress) addIssue(plan, '敏感链接目标缺少安全容器范围', replacement);
    } else if (inlineLink) {
      flatten(inlineLink, inAddress);
    } else {
      const identifier = region.referenceIdentifier ?? '';
      // The uses carry out only what is in their labels. Replacements in the address belong to the
      // patch that deletes the definition.
      for (const use of references.get(identifier) ?? []) flatten(use, []);
      // A further definition of the same name has no uses of its own.
      references.delete(identifier);
      addPatch(plan, container, '', inAddress);
    }
  }
}

/**
 * Places each remaining replacement in the source: find its piece in every segment it touches, add
 * the marks that would be left empty, join the pieces, then write the text. A failure at any point
 * gives an issue and no patch for that replacement.
 */
function replaceTexts(plan: PatchPlan): void {
  const { document, applied } = plan;
  const { sidecar, replacements } = document;
  const places = new SegmentPlaces(document);
  for (const replacement of replacements) {
    if (applied.has(replacement)) continue;
    const segments = findOverlappingSpans(sidecar.sourceMap, replacement);
    if (segments.length === 0) {
      addIssue(plan, '审查操作没有对应 Markdown 源码范围', replacement);
      continue;
    }
    const pieces = segments.map((segment) => places.find(segment, replacement));
    // One piece without a place rejects the whole replacement, as patching only the others would
    // leave part of the original text standing.
    if (!pieces.every((piece) => piece !== undefined)) {
      addIssue(plan, 'Markdown 转义或跨节点实体无法唯一映射', replacement);
      continue;
    }
    // The marks of a span whose whole text goes would be left around nothing.
    for (const container of findOverlappingSpans(sidecar.syntaxContainers, replacement)) {
      if (!isInside(container, replacement) || keepsItsMarks(document, container, replacement)) continue;
      pieces.push({ start: container.sourceStart, end: container.sourceEnd });
    }
    // In a drawn table other cells stand between the lines of one. The first takes the replacement.
    const isWrapped = findOverlappingSpans(wrappedCells(sidecar), replacement).length > 0;
    const lines = isWrapped ? byLine(document, pieces) : [pieces];
    // Each line is joined by itself. The first patch holds the new text and the others are
    // emptied, so the cells between them stay untouched.
    const [range, ...rest] = lines.map((own) => joinPieces(document, own));
    if (!range || !rest.every((part) => part !== undefined)) {
      addIssue(plan, '跨节点实体包含无法安全移除的 Markdown 内容', replacement);
      continue;
    }
    const text = escapeForRegion(replacement.text, replacement.region);
    // The opening quote goes in front of the replacement, the closing one into a patch of no width
    // at the end of the value. When the value is replaced whole, the two patches touch at that
    // point but do not overlap.
    const quote = plan.guarded ? missingQuote(document, replacement, range) : undefined;
    addPatch(plan, range, (quote?.mark ?? '') + text, [replacement]);
    for (const part of rest) addPatch(plan, part, '', [replacement]);
    if (quote) addPatch(plan, { start: quote.end, end: quote.end }, quote.mark, []);
  }
}

/** Whether a span whose whole text is replaced still marks the new one: "**张三**，" does, "**【甲方】**诉" would not. */
function keepsItsMarks(
  { source }: ReviewedDocument,
  { scanStart, scanEnd, sourceStart, sourceEnd }: MarkdownSyntaxContainer,
  replacement: Replacement,
): boolean {
  const { text } = replacement;
  // A replacement that reaches beyond the span takes the marks with it, and so does one that is
  // empty or has blanks at its edges.
  const isWhole = scanStart === replacement.scanStart && scanEnd === replacement.scanEnd;
  if (!isWhole || !text || text !== text.trim()) return false;
  const outside = [source[sourceStart - 1], source[sourceEnd]];
  // Each side needs a letter just inside the mark or no letter just outside. In "**【甲方】**诉" the
  // right side fails: "】" is no letter and "诉" is one.
  return [text[0], text.at(-1)].every((inner, side) => isLetter(inner) || !isLetter(outside[side]));
}

/** In a front matter, "client: ***" would be a reference to something else. */
function missingQuote(
  { source, sidecar }: ReviewedDocument,
  replacement: Replacement,
  { start }: SourceRange,
): { mark: string; end: number } | undefined {
  if (replacement.region !== 'frontmatter' || READS_AS_TEXT.test(replacement.text)) return undefined;
  const [{ sourceStart, sourceEnd, nodeType }] = findOverlappingSpans(sidecar.regions, replacement);
  if (nodeType === 'yamlComment') return undefined;
  const written = source.slice(sourceStart, sourceEnd);
  // Quotes are added only if the replacement starts the value, the value stays on one line and no
  // quote stands before it already.
  if (start !== sourceStart || written.includes('\n') || /["']/.test(source[sourceStart - 1]))
    return undefined;
  // A value written as it's holds a single quote and therefore gets double ones.
  return { mark: written.includes("'") ? '"' : "'", end: sourceEnd };
}

function byLine({ source }: ReviewedDocument, pieces: SourceRange[]): SourceRange[][] {
  const lines: SourceRange[][] = [];
  for (const piece of pieces.sort((a, b) => a.start - b.start)) {
    const last = lines.at(-1);
    // Compares with the first piece of the current line, so a line end anywhere since then opens a
    // new group. The sort also puts the caller's array in source order.
    if (!last || source.slice(last[0].start, piece.start).includes('\n')) lines.push([piece]);
    else last.push(piece);
  }
  return lines;
}

/** What lies between the pieces goes with them, so it may hold nothing but markup and what the export removes. */
function joinPieces({ source, sidecar }: ReviewedDocument, pieces: SourceRange[]): SourceRange | undefined {
  const [first, ...others] = pieces.sort((a, b) => a.start - b.start);
  const joined = { ...first };
  for (const { start, end } of others) {
    // Pieces that touch or overlap have no gap to check. For "**甲**" the container is 0–5 and the
    // text 2–3; the end stays at 5 because the larger one is kept.
    if (start > joined.end && !isMarkupOnly(source.slice(joined.end, start))) {
      // Only blockers wholly within the gap are taken out, with offsets counted from the start of
      // the gap. The rest must then be bare markup, or joining would delete text that nobody asked
      // to change.
      const removed = sidecar.blockers
        .filter(({ sourceStart, sourceEnd }) => sourceStart >= joined.end && sourceEnd <= start)
        .map(({ sourceStart, sourceEnd }) => ({
          start: sourceStart - joined.end,
          end: sourceEnd - joined.end,
          text: '',
        }));
      if (!isMarkupOnly(applyPatches(source.slice(joined.end, start), removed))) return undefined;
    }
    joined.end = Math.max(joined.end, end);
  }
  return joined;
}

/** Finds replacements in the source of a segment. What it learns about a segment serves all replacements in it. */
class SegmentPlaces {
  private readonly document: ReviewedDocument;
  private readonly alignments = new Map<MarkdownSourceSegment, ReturnType<typeof alignEscapedText>>();
  private readonly occurrences = new Map<MarkdownSourceSegment, ReturnType<typeof findPatternMatches>>();

  constructor(document: ReviewedDocument) {
    this.document = document;
  }

  /**
   * Tries the most direct way first. In an exact segment the offset is simply shifted: with scan
   * 10–15 and source 30–35, a replacement at 12–14 lies at 32–34. Otherwise the segment is read
   * beside its text, and if that fails the original is searched for.
   */
  find(segment: MarkdownSourceSegment, replacement: Replacement): SourceRange | undefined {
    const range = clipExactSegment(segment, replacement) ?? this.findAligned(segment, replacement);
    return range ?? this.findOnlyOccurrence(segment, replacement);
  }

  private findAligned(
    segment: MarkdownSourceSegment,
    { scanStart, scanEnd, region }: Replacement,
  ): SourceRange | undefined {
    const { source, scanText } = this.document;
    // Asks `has` and not `get`, because a failed alignment is stored as undefined and need not be
    // tried again. The first replacement in a segment decides whether it is read as code.
    if (!this.alignments.has(segment)) {
      const written = source.slice(segment.sourceStart, segment.sourceEnd);
      this.alignments.set(
        segment,
        alignEscapedText(written, scanText.slice(segment.scanStart, segment.scanEnd), region === 'code'),
      );
    }
    const alignment = this.alignments.get(segment);
    // A replacement may run past the segment on either side, so it is clipped. With the source
    // a\*b for the text a*b, the range 1–2 leads to 1–3, backslash included.
    const start = Math.max(scanStart, segment.scanStart) - segment.scanStart;
    const end = Math.min(scanEnd, segment.scanEnd) - segment.scanStart;
    return shiftRange(alignment && mapEscapedScanRange(alignment, start, end), segment);
  }

  private findOnlyOccurrence(
    segment: MarkdownSourceSegment,
    { original }: Replacement,
  ): SourceRange | undefined {
    const { source, replacements } = this.document;
    let occurrences = this.occurrences.get(segment);
    if (!occurrences) {
      // One search covers the originals of all replacements that touch the segment, so the stored
      // result also answers for the later ones.
      const originals = findOverlappingSpans(replacements, segment).map(
        (replacement) => replacement.original,
      );
      occurrences = findPatternMatches(source.slice(segment.sourceStart, segment.sourceEnd), originals);
      this.occurrences.set(segment, occurrences);
    }
    const places = occurrences.get(original) ?? [];
    // Two or more places would leave open which one is meant, so only a single hit counts.
    return shiftRange(places.length === 1 ? places[0] : undefined, segment);
  }
}

function shiftRange(
  range: SourceRange | undefined,
  { sourceStart }: MarkdownSourceSegment,
): SourceRange | undefined {
  return range && { start: range.start + sourceStart, end: range.end + sourceStart };
}

/** A patch may only lie inside another that carries out the same. Leaves the patches in the order of the source. */
function refuseOverlaps(plan: PatchPlan): void {
  // At the same start the longer patch comes first, so an enclosing patch is met before those
  // inside it.
  plan.patches.sort((a, b) => a.start - b.start || b.end - a.end);
  let outer: SourcePatch | undefined;
  for (const patch of plan.patches) {
    // Patches that merely touch are no conflict: after 5–20, one at 20–25 becomes the new outer
    // patch, while 8–12 has to pass the check below.
    if (!outer || patch.start >= outer.end) {
      outer = patch;
      continue;
    }
    const carriedOut = new Set(outer.replacements);
    // A nested patch without replacements passes in any case, since `every` is true for an empty
    // list.
    if (patch.end <= outer.end && patch.replacements.every((item) => carriedOut.has(item))) continue;
    const [first] = patch.replacements;
    plan.issues.push({
      code: 'operation-overlap',
      message: 'Markdown 源码补丁范围发生冲突',
      ...(first && { operationId: first.ids[0] }),
    });
  }
}
