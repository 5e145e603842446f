// Boxes over the pictures of the pages. Each lies in the picture's space, in per cent, and so needs no measuring.
import { isPictureEntity } from '#renderer/review/model/entities/entity-identity.ts';
import { getRecognizedEntityText } from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { type Emphasis, emphasize } from '#renderer/views/document-review/marks/mark-layer.ts';
import { applyEntityHighlightColors } from '#renderer/views/document-review/marks/text-run.ts';
import type { DocxSurfaceProps } from '#renderer/views/document-review/surface-contract.ts';
import type { DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import { scaleRect } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import { foldForAlignment, readTextLines } from '../alignment.ts';
import { boxOfTextInLine } from './ocr-boxes.ts';

export interface DrawnPicture {
  image: HTMLImageElement;
  /** Covers the whole stored picture. */
  space: HTMLElement;
  imagePath: string;
  imageDomId: string;
  imageDomIndex: number;
}

interface PlacedBox {
  path: string;
  /** In fractions of the picture. */
  box: Rect;
}

export function placeInPercent({ style }: HTMLElement, { x, y, width, height }: Rect): void {
  Object.assign(style, {
    left: `${x * 100}%`,
    top: `${y * 100}%`,
    width: `${width * 100}%`,
    height: `${height * 100}%`,
  });
}

const asFractions = (box: Rect, { width, height }: Size) => scaleRect(box, 1 / width, 1 / height);

export class PictureLayer {
  readonly #pictures: DrawnPicture[];
  readonly #picturesOfPath: Map<string, DrawnPicture[]>;
  readonly #boxes = new Map<ReviewEntity, HTMLElement[]>();
  readonly #boxesOfId = new Map<string, HTMLElement[]>();
  readonly #hitBoxes = new Map<number, HTMLElement[]>();
  #infos: DocxSurfaceProps['ocrImageInfos'];
  #lines: { info: DocxOcrImageInfo; line: DocxOcrImageInfo['lines'][number]; text: string }[] = [];
  #emphasis: Emphasis = {};

  constructor(images: readonly HTMLImageElement[]) {
    this.#pictures = images.map((image, index) => ({
      image,
      space: image.parentElement!,
      imagePath: image.dataset.docxImagePath!,
      imageDomId: `docx-img-${index}`,
      imageDomIndex: index,
    }));
    this.#picturesOfPath = groupBy(this.#pictures, ({ imagePath }) => imagePath);
  }

  paint({ entities, ocrImageInfos, preview }: DocxSurfaceProps): void {
    if (ocrImageInfos !== this.#infos) {
      this.clear();
      this.#infos = ocrImageInfos;
      this.#lines = (ocrImageInfos ?? [])
        .filter(({ width, height }) => width > 0 && height > 0)
        .flatMap((info) =>
          info.lines
            .filter(({ type }) => !type)
            .map((line) => ({ info, line, text: foldForAlignment(line.text) })),
        );
    }
    const findings = new Set(entities.filter(isPictureEntity));
    for (const [entity, boxes] of this.#boxes) {
      if (findings.has(entity)) continue;
      for (const box of boxes) box.remove();
      this.#boxes.delete(entity);
    }
    this.#boxesOfId.clear();
    for (const entity of findings) {
      const boxes = this.#boxes.get(entity) ?? this.#drawFinding(entity);
      this.#boxes.set(entity, boxes);
      this.#boxesOfId.set(entity.id, boxes);
      const replacement = preview?.replacements.get(entity.id);
      const label = replacement?.pseudonym ? replacement.text : '';
      for (const box of boxes) {
        if (box.textContent === label) continue;
        const text = document.createElement('div');
        text.textContent = label;
        text.style.setProperty('--characters', `${label.length}`);
        box.replaceChildren(text);
      }
    }
  }

  clear(): void {
    for (const box of [...this.#boxes.values(), ...this.#hitBoxes.values()].flat()) box.remove();
    this.#boxes.clear();
    this.#hitBoxes.clear();
  }

  setEmphasis(emphasis: Emphasis): void {
    this.#emphasis = emphasis;
    for (const [id, boxes] of this.#boxesOfId) for (const box of boxes) emphasize(box, id, emphasis);
  }

  /** The picture lines of the document text hold the recognised lines in order, which tells a hit's line. */
  showSearchHits({ documentText, searchHits = [], activeSearchHit }: DocxSurfaceProps): void {
    for (const box of [...this.#hitBoxes.values()].flat()) box.remove();
    this.#hitBoxes.clear();
    if (searchHits.length === 0 || this.#lines.length === 0) return;
    const pictureLines = readTextLines(documentText).filter(({ label }) => label === '图片OCR');
    const linesOfPicture = [...groupBy(this.#lines, ({ info }) => info).values()];
    searchHits.forEach((hit, index) => {
      const picture = pictureLines.findIndex(({ start, end }) => start <= hit.start && hit.start < end);
      if (picture < 0) return;
      let before = foldForAlignment(documentText.slice(pictureLines[picture].start, hit.start)).length;
      for (const { info, line, text } of linesOfPicture[picture] ?? []) {
        if (before >= text.length) {
          before -= text.length;
          continue;
        }
        const wanted = foldForAlignment(documentText.slice(hit.start, hit.end));
        const box = boxOfTextInLine(line, wanted, text.slice(0, before).split(wanted).length - 1);
        const className = `img-search-overlay${index === activeSearchHit ? ' active' : ''}`;
        if (box)
          this.#hitBoxes.set(
            hit.start,
            this.#draw({ path: info.path, box: asFractions(box, info) }, className),
          );
        return;
      }
    });
  }

  hasBox(entityId: string): boolean {
    return Boolean(this.#boxesOfId.get(entityId)?.length);
  }

  rectOfEntity(entityId: string): DOMRect | null {
    return this.#boxesOfId.get(entityId)?.[0]?.getBoundingClientRect() ?? null;
  }

  /** Of the search hit that begins there. */
  rectOfOffset(offset: number): DOMRect | null {
    return this.#hitBoxes.get(offset)?.[0]?.getBoundingClientRect() ?? null;
  }

  pictureAt(element: EventTarget | null): DrawnPicture | undefined {
    return this.#pictures.find(({ space }) => element instanceof Node && space.contains(element));
  }

  /** A header's picture counts once, however many pages repeat it. */
  copiesOf(path: string): Pick<DrawnPicture, 'imageDomId' | 'imageDomIndex'>[] {
    const storyOf = ({ space, imageDomId }: DrawnPicture) =>
      space.closest<HTMLElement>(':is(header, footer) > [data-docx-story]')?.dataset.docxStory ?? imageDomId;
    const copies = groupBy(this.#picturesOfPath.get(path) ?? [], storyOf);
    return [...copies.values()].map(([{ imageDomId, imageDomIndex }]) => ({ imageDomId, imageDomIndex }));
  }

  #drawFinding(entity: ReviewEntity): HTMLElement[] {
    const boxes = this.#placesOf(entity).flatMap((place) => this.#draw(place, 'img-entity-overlay'));
    for (const box of boxes) {
      box.dataset.id = entity.id;
      applyEntityHighlightColors(box, entity.type);
      emphasize(box, entity.id, this.#emphasis);
    }
    return boxes;
  }

  #placesOf(entity: ReviewEntity): PlacedBox[] {
    const {
      imagePath: path,
      imageBbox,
      imageDisplayRatioBbox,
      imageWidth,
      imageHeight,
      ocrOccurrenceIndex,
    } = entity.meta;
    if (path && imageBbox) {
      const size =
        imageWidth && imageHeight
          ? { width: imageWidth, height: imageHeight }
          : this.#infos?.find((info) => info.path === path);
      const box = size ? asFractions(imageBbox, size) : imageDisplayRatioBbox;
      return box ? [{ path, box }] : [];
    }
    // Only lines that hold the whole text: the export covers no others, and a box would promise that it does.
    const wanted = foldForAlignment(getRecognizedEntityText(entity));
    const inOneLine = this.#lines.flatMap(({ info, line, text }) => {
      const box = text.includes(wanted) && boxOfTextInLine(line, wanted, ocrOccurrenceIndex);
      return box ? [{ path: info.path, box: asFractions(box, info) }] : [];
    });
    return inOneLine.length > 0 ? inOneLine : this.#overLineEnds(wanted);
  }

  /** An address may run on in the next line; each line gets a box for its piece. */
  #overLineEnds(wanted: string): PlacedBox[] {
    return [...groupBy(this.#lines, ({ info }) => info).values()].flatMap((lines) => {
      let start = lines
        .map(({ text }) => text)
        .join('')
        .indexOf(wanted);
      if (start < 0) return [];
      return lines.flatMap(({ info, line, text }) => {
        const from = Math.max(start, 0);
        const piece = text.slice(from, Math.max(start + wanted.length, 0));
        start -= text.length;
        const box = piece && boxOfTextInLine(line, piece, text.slice(0, from).split(piece).length - 1);
        return box ? [{ path: info.path, box: asFractions(box, info) }] : [];
      });
    });
  }

  /** On every copy: the export changes the one stored picture. */
  #draw({ path, box }: PlacedBox, className: string): HTMLElement[] {
    return (this.#picturesOfPath.get(path) ?? []).map(({ space }) => {
      const element = space.appendChild(document.createElement('div'));
      element.className = className;
      placeInPercent(element, box);
      return element;
    });
  }
}
