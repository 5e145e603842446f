// Contract covers, signature pages and evidence often are pictures: their text is covered in the picture itself.

import type { Canvas } from '@napi-rs/canvas';
import type { OcrLine } from '#main/ocr/ocr-result.ts';
import { inStoredPixels } from '#main/ocr/runner/stored-pixels.ts';
import { type PictureFormat, pictureFormatOf } from '#main/office/reading/pictures.ts';
import type {
  DocxMaskEntity,
  DocxMaskStats,
  OcrFallbackReport,
  ShownPicture,
} from '#shared/docx/masking-run.ts';
import { isPictureText } from '#shared/docx/pictures.ts';
import { CodedError } from '#shared/errors.ts';
import type { CornerBox, Point, Rect } from '#shared/geometry/boxes.ts';
import { createLookup, findHits, type Hit, type LiteralLookup } from '../literals/literal-lookup.ts';
import { searchText } from '../literals/masking-entities.ts';
import type { PackagePart, PackageParts } from '../package/package-parts.ts';
import { isRelationshipPart, readRelationships, targetPartName } from '../package/relationships.ts';
import { logError, logInfo, logWarning } from '../progress.ts';
import { onEveryForm } from './picture-forms.ts';
import type { OcrEngine, PictureOcr } from './picture-ocr.ts';
import { dropVectorOriginal, findVectorOriginals } from './vector-originals.ts';

/** A line that the detection read in a picture, or that the user drew on it. */
export interface ImageLine {
  text?: string;
  bbox?: readonly Point[] | Rect;
  shape?: string;
  pseudonym?: string;
  source?: string;
  imageAnnotationSource?: string;
}

/** The lines of each picture by part name; a picture without lines is covered whole. */
export type ImageRecords = ReadonlyMap<string, readonly ImageLine[]>;

/** Pictures that nobody has looked at don't leave the house. */
export class DocxImageOcrUnavailableError extends CodedError {
  override readonly name = 'DocxImageOcrUnavailableError';
  readonly report: OcrFallbackReport;

  constructor(report: OcrFallbackReport) {
    super(
      'DOCX_IMAGE_OCR_UNAVAILABLE',
      `DOCX image OCR unavailable: ${report.failedImages} embedded image(s) need runtime OCR before redaction, ` +
        'but the offline OCR engine is unavailable',
    );
    this.report = report;
  }
}

export interface ImagePassOptions {
  imageRecords: ImageRecords;
  ocr: PictureOcr;
  allowOcrFallbackSkip: boolean;
}

const SMALLEST_FILE = 100;
/** The start of a WMF picture, which says a name in fewer bytes. */
const OLD_METAFILE = /^(?:\xd7\xcd\xc6\x9a|[\x01\x02]\0\t\0)/;
/** A picture smaller than this both ways is mostly a tiny logo, but it may be a clipped signature. */
const SMALL_WIDTH = 100;
const SMALL_HEIGHT = 50;
/** No program reads letters of a few pixels. */
const ENLARGED = 4;
/** A dot or a line. */
const MIN_SIDE = 8;

/** Covers entity texts in the pictures of the package. Answers the report on pictures that needed recognition. */
export async function redactEmbeddedImages(
  parts: PackageParts,
  entities: readonly DocxMaskEntity[],
  stats: DocxMaskStats,
  { imageRecords: records, ocr, allowOcrFallbackSkip }: ImagePassOptions,
): Promise<OcrFallbackReport | undefined> {
  const texts = new EntityTexts(entities);
  const originals = findVectorOriginals(parts);
  const pictures = picturesOf(parts).filter((part) => !originals.some((original) => original.part === part));
  if (pictures.length === 0) return undefined;

  const pass = new ImagePass(texts, onEveryForm(parts, records, isDrawnByUser), ocr);
  for (const picture of pictures) {
    const before = pass.redactions;
    await pass.redact(picture);
    if (pass.redactions === before) continue;
    for (const original of originals) if (original.standIn === picture) dropVectorOriginal(parts, original);
  }
  logInfo(
    `Image redaction: processed=${pass.processed}, masked=${pass.redactions}, other format=${pass.otherFormat}, ` +
      `too small=${pass.tooSmall}, OCR failed=${pass.ocrFailed}, no match=${pass.noMatch}`,
  );
  stats.images_processed = pass.processed;
  stats.image_redactions = pass.redactions;
  stats.images_unexamined = pass.otherFormat + pass.ocrFailed + pass.unread;
  if (pass.shown.length > 0) stats.images_shown = pass.shown;

  const report = { unavailable: ocr.reason !== null, failedImages: pass.ocrFailed, reason: ocr.reason };
  if (!report.unavailable || report.failedImages === 0) return report;
  const text = `DOCX image OCR unavailable (reason=${report.reason}): ${report.failedImages} embedded image(s)`;
  if (!allowOcrFallbackSkip) {
    logError(`${text} need runtime OCR; fail closed.`);
    throw new DocxImageOcrUnavailableError(report);
  }
  logWarning(`${text} left unscanned; allowed by --allow-ocr-fallback-skip (dev only).`);
  return report;
}

