// Tells the masking of a Word document which places in its pictures the review wants covered.

import { readImageHeaderSize } from '#main/ocr/runner/image-header-size.ts';
import type { DocxImageOcrInfo } from '#main/office/masking/image-lines.ts';
import { DocxPackage } from '#main/office/reading/docx-package.ts';
import type { UnmaskedFinding } from '#shared/docx/masking-run.ts';
import { isPictureSum } from '#shared/docx/pictures.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boundsOfPoints, cornersOf, isValidRect } from '#shared/geometry/box-math.ts';
import type { Point, Rect } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import { type Fields, isRecord, numberOf } from '#shared/unknown-values.ts';
import { readingsOf } from './confirmed-texts.ts';

/** A shorter text would be found all over a picture. */
const MIN_TEXT_LENGTH = 2;

interface ImageLine {
  text: string;
  bbox: Point[];
  pseudonym?: string;
  masked?: string;
  type?: string;
  entityId?: string;
  source: 'auto_ocr' | 'manual_input';
  shape?: 'circle' | 'rect';
}

interface RecognisedLine {
  text?: unknown;
  bbox?: unknown;
  charBoxes?: unknown;
}

interface CharBox {
  char: string;
  bbox: unknown;
}

interface SearchableCharacter {
  folded: string;
  line: RecognisedLine;
  /** Among the characters of its line. */
  index: number;
  lineLength: number;
}

interface ReviewedText {
  text: string;
  match: PIIMatch;
}

/**
 * The lines that the page has kept, for a review that was reopened. A picture of which anything is wrong is left out:
 * the masking then reads it itself.
 */
export function recognisedByPage(infos: unknown, bytes: Uint8Array): DocxImageOcrInfo[] {
  if (!Array.isArray(infos) || infos.length === 0) return [];
  const docx = new DocxPackage(bytes);
  return infos.filter((info): info is DocxImageOcrInfo => {
    if (!isRecord(info) || typeof info.path !== 'string' || !Array.isArray(info.lines)) return false;
    const picture = docx.read(info.path);
    const size = picture && readImageHeaderSize(picture);
    const isSamePicture = picture && (!size || (size.width === info.width && size.height === info.height));
    return isSamePicture === true && info.lines.every(isRecognisedLine);
  });
}

function isRecognisedLine(line: unknown): boolean {
  const hasBox = ({ bbox }: Fields): boolean => pointsOf(bbox).length >= 4;
  const isCharacter = (box: unknown): boolean => isRecord(box) && typeof box.char === 'string' && hasBox(box);
  if (!isRecord(line) || typeof line.text !== 'string' || !hasBox(line)) return false;
  return line.charBoxes === undefined || (Array.isArray(line.charBoxes) && line.charBoxes.every(isCharacter));
}

function trimmedOriginalOf(match: PIIMatch): string {
  return (match.original || match.text || '').trim();
}

function isImageText({ meta }: PIIMatch): boolean {
  return meta?.region === 'image_ocr';
}

const isMarkedByHand = ({ meta }: PIIMatch): boolean => meta?.imageAnnotationSource === 'manual_input';

/** The lines of the picture hold what was read, whatever the user corrected. */
export function pictureReadingsOf(match: PIIMatch): string[] {
  return isImageText(match) ? readingsOf(match).filter((text) => text.length >= MIN_TEXT_LENGTH) : [];
}

function reviewedTexts(matches: readonly PIIMatch[]): ReviewedText[] {
  const texts = new Map<string, PIIMatch>();
  for (const match of matches) {
    if (isMarkedByHand(match) || isPictureSum(match)) continue;
    for (const text of pictureReadingsOf(match)) if (!texts.has(text)) texts.set(text, match);
  }
  return [...texts].map(([text, match]) => ({ text, match }));
}

/** The findings in pictures for which the lines that were read gave no place to cover. */
export function findUncoveredInPictures(
  infos: readonly DocxImageOcrInfo[],
  matches: readonly PIIMatch[],
): UnmaskedFinding[] {
  const covered = new Set(infos.flatMap(({ lines }) => (lines as ImageLine[]).map(({ text }) => text)));
  const open = matches.filter(
    (match) =>
      isImageText(match) &&
      !isValidRect(ownBoxOf(match)) &&
      !pictureReadingsOf(match).some((text) => covered.has(text)),
  );
  return [...groupBy(open, trimmedOriginalOf)].map(
    ([
      text,
      {
        0: { type },
        length,
      },
    ]) => ({
      type,
      text,
      place: 'picture',
      count: length,
    }),
  );
}

/** Keeps of the recognised lines what the review covers, every occurrence with a box in each of its lines. */
export function narrowToReviewedTexts(
  infos: readonly DocxImageOcrInfo[],
  matches: readonly PIIMatch[],
): DocxImageOcrInfo[] {
  const texts = reviewedTexts(matches);
  return infos.flatMap((info) => {
    const found = new Map<string, ImageLine>();
    const characters = (info.lines as RecognisedLine[]).flatMap(searchableCharactersOf);
    const searchable = characters.map(({ folded }) => folded).join('');
    for (const { text, match } of texts) {
      for (const run of occurrencesOf(fold(text), searchable, characters)) {
        const boxes = [...new Set(run.map(({ line }) => line))].map((line) =>
          boxOfCharacters(run.filter((character) => character.line === line)),
        );
        // The pseudonym stands once, on the widest piece; the others are only covered.
        const widths = boxes.map((box) => boundsOfPoints(box).width);
        const widest = widths.indexOf(Math.max(...widths));
        for (const [index, bbox] of boxes.entries()) {
          const { pseudonym: _pseudonym, masked: _masked, ...cover } = maskOf(match);
          const mask = index === widest ? maskOf(match) : cover;
          const key = JSON.stringify([text, bbox]);
          if (!found.has(key)) found.set(key, { text, bbox, ...mask, source: 'auto_ocr' });
        }
      }
    }
    return found.size > 0 ? [{ ...info, lines: [...found.values()] }] : [];
  });
}

