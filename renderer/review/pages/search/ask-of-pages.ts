import type { OcrPagesRequest } from '#bridge/contract/image-review.ts';
import type { OcrSource } from '../surface-contract.ts';

/** The recognised pages lie in the back end, and go there once more only when it no longer has them. */
export async function askOfPages<Answer extends { success: boolean }>(
  { fileName, ocrCacheKey, keptOcrPages = [] }: OcrSource,
  ask: (pages: OcrPagesRequest) => Promise<Answer> | undefined,
): Promise<Answer | undefined> {
  const answer = await ask({ fileName, ocrCacheKey });
  const isLost = answer?.success === false && keptOcrPages.length > 0;
  return isLost ? ask({ fileName, ocrCacheKey, keptPages: keptOcrPages }) : answer;
}