/** Takes the place of a picture that must not go out and that no page shows. */
export const BLANK_PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABAQAAAAA3bvkkAAAACklEQVR42mNoAAAAggCBd81ytgAAAABJRU5ErkJggg==',
  'base64',
);

/** A picture that nothing shows any more, such as the logo of a cleared letterhead, leaves only its name. */
export function blankUnusedPictures(parts: PackageParts): void {
  const shown = new Set(picturesOf(parts));
  for (const part of parts.values()) {
    const isMedia = /^word\/media\/./i.test(part.name) || pictureFormatOf(part.data) !== undefined;
    if (!isMedia || shown.has(part)) continue;
    part.data = BLANK_PICTURE;
    delete part.tree;
  }
}

/**
 * The pictures that some part shows, whatever element shows them, each once. The original that an effect was
 * applied to ("hdphoto") is never shown itself.
 */
function picturesOf(parts: PackageParts): PackagePart[] {
  const names = new Set<string>();
  for (const holder of parts.values()) {
    if (!isRelationshipPart(holder.name)) continue;
    for (const { type, target, isExternal } of readRelationships(holder)) {
      if (!isExternal && type !== 'hdphoto' && (type === 'image' || /media\//.test(target)))
        names.add(targetPartName(parts, holder.name, target));
    }
  }
  return [...names].flatMap((name) => parts.get(name) ?? []);
}

/** The entity texts to look for in pictures. A single character says too little to black out a line for it. */
class EntityTexts {
  readonly isEmpty: boolean;
  readonly #lookup: LiteralLookup;

  constructor(entities: readonly DocxMaskEntity[]) {
    const texts = entities.filter((entity) => lengthOf(searchText(entity)) >= 2);
    this.isEmpty = texts.length === 0;
    this.#lookup = createLookup(texts);
  }

  /** The lines to cover: those with an entity, and both that one runs over. */
  select(lines: readonly string[]): Set<number> {
    const selected = new Set<number>();
    lines.forEach((line, index) => {
      if (findHits(this.#lookup, line).length > 0) selected.add(index);
      if (index === 0) return;
      const before = lines[index - 1];
      const crossesEnd = ({ place }: Hit) => place.start < before.length && place.end > before.length;
      if (findHits(this.#lookup, before + line).some(crossesEnd)) selected.add(index - 1).add(index);
    });
    return selected;
  }
}

function lengthOf(text: string): number {
  return [...text].length;
}

function isDrawnByUser({ source, imageAnnotationSource }: ImageLine): boolean {
  return (source || imageAnnotationSource) === 'manual_input';
}

/** The upright box around a line; null when it has none. */
function boxOf(bbox: ImageLine['bbox']): CornerBox | null {
  if (!bbox) return null;
  const points = isPointList(bbox)
    ? bbox
    : [
        [bbox.x, bbox.y],
        [bbox.x + bbox.width, bbox.y + bbox.height],
      ];
  if (isPointList(bbox) && points.length < 4) return null;
  const across = points.map(([x]) => Math.trunc(x));
  const down = points.map(([, y]) => Math.trunc(y));
  const box = {
    left: Math.min(...across),
    top: Math.min(...down),
    right: Math.max(...across),
    bottom: Math.max(...down),
  };
  return box.right > box.left && box.bottom > box.top ? box : null;
}

function isPointList(bbox: NonNullable<ImageLine['bbox']>): bbox is readonly Point[] {
  return Array.isArray(bbox);
}

class ImagePass {
  processed = 0;
  redactions = 0;
  otherFormat = 0;
  tooSmall = 0;
  ocrFailed = 0;
  /** Covered where the review marked them, without having been read. */
  unread = 0;
  noMatch = 0;
  readonly shown: ShownPicture[] = [];
  readonly #texts: EntityTexts;
  readonly #records: ImageRecords;
  readonly #ocr: PictureOcr;

  constructor(texts: EntityTexts, records: ImageRecords, ocr: PictureOcr) {
    this.#texts = texts;
    this.#records = records;
    this.#ocr = ocr;
  }

  async redact(part: PackagePart): Promise<void> {
    const lines = this.#records.get(part.name);
    const isSmallest =
      part.data.length < SMALLEST_FILE && !OLD_METAFILE.test(part.data.toString('latin1', 0, 4));
    if (!lines && isSmallest) return;
    const format = pictureFormatOf(part.data);
    if (!lines && !format) {
      this.otherFormat += 1;
      logWarning(`Image ${part.name} was not examined: unknown format`);
      return;
    }
    // The image libraries are large; most documents have no picture.
    const drawing = await import('./picture-drawing.ts');
    let canvas: Canvas;
    try {
      canvas = await drawing.decodePicture(part.data);
    } catch (error) {
      if (lines) {
        // Something in it has to be covered, so all of it is.
        part.data = drawing.blackPicture(format);
        this.processed += 1;
        this.redactions += 1;
        return;
      }
      this.otherFormat += 1;
      logWarning(`Image ${part.name} was not examined: it cannot be decoded (${error})`);
      return;
    }
    if (!lines && canvas.width < SMALL_WIDTH && canvas.height < SMALL_HEIGHT) {
      if (Math.min(canvas.width, canvas.height) < MIN_SIDE || drawing.isOfOneColour(canvas))
        this.tooSmall += 1;
      else await this.#coverInSmallPicture(drawing, canvas, part, format);
      return;
    }
    const isUnread = Boolean(lines?.length) && !this.#texts.isEmpty && lines!.every(isDrawnByUser);
    if (lines ? lines.length > 0 && !isUnread : this.#texts.isEmpty) this.shown.push({ path: part.name });
    if (!lines && this.#texts.isEmpty) return;
    this.processed += 1;

    // A face was marked, say, but nobody has looked for the names beside it.
    if (isUnread && (await this.#ocr.engine())) {
      await this.#coverRecognizedLines(drawing, canvas, part);
    } else if (isUnread) {
      this.unread += 1;
      this.shown.push({ path: part.name });
    }
    if (lines) this.#coverKnownLines(drawing, canvas, lines);
    const isChanged = lines !== undefined || (await this.#coverRecognizedLines(drawing, canvas, part));
    // Of a scan with many pages only the first is shown, and nobody has looked at the others.
    const hidesMore = async () =>
      (await drawing.hasFurtherPages(part.data)) || (await drawing.hasHiddenColours(part.data));
    if (isChanged || (await hidesMore())) part.data = drawing.encodePicture(canvas, format);
  }

  /** Without an engine it counts as unchecked, but it is too small to keep the document back. */
  async #coverInSmallPicture(
    drawing: typeof import('./picture-drawing.ts'),
    canvas: Canvas,
    part: PackagePart,
    format: PictureFormat | undefined,
  ): Promise<void> {
    const engine = await this.#ocr.engine();
    const enlarged = drawing.enlargedPicture(canvas, ENLARGED);
    const lines = engine && (await this.#recognize(engine, enlarged).catch(() => null));
    if (lines?.every(({ text }) => !text.trim())) return;
    this.shown.push({ path: part.name });
    const selected = this.#texts.select((lines ?? []).map(({ text }) => text));
    for (const index of selected) {
      const box = boxOf(lines![index].bbox);
      if (!box) continue;
      const { left, top, right, bottom } = box;
      const own = {
        left: left / ENLARGED,
        top: top / ENLARGED,
        right: right / ENLARGED,
        bottom: bottom / ENLARGED,
      };
      drawing.fillBox(canvas, own, 'rect');
      this.redactions += 1;
    }
    if (selected.size > 0) part.data = drawing.encodePicture(canvas, format);
  }

  async #recognize(engine: OcrEngine, data: Buffer): Promise<readonly OcrLine[]> {
    const result = await engine.recognizeImage(data);
    if (!result.success) throw new Error(result.error ?? 'no reason given');
    return inStoredPixels(result.texts, data);
  }

  #coverKnownLines(
    drawing: typeof import('./picture-drawing.ts'),
    canvas: Canvas,
    lines: readonly ImageLine[],
  ): void {
    if (lines.length === 0) {
      drawing.fillBox(canvas, { left: 0, top: 0, right: canvas.width, bottom: canvas.height }, 'rect');
      this.redactions += 1;
      return;
    }
    const selected = this.#texts.select(lines.map(({ text }) => text ?? ''));
    lines.forEach((line, index) => {
      const box = selected.has(index) || isDrawnByUser(line) ? boxOf(line.bbox) : null;
      if (!box) return;
      drawing.fillBox(canvas, box, line.shape === 'circle' ? 'circle' : 'rect');
      const pseudonym = line.pseudonym?.trim();
      if (pseudonym) drawing.writeInBox(canvas, box, pseudonym);
      this.redactions += 1;
    });
  }

  async #coverRecognizedLines(
    drawing: typeof import('./picture-drawing.ts'),
    canvas: Canvas,
    part: PackagePart,
  ): Promise<boolean> {
    const engine = await this.#ocr.engine();
    if (!engine) {
      this.ocrFailed += 1;
      return false;
    }
    try {
      const lines = await this.#recognize(engine, part.data);
      const selected = this.#texts.select(lines.map(({ text }) => text));
      const isTextless = !isPictureText(lines.map(({ text }) => text).join(' '));
      this.shown.push({ path: part.name, isTextless });
      if (selected.size === 0) {
        this.noMatch += 1;
        return false;
      }
      for (const index of selected) {
        const box = boxOf(lines[index].bbox);
        if (box) drawing.fillBox(canvas, box, 'rect');
        if (box) this.redactions += 1;
      }
      logInfo(`Image ${part.name}: runtime OCR ${lines.length} lines, redacted ${selected.size} lines`);
      return true;
    } catch (error) {
      this.ocrFailed += 1;
      logWarning(`Image ${part.name} was not examined: ${error}`);
      return false;
    }
  }
}
