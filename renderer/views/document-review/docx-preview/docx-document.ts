// The drawn pages of one Word file with their marks.
import { isPictureEntity } from '#renderer/review/model/entities/entity-identity.ts';
import { splitBlankEdges } from '#renderer/review/model/entities/text/blank-text.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import {
  conflictSidesOf,
  highlightMarker,
  marksOfGroups,
  type PlaceOf,
  placeIn,
  wordPreviewGroups,
} from '../marks/entity-marks.ts';
import { type Emphasis, MarkLayer } from '../marks/mark-layer.ts';
import { type Mark, TextRun } from '../marks/text-run.ts';
import type { DocxSurfaceProps, RenderState, SurfaceSelection } from '../surface-contract.ts';
import { alignStories } from './alignment.ts';
import type { PageContent } from './drawn-stories.ts';
import { drawOtherContent } from './other-content.ts';
import { PictureLayer } from './pictures/picture-layer.ts';

export class DocxDocument {
  readonly marks = new MarkLayer();
  readonly pictures: PictureLayer;
  /** Empty when the pages show everything. */
  readonly otherContent: HTMLElement;
  readonly bodyEnd: number;
  readonly #text: string;

  /** Without blanks at its ends, which no drawn character stands for. */
  readonly #placeOf: PlaceOf = (entity) => {
    const place = !isPictureEntity(entity) && placeIn(this.#text, entity.startOffset, entity.endOffset);
    if (!place) return undefined;
    const { leading, trailing } = splitBlankEdges(this.#text.slice(place.start, place.end));
    return placeIn(this.#text, place.start + leading, place.end - trailing);
  };
  readonly #highlights = highlightMarker(this.#placeOf);
  readonly #isDrawn = new WeakMap<ReviewEntity, boolean>();

  /** The pages must be without marks. */
  constructor({ stories, images }: PageContent, text: string) {
    this.#text = text;
    const { places, undrawn, bodyEnd } = alignStories<Text>(text, stories);
    const { sheet, runs } = drawOtherContent(text, undrawn);
    this.otherContent = sheet;
    this.bodyEnd = bodyEnd;
    this.marks.setRuns([...[...places].map(([node, place]) => new TextRun(node, place)), ...runs]);
    this.pictures = new PictureLayer(images);
  }

  paint(props: DocxSurfaceProps): void {
    const { entities, conflicts, preview } = props;
    const withSpread = (mark: Mark): Mark => ({
      ...mark,
      spansParagraphs: this.#text.slice(mark.start, mark.end).includes('\n'),
    });
    this.marks.setMarks(
      preview
        ? marksOfGroups(
            wordPreviewGroups(this.#text, entities, preview, this.#placeOf),
            entities,
            preview,
          ).map(withSpread)
        : this.#highlights(entities, conflicts),
    );
    this.pictures.paint(props);
  }

  /** Leaves the pages as they were drawn, to be tied to another text. */
  clear(): void {
    this.marks.setMarks([]);
    this.pictures.clear();
    this.otherContent.remove();
  }

  setEmphasis(emphasis: Emphasis): void {
    this.marks.setEmphasis(emphasis);
    this.pictures.setEmphasis(emphasis);
  }

  renderStates({ entities, conflicts }: DocxSurfaceProps): Map<string, RenderState> {
    const sides = conflictSidesOf(conflicts);
    const states = new Map<string, RenderState>();
    for (const entity of entities) {
      const isShown = isPictureEntity(entity) ? this.pictures.hasBox(entity.id) : this.#hasMark(entity);
      states.set(entity.id, !isShown ? 'failed' : sides.has(entity.id) ? 'conflict-only' : 'resolved');
    }
    return states;
  }

  rectOfEntity(entity: ReviewEntity): DOMRect | null {
    const place = this.#placeOf(entity);
    return place ? this.marks.rectOf(place) : this.pictures.rectOfEntity(entity.id);
  }

  rectOf(span: TextSpan): DOMRect | null {
    return this.pictures.rectOfOffset(span.start) ?? this.marks.rectOf(span);
  }

  selectionOf(range: Range): SurfaceSelection | null {
    const spans = this.marks.spansOfRange(range);
    // Dragging from one page to the next passes over a footer and a header.
    const span = spans.length === 1 || spans.at(0)?.story === 'body' ? spans[0] : undefined;
    return span ? { start: span.start, end: span.end, text: this.#text.slice(span.start, span.end) } : null;
  }

  #hasMark(entity: ReviewEntity): boolean {
    let isDrawn = this.#isDrawn.get(entity);
    if (isDrawn === undefined) {
      const place = this.#placeOf(entity);
      isDrawn = place !== undefined && !this.marks.rangesOf(place).next().done;
      this.#isDrawn.set(entity, isDrawn);
    }
    return isDrawn;
  }
}
