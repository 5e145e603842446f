// All pages of a file with a very large picture are drawn in a process of their own: there the memory that it takes is no
// danger to the application. It costs time, since every page comes back as a PNG, so other files are drawn here.
import type { SKRSContext2D } from '@napi-rs/canvas';
import { getCanvasModule } from '#main/base/pictures/native-canvas.ts';
import type { Size } from '#shared/geometry/boxes.ts';
import { findRepeatedWatermarks } from '../render/page-images.ts';
import { PdfRenderClient } from '../render/pdf-render-client.ts';

const POINTS_PER_INCH = 72;

export interface HeavyPages {
  /** @param turn Degrees clockwise, in addition to the page's own rotation. */
  draw(pageNumber: number, context: SKRSContext2D, size: Size, scale: number, turn: number): Promise<void>;
  dispose(): void;
}

export async function openHeavyPages(
  bytes: Uint8Array,
  {
    removeSourceWatermarks = false,
    cancelSignal,
  }: { removeSourceWatermarks?: boolean; cancelSignal?: AbortSignal },
): Promise<HeavyPages> {
  const client = new PdfRenderClient(cancelSignal);
  try {
    const pageCount = await client.request({ method: 'open', buffer: bytes });
    const watermarkHints = removeSourceWatermarks ? await findRepeatedWatermarks(client, pageCount) : [];
    return {
      async draw(pageNumber, context, { width, height }, scale, turn) {
        if (removeSourceWatermarks) await client.request({ method: 'analyze', pageNumber, watermarkHints });
        const dpi = scale * POINTS_PER_INCH;
        const { buffer } = await client.request({
          method: 'render',
          pageNumber,
          dpi,
          omitWatermarks: removeSourceWatermarks,
        });
        const picture = await getCanvasModule().loadImage(buffer);
        const [across, down] = turn % 180 === 0 ? [width, height] : [height, width];
        context.save();
        context.translate(width / 2, height / 2);
        context.rotate((turn * Math.PI) / 180);
        context.drawImage(picture, -across / 2, -down / 2, across, down);
        context.restore();
      },
      dispose: () => client.dispose(),
    };
  } catch (error) {
    client.dispose();
    throw error;
  }
}
