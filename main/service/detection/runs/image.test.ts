import sharp from 'sharp';
import { expect, it } from 'vitest';
import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import type { ImageOptions } from '#main/pipelines/pipeline-services.ts';
import type { DetectionTask } from './detection-run.ts';
import { detectImage } from './image.ts';

it('tells of a long screenshot how many pages are done', async () => {
  const image = { width: 1, height: 9000, channels: 3, background: 'white' } as const;
  const sent: DesensitizationProgressEvent[] = [];
  await detectImage({
    engine: {
      processImage: async (_bytes: Buffer, _ocr: boolean, _name: string, { onProgress }: ImageOptions) => {
        onProgress?.({ type: 'page', percent: 0 });
        onProgress?.({ type: 'page', percent: 50 });
        onProgress?.({ type: 'page', percent: 60, currentPage: 3.7, totalPages: 5.2 });
        return {};
      },
    },
    events: { progress: (event: DesensitizationProgressEvent) => sent.push(event) },
    request: {},
    fileName: 'a.png',
    bytes: await sharp({ create: image }).png().toBuffer(),
  } as unknown as DetectionTask);
  expect(
    sent.map(({ currentPage, totalPages, etaSeconds }) => [currentPage, totalPages, etaSeconds]),
  ).toEqual([
    [0, 4, 40],
    [0, 4, 40],
    [2, 4, 40],
    [3, 5, 40],
    [undefined, undefined, undefined],
  ]);
});
