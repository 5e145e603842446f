// The model looks for seals on every page, in the picture that all checks share. Without it they are found in three steps:
// those that the file holds as pictures, a quick look for ink, a close look where there is some.
import { detectFromPdfBuffer } from '#main/pdf/embedded-seals.ts';
import { dpiOf } from '#main/pdf/render/page-images.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import { detectSealMatchesViaModel } from '#main/pipelines/pictures/visual-marks.ts';
import type { DetectedMarks } from '#main/visual/models/mark-decoding.ts';
import { holdsOnlyText } from '#main/visual/own-text.ts';
import { decodeRgb } from '#main/visual/pixels.ts';
import { isSealModelActive } from '#main/visual/visual-services.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { groupByPage, pageNumberOf } from '../pdf-text.ts';
import { passOnCancellation, throwIfCancelled } from '../text-pdf-run.ts';
import type { VisualCheck } from './check-runner.ts';
import { imageScaleOf, ownTextsOn, type VisualStage } from './visual-stage.ts';

const FINE_DPI = 150;

export class SealSearch {
  readonly matches: PIIMatch[] = [];
  /** Pages with ink that could be a seal's, and that the model doesn't look at. */
  readonly candidates = new Set<number>();
  /** The seals that stand in the file as pictures, by page. */
  embedded = new Map<number, PIIMatch[]>();
  readonly #stage: VisualStage;
  /** In this run; the task also knows those of earlier ones. */
  readonly #checked = new Set<number>();
  readonly #looks = new WeakMap<PdfPageImage, Promise<DetectedMarks>>();
  #hasFailed = false;

  constructor(stage: VisualStage) {
    this.#stage = stage;
  }

  /** @param pageNumbers Of pages that can't have a seal. */
  passOver(pageNumbers: readonly number[]): void {
    for (const pageNumber of pageNumbers) this.#complete(pageNumber);
  }

  /** Whether a page that repeats the letterhead of another one needs no first look of its own. */
  followPage(pageNumber: number, repeated: number): boolean {
    if (this.candidates.has(repeated)) this.candidates.add(pageNumber);
    else if (this.#isClean(repeated)) {
      this.#complete(pageNumber);
      this.#stage.task.ok('seal', pageNumber, 0);
    } else return false;
    return true;
  }

  async prescreen(pageNumbers: readonly number[]): Promise<void> {
    const { run, switches, visual } = this.#stage;
    const { sealTask } = switches;
    if (sealTask.paused || isSealModelActive(visual)) return;
    const found = await detectFromPdfBuffer(run.bytes, run.options.cancelSignal, {
      shouldPause: () => sealTask.paused,
      skipPages: sealTask.completedPages,
      targetPages: new Set(pageNumbers),
    });
    this.matches.push(...found);
    this.embedded = groupByPage(found);
    for (const pageNumber of this.embedded.keys()) this.#complete(pageNumber);
  }

  firstCheck(): VisualCheck {
    const { switches, visual, task } = this.#stage;
    const byModel = isSealModelActive(visual);
    return {
      label: byModel ? '印章' : '印章初筛',
      type: 'seal',
      run: async (image) => {
        const { pageNumber, buffer } = image;
        if (image.isOversize) switches.sealTask.oversizePages.add(pageNumber);
        if (this.embedded.has(pageNumber)) return undefined;
        if (switches.sealTask.paused) task.skipped('seal', pageNumber, 'seal-paused');
        else if (!byModel && (await visual.sealDetector.mayContainSealInk(buffer)))
          this.candidates.add(pageNumber);
        else {
          // A photocopied seal has no colour; only the model can see it.
          const found = byModel ? await this.#findByModel(image) : [];
          this.matches.push(...found);
          this.#complete(pageNumber);
          return found.length;
        }
        return undefined;
      },
      onError: () => switches.sealTask.pause(),
    };
  }

  /** One look of the model serves seals and signatures. */
  lookWithModel(image: PdfPageImage): Promise<DetectedMarks> {
    const look = this.#looks.get(image) ?? this.#stage.visual.signatureDetector.detectDetailed(image.buffer);
    this.#looks.set(image, look);
    return look;
  }

  /** What is left undone can be taken up by a later request, so it doesn't cost the document its other findings. */
  giveUp(): void {
    this.#hasFailed = true;
    this.#stage.switches.sealTask.pause();
  }

