import sharp from 'sharp';
import { expect, it } from 'vitest';
import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import type { ImagePipeline } from '#main/pipelines/pictures/image-pipeline.ts';
import type { DetectionTask } from './detection-run.ts';
import { detectImage, estimateImagePages } from './image.ts';

it('tells of a long screenshot how many pages are done', async () => {
  const image = { width: 1, height: 9000, channels: 3, background: 'white' } as const;
  const sent: DesensitizationProgressEvent[] = [];
  const detector: ImagePipeline = {
    processImage: async (_bytes, _ocr, _name, { onProgress } = {}) => {
      onProgress?.({ type: 'page', percent: 0 });
      onProgress?.({ type: 'page', percent: 50 });
      onProgress?.({ type: 'page', percent: 60, currentPage: 3.7, totalPages: 5.2 });
      return {} as never;
    },
  };
  await detectImage(
    {
      events: { progress: (event: DesensitizationProgressEvent) => sent.push(event) },
      request: {},
      fileName: 'a.png',
      bytes: await sharp({ create: image }).png().toBuffer(),
    } as unknown as DetectionTask,
    detector,
  );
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

it('counts a tall picture as the pages that were scrolled together', async () => {
  const create = { width: 1, channels: 3, background: 'white' } as const;
  const png = (height: number) =>
    sharp({ create: { ...create, height } })
      .png()
      .toBuffer();
  expect(await estimateImagePages(await png(9000))).toBe(4);
  expect(await estimateImagePages(await png(4000))).toBe(1);
  expect(await estimateImagePages(Buffer.from('no picture'))).toBe(1);
});
