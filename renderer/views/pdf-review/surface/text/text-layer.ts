// Transparent spans over a page's characters, so that they can be selected. They stand in page units: zoom and
// rotation are one transform of their parent, and nothing is read from the layout.
import type { SelectedText } from '#renderer/review/pages/surface-contract.ts';
import { isWideChar } from '#shared/geometry/char-ranges.ts';
import { groupBy } from '#shared/group-by.ts';
import { multiplyPdfMatrices } from '#shared/pdf/page-geometry.ts';
import { sleep } from '#shared/sleep.ts';
import { isHeaderFooterPiece } from './header-footer.ts';
import { boxesOfSpan, type MeasureText, type PageText, type TextPiece } from './page-text.ts';

/** Well above any least font size that the browser enforces; the transform brings it down. */
const FONT_SIZE = 50;
const PIECES_AT_ONCE = 400;

const sources = new WeakMap<Element, { page: PageText; piece: TextPiece; start: number }>();
const letterWidths = new Map<string, number>();
let ruler: OffscreenCanvasRenderingContext2D | null | undefined;

export const measureText: MeasureText = (text, fontFamily) => {
  let total = 0;
  for (const character of text) {
    if (isWideChar(character)) {
      total += 1;
      continue;
    }
    const key = character + fontFamily;
    if (!letterWidths.has(key)) {
      ruler ??= new OffscreenCanvas(1, 1).getContext('2d')!;
      ruler.font = `${FONT_SIZE}px ${fontFamily}`;
      letterWidths.set(key, ruler.measureText(character).width / FONT_SIZE);
    }
    total += letterWidths.get(key)!;
  }
  return total;
};

/** Chinese and other characters are stretched apart, or the digits in a line would push the rest aside. */
function runsOf(text: string): string[] {
  const runs: string[] = [];
  let wasWide: boolean | undefined;
  for (const character of text) {
    const isWide = isWideChar(character);
    if (isWide === wasWide) runs[runs.length - 1] += character;
    else runs.push(character);
    wasWide = isWide;
  }
  return runs;
}

function spansOf(page: PageText, piece: TextPiece): HTMLElement[] {
  let from = 0;
  return runsOf(piece.text).map((run) => {
    const left = piece.edges[from];
    const stretch =
      (piece.edges[from + run.length] - left) / (FONT_SIZE * (measureText(run, piece.fontFamily) || 1));
    const span = document.createElement('span');
    span.textContent = run;
    span.style.font = `${FONT_SIZE}px/1 ${piece.fontFamily}`;
    span.style.transform = `matrix(${multiplyPdfMatrices(piece.matrix, [stretch, 0, 0, 1 / FONT_SIZE, left, 0])})`;
    sources.set(span, { page, piece, start: piece.start + from });
    from += run.length;
    return span;
  });
}

export async function buildTextLayer(
  layer: HTMLElement,
  page: PageText | null,
  signal: AbortSignal,
): Promise<void> {
  layer.replaceChildren();
  for (let at = 0; page && at < page.pieces.length && !signal.aborted; at += PIECES_AT_ONCE) {
    layer.append(...page.pieces.slice(at, at + PIECES_AT_ONCE).flatMap((piece) => spansOf(page, piece)));
    await sleep(0);
  }
}

export function selectedTextOf(root: Element, range: Range): SelectedText | null {
  const parts = [...root.querySelectorAll('.textLayer > span')].flatMap((span) => {
    const source = sources.get(span);
    const node = span.firstChild as Text;
    if (!source || !range.intersectsNode(node)) return [];
    const start = source.start + (range.startContainer === node ? range.startOffset : 0);
    const end = source.start + (range.endContainer === node ? range.endOffset : node.length);
    return end > start ? { ...source, start, end } : [];
  });
  const body = parts.filter(({ piece, page }) => !isHeaderFooterPiece(piece, page));
  // Within one page the user means every line that is marked, also one near the edge.
  const crossesPages = parts.some(({ page }) => page !== parts[0].page);
  const kept = crossesPages && body.length > 0 ? body : parts;
  const text = kept
    .map(({ page, start, end }) => page.text.slice(start, end))
    .join('')
    .trim();
  const boxes = [...groupBy(kept, ({ page }) => page)].flatMap(([page, list]) =>
    boxesOfSpan(page, { start: list[0].start, end: list.at(-1)!.end }, [
      ...new Set(list.map(({ piece }) => piece)),
    ]),
  );
  return text && boxes.length > 0
    ? { text, boxes, pageNumber: boxes[0].pageNumber, source: kept[0].page.source }
    : null;
}
