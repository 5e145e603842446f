// Where QR codes stand in an image. What they say never leaves this file.
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { lazily } from '#main/base/lazily.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { openOnWhite } from './pixels.ts';
import { imageMarkMatch } from './visual-matches.ts';

type Reader = typeof import('zxing-wasm/reader');
type Corner = { x: number; y: number };
type SymbolPosition = Partial<Record<'topLeft' | 'topRight' | 'bottomRight' | 'bottomLeft', Corner>>;

export interface QrCodeBox extends Rect {
  confidenceTier: 'high';
}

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
    x,
    y,
    width: Math.ceil(bounds.x + Math.max(1, bounds.width) + MARGIN) - x,
    height: Math.ceil(bounds.y + Math.max(1, bounds.height) + MARGIN) - y,
    confidenceTier: 'high',
  };
}

export class QrCodeDetector {
  isAvailable(): boolean {
    return typeof findReader()?.reader.readBarcodes === 'function';
  }

  async detect(image: Uint8Array, { maxNumberOfSymbols = 16 } = {}): Promise<QrCodeBox[]> {
    if (image.length === 0) return [];
    const reader = await startReader();
    const opened = await openOnWhite(image);
    const { data, info } = await opened.ensureAlpha().raw().toBuffer({ resolveWithObject: true });
    if (info.channels !== 4) throw new Error(`二维码检测不支持的图像通道数：${info.channels}`);
    const pixels = new Uint8ClampedArray(data.buffer, data.byteOffset, data.length);
    const symbols = await reader.readBarcodes(
      { data: pixels, width: info.width, height: info.height } as Parameters<Reader['readBarcodes']>[0],
      { tryHarder: true, formats: ['QRCode'], maxNumberOfSymbols },
    );
    return symbols.flatMap(({ position }) => qrBoxOf(position) ?? []);
  }

  toMatches(
    boxes: readonly QrCodeBox[],
    pageNumber: number,
    imageWidth: number,
    imageHeight: number,
  ): PIIMatch[] {
    const meta = { method: 'zxing_wasm', format: 'QRCode', pageNumber, imageWidth, imageHeight };
    return boxes.map((box) =>
      imageMarkMatch(
        'qr_code',
        { ...box, confidence: 0.99 },
        { ...meta, confidenceTier: box.confidenceTier },
      ),
    );
  }
}
