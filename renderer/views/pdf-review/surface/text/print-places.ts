// A scan may have its text invisibly over its picture, and only roughly over the print. Detection has looked where the
// print really stands. What the user selects, seeks or adds stands there too.
import {
  boundingBoxOfBoxes,
  boundsOfPoints,
  centreXOf,
  centreYOf,
  intersectionOf,
  scaleRect,
} from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import type { OcrPage } from '#shared/ocr-page.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { type PageText, rectOfPiece, type TextPiece } from './page-text.ts';

/** Without blanks. */
interface PrintedLine {
  text: string;
  /** Of each code unit. */
  places: Rect[];
}

const linesOfPages = new WeakMap<OcrPage, PrintedLine[]>();

function printedLinesOf(read: OcrPage, { width, height }: Size): PrintedLine[] {
  const known = linesOfPages.get(read);
  if (known) return known;
  const [across, down] = [width / (read.pageWidth || width), height / (read.pageHeight || height)];
  const lines = read.lines.flatMap(({ isPrint, charBoxes = [] }) => {
    const characters = charBoxes.map(({ char, bbox }) => ({ char: withoutSpace(char), bbox }));
    if (!isPrint || characters.some(({ bbox }) => bbox.length === 0)) return [];
    return {
      text: characters.map(({ char }) => char).join(''),
      places: characters.flatMap(({ char, bbox }) =>
        Array<Rect>(char.length).fill(scaleRect(boundsOfPoints(bbox), across, down)),
      ),
    };
  });
  linesOfPages.set(read, lines);
  return lines;
}

/** A line may hold the text of a piece more than once. */
function printUnder(piece: TextPiece, lines: readonly PrintedLine[]): Rect[] | undefined {
  const wanted = withoutSpace(piece.text);
  const own = rectOfPiece(piece);
  let nearest: { places: Rect[]; distance: number } | undefined;
  for (const { text, places } of wanted ? lines : []) {
    for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
      const found = places.slice(at, at + wanted.length);
      const box = boundingBoxOfBoxes(found);
      const distance = Math.hypot(centreXOf(box) - centreXOf(own), centreYOf(box) - centreYOf(own));
      if (intersectionOf(box, own) && distance < (nearest?.distance ?? Infinity))
        nearest = { places: found, distance };
    }
  }
  return nearest?.places;
}

/** @param recognised Asked again each time, since a page may be shown before it is recognised. */
export function withPrintPlaces(page: PageText, recognised: () => readonly OcrPage[] | undefined): PageText {
  let asked: { all?: readonly OcrPage[]; read?: OcrPage } = {};
  function ownPage(): OcrPage | undefined {
    const all = recognised();
    if (all !== asked.all)
      asked = { all, read: all?.find(({ pageNumber }) => pageNumber === page.pageNumber) };
    return asked.read;
  }
  const pieces = page.pieces.map((piece): TextPiece => {
    let known: { read?: OcrPage; places?: Rect[] } = {};
    return {
      ...piece,
      printAt(from, to) {
        const read = ownPage();
        if (read !== known.read)
          known = { read, places: read && printUnder(piece, printedLinesOf(read, page.size)) };
        const start = withoutSpace(piece.text.slice(0, from)).length;
        const places = known.places?.slice(start, start + withoutSpace(piece.text.slice(from, to)).length);
        return places?.length ? boundingBoxOfBoxes(places) : undefined;
      },
    };
  });
  return { ...page, pieces };
}
