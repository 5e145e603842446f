// From the answer of the signature and seal model to boxes: the sure ones, and the weaker ones that are worth a look.
import { lazily } from '#main/base/lazily.ts';
import { environment } from '#platform/environment.ts';
import { areaOf } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { intersectionOverUnion, isEdgeBox, nms, nmsByMinArea, type ScoredBox } from '../box-overlap.ts';
import { readFractionSetting } from '../fraction-setting.ts';
import { type ColourTest, isLooseInk, type RgbImage, shareOfPixels } from '../pixels.ts';
import { isDoubtful, isLikeSeal, isLikeSignature } from './lookalikes.ts';
import { paddedBox } from './visual-model.ts';

/**
 * This and SEAL are positions in a query's scores.
 */
const NAME_SEAL = 1;
const SEAL = 2;
/**
 * In pixels, for the shorter side of a weak box.
 */
const MIN_REVIEW_SIDE = 12;

/** Each query of the model: its raw score for every class, and its box in pixels of the image. */
export interface Inference extends Size {
  queries: { scores: number[]; box: Rect }[];
}

export interface SignatureBox extends ScoredBox {
  /**
   * Set only on the weak ones, whose ink was measured.
   */
  darkRatio?: number;
}

export interface SealBox extends ScoredBox {
  subclass: 'name_seal' | 'seal';
}

export interface SealReviewBox extends SealBox {
  atEdge: boolean;
  colorRatio: number;
  darkRatio: number;
}

export interface DetectedMarks {
  signatures: SignatureBox[];
  seals: SealBox[];
  sealsReview?: SealReviewBox[];
  signaturesReview?: SignatureBox[];
  /** The model could not look at the image: the empty lists say nothing about it. */
  modelDegraded?: boolean;
}

export interface MarkOptions {
  paddingRatio?: number;
  nmsIoU?: number;
  signatureMinConfidence?: number;
  sealMinConfidence?: number;
  /**
   * Left out, the setting decides, and anything but '0' means yes. Weak signatures also need a
   * setting of their own.
   */
  includeReviewBands?: boolean;
  sealReviewMinConfidence?: number;
  signatureReviewMinConfidence?: number;
}

type Limits = ReturnType<typeof limitsOf>;

/**
 * An option goes before its setting, and the setting before the default. No review limit may lie
 * above the sure one: with seals sure from 0.55, the review limit of 0.6 comes down to 0.55 as
 * well. The limit for slices is also held to that for review.
 */
function limitsOf(options: MarkOptions) {
  const seal = options.sealMinConfidence ?? readFractionSetting('MORVEK_SEAL_MODEL_THRESHOLD', 0.7);
  const signature =
    options.signatureMinConfidence ?? readFractionSetting('MORVEK_SIGNATURE_MODEL_THRESHOLD', 0.7);
  const sealReview = options.sealReviewMinConfidence ?? readFractionSetting('MORVEK_SEAL_REVIEW_MIN', 0.6);
  const signatureReview =
    options.signatureReviewMinConfidence ?? readFractionSetting('MORVEK_SIG_REVIEW_MIN', 0.5);
  return {
    seal,
    signature,
    sealReview: Math.min(sealReview, seal),
    straddle: Math.min(readFractionSetting('MORVEK_STRADDLE_REVIEW_MIN', 0.5), sealReview, seal),
    signatureReview: Math.min(signatureReview, signature),
    sealAreaShare: readFractionSetting('MORVEK_SEAL_MAX_AREA_RATIO', 0.25),
  };
}

/**
 * A softmax over all classes of a query, of which only the wanted ones are looked at. One query
 * can give a box for each wanted class that is probable enough.
 */
