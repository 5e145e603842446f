/*
 * Finds faces in an image and gives their boxes in pixels of the whole image. The image is cut
 * into slices, and each is scaled to the model's square and looked at in four turns. decodeFaces
 * brings every answer back to the turned slice, and detect then turns it upright and moves it down
 * to the slice's place. Overlapping finds are merged at the end. The opened model is shared by all
 * calls until dispose.
 */
import { dirname, join } from 'node:path';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { environment } from '#platform/environment.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boundsOfPoints, centreYOf, cornersOf } from '#shared/geometry/box-math.ts';
import type { Size } from '#shared/geometry/boxes.ts';
import { type Rotation, transformPointFromRotatedToOriginal } from '#shared/geometry/rotation.ts';
import { nms, type ScoredBox } from '../box-overlap.ts';
import { type RgbImage, rgbOf } from '../pixels.ts';
import { imageMarkMatch } from '../visual-matches.ts';
import { checkFaceModel, FACE_MODEL_FILE } from './face-model-check.ts';
import { sliceImage } from './slices.ts';
import {
  isModelRuntimePresent,
  type ModelOutputs,
  openVisualModel,
  packagedModelPath,
  paddedBox,
  type VisualModel,
} from './visual-model.ts';

/**
 * Used when the model declares no side of its own.
 */
const DEFAULT_SIDE = 640;
/**
 * Pixels of the square per cell: a side of 640 gives 80, 40 and 20 columns.
 */
const STRIDES = [8, 16, 32];
/** The model knows upright faces only, and an identity card is laid on the glass any way round. */
const TURNS: Rotation[] = [0, 90, 180, 270];
/** Four looks give four chances to err, so a turned one has to be surer. */
const MIN_TURNED_CONFIDENCE = 0.75;

export type FaceBox = ScoredBox;

/** Where an image lies in the model's square: scaled to fit, and centred. */
export interface Letterbox {
  side: number;
  image: Size;
  /**
   * Pixels of the square per pixel of the image, so going back to the image means dividing by it.
   */
  scale: number;
  scaled: Size;
  padX: number;
  padY: number;
}

export function letterboxOf(image: Size, side: number): Letterbox {
  const scale = side / Math.max(image.width, image.height);
  // A very thin image would round to nothing: 2000 by 1 at side 640 has a height of 0.32, which is
  // raised to 1.
  const width = Math.max(1, Math.round(image.width * scale));
  const height = Math.max(1, Math.round(image.height * scale));
  // An odd pixel left over goes to the right or the bottom.
  const [padX, padY] = [Math.floor((side - width) / 2), Math.floor((side - height) / 2)];
  return { side, image, scale, scaled: { width, height }, padX, padY };
}

/** Blue, green, red, each from 0 to 255, on black. */
function planesOf({ data, width, height }: RgbImage, { side, padX, padY }: Letterbox): Float32Array {
  // The three colours lie one after another, each a full square. The pixels must have the
  // letterbox's scaled size, or rows would run past their place; what they don't cover stays 0,
  // which is the black border.
  const area = side * side;
  const planes = new Float32Array(3 * area);
  for (let y = 0, from = 0; y < height; y++) {
    for (let to = (y + padY) * side + padX, end = to + width; to < end; to++, from += 3) {
      planes[to] = data[from + 2];
      planes[area + to] = data[from + 1];
      planes[2 * area + to] = data[from];
    }
  }
  return planes;
}

const asShare = (value: number) => Math.min(1, Math.max(0, value));

export function decodeFaces(
  outputs: ModelOutputs,
  { side, image, scale, padX, padY }: Letterbox,
  minConfidence: number,
  paddingRatio: number,
): FaceBox[] {
  const faces: FaceBox[] = [];
  for (const stride of STRIDES) {
    const [classes, objects, boxes] = ['cls', 'obj', 'bbox'].map((name) => outputs[`${name}_${stride}`]);
    // A stride with an incomplete answer is passed over, and the others still count.
    if (!classes || !objects || !boxes) continue;
    const columns = side / stride;
    for (let cell = 0; cell < columns * columns; cell++) {
      // The geometric mean needs both scores to be good: 1 and 0.36 give only 0.6.
      const confidence = Math.sqrt(asShare(classes[cell]) * asShare(objects[cell]));
      // Written as a negation so that NaN is dropped too; asShare lets it through.
      if (!(confidence >= minConfidence)) continue;
      // Sizes come as logarithms in strides: 0 means one stride wide, 32 pixels of the square at
      // stride 32.
      const width = (Math.exp(boxes[4 * cell + 2]) * stride) / scale;
      const height = (Math.exp(boxes[4 * cell + 3]) * stride) / scale;
      // The offset counts in strides from the cell's corner and gives the centre. The border has
      // to go before the division, because it is measured in the square, and half the width leads
      // to the left edge.
      const x = (((cell % columns) + boxes[4 * cell]) * stride - padX) / scale - width / 2;
      const y = ((Math.floor(cell / columns) + boxes[4 * cell + 1]) * stride - padY) / scale - height / 2;
      const box = paddedBox({ x, y, width, height }, paddingRatio, image);
      if (box) faces.push({ ...box, confidence });
    }
  }
  return faces;
}

