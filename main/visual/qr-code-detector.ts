// Where QR codes, bar codes and their like stand in an image. What they say never leaves this file.
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { lazily } from '#main/base/lazily.ts';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { areaOf, boundsOfPoints, holdsCentre, intersectionArea } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { barsThrough, findCodeAreas } from './code-areas.ts';
import { openOnWhite } from './pixels.ts';
import { imageMarkMatch } from './visual-matches.ts';

type Reader = typeof import('zxing-wasm/reader');
type ReaderOptions = Parameters<Reader['readBarcodes']>[1];
type ReaderFormats = NonNullable<ReaderOptions>['formats'];
type Corner = { x: number; y: number };
type SymbolPosition = Partial<Record<'topLeft' | 'topRight' | 'bottomRight' | 'bottomLeft', Corner>>;

export interface QrCodeBox extends Rect {
  format: 'QRCode' | 'Barcode';
  confidenceTier: 'high';
  /** Its content was read: whatever stands around it, it is a code. */
  isRead?: boolean;
}

type Picture = Size & { data: Uint8ClampedArray };
const MARGIN = 1;

const findReader = lazily((): { reader: Reader; codePath: string } | undefined => {
  try {
    const require = createRequire(import.meta.url);
    const codePath = require.resolve('zxing-wasm/reader/zxing_reader.wasm');
    return { reader: require('zxing-wasm/reader') as Reader, codePath };
  } catch {
    return undefined;
  }
});

const startReader = lazily(async (): Promise<Reader> => {
  const found = findReader();
  if (!found) throw new Error('二维码检测运行时不可用');
  // Left to itself the reader would fetch its compiled half from the network.
  const wasmBinary = new Uint8Array(await readFile(found.codePath)).buffer;
  await found.reader.prepareZXingModule({ overrides: { wasmBinary }, fireImmediately: true });
  return found.reader;
});

export function getQrReaderVersion(): string {
  return findReader()?.reader.ZXING_WASM_VERSION || 'unavailable';
}

export function qrBoxOf({
  topLeft,
  topRight,
  bottomRight,
  bottomLeft,
}: SymbolPosition): QrCodeBox | undefined {
  const corners = [topLeft, topRight, bottomRight, bottomLeft];
  if (
    !corners.every((corner): corner is Corner => Number.isFinite(corner?.x) && Number.isFinite(corner?.y))
  ) {
    return undefined;
  }
  const bounds = boundsOfPoints(corners.map(({ x, y }) => [x, y]));
  const x = Math.max(0, Math.floor(bounds.x - MARGIN));
  const y = Math.max(0, Math.floor(bounds.y - MARGIN));
  return {
    format: 'QRCode',
    x,
    y,
    width: Math.ceil(bounds.x + Math.max(1, bounds.width) + MARGIN) - x,
    height: Math.ceil(bounds.y + Math.max(1, bounds.height) + MARGIN) - y,
    confidenceTier: 'high',
  };
}

function withMargin({ x, y, width, height }: Rect, margin = MARGIN): Rect {
  const [left, top] = [Math.max(0, x - margin), Math.max(0, y - margin)];
  return { x: left, y: top, width: x + width + margin - left, height: y + height + margin - top };
}

/** A photo's paper is grey. */
const DARKEST_PAPER = 110;

/** In green light coloured codes are dark too. Most of a page is paper, and becomes white. */
function greyOf(pixels: Uint8ClampedArray): Uint8Array {
  const grey = new Uint8Array(pixels.length / 4);
  const counts = new Uint32Array(256);
  for (let at = 0, green = 1; at < grey.length; at++, green += 4) counts[pixels[green]] += 1;
  let paper = 0;
  for (let below = counts[0]; below < grey.length / 2; below += counts[paper]) paper += 1;
  const scale = 255 / Math.max(DARKEST_PAPER, paper);
  const shades = Uint8ClampedArray.from(counts, (_, shade) => shade * scale);
  for (let at = 0, green = 1; at < grey.length; at++, green += 4) grey[at] = shades[pixels[green]];
  return grey;
}

/** What the reader sees it needn't be able to read. Only characters have the wrong form for what it takes them for. */
const isCode = ({ isValid, error }: { isValid: boolean; error: string }) =>
  isValid || !error.startsWith('FormatError');

const formatOf = (symbology: string) => (symbology === 'QRCode' ? 'QRCode' : 'Barcode');

/** The grain of the desk beside a sheet: it runs out of the photo on three sides, where a code has white around it. */
function isGround({ x, y, width, height }: Rect, picture: Size): boolean {
  const isBeside = (from: number, length: number, whole: number) =>
    length < whole / 4 && (from <= MARGIN || from + length >= whole - MARGIN);
  const fills = (length: number, whole: number) => length >= whole - 2 * MARGIN;
  return (
    (fills(width, picture.width) && isBeside(y, height, picture.height)) ||
    (fills(height, picture.height) && isBeside(x, width, picture.width))
  );
}

const QUIET_ZONE = 8;
const LARGEST_LOOK = 800;
/** A code that touches a frame lacks the white around it, and is harder to read. */
const LARGEST_LOOK_AT_FRAMES = 1200;
/**
 * The reader misses small codes unless they are enlarged, some at one size and some at another. Much enlarged, characters
 * look like the codes that have no rings in their corners.
 */
