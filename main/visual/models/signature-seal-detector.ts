// One model finds handwritten signatures, name seals and seals, all in one look at a page.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Sharp } from 'sharp';
import { getAppRoot, getResourcesPath } from '#main/base/paths.ts';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { environment } from '#platform/environment.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { bottomOf, centreYOf, intersectionArea, rightOf, scaleRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { decodeRgb, openOnWhite, type RgbImage, rgbOf } from '../pixels.ts';
import { imageMarkMatch, pixelsToPoints, sealMatch } from '../visual-matches.ts';
import { findLonePatches, viewOf } from './lone-marks.ts';
import {
  type DetectedMarks,
  decodeMarks,
  type Inference,
  type MarkOptions,
  type SealBox,
  type SealReviewBox,
  type SignatureBox,
} from './mark-decoding.ts';
import { sliceImage } from './slices.ts';
import {
  isModelRuntimePresent,
  openVisualModel,
  packagedModelPath,
  type VisualModel,
} from './visual-model.ts';

/**
 * The model's input is square, and planesOf reads exactly this many rows and columns, so pixels
 * must go through squeezed first.
 */
const SIDE = 640;
/**
 * By channel, in the order red, green, blue, for values already divided by 255. A red of 255
 * becomes (1 - 0.485) / 0.229, about 2.25.
 */
const MEANS = [0.485, 0.456, 0.406];
const DEVIATIONS = [0.229, 0.224, 0.225];

type OneKindOptions = Pick<MarkOptions, 'paddingRatio' | 'nmsIoU'> & { minConfidence?: number };

function findModel(): string {
  const packaged = packagedModelPath('rtdetr_signature.onnx');
  const inTraining = join(
    getAppRoot(),
    'training-data',
    'signature-detect-dev',
    'rtdetr_signature_v3s1.onnx',
  );
  // Where there is a resources path, the training folder is not searched. A path from the
  // environment wins without a check that it exists. If no candidate exists, the packaged path is
  // returned all the same, and isAvailable then answers false.
  const candidates = getResourcesPath() ? [packaged] : [packaged, inTraining];
  return environment.MORVEK_SIG_MODEL || (candidates.find((path) => existsSync(path)) ?? packaged);
}

function planesOf({ data }: RgbImage): Float32Array {
  const area = SIDE * SIDE;
  const planes = new Float32Array(3 * area);
  for (let channel = 0; channel < 3; channel++) {
    for (let pixel = 0; pixel < area; pixel++) {
      // From interleaved pixels to one plane after another: the green of pixel 2 is read at 7 and
      // written at area + 2.
      planes[channel * area + pixel] =
        (data[pixel * 3 + channel] / 255 - MEANS[channel]) / DEVIATIONS[channel];
    }
  }
  return planes;
}

type Queries = Inference['queries'];

/** @param area The part of the image that the pixels show. */
async function askModel(model: VisualModel, pixels: RgbImage, area: Rect): Promise<Queries> {
  const { logits, pred_boxes: boxes } = await model.run(planesOf(pixels), SIDE);
  if (!logits || !boxes) throw new Error('The model lacks an output');
  // Four numbers make a box, and the class count follows from the lengths: 300 boxes with 900
  // logits mean 3 classes. The lower limit of 1 avoids a division by zero when there are no boxes.
  const count = Math.floor(boxes.length / 4);
  const classes = Math.round(logits.length / Math.max(1, count));
  return Array.from({ length: count }, (_, query) => {
    const [centreX, centreY, across, down] = boxes.subarray(query * 4, query * 4 + 4);
    // The model gives centre and size as shares of its input. In an area 1000 wide, a centre of
    // 0.5 and a width of 0.2 become x = 400 and width 200, before the area's own offset is added.
    const shares = { x: centreX - across / 2, y: centreY - down / 2, width: across, height: down };
    const box = scaleRect(shares, area.width, area.height);
    const scores = [...logits.subarray(query * classes, (query + 1) * classes)];
    return { scores, box: { ...box, x: box.x + area.x, y: box.y + area.y } };
  });
}

/**
 * Filling ignores the aspect ratio. Boxes survive that because they are shares of each side,
 * scaled back by width and height separately.
 */
const squeezed = (image: Sharp): Promise<RgbImage> => rgbOf(image.resize(SIDE, SIDE, { fit: 'fill' }));

async function inferBoxes(
  model: VisualModel,
  image: Uint8Array,
): Promise<Inference & { lonePatches: Rect[] }> {
  const { width, height, slices } = await sliceImage(image);
  const queries: Queries = [];
  const lonePatches: Rect[] = [];
  for (const slice of slices) {
    const area = { x: 0, y: slice.top, width: slice.width, height: slice.height };
    // Slices overlap, so a box counts only where its slice owns the centre. Boxes are in page
    // pixels but ownership is measured from the top of the slice, hence the subtraction.
    const isOwn = (box: Rect) => slice.owns(centreYOf(box) - slice.top);
    const pixels = await squeezed(slice.image);
    queries.push(...(await askModel(model, pixels, area)).filter(({ box }) => isOwn(box)));
    lonePatches.push(...findLonePatches(pixels, area).filter(isOwn));
  }
  return { queries, width, height, lonePatches };
}