export class FaceDetector {
  readonly modelPath: string;
  readonly metadataPath: string;
  /** A failure stays the answer until `dispose`. */
  #model?: Promise<VisualModel>;

  /**
   * An empty setting counts as unset here, which ?? would not do.
   */
  constructor(modelPath = environment.MORVEK_FACE_MODEL || packagedModelPath(FACE_MODEL_FILE)) {
    this.modelPath = modelPath;
    // The record is looked for beside the model, so a model kept elsewhere needs its own.
    this.metadataPath = join(dirname(modelPath), 'model_metadata.json');
  }

  /**
   * Reads and hashes the whole model file on each call, but doesn't open the model.
   */
  isAvailable(): boolean {
    try {
      checkFaceModel(this.modelPath, this.metadataPath);
      return isModelRuntimePresent();
    } catch {
      return false;
    }
  }

  init(): Promise<VisualModel> {
    // The promise is kept before it settles, so calls that come at the same time share one
    // opening.
    this.#model ??= this.#open();
    return this.#model;
  }

  async #open(): Promise<VisualModel> {
    if (!isModelRuntimePresent()) throw new Error('人脸检测运行时不可用，请重新安装应用');
    checkFaceModel(this.modelPath, this.metadataPath);
    return openVisualModel(this.modelPath, { cpuOnly: Boolean(environment.ONNX_FORCE_CPU) }).catch(
      (cause) => {
        throw new Error('人脸检测模型初始化失败', { cause });
      },
    );
  }

  dispose(): void {
    // A model that is still opening is released once it is open. Nobody waits for this, and
    // failures are swallowed.
    void this.#model?.then((model) => model.release()).catch(() => undefined);
    this.#model = undefined;
  }

  async detect(
    image: Uint8Array,
    { minConfidence = 0.6, paddingRatio = 0.05, nmsIoU = 0.3 } = {},
  ): Promise<FaceBox[]> {
    if (image.length === 0) return [];
    const model = await this.init();
    const faces: FaceBox[] = [];
    for (const slice of (await sliceImage(image)).slices) {
      const { width, height } = slice;
      const { side, scaled } = letterboxOf(slice, model.declaredSide ?? DEFAULT_SIDE);
      // Scaled once for each slice; the four turns start from the same raw pixels.
      const { data } = await rgbOf(slice.image.resize({ ...scaled, fit: 'fill' }));
      for (const turn of TURNS) {
        // A quarter turn swaps the sides, and the letterbox has to follow: a slice of 1280 by 640
        // lies with padY 160 upright and with padX 160 when turned.
        const letterbox = letterboxOf(turn % 180 === 0 ? slice : { width: height, height: width }, side);
        const pixels = await rgbOf(imageLibrary(data, { raw: { ...scaled, channels: 3 } }).rotate(turn));
        const outputs = await model.run(planesOf(pixels, letterbox), side);
        // A stricter demand of the caller holds for turned looks too: 0.6 becomes 0.75, but 0.8
        // stays.
        const least = turn === 0 ? minConfidence : Math.max(minConfidence, MIN_TURNED_CONFIDENCE);
        for (const face of decodeFaces(outputs, letterbox, least, paddingRatio)) {
          // Turning back changes which corner is the top left, so the box is built anew from all
          // four.
          const box = boundsOfPoints(
            cornersOf(face).map(([x, y]) => transformPointFromRotatedToOriginal(x, y, turn, width, height)),
          );
          // The centre is asked for in the slice's own rows, so slice.top is added only
          // afterwards. The box is spread last to replace the turned coordinates, while the
          // confidence stays.
          if (slice.owns(centreYOf(box))) faces.push({ ...face, ...box, y: box.y + slice.top });
        }
      }
    }
    // One face can be found in several turns, and those boxes lie over each other.
    return nms(faces, nmsIoU);
  }

  toMatches(
    boxes: readonly FaceBox[],
    pageNumber: number,
    imageWidth: number,
    imageHeight: number,
  ): PIIMatch[] {
    return boxes.map((box) =>
      imageMarkMatch('face', box, { method: 'yunet', pageNumber, imageWidth, imageHeight }),
    );
  }
}
