// Faces, QR codes and signatures on the picture of a page.
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import {
  withoutEmblemCodes,
  withoutLicenceLetters,
  withPagePicture,
} from '#main/pipelines/pictures/visual-marks.ts';
import { withoutAwards, withoutHeadings } from '#main/visual/printed-words.ts';
import {
  filterSealReviewByFaceOverlap,
  filterSealReviewByPrintCover,
  pageNumberBoxes,
  suppressSignatureFalsePositives,
} from '#main/visual/review-filters.ts';
import { signatureLabel } from '#main/visual/visual-matches.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { scaleRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { VisualCheck } from './check-runner.ts';
import type { SealSearch } from './seal-search.ts';
import { boxesOf, imageScaleOf, linesOn, type VisualStage } from './visual-stage.ts';

/**
 * What the face and QR detectors have in common here, so that #boxCheck can build both checks from
 * one pattern.
 */
interface BoxDetector<Box> {
  toMatches(boxes: Box[], pageNumber: number, imageWidth: number, imageHeight: number): PIIMatch[];
}

/**
 * Gathers the matches of one run. checks() only builds the checks; their run methods fill the list
 * page after page and share state: the face check leaves its boxes behind for the signature check
 * of the same page, and signatures reuse the look of the model that SealSearch keeps for each
 * picture.
 */
export class MarkChecks {
  readonly matches: PIIMatch[] = [];
  readonly #stage: VisualStage;
  readonly #seals: SealSearch;
  /**
   * Stays empty when the face check is switched off; doubtful signatures are then held against no
   * faces.
   */
  readonly #faces = new Map<number, Rect[]>();
  /**
   * Runs on through all pages, for sure and doubtful marks alike, so that no two signatures of a
   * run share a number.
   */
  #signatureCount = 0;

  constructor(stage: VisualStage, seals: SealSearch) {
    this.#stage = stage;
    this.#seals = seals;
  }

  /** Faces come before signatures, which are held against them. */
  checks(): VisualCheck[] {
    const { switches, visual } = this.#stage;
    const checks: VisualCheck[] = [];
    if (switches.faceDetectionEnabled) {
      const { faceDetector } = visual;
      const detect = (image: PdfPageImage) => faceDetector.detect(image.buffer);
      checks.push(this.#boxCheck('人脸', 'face', detect, faceDetector));
    }
    if (switches.qrCodeDetectionEnabled) {
      const { qrCodeDetector } = visual;
      const detect = async (image: PdfPageImage) => {
        const lines = linesOn(this.#stage, image);
        return withoutEmblemCodes(withoutHeadings(await qrCodeDetector.detect(image.buffer), lines), lines);
      };
      checks.push(this.#boxCheck('二维码', 'qr', detect, qrCodeDetector));
    }
    if (switches.signatureDetectionEnabled) {
      checks.push({ label: '签名', type: 'signature', run: (image) => this.#findSignatures(image) });
    }
    return checks;
  }

  #boxCheck<Box>(
    label: string,
    type: 'face' | 'qr',
    detect: (image: PdfPageImage) => Promise<Box[]>,
    detector: BoxDetector<Box>,
  ): VisualCheck {
    return {
      label,
      type,
      run: async (image) => {
        const { pageNumber, width, height } = image;
        const found = detector.toMatches(await detect(image), pageNumber, width, height);
        // The signature check reads this in the same turn of the page, so it has to be set before
        // run resolves.
        if (type === 'face') this.#faces.set(pageNumber, boxesOf(found));
        this.matches.push(...found.map((match) => withPagePicture(match, image)));
        return found.length;
      },
      // Throwing from here leaves the loop of runPageChecks, so a broken face or QR detector ends
      // the pass. Signatures have no such handler: their first failure only disables them for the
      // remaining pages.
      onError: (cause) => {
        throw new Error(`${label}检测不可用，已停止识别`, { cause });
      },
    };
  }

  async #findSignatures(image: PdfPageImage): Promise<number> {
    const { pageNumber, width, height } = image;
    const { signatureDetector } = this.#stage.visual;
    // If the seal check has already asked the model about this picture, the same promise comes
    // back and the model isn't run twice.
    const marks = await this.#seals.lookWithModel(image);
    // Nothing else finds signatures: without the model the page is unchecked, not clean.
    if (marks.modelDegraded || !signatureDetector.isAvailable()) throw new Error('签名检测不可用');
    const { isScan, lines, ...around } = this.#surroundingsOf(image);
    const faces = this.#faces.get(pageNumber) ?? [];
    // On a scan handwriting is read as text too, so there text says nothing against a mark.
    const textBoxes = isScan ? [] : around.textRects;

    const likely = withoutAwards(suppressSignatureFalsePositives(marks.signatures, around).kept, lines);
    const sure = await withoutLicenceLetters(likely, lines, image.buffer);
    // On a scan, doubtful marks are held only against seals and page numbers. Text and picture
    // regions are withheld, the region there being the whole page.
    const doubtful = suppressSignatureFalsePositives(
      marks.signaturesReview ?? [],
      isScan ? { sealRects: around.sealRects, pageNumbers: around.pageNumbers } : around,
    ).kept;
    const besideFaces = filterSealReviewByFaceOverlap(withoutAwards(doubtful, lines), faces).kept;
    // On a scan textBoxes is empty, so print gives no ground to drop a mark.
    const toReview = filterSealReviewByPrintCover(besideFaces, textBoxes, width).kept;
    const signatures = [
      ...signatureDetector.toMatches(sure, pageNumber, width, height),
      ...signatureDetector.toMatches(toReview, pageNumber, width, height, { review: true }),
    ];
    // Sure marks stand first in the list and so get the lower numbers within a page.
    for (const match of signatures) {
      this.#signatureCount += 1;
      this.matches.push(withPagePicture({ ...match, original: signatureLabel(this.#signatureCount) }, image));
    }
    // Doubtful marks count as hits too, so a page that has only those isn't recorded with zero.
    return signatures.length;
  }

  /** In pixels of the picture. */
  #surroundingsOf(image: PdfPageImage) {
    const { pageNumber, width, height } = image;
    // Pixels per point: at 96 dpi it is 96 / 72, so a region 60 points wide becomes 80 pixels
    // wide.
    const scale = imageScaleOf(this.#stage, image);
    const toPixels = (rects: readonly Rect[]) => rects.map((rect) => scaleRect(rect, scale.x, scale.y));
    // A page without a plan is no scan and has no picture regions.
    const plan = this.#stage.plans.get(pageNumber);
    const isScan = plan?.mode === 'full-page';
    const lines = linesOn(this.#stage, image);
    // sealRects covers only the seals that the file holds as pictures. The prescreen leaves that
    // map empty while the model is active, so the model's own finds aren't in it.
    return {
      isScan,
      lines,
      textRects: lines.flatMap(({ text, box }) => (text.trim() === '' ? [] : box)),
      pageNumbers: pageNumberBoxes(lines, image),
      sealRects: toPixels(boxesOf(this.#seals.embedded.get(pageNumber) ?? [])),
      imageRects: isScan ? [{ x: 0, y: 0, width, height }] : toPixels(plan?.regions ?? []),
    };
  }
}
