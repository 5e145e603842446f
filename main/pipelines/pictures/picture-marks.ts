// Seals, faces, QR codes and signatures in one picture. All their boxes leave in its pixels.
import type { OcrTextPage } from '#main/canonical/ocr-canonical-text.ts';
import type { DetectedMarks, SignatureBox } from '#main/visual/models/mark-decoding.ts';
import {
  charactersIn,
  type ReadLine,
  withoutAwards,
  withoutHeadings,
  withoutUprightLabels,
} from '#main/visual/printed-words.ts';
import {
  filterSealReview,
  filterSealReviewByFaceOverlap,
  pageNumberBoxes,
  suppressSignatureFalsePositives,
} from '#main/visual/review-filters.ts';
import { signatureLabel } from '#main/visual/visual-matches.ts';
import { isSealModelActive, type VisualServices } from '#main/visual/visual-services.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { messageOf } from '#shared/errors.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { UprightPicture } from './reading/image-processor.ts';
import { isLikeEmblem, withoutEmblemCodes, withoutLicenceLetters } from './visual-marks.ts';

/** Seals come in points; a picture has no resolution, so this one is said on the way there and back. */
const SEAL_DPI = 150;
/**
 * 150 / 72 is about 2.083, so 48 points make 100 pixels.
 */
const PIXELS_PER_POINT = SEAL_DPI / 72;

/**
 * A check that is switched off finds nothing and isn't listed in `unchecked`; that list is for
 * checks that were wanted and failed.
 */
export interface VisualSwitches {
  readonly faceDetectionEnabled: boolean;
  readonly sealDetectionEnabled: boolean;
  readonly qrCodeDetectionEnabled: boolean;
  readonly signatureDetectionEnabled: boolean;
}

/**
 * Faces and QR codes don't appear in `unchecked`, because their failure ends the whole search with
 * an error.
 */
export interface PictureMarks {
  matches: PIIMatch[];
  /** These checks failed: that nothing was found says nothing. */
  unchecked: ('seal' | 'signature')[];
}

/**
 * What the searches for seals and signatures share. Faces and page numbers must be known before
 * either begins.
 */
interface Search {
  visual: VisualServices;
  picture: UprightPicture;
  faces: Rect[];
  lines: ReadLine[];
  pageNumbers: Rect[];
  /** One look of the model serves seals and signatures. */
  look(): Promise<DetectedMarks>;
}

/**
 * The order is fixed by what the searches need from each other: faces come first because doubtful
 * seals and signatures are held against them, and seals come before signatures because their boxes
 * help to sort out false ones. The boxes of seals are already in pixels by then.
 */
export async function findPictureMarks(
  visual: VisualServices,
  switches: VisualSwitches,
  picture: UprightPicture,
  { page, cancelSignal }: { page: OcrTextPage; cancelSignal?: AbortSignal },
): Promise<PictureMarks> {
  const { faceDetector, qrCodeDetector, signatureDetector } = visual;
  const { bytes, width, height } = picture;
  const unchecked: PictureMarks['unchecked'] = [];
  // Runs one search, or none if it is switched off. The check for a cancellation stands outside
  // the `try`: inside, it would reach `onFailure` and could pass for a failed check.
  const when = async <Found>(
    isOn: boolean,
    find: () => Promise<Found[]>,
    onFailure: (cause: unknown) => void,
  ) => {
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    try {
      // The `await` is needed: a promise returned without it would reject past this `catch`.
      return isOn ? await find() : [];
    } catch (cause) {
      onFailure(cause);
      return [];
    }
  };

  // `stop` throws from within the `catch`, so the empty list after it is never reached and a
  // failed face check can't look like a picture without faces.
  const faces = await when(switches.faceDetectionEnabled, () => faceDetector.detect(bytes), stop('人脸'));
  const lines = page.lines.map(({ text, bbox, charBoxes }) => ({
    text,
    box: bbox,
    characters: charactersIn(charBoxes),
  }));
  const pageNumbers = pageNumberBoxes(lines, picture);
  let marks: Promise<DetectedMarks> | undefined;
  // Keeps the promise, not its value: a second caller gets the same look even while it is running,
  // and also the same failure. If nobody calls, the model isn't run.
  const look = () => (marks ??= signatureDetector.detectDetailed(bytes));
  const search: Search = { visual, picture, faces, lines, pageNumbers, look };
  const seals = await when(
    switches.sealDetectionEnabled,
    () => findSeals(search),
    () => unchecked.push('seal'),
  );
  const codes = await when(
    switches.qrCodeDetectionEnabled,
    async () => withoutEmblemCodes(withoutHeadings(await qrCodeDetector.detect(bytes), lines), lines),
    stop('二维码'),
  );
  // If the seals are switched off or their check failed, `seals` is empty and signatures are
  // judged without them.
  const signatures = await when(
    switches.signatureDetectionEnabled,
    () => findSignatures(search, seals),
    () => unchecked.push('signature'),
  );
  const matches = [
    ...seals,
    ...faceDetector.toMatches(faces, 1, width, height),
    ...qrCodeDetector.toMatches(codes, 1, width, height),
    ...signatures,
  ];
  return { matches, unchecked };
}