function decodeClasses(
  inference: Inference,
  wanted: readonly number[],
  minProbability: number,
  paddingRatio: number,
): (ScoredBox & { cls: number })[] {
  const detections: (ScoredBox & { cls: number })[] = [];
  for (const { scores, box: bare } of inference.queries) {
    // With the highest score taken off, no exponent is above 0, so large scores can't overflow to
    // Infinity and end as NaN. Scores of 2 and 0 become weights 1 and 0.135, and the first class
    // gets 0.88.
    const highest = Math.max(...scores);
    const weights = scores.map((score) => Math.exp(score - highest));
    const sum = weights.reduce((total, weight) => total + weight, 0);
    for (const cls of wanted) {
      const confidence = weights[cls] / sum;
      // The negation also drops NaN, which a class without a score would give.
      if (!(confidence >= minProbability)) continue;
      const box = paddedBox(bare, paddingRatio, inference);
      if (box) detections.push({ cls, confidence, ...box });
    }
  }
  return detections;
}

/**
 * Bright enough, and ahead of both other channels: 220, 30, 30 leads by 190 where 18 is needed.
 */
const isStrictRed: ColourTest = (r, g, b) => r >= 170 && r - Math.max(g, b) >= 18;
const isStrictBlue: ColourTest = (r, g, b) => b >= 140 && b - Math.max(r, g) >= 18;
const isSealColoured: ColourTest = (r, g, b) =>
  isLooseInk(r, g, b) || isStrictRed(r, g, b) || isStrictBlue(r, g, b);
/**
 * Coloured ink is left out even when it is dark: 200, 60, 60 has a brightness of about 102, under
 * 110, but counts as red.
 */
const isDark: ColourTest = (r, g, b) => 0.299 * r + 0.587 * g + 0.114 * b < 110 && !isSealColoured(r, g, b);

function measureBoxInk(image: RgbImage, box: Rect) {
  return {
    colorRatio: shareOfPixels(image, box, isSealColoured),
    darkRatio: shareOfPixels(image, box, isDark),
    strictRedRatio: shareOfPixels(image, box, isStrictRed),
    atEdge: isEdgeBox(box, image.width),
    narrowWidth: box.width <= 0.12 * image.width,
  };
}

/**
 * There are two ways in: enough confidence with 5% of coloured pixels, or less confidence for a
 * narrow slice at the edge.
 */
function acceptSealReviewBand(
  ink: ReturnType<typeof measureBoxInk>,
  probability: number,
  limits: Limits,
): boolean {
  const { colorRatio } = ink;
  if (probability >= limits.sealReview && colorRatio >= 0.05) return true;
  // Of a seal that was stamped across the edges of many pages, each shows a thin slice.
  const isSlice = ink.atEdge && ink.narrowWidth && colorRatio >= 0.015 && colorRatio < 0.9;
  // Strict red is asked for here, so a purely blue slice has to reach the higher review limit.
  return probability >= limits.straddle && isSlice && ink.strictRedRatio >= 0.02;
}

const toFourPlaces = (share: number) => Math.round(share * 1e4) / 1e4;

/** @param inkPlane Asked only when there is a weak box to measure. */
export async function decodeMarks(
  inference: Inference,
  inkPlane: () => Promise<RgbImage | undefined>,
  options: MarkOptions = {},
  signatureClass = 0,
): Promise<DetectedMarks> {
  // Both decodeBoxes and the check for lookalikes below get the pixels through this one wrapper.
  const pixels = lazily(inkPlane);
  const {
    signatures,
    seals,
    sealsReview = [],
    signaturesReview = [],
  } = await decodeBoxes(inference, pixels, options, signatureClass);
  const found = [signatures, seals, sealsReview, signaturesReview].flat();
  // Doubtful means under 0.9, so boxes above the default sure limit of 0.7 are checked too.
  const image = found.some(isDoubtful) ? await pixels() : undefined;
  // Without pixels nothing can be judged, and every box stays.
  const among = <Box extends ScoredBox>(boxes: Box[], isLike: typeof isLikeSeal) =>
    boxes.filter((box) => !image || isLike(image, box));
  return {
    signatures: among(signatures, isLikeSignature),
    seals: among(seals, isLikeSeal),
    sealsReview: among(sealsReview, isLikeSeal),
    signaturesReview: among(signaturesReview, isLikeSignature),
  };
}

