// A long screenshot is read in parts. The user is told of each, and sees its findings while the next is read.
import type { ImagePreviewBox } from '#bridge/contract/detection.ts';
import type { OcrLine, OcrProgress } from '#main/ocr/ocr-result.ts';
import type { PipelineProgressCallback } from '#main/pipelines/pipeline-events.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { matchBoxes } from '#shared/geometry/mask-geometry.ts';
import { clamp } from '#shared/numbers.ts';

/**
 * Up to this height a picture counts as one part and gets no progress of this kind.
 */
const MAX_SINGLE_PART_HEIGHT = 4000;
const PART_HEIGHT = 2920;
const MS_PER_PART = 10_000;
const MAX_PERCENT = 76;

/**
 * Never answers 2 parts for 4000 pixels, but does for 4001, as 4001 / 2920 is rounded up. From
 * 5841 on there are 3.
 */
export function countImageParts(height: number): number {
  return height > MAX_SINGLE_PART_HEIGHT ? Math.ceil(height / PART_HEIGHT) : 1;
}

/** Starts reporting at once, and goes on by the clock until `finish`. */
export class LongImageProgress {
  readonly #parts: number;
  readonly #send: PipelineProgressCallback;
  readonly #findMatches: (lines: OcrLine[]) => Promise<PIIMatch[]>;
  /**
   * Set up before the constructor's body runs, which does no harm as the first tick comes much
   * later.
   */
  readonly #timer = setInterval(() => this.#step(), MS_PER_PART);
  readonly #sentBoxes = new Set<string>();
  /**
   * A chain: each preview waits for the one before it, so they are sent in the order of their
   * reports.
   */
  #previews = Promise.resolve();
  /**
   * Raised by the clock and by the engine's own reports alike, so the clock doesn't announce a
   * part again that the engine has already reached.
   */
  #highestPart = 0;

  constructor(
    parts: number,
    send: PipelineProgressCallback,
    /** Answers matches with boxes. */
    findMatches: (lines: OcrLine[]) => Promise<PIIMatch[]>,
  ) {
    this.#parts = parts;
    this.#send = send;
    this.#findMatches = findMatches;
    // Has to come after the assignments, because it reports at once through `#send`.
    this.#step();
  }

  /** The boxes of `texts` are in pixels of the source. */
  onOcrProgress(progress: OcrProgress): void {
    const { currentPage = 0, texts } = progress;
    if (currentPage <= 0) return;
    this.#highestPart = Math.max(this.#highestPart, currentPage);
    this.#report(progress);
    if (!texts?.length) return;
    // The final reading finds what a failed preview missed.
    this.#previews = this.#previews.then(() => this.#preview(progress, texts)).catch(() => undefined);
  }

  /** No preview overtakes the result. */
  finish(): Promise<void> {
    clearInterval(this.#timer);
    return this.#previews;
  }

  #step(): void {
    // At the last part the clock falls silent, however long the reading still takes.
    if (this.#highestPart >= this.#parts) return;
    const part = ++this.#highestPart;
    // Counts the parts before this one: with 4 parts the second gives 13.5, sent as 14. The first
    // gives 0, which `#report` raises to 1.
    const percent = ((part - 1) / this.#parts) * 54;
    this.#report({ currentPage: part, percent, message: `正在处理长图 ${part}/${this.#parts} 部分` });
  }

  #report(progress: OcrProgress, previewBBoxes?: ImagePreviewBox[]): void {
    const totalPages = progress.totalPages || this.#parts;
    const part = clamp(progress.currentPage ?? 1, 1, totalPages);
    // Used only if the report has no percent of its own. For part 2 of 4 a preview gives 13.5 and
    // a plain report 27.5.
    const byPart = previewBBoxes ? ((part - 1) / totalPages) * 54 : (part / totalPages) * 55;
    this.#send({
      type: 'page',
      stage: 'mask',
      currentPage: part,
      totalPages,
      percent: clamp(Math.round(progress.percent ?? byPart), 1, MAX_PERCENT),
      message: progress.message || `正在处理第 ${part}/${totalPages} 部分`,
      ...(previewBBoxes && { previewBBoxes }),
    });
  }

  async #preview(progress: OcrProgress, lines: OcrLine[]): Promise<void> {
    const boxes = (await this.#findMatches(lines))
      .flatMap((match, index) => previewBoxesOf(match, `progress-${progress.currentPage}-${index}`))
      .filter(({ type, text, x, y, width, height }) => {
        // Rounded, so that a finding read again a fraction of a pixel away is not sent twice.
        // `add` answers the set itself, which counts as true and lets a new box through.
        const key = JSON.stringify([type, text, [x, y, width, height].map(Math.round)]);
        return !this.#sentBoxes.has(key) && this.#sentBoxes.add(key);
      });
    // If all boxes were sent before, there is nothing new to report.
    if (boxes.length > 0) this.#report(progress, boxes);
  }
}

/**
 * A match over several boxes gives one preview box for each, with the box's number after the id,
 * as in `progress-2-0-1`.
 */
function previewBoxesOf(match: PIIMatch, id: string): ImagePreviewBox[] {
  return matchBoxes(match).map(({ x, y, width, height }, index) => ({
    id: match.meta.bboxes?.length ? `${id}-${index}` : id,
    type: match.type,
    text: match.original || match.masked || '',
    x,
    y,
    width,
    height,
    source: 'progress',
  }));
}