function stop(what: string): (cause: unknown) => never {
  return (cause) => {
    throw new Error(`${what}检测不可用，已停止识别：${messageOf(cause)}`, { cause });
  };
}

/**
 * Two ways lead to seals: the model, or the Hough search when the model is inactive or degraded.
 * Both give boxes in points, so both end in `inPixels`.
 */
async function findSeals({ visual, picture, faces, lines, look }: Search): Promise<PIIMatch[]> {
  const { bytes, width, height } = picture;
  const marks = isSealModelActive(visual) ? await look() : undefined;
  if (!marks || marks.modelDegraded) {
    const page = { pageNumber: 1, buffer: bytes, width, height };
    return (await visual.sealDetector.detectHoughSeals(page, SEAL_DPI)).map(inPixels);
  }
  // Lines of mere blanks are left out, so that their boxes don't count as text.
  const textBoxes = lines.flatMap(({ text, box }) => (text.trim() ? box : []));
  const found = withoutUprightLabels(marks.seals, lines);
  // Seals that resemble an emblem aren't dropped but move to the review list, together with the
  // weak ones that pass the filters.
  const emblems = found.filter((seal) => isLikeEmblem(seal, lines));
  // Compares by identity, which works because `filter` hands on the same objects.
  const seals = found.filter((seal) => !emblems.includes(seal));
  const weak = filterSealReview(marks.sealsReview ?? [], { faces, textBoxes, width });
  const toReview = [...emblems, ...withoutUprightLabels(weak, lines)];
  return [
    ...visual.signatureDetector.sealBoxesToMatches(seals, 1, SEAL_DPI),
    ...visual.signatureDetector.sealBoxesToMatches(toReview, 1, SEAL_DPI, { review: true }),
  ].map(inPixels);
}

/**
 * Scales the four measures and keeps whatever else the box holds: x 48 becomes 100 and width 10
 * becomes 21. The match passed in isn't changed, and one without a box is returned as it is.
 */
function inPixels(seal: PIIMatch): PIIMatch {
  if (!seal.meta.bbox) return seal;
  const points = seal.meta.bbox;
  const [x, y, width, height] = [points.x, points.y, points.width, points.height].map((value) =>
    Math.round(value * PIXELS_PER_POINT),
  );
  return { ...seal, meta: { ...seal.meta, bbox: { ...points, x, y, width, height } } };
}

async function findSignatures(search: Search, seals: readonly PIIMatch[]): Promise<PIIMatch[]> {
  const { signatureDetector } = search.visual;
  const { width, height } = search.picture;
  const marks = await search.look();
  // Seals have a second way of being found, signatures don't. Throwing makes the caller list them
  // as unchecked, where an empty list would claim there are none.
  if (marks.modelDegraded || !signatureDetector.isAvailable()) throw new Error('The model did not look.');
  // Handwriting is read as text too, so other text says nothing against a mark.
  const around = {
    sealRects: seals.flatMap(({ meta }) => meta.bbox ?? []),
    pageNumbers: search.pageNumbers,
  };
  // Serves sure and doubtful boxes alike: first those are dropped that seals or page numbers speak
  // against, then those that belong to awards.
  const unlikeWords = (boxes: SignatureBox[]) =>
    withoutAwards(suppressSignatureFalsePositives(boxes, around).kept, search.lines);
  const sure = await withoutLicenceLetters(unlikeWords(marks.signatures), search.lines, search.picture.bytes);
  const candidates = unlikeWords(marks.signaturesReview ?? []);
  const doubtful = filterSealReviewByFaceOverlap(candidates, search.faces).kept;
  // The numbering runs through both lists: after two sure signatures, the first doubtful one is
  // number 3.
  return [
    ...signatureDetector.toMatches(sure, 1, width, height),
    ...signatureDetector.toMatches(doubtful, 1, width, height, { review: true }),
  ].map((match, index) => ({ ...match, original: signatureLabel(index + 1) }));
}