/** OCR tells neither blanks nor the two widths of brackets, digits and letters apart. */
function fold(text: string): string {
  return text.normalize('NFKC').replace(/\s/g, '');
}

/** One entry for each code unit of the folded line. */
function searchableCharactersOf(line: RecognisedLine): SearchableCharacter[] {
  const boxes = charBoxesOf(line);
  const characters = boxes.length > 0 ? boxes.map(({ char }) => char) : [...String(line.text ?? '')];
  return characters.flatMap((character, index) =>
    fold(character)
      .split('')
      .map((folded) => ({ folded, line, index, lineLength: characters.length })),
  );
}

function* occurrencesOf(wanted: string, searchable: string, characters: readonly SearchableCharacter[]) {
  if (!wanted) return;
  for (let at = searchable.indexOf(wanted); at >= 0; at = searchable.indexOf(wanted, at + 1)) {
    yield characters.slice(at, at + wanted.length);
  }
}

function maskOf(match: PIIMatch): Pick<ImageLine, 'type' | 'entityId' | 'pseudonym' | 'masked'> {
  const { masked, meta, type } = match;
  return {
    type,
    ...(meta?.entityId !== undefined && { entityId: meta.entityId }),
    ...(meta?.pseudonym === true && { pseudonym: masked }),
    ...(typeof masked === 'string' && { masked }),
  };
}

function charBoxesOf({ charBoxes }: RecognisedLine): CharBox[] {
  return Array.isArray(charBoxes) ? (charBoxes as CharBox[]) : [];
}

function pointsOf(box: unknown): Point[] {
  if (Array.isArray(box)) {
    return box.filter(
      (point) => Array.isArray(point) && Number.isFinite(point[0]) && Number.isFinite(point[1]),
    );
  }
  const rect = box as Partial<Rect> | undefined;
  return isValidRect(rect) ? cornersOf(rect) : [];
}

/** The characters follow each other in one line. */
function boxOfCharacters(run: readonly SearchableCharacter[]): Point[] {
  const { line, index: start, lineLength } = run[0];
  const end = run[run.length - 1].index + 1;
  const corners = charBoxesOf(line)
    .slice(start, end)
    .flatMap(({ bbox }) => pointsOf(bbox));
  if (corners.length >= 4) return cornersOf(boundsOfPoints(corners));
  const points = pointsOf(line.bbox);
  if (points.length < 4) return points;
  const bounds = boundsOfPoints(points);
  const step = bounds.width / lineLength;
  return cornersOf({ ...bounds, x: bounds.x + start * step, width: (end - start) * step });
}

function normalizePartName(path: string): string {
  return path.trim().replace(/\\/g, '/').replace(/^\/+/, '');
}

/** Adds the places that review marked by a box of their own. */
export function addReviewedBoxes(
  infos: readonly DocxImageOcrInfo[],
  matches: readonly PIIMatch[],
): DocxImageOcrInfo[] {
  const byPath = new Map<string, DocxImageOcrInfo>();
  // Each detector has a record of its own for the same picture.
  for (const info of infos) {
    const path = normalizePartName(info.path);
    const lines = [...(byPath.get(path)?.lines ?? []), ...info.lines];
    byPath.set(path, { ...info, lines });
  }
  const known = new Set(infos.flatMap((info) => (info.lines as ImageLine[]).flatMap(placeKeysOf(info.path))));
  for (const match of matches) {
    const { meta } = match;
    if (!isImageText(match) || typeof meta.imagePath !== 'string' || !meta.imagePath.trim()) continue;
    const box = ownBoxOf(match);
    if (!isValidRect(box)) continue;

    const path = normalizePartName(meta.imagePath);
    const info: DocxImageOcrInfo = byPath.get(path) ?? {
      path,
      width: numberOf(meta.imageWidth),
      height: numberOf(meta.imageHeight),
      lines: [],
    };
    byPath.set(path, info);
    const line: ImageLine = {
      text: trimmedOriginalOf(match) || '手动标注',
      bbox: cornersOf(box),
      ...maskOf(match),
      source: isPictureSum(match) ? 'auto_ocr' : 'manual_input',
      shape: meta.shape === 'circle' ? 'circle' : 'rect',
    };
    const keys = placeKeysOf(path)(line);
    if (!keys.some((key) => known.has(key))) info.lines.push(line);
    for (const key of keys) known.add(key);
  }
  return [...byPath.values()].filter(({ lines }) => lines.length > 0);
}

const ownBoxOf = ({ meta }: PIIMatch) => meta.imageBbox ?? meta.bboxOriginal;

/** One entity may be marked in several places of a picture, and each has to be covered. */
const placeKeysOf =
  (path: string) =>
  ({ text, entityId, bbox }: ImageLine): string[] => {
    const place = [normalizePartName(path), bbox];
    return [
      JSON.stringify([...place, 'text', text]),
      ...(entityId === undefined ? [] : [JSON.stringify([...place, 'entity', entityId])]),
    ];
  };
