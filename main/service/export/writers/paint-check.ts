// Reads the pages that are painted for the confirmed texts.
import type { ApplyResult } from '#bridge/contract/export.ts';
import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import { CanonicalDocumentBuilder } from '#main/canonical/sidecar/sidecar-builder.ts';
import { unitSpanRect } from '#main/markdown/copy/masking/unit-boxes.ts';
import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import type { FindOpenPlaces } from '#main/visual/masks/mask-drawing.ts';
import type { UnmaskedFinding } from '#shared/docx/masking-run.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { centreXOf, centreYOf, holdsCentre, intersectionOf, scaleRect } from '#shared/geometry/box-math.ts';
import type { PageBox, Point, Rect, Size } from '#shared/geometry/boxes.ts';
import { joinBoxesByLine } from '#shared/geometry/joined-boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { withoutSpace } from '#shared/without-space.ts';
import {
  type ConfirmedPlace,
  confirmedTexts,
  findByLetters,
  findConfirmedPlaces,
  readingsOf,
} from './confirmed-texts.ts';
import type { ApplyTask } from './task.ts';

interface ReadLine extends TextSpan {
  unit: CanonicalSidecarUnit;
  page: number;
}

interface PlaceInText extends ConfirmedPlace {
  /** Found by its letters alone: it counts only where a mask covers a part of it. */
  isPiece: boolean;
}

/** They aren't drawn, or lie behind the whole page. */
const UNPAINTED_ROLES: readonly unknown[] = ['annotation', 'watermark'];
const CHARACTER = /[\p{L}\p{N}]/u;
/** From the middle of a character, in shares of its size. Boxes are measured that exactly. */
const INNER_POINTS = [-0.3, 0.3].flatMap((x) => [-0.3, 0.3].map((y): Point => [x, y]));
/** Its head alone tells who is meant. In a picture recognition leaves room above it. */
const HEAD = 0.45;
/** A 1 leaves more of its box free, and the masks of a picture end where its ink does. */
const NARROW = { mostWidth: 0.7, inner: 0.6 };
/** Lines that were read from a picture in other proportions can't be compared. */
const SAME_PROPORTIONS = 0.02;

export const linesOf = (pages: readonly StoredOcrPage[] = []): CanonicalDocumentSidecar | undefined =>
  pages.length === 0
    ? undefined
    : CanonicalDocumentBuilder.fromPdfOcrPages({
        fileName: '',
        fileType: 'scanned_pdf',
        pages: pages.map((page) => ({ ...page, lines: page.lines ?? [] })),
      });

/** Nothing is found where nobody knows what stands on the pages. */
export async function checkPaint(
  { signal }: ApplyTask,
  document: CanonicalDocumentSidecar | undefined,
  matches: readonly PIIMatch[],
  keptBoxes: KeptBoxes,
): Promise<Pick<PaintCheck, 'findOpen' | 'result'>> {
  if (!document) {
    const hasTexts = confirmedTexts(matches).size > 0;
    return { findOpen: () => [], result: hasTexts ? { hasUncheckedMasks: true } : {} };
  }
  const { text, lines } = readLines(document.units);
  const whole = await findConfirmedPlaces(text, matches, signal);
  return new PaintCheck(document, lines, placesIn(text, matches, whole), keptBoxes);
}

/** The places that the user left readable, in the measure of the size. */
type KeptBoxes = (pageNumber: number, size: Size) => readonly PageBox[];

/**
 * Holds the masks of each page against the characters that stand there. A confirmed text that no mask covers whole is
 * painted over as well, unless the user took the mask from that very place.
 */
class PaintCheck {
  #added = 0;
  #isIncomplete = false;
  readonly #unmasked: UnmaskedFinding[] = [];
  readonly #pageSizes: ReadonlyMap<number, Size>;
  readonly #places = new Map<number, { place: PlaceInText; lines: ReadLine[] }[]>();
  readonly #keptBoxes: KeptBoxes;