async function lookCloser(model: VisualModel, image: Uint8Array, patches: readonly Rect[]): Promise<Queries> {
  const sheet = await openOnWhite(image);
  const { width, height } = await sheet.metadata();
  const queries: Queries = [];
  for (const patch of patches) {
    const view = viewOf(patch);
    // A view may reach past the page, where nothing can be extracted. It is clipped here and the
    // lost margin is added again in white: a view starting at x = -50 is cut at 0 and gets 50
    // columns on its left.
    const [left, top] = [Math.max(0, view.x), Math.max(0, view.y)];
    const [right, bottom] = [Math.min(width, rightOf(view)), Math.min(height, bottomOf(view))];
    const part = sheet
      .clone()
      .extract({ left, top, width: right - left, height: bottom - top })
      // Held off its middle, a large signature doesn't convince the model.
      .extend({
        left: left - view.x,
        top: top - view.y,
        right: rightOf(view) - right,
        bottom: bottomOf(view) - bottom,
        background: 'white',
      });
    // Within one pipeline sharp resizes before it extends, whatever the order of the calls.
    // Writing the part out first makes the resize apply to the picture with its margins.
    const pixels = await squeezed(imageLibrary(await part.png().toBuffer()));
    // The unclipped view is the area, as the pixels show its margins too. Its offset, even a
    // negative one, brings the boxes back to page pixels.
    queries.push(...(await askModel(model, pixels, view)));
  }
  return queries;
}

const methodOf = (review: boolean) =>
  review ? { method: 'rtdetr_v3_review', suggestReview: true } : { method: 'rtdetr_v3' };

/**
 * Looks at a page up to twice: first in slices, then closely at patches of ink that no decoded
 * mark touches. The other detection methods narrow the result of detectDetailed, and the two match
 * methods turn boxes into findings without using the model.
 */
export class SignatureSealDetector {
  readonly modelPath: string;
  readonly #signatureClass: number;
  /**
   * The promise is kept, not the model, so calls that overlap share one load. A failed load is
   * kept as undefined and isn't tried again until dispose clears it.
   */
  #model?: Promise<VisualModel | undefined>;

  constructor(modelPath = findModel(), signatureClass = 0) {
    this.modelPath = modelPath;
    this.#signatureClass = signatureClass;
  }

  isAvailable(): boolean {
    return isModelRuntimePresent() && existsSync(this.modelPath);
  }

  async init(): Promise<boolean> {
    return (await this.#open()) !== undefined;
  }

  async #open(): Promise<VisualModel | undefined> {
    if (!this.isAvailable()) return undefined;
    this.#model ??= openVisualModel(this.modelPath).catch(() => undefined);
    return this.#model;
  }

  dispose(): void {
    // A model still loading is released once it has loaded. The field is cleared without waiting,
    // so a later call opens a new one.
    void this.#model?.then((model) => model?.release()).catch(() => undefined);
    this.#model = undefined;
  }

  async detectDetailed(image: Uint8Array, options: MarkOptions = {}): Promise<DetectedMarks> {
    // An empty image or an absent model gives an empty result without the degraded flag, unlike a
    // failed load or a failed run below.
    if (image.length === 0 || !this.isAvailable()) return { signatures: [], seals: [] };
    // A model that is there but doesn't load is degraded too: its silence must not pass for a clean page.
    const model = await this.#open();
    const inference = model && (await inferBoxes(model, image).catch(() => undefined));
    if (!inference) return { signatures: [], seals: [], modelDegraded: true };
    // Reads the queries when called, so the second call also sees those added after the closer
    // look.
    const decode = () =>
      decodeMarks(inference, () => this.computeInkPlane(image), options, this.#signatureClass);
    const marks = await decode();
    const known = [...marks.signatures, ...marks.seals];
    const unknown = inference.lonePatches.filter(
      (patch) => !known.some((mark) => intersectionArea(mark, patch) > 0),
    );
    if (unknown.length === 0) return marks;
    // If the closer look fails, the marks of the first look are still returned, but flagged as
    // degraded.
    const closer = await lookCloser(model, image, unknown).catch(() => undefined);
    if (!closer) return { ...marks, modelDegraded: true };
    // Old and new queries are decoded together from the start, so the final marks come from one
    // pass with the same options.
    inference.queries.push(...closer);
    return decode();
  }

  async detect(
    image: Uint8Array,
    { minConfidence, ...options }: OneKindOptions = {},
  ): Promise<SignatureBox[]> {
    // The degraded flag is lost here, as in detectSeals: an empty list may also mean that the
    // model failed. Callers who must tell these apart need detectDetailed.
    return (await this.detectDetailed(image, { ...options, signatureMinConfidence: minConfidence }))
      .signatures;
  }

  async detectSeals(
    image: Uint8Array,
    { minConfidence, ...options }: OneKindOptions = {},
  ): Promise<SealBox[]> {
    return (await this.detectDetailed(image, { ...options, sealMinConfidence: minConfidence })).seals;
  }

  computeInkPlane(image: Uint8Array): Promise<RgbImage | undefined> {
    // An image that can't be decoded gives undefined instead of a rejection.
    return decodeRgb(image).catch(() => undefined);
  }

  toMatches(
    boxes: readonly SignatureBox[],
    pageNumber: number,
    imageWidth: number,
    imageHeight: number,
    { review = false } = {},
  ): PIIMatch[] {
    const meta = { ...methodOf(review), pageNumber, imageWidth, imageHeight };
    // The ratio moves from the box to the details, and only when defined, so a ratio of 0 is kept.
    return boxes.map(({ darkRatio, ...box }) =>
      imageMarkMatch('signature', box, { ...meta, ...(darkRatio !== undefined && { darkRatio }) }),
    );
  }

  sealBoxesToMatches(
    boxes: readonly (SealBox | SealReviewBox)[],
    pageNumber: number,
    dpi: number,
    { review = false } = {},
  ): PIIMatch[] {
    return boxes.map((box) =>
      sealMatch(pixelsToPoints(box, dpi), pageNumber, Math.round(box.confidence * 100) / 100, {
        ...methodOf(review),
        ...('atEdge' in box && { atEdge: box.atEdge, colorRatio: box.colorRatio, darkRatio: box.darkRatio }),
        sealSubclass: box.subclass,
      }),
    );
  }
}