const LOOKS: readonly { enlargement: number; formats: ReaderFormats; largest: number }[] = [
  { enlargement: 2, formats: ['AllMatrix'], largest: Number.POSITIVE_INFINITY },
  { enlargement: 3, formats: ['QRCode'], largest: 200 },
  { enlargement: 5, formats: ['QRCode'], largest: 200 },
];
/** A pattern has hundreds of places that look like codes. */
const MOST_TO_ENLARGE = 60;

async function closerLook(
  rgba: Buffer,
  size: Size,
  area: Rect,
  { enlargement, largestLook }: { enlargement: number; largestLook: number },
): Promise<Picture> {
  const { x: left, y: top, width, height } = withMargin(area, QUIET_ZONE);
  const part = {
    left,
    top,
    width: Math.min(width, size.width - left),
    height: Math.min(height, size.height - top),
  };
  const scale = Math.min(enlargement, largestLook / Math.max(part.width, part.height));
  const { data, info } = await imageLibrary(rgba, { raw: { ...size, channels: 4 } })
    .extract(part)
    .resize({ width: Math.ceil(scale * part.width), kernel: 'cubic' })
    .raw()
    .toBuffer({ resolveWithObject: true });
  return { data: new Uint8ClampedArray(data), width: info.width, height: info.height };
}

export class QrCodeDetector {
  isAvailable(): boolean {
    return typeof findReader()?.reader.readBarcodes === 'function';
  }

  /** All codes, unless a caller outside the application wants only some. */
  async detect(
    image: Uint8Array,
    { maxNumberOfSymbols }: { maxNumberOfSymbols?: number } = {},
  ): Promise<QrCodeBox[]> {
    if (image.length === 0) return [];
    const reader = await startReader();
    const opened = await openOnWhite(image);
    const { data, info } = await opened.ensureAlpha().raw().toBuffer({ resolveWithObject: true });
    if (info.channels !== 4) throw new Error(`二维码检测不支持的图像通道数：${info.channels}`);
    const { width, height } = info;
    const pixels = new Uint8ClampedArray(data.buffer, data.byteOffset, data.length);
    const read = async (picture: Picture, options: ReaderOptions) =>
      await reader.readBarcodes(picture as Parameters<Reader['readBarcodes']>[0], {
        tryHarder: true,
        ...options,
      });
    // The areas below show no matrix code of large modules: each of them fills whole cells, like a blot.
    const symbols = await read(
      { data: pixels, width, height },
      { formats: ['AllMatrix', 'PDF417', 'AllLinear'] },
    );
    const boxesOf = (isLinear: boolean) =>
      symbols.flatMap(({ position, symbology, lineCount }): QrCodeBox[] => {
        const box = lineCount > 0 === isLinear && qrBoxOf(position);
        return box ? [{ ...box, format: formatOf(symbology), isRead: true }] : [];
      });
    const found = boxesOf(false);

    const grey = { data: greyOf(pixels), width, height };
    const areas = findCodeAreas(grey);
    const isNew = (area: Rect) => !found.some((box) => intersectionArea(box, area) > 0.5 * areaOf(area));
    const add = (area: Rect, format: QrCodeBox['format'], { isRead = false } = {}) =>
      found.push({ ...withMargin(area), format, confidenceTier: 'high', isRead });
    // Several parts of one code may each have led to the whole.
    const bars = areas.bars.filter((area) => !isGround(area, { width, height }));
    // Not as high as their bars.
    const readLines = boxesOf(true);
    for (const area of bars)
      if (isNew(area)) add(area, 'Barcode', { isRead: readLines.some((line) => holdsCentre(area, line)) });
    for (const line of readLines.filter(isNew)) {
      const area = barsThrough(grey, line);
      if (area && !isGround(area, { width, height })) add(area, 'Barcode', { isRead: true });
    }
    for (const area of areas.squares) if (isNew(area)) add(area, 'QRCode');
    const lookCloser = async (
      list: readonly Rect[],
      isWorthIt: (area: Rect) => boolean,
      largestLook: number,
    ) => {
      const looks = list.length > MOST_TO_ENLARGE ? LOOKS.slice(0, 1) : LOOKS;
      for (const area of list.filter(isWorthIt)) {
        for (const { enlargement, formats, largest } of looks) {
          if (Math.max(area.width, area.height) > largest) break;
          const closer = await closerLook(data, { width, height }, area, { enlargement, largestLook });
          const code = (await read(closer, { formats, returnErrors: true })).find(isCode);
          if (!code) continue;
          add(area, formatOf(code.symbology), { isRead: code.isValid });
          break;
        }
      }
    };
    await lookCloser(areas.candidates, isNew, LARGEST_LOOK);
    // A photo with a code in its corner is no code.
    const holdsNone = (area: Rect) => !found.some((box) => holdsCentre(area, box));
    await lookCloser(areas.embedded, holdsNone, LARGEST_LOOK_AT_FRAMES);
    return found.slice(0, maxNumberOfSymbols);
  }

  toMatches(
    boxes: readonly QrCodeBox[],
    pageNumber: number,
    imageWidth: number,
    imageHeight: number,
  ): PIIMatch[] {
    const meta = { method: 'zxing_wasm', pageNumber, imageWidth, imageHeight };
    return boxes.map(({ format, confidenceTier, ...box }) => ({
      ...imageMarkMatch('qr_code', { ...box, confidence: 0.99 }, { ...meta, format, confidenceTier }),
      ...(format === 'Barcode' && { original: '条码' }),
    }));
  }
}