  constructor(
    { pages = [] }: CanonicalDocumentSidecar,
    lines: readonly ReadLine[],
    places: readonly PlaceInText[],
    keptBoxes: KeptBoxes,
  ) {
    this.#keptBoxes = keptBoxes;
    this.#pageSizes = new Map(
      pages.map(({ pageNumber, width = 0, height = 0 }) => [pageNumber, { width, height }]),
    );
    let first = 0;
    for (const place of places) {
      while (lines[first].end <= place.start) first += 1;
      const touched: ReadLine[] = [];
      for (let at = first; lines[at]?.start < place.end; at += 1) touched.push(lines[at]);
      // A text that goes on over a page end has a part on either page.
      for (const [page, own] of groupBy(touched, (line) => line.page)) {
        const known = this.#places.get(page) ?? [];
        known.push({ place, lines: own });
        this.#places.set(page, known);
      }
    }
  }

  /** To be asked when all pages are painted. */
  get result(): Pick<ApplyResult, 'addedMasks' | 'hasUncheckedMasks' | 'unmaskedFindings'> {
    return {
      ...(this.#isIncomplete && { hasUncheckedMasks: true }),
      ...(this.#added > 0 && { addedMasks: this.#added }),
      ...(this.#unmasked.length > 0 && { unmaskedFindings: this.#unmasked }),
    };
  }

  /** The boxes that are missing, in the measure of `size`, as the painted ones are. */
  readonly findOpen: FindOpenPlaces = (pageNumber, size, painted) => {
    const places = this.#places.get(pageNumber);
    if (!places) return [];
    const page = this.#pageSizes.get(pageNumber) ?? { width: 0, height: 0 };
    const [across, down] = [size.width / page.width, size.height / page.height];
    if (!(Math.abs(across / down - 1) < SAME_PROPORTIONS)) {
      this.#isIncomplete = true;
      return [];
    }
    const kept = this.#keptBoxes(pageNumber, size);
    const isKept = (rect: Rect) => kept.some((box) => holdsCentre(box, rect));
    return places.flatMap(({ place, lines }) => {
      const rects = lines.flatMap((line) => characterRects(line, place));
      const characters = rects.map((rect) => scaleRect(rect, across, down));
      const isExact = lines.every(({ unit }) => unit.structure?.pdf);
      const covered = characters.filter((rect) => isPainted(rect, painted, isExact)).length;
      const isOpen = place.isPiece ? covered > 0 : true;
      if (!isOpen || characters.some(isKept)) return [];
      if (characters.length === 0) {
        const line = lineRectOf(lines[0].unit);
        const isTouched =
          line && [...painted, ...kept].some((box) => intersectionOf(scaleRect(line, across, down), box));
        if (!place.isPiece && !isTouched) this.#report(place.match);
        return [];
      }
      if (covered === characters.length) return [];
      // A mask may be lower than the line that it covers.
      const isMarked = characters.some((rect) => painted.some((box) => holdsCentre(box, rect)));
      if (!isMarked) this.#added += 1;
      return joinBoxesByLine(characters);
    });
  };

  #report(match: PIIMatch): void {
    const [text] = readingsOf(match);
    const known = this.#unmasked.find((finding) => finding.text === text);
    if (known) known.count += 1;
    else this.#unmasked.push({ type: match.type, text, place: 'page', count: 1 });
  }
}

function readLines(units: readonly CanonicalSidecarUnit[]): { text: string; lines: ReadLine[] } {
  let start = 0;
  const lines = units
    .filter(({ structure }) => !UNPAINTED_ROLES.includes(structure?.pdf?.sourceRole))
    .map((unit) => {
      const line = { unit, page: canonicalUnitPageNumber(unit), start, end: start + unit.text.length };
      start = line.end + 1;
      return line;
    });
  return { text: lines.map(({ unit }) => unit.text).join('\n'), lines };
}

/** In the order of the text. */
function placesIn(
  text: string,
  matches: readonly PIIMatch[],
  whole: readonly ConfirmedPlace[],
): PlaceInText[] {
  const known = new Set(whole.map(({ start, end }) => `${start}:${end}`));
  const pieces = findByLetters(text, matches).filter(({ start, end }) => !known.has(`${start}:${end}`));
  return [
    ...whole.map((place) => ({ ...place, isPiece: false })),
    ...pieces.map((place) => ({ ...place, isPiece: true })),
  ].sort((a, b) => a.start - b.start);
}

const lineRectOf = ({ anchors }: CanonicalSidecarUnit): Rect | undefined =>
  anchors.flatMap(({ rects = [] }) => rects)[0];

/** Nothing for characters whose place isn't known apart from their line's. */
function characterRects({ unit, start }: ReadLine, place: TextSpan): Rect[] {
  const line = lineRectOf(unit);
  const isAlone = withoutSpace(unit.text).length === 1;
  let from = Math.max(0, place.start - start);
  return [...unit.text.slice(from, place.end - start)].flatMap((character) => {
    const span = { start: from, end: from + character.length };
    from = span.end;
    const rect = CHARACTER.test(character) ? unitSpanRect(unit, span) : undefined;
    if (!rect || !line) return [];
    const isWholeLine = rect.width >= line.width && rect.height >= line.height;
    if (isWholeLine && !isAlone) return [];
    // The gap behind a character counts as its own, and holds nothing.
    const longest = Math.min(line.width, line.height);
    return [{ ...rect, width: Math.min(rect.width, longest), height: Math.min(rect.height, longest) }];
  });
}

function isPainted(rect: Rect, painted: readonly PageBox[], isExact: boolean): boolean {
  const width = rect.width < NARROW.mostWidth * rect.height ? NARROW.inner * rect.width : rect.width;
  return INNER_POINTS.every(([across, down]) => {
    const rise = isExact && down < 0 ? -HEAD : down;
    const [x, y] = [centreXOf(rect) + across * width, centreYOf(rect) + rise * rect.height];
    return painted.some((box) => {
      const [dx, dy] = [(x - centreXOf(box)) / (box.width / 2), (y - centreYOf(box)) / (box.height / 2)];
      return box.shape === 'circle' ? dx * dx + dy * dy <= 1 : Math.abs(dx) <= 1 && Math.abs(dy) <= 1;
    });
  });
}
