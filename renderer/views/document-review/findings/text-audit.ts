// Every occurrence of one text, in the document and in its pictures, and what covers it.
import { stripImageOcrAppendix } from '#renderer/review/components/audit/audit-text.ts';
import { isSameAuditText } from '#renderer/review/model/entities/audit-text.ts';
import { rangeLengthOf } from '#renderer/review/model/entities/conflicts/nesting.ts';
import { isPictureEntity } from '#renderer/review/model/entities/entity-identity.ts';
import { getRecognizedEntityText } from '#renderer/review/model/entities/ocr-correction.ts';
import { spanContains } from '#renderer/review/model/entities/text/text-ranges.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { foldFullWidth } from '#shared/entities/identity-text.ts';
import { holdTogether } from '#shared/entities/joint-cover.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { textPlaces } from '#shared/entities/text-places.ts';
import { foldForAlignment } from '../docx-preview/alignment.ts';
import { type ShownText, shownTextOf } from '../marks/shown-text.ts';
import { SpanIndex } from '../marks/span-index.ts';
import { isLeftOut, markupInText } from './markdown-coordinates.ts';
import type { PictureMatch } from './missed-findings.ts';
import { isEntityInvalidOccurrence } from './renderable.ts';
import type { ReviewedText } from './reviewed-text.ts';
import { withoutOverlaps } from './text-matches.ts';

export type EntityTextAuditMatch = (TextSpan & { source: 'text' }) | PictureMatch;

export interface CoverageIndex {
  inText: SpanIndex<TextSpan & { entity: ReviewEntity }>;
  inPictures: ReviewEntity[];
}

const shownTexts = new WeakMap<ReviewedText, ShownText>();
const searches = new WeakMap<ReviewedText, (text: string) => TextSpan[]>();

/** As it reads in the export: "张**三**" of a Markdown file is 张三 there. */
export function readableTextOf(document: ReviewedText): ShownText {
  const { text, markdown, pictures } = document;
  const shown =
    shownTexts.get(document) ??
    shownTextOf(stripImageOcrAppendix(text, pictures), markdown ? markupInText(markdown) : []);
  shownTexts.set(document, shown);
  return shown;
}

function searchIn(document: ReviewedText): (text: string) => TextSpan[] {
  const shown = readableTextOf(document);
  const placesOf = textPlaces(shown.text);
  return (wanted) => placesOf(wanted).map(shown.inDocument);
}

export function collectTextMatches(document: ReviewedText, text: string): TextSpan[] {
  const search = searches.get(document) ?? searchIn(document);
  searches.set(document, search);
  return search(text);
}

export function collectPictureMatches({ text: whole, pictures }: ReviewedText, text: string): PictureMatch[] {
  const matches: PictureMatch[] = [];
  const seen = new Set<string>();
  pictures.forEach(({ path: imagePath, lines }, imageIndex) => {
    if (seen.has(imagePath)) return;
    seen.add(imagePath);
    lines.forEach(({ text: lineText }, lineIndex) => {
      const written: string[] = [];
      for (const { start: offset, end: offsetEnd } of withoutOverlaps(textPlaces(lineText)(text))) {
        const own = lineText.slice(offset, offsetEnd);
        const form = foldForAlignment(own);
        const start = whole.length + 1 + matches.length;
        matches.push({
          source: 'image_ocr',
          start,
          end: start + text.length,
          imagePath,
          imageIndex,
          lineIndex,
          offset,
          text: own,
          occurrence: written.filter((other) => other === form).length,
          lineText,
        });
        written.push(form);
      }
    });
  });
  return matches;
}

export function collectEntityTextAuditMatches(document: ReviewedText, text: string): EntityTextAuditMatch[] {
  const { markdown } = document;
  return [
    ...collectTextMatches(document, text.trim())
      .filter((span) => !markdown || !isLeftOut(markdown, span))
      .map((span) => ({ ...span, source: 'text' as const })),
    ...collectPictureMatches(document, text.trim()),
  ];
}

export function buildEntityTextAuditCoverageIndex(entities: readonly ReviewEntity[]): CoverageIndex {
  const live = entities.filter((entity) => !isEntityInvalidOccurrence(entity));
  const spans = live.map((entity) => ({ start: entity.startOffset, end: entity.endOffset, entity }));
  return { inText: new SpanIndex(spans), inPictures: live.filter(isPictureEntity) };
}

/** The export covers in a picture what is written like the finding: "ACME" leaves "Acme" readable. */
const pictureForm = (text: string) => foldForAlignment(foldFullWidth(text));

/** Detection doesn't say in which line of a picture it found a text; such a finding counts wherever its text stands. */
export function isAtPictureMatch(entity: ReviewEntity, match: PictureMatch): boolean {
  const { imagePath = match.imagePath, imageBbox, ocrLineIndex, ocrOccurrenceIndex = 0 } = entity.meta;
  const read = pictureForm(getRecognizedEntityText(entity));
  const holdsText = [read, pictureForm(entity.text)].some((own) => own.includes(pictureForm(match.text)));
  if (imageBbox || imagePath !== match.imagePath || !holdsText) return false;
  if (ocrLineIndex === undefined) return pictureForm(match.lineText).includes(read);
  return ocrLineIndex === match.lineIndex && ocrOccurrenceIndex === match.occurrence;
}

/** None where a part of the place stays readable. */
export function findEntityTextAuditCoveringEntity(
  match: EntityTextAuditMatch,
  type: string,
  text: string,
  index: CoverageIndex,
): { kind: 'same' | 'other'; entity: ReviewEntity } | undefined {
  const touching = match.source === 'text' ? [...index.inText.overlapping(match)] : [];
  const covering =
    match.source === 'text'
      ? touching
          .filter((span) => spanContains(span, match))
          .map(({ entity }) => entity)
          .sort((a, b) => rangeLengthOf(a) - rangeLengthOf(b))
      : index.inPictures.filter((entity) => isAtPictureMatch(entity, match));
  const same = covering.find((entity) => isSameAuditText(entity, text, type));
  if (same) return { kind: 'same', entity: same };
  const other = covering[0] ?? (holdTogether(touching, match) ? touching[0]?.entity : undefined);
  return other && { kind: 'other', entity: other };
}