  async checkCandidates(): Promise<void> {
    const { run, switches } = this.#stage;
    const count = this.candidates.size;
    if (count === 0 || switches.sealTask.paused || this.#isCancelled()) return;
    const message = `正在精检 ${count} 个印章候选页`;
    run.report({
      totalPages: this.#stage.pages.size,
      currentPage: 0,
      percent: 88,
      stage: 'finalize',
      message,
    });
    try {
      await this.#checkByRules();
    } catch (error) {
      passOnCancellation(run, error);
      this.giveUp();
    }
  }

  /** Only a page that was searched to the end counts as checked. */
  recordPages(): void {
    const { task, pages, switches } = this.#stage;
    const byPage = groupByPage(this.matches);
    for (const pageNumber of pages.keys()) {
      if (task.hasRecorded('seal', pageNumber)) continue;
      if (this.#checked.has(pageNumber)) task.ok('seal', pageNumber, byPage.get(pageNumber)?.length ?? 0);
      else if (this.#hasFailed) task.failed('seal', pageNumber);
      else task.skipped('seal', pageNumber, switches.sealTask.paused ? 'seal-paused' : 'type-cancelled');
    }
  }

  async *#candidateImages() {
    const { switches, render, run, repeatingPages } = this.#stage;
    const isNeeded = (pageNumber: number) => {
      const isClean = this.#isClean(repeatingPages.get(pageNumber));
      if (isClean) this.#complete(pageNumber);
      return !isClean;
    };
    const images = render({ pageNumbers: [...this.candidates], dpi: FINE_DPI, isNeeded });
    for await (const image of switches.sealTask.whileActive(images)) {
      throwIfCancelled(run);
      if (this.#isCancelled()) return;
      yield image;
    }
  }

  async #findByModel(image: PdfPageImage): Promise<PIIMatch[]> {
    // A very large page is drawn coarser than asked.
    const dpi = 72 * imageScaleOf(this.#stage, image).x;
    const marks = this.#withoutOwnText(image, await this.lookWithModel(image));
    return detectSealMatchesViaModel(this.#stage.visual, image, dpi, marks);
  }

  async #withoutOwnText(image: PdfPageImage, marks: DetectedMarks): Promise<DetectedMarks> {
    const { seals, sealsReview = [] } = marks;
    const texts = ownTextsOn(this.#stage, image);
    if (texts.length === 0 || seals.length + sealsReview.length === 0) return marks;
    const pixels = await decodeRgb(image.buffer);
    const isSeal = (box: Rect) => !holdsOnlyText(pixels, box, texts);
    return { ...marks, seals: seals.filter(isSeal), sealsReview: sealsReview.filter(isSeal) };
  }

  async #checkByRules(): Promise<void> {
    const { run, visual } = this.#stage;
    await visual.sealDetector.detectSealsBatch(this.#candidateImages(), dpiOf, {
      cancelSignal: run.options.cancelSignal,
      totalPages: this.candidates.size,
      onPageComplete: (pageNumber, matches, isSearched) => {
        this.matches.push(...matches);
        if (isSearched) this.#complete(pageNumber);
        else this.#hasFailed = true;
      },
      onPrepared: (...progress) => {
        throwIfCancelled(run);
        this.#report('准备', 88, 4, ...progress);
      },
      onProgress: (...progress) => this.#report('精检', 92, 6, ...progress),
    });
    if (this.#hasFailed) this.giveUp();
  }

  #report(doing: string, from: number, span: number, pageNumber: number, done: number, total: number): void {
    this.#stage.run.report({
      totalPages: total,
      currentPage: done,
      percent: from + Math.floor((done / Math.max(1, total)) * span),
      stage: 'finalize',
      message: `正在${doing}印章候选页：第 ${pageNumber} 页（${done}/${total}）`,
    });
  }

  #isClean(pageNumber = 0): boolean {
    return this.#checked.has(pageNumber) && !this.matches.some((match) => pageNumberOf(match) === pageNumber);
  }

  #complete(pageNumber: number): void {
    const { sealTask } = this.#stage.switches;
    if (sealTask.oversizePages.has(pageNumber)) return;
    this.#checked.add(pageNumber);
    sealTask.completedPages.add(pageNumber);
  }

  #isCancelled(): boolean {
    return this.#stage.task.signalFor('seal')?.aborted ?? false;
  }
}