/**
 * Decodes twice: at the sure limits, then at the lower ones for what is left over. The weak boxes
 * have to show their ink in the pixels before they are offered.
 */
async function decodeBoxes(
  inference: Inference,
  inkPlane: () => Promise<RgbImage | undefined>,
  options: MarkOptions,
  signatureClass: number,
): Promise<DetectedMarks> {
  const { paddingRatio = 0.05, nmsIoU = 0.5 } = options;
  const limits = limitsOf(options);
  // Both kinds of seal go through one nms call together.
  const found = (classes: number[], least: number) =>
    nms(decodeClasses(inference, classes, least, paddingRatio), nmsIoU);
  const signaturesFrom = (least: number): SignatureBox[] =>
    found([signatureClass], least).map(({ cls: _cls, ...box }) => box);
  // The area is that of the padded box, checked after nms. By default a page of 1000 by 1000
  // allows 250000 pixels.
  const sealsFrom = (least: number): SealBox[] =>
    found([NAME_SEAL, SEAL], least)
      .filter((box) => areaOf(box) <= inference.width * inference.height * limits.sealAreaShare)
      .map(({ cls, ...box }) => ({ subclass: cls === NAME_SEAL ? 'name_seal' : 'seal', ...box }));
  // The second decoding finds the sure boxes again. The limit removes these, and the overlap test
  // removes weaker boxes on the same mark.
  const isWeakBeside = (sure: readonly ScoredBox[], limit: number) => (box: ScoredBox) =>
    box.confidence < limit &&
    Math.min(box.width, box.height) >= MIN_REVIEW_SIDE &&
    sure.every((other) => intersectionOverUnion(box, other) < nmsIoU);

  const signatures = signaturesFrom(limits.signature);
  const seals = sealsFrom(limits.seal);
  const sureOnly = { signatures, seals, sealsReview: [], signaturesReview: [] };
  if (!(options.includeReviewBands ?? environment.MORVEK_SEAL_REVIEW_BAND !== '0')) return sureOnly;

  // The limit for slices is the lowest for seals, so this gathers both review bands;
  // acceptSealReviewBand tells them apart by ink.
  const weakSeals = sealsFrom(limits.straddle).filter(isWeakBeside(seals, limits.seal));
  const weakSignatures =
    environment.MORVEK_SIGNATURE_REVIEW_BAND === '1'
      ? signaturesFrom(limits.signatureReview).filter(isWeakBeside(signatures, limits.signature))
      : [];
  // Pixels are asked for only when a weak box needs measuring.
  const image = weakSeals.length + weakSignatures.length > 0 ? await inkPlane() : undefined;
  // Unmeasured boxes are not offered, so without pixels only the sure ones remain.
  if (!image) return sureOnly;

  const sealsReview = weakSeals.flatMap((box): SealReviewBox[] => {
    const ink = measureBoxInk(image, box);
    if (!acceptSealReviewBand(ink, box.confidence, limits)) return [];
    // Rounded after the decision, which uses the exact shares.
    const [colorRatio, darkRatio] = [ink.colorRatio, ink.darkRatio].map(toFourPlaces);
    return [{ ...box, atEdge: ink.atEdge, colorRatio, darkRatio }];
  });
  const signaturesReview = weakSignatures.flatMap((box) => {
    const darkRatio = shareOfPixels(image, box, isDark);
    // A box of 60 by 60 needs at least 108 dark pixels.
    return darkRatio >= 0.03 ? [{ ...box, darkRatio: toFourPlaces(darkRatio) }] : [];
  });
  return {
    signatures,
    seals,
    sealsReview: nmsByMinArea(sealsReview),
    signaturesReview: nmsByMinArea(signaturesReview),
  };
}
