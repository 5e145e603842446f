// Finds the places that the user wants to stay readable although their text is masked elsewhere, and those that he
// marked although their text is not looked for there.
import { localName } from '#main/base/xml/xml-reader.ts';
import type { XmlElement } from '#main/base/xml/xml-tree.ts';
import { foldedCodeAt, foldedText } from '#main/office/reading/folded-text.ts';
import type { LinePlace } from '#shared/docx/masking-run.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { linesOf, type StoryParagraph } from './story-text.ts';

interface Line {
  paragraph: StoryParagraph;
  start: number;
  text: string;
}

/**
 * Notes each place in its paragraph, and answers how many could not be found. A place counts only when its whole
 * line stands here as often as it stood in the review: in doubt it is masked.
 */
export function markKeptPlaces(paragraphs: readonly StoryParagraph[], places: readonly LinePlace[]): number {
  if (places.length === 0) return 0;
  const shown = paragraphs.filter(({ element }) => !isSpareCopy(element));
  const found = findLines(shown, places);
  let missed = 0;
  for (const place of places) {
    const lines = found.get(place.line) ?? [];
    if (lines.length !== place.lineCount) {
      missed += 1;
      continue;
    }
    const line = lines[place.nth];
    line.paragraph.kept.push(spanOf(place, line));
  }
  return missed;
}

/** Where it is in doubt which line is meant, all that read alike are masked. */
export function markMaskedPlaces(paragraphs: readonly StoryParagraph[], places: readonly LinePlace[]): void {
  if (places.length === 0) return;
  const found = findLines(paragraphs, places);
  for (const place of places) {
    const lines = found.get(place.line) ?? [];
    const shown = lines.filter(({ paragraph }) => !isSpareCopy(paragraph.element));
    const meant = shown.length === place.lineCount ? withSpareCopies(shown[place.nth], lines) : lines;
    for (const line of meant) line.paragraph.marked.push(spanOf(place, line));
  }
}

/** The lines that stand for this one in older programs. */
function withSpareCopies(shown: Line, lines: readonly Line[]): Line[] {
  const choice = choiceAround(shown.paragraph.element);
  const isCopy = ({ paragraph: { element } }: Line) =>
    choice !== null && isSpareCopy(element) && choiceAround(element) === choice;
  return [shown, ...lines.filter(isCopy)];
}

function choiceAround(element: XmlElement | null): XmlElement | null {
  return element && localName(element.tag) !== 'AlternateContent' ? choiceAround(element.parent) : element;
}

/** The same for a paragraph of a header or a comment, or a note. In the review each is one line, behind its label. */
export function markedSpansIn(text: string, places: readonly LinePlace[]): TextSpan[] {
  const labelled = places.filter(({ line }) => line.startsWith('['));
  if (labelled.length === 0) return [];
  const folded = foldedText(text);
  return labelled.flatMap(({ line, start, end }) => {
    const from = line.indexOf(folded, Math.max(0, end - folded.length));
    return from < 0 || from > start
      ? []
      : spanOf({ start: start - from, end: end - from }, { start: 0, text });
  });
}

function findLines(
  paragraphs: readonly StoryParagraph[],
  places: readonly LinePlace[],
): ReadonlyMap<string, Line[]> {
  const found = new Map(places.map(({ line }): [string, Line[]] => [line, []]));
  for (const paragraph of paragraphs) {
    for (const line of linesOf(paragraph)) found.get(foldedText(line.text))?.push({ paragraph, ...line });
  }
  return found;
}

function spanOf(place: TextSpan, { start, text }: Pick<Line, 'start' | 'text'>): TextSpan {
  const offsets: number[] = [];
  for (let at = 0; at < text.length; at++) if (foldedCodeAt(text, at)) offsets.push(start + at);
  return { start: offsets[place.start], end: offsets[place.end - 1] + 1 };
}

/** The copy of a text box for older programs is not what the user saw. */
function isSpareCopy(element: XmlElement | null): boolean {
  return element !== null && (localName(element.tag) === 'Fallback' || isSpareCopy(element.parent));
}
