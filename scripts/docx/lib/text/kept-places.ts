// Finds the places that the user wants to stay readable although their text is masked elsewhere.
import { localName } from '#main/base/xml/xml-reader.ts';
import type { XmlElement } from '#main/base/xml/xml-tree.ts';
import { foldedCodeAt, normalizeText } from '#main/office/reading/folded-text.ts';
import type { KeptPlace } from '#shared/docx/masking-run.ts';
import { type StoryParagraph, textPieces } from './story-text.ts';

interface Line {
  paragraph: StoryParagraph;
  start: number;
  text: string;
}

/**
 * Notes each place in its paragraph, and answers how many could not be found. A place counts only when its whole
 * line stands here as often as it stood in the review: in doubt it is masked.
 */
export function markKeptPlaces(paragraphs: readonly StoryParagraph[], places: readonly KeptPlace[]): number {
  if (places.length === 0) return 0;
  const linesOf = new Map(places.map(({ line }): [string, Line[]] => [line, []]));
  for (const paragraph of paragraphs) {
    if (isSpareCopy(paragraph.element)) continue;
    const pieces = paragraph.runs.flatMap(textPieces).map(({ text }) => text);
    let start = 0;
    for (const text of pieces.join('').split('\n')) {
      linesOf.get(normalizeText(text))?.push({ paragraph, start, text });
      start += text.length + 1;
    }
  }
  let missed = 0;
  for (const place of places) {
    const lines = linesOf.get(place.line) ?? [];
    if (lines.length !== place.lineCount) {
      missed += 1;
      continue;
    }
    const { paragraph, start, text } = lines[place.nth];
    const offsets: number[] = [];
    for (let at = 0; at < text.length; at++) if (foldedCodeAt(text, at)) offsets.push(start + at);
    paragraph.kept.push({ start: offsets[place.start], end: offsets[place.end - 1] + 1 });
  }
  return missed;
}

/** The copy of a text box for older programs is not what the user saw. */
function isSpareCopy(element: XmlElement | null): boolean {
  return element !== null && (localName(element.tag) === 'Fallback' || isSpareCopy(element.parent));
}
