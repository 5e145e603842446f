import { Readable } from 'node:stream';
import { QAV_V2_LIMITS as LIMITS, type OcrSegmentPlan } from './layout.ts';

/** The pages in their order, a line of JSON each. `tooLarge` makes the error for a page that no reader would take. */
export function cutOcrSegments(
  pages: readonly { pageNumber: number }[],
  tooLarge: (pageNumber: number) => Error,
): OcrSegmentPlan[] {
  const segments: { lines: Buffer[]; bytes: number }[] = [];
  for (const page of pages) {
    const line = Buffer.from(`${JSON.stringify(page)}\n`);
    if (line.length > LIMITS.maxOcrPageBytes) throw tooLarge(page.pageNumber);
    const last = segments.at(-1);
    if (
      last &&
      last.lines.length < LIMITS.maxOcrSegmentPages &&
      last.bytes + line.length <= LIMITS.maxOcrSegmentBytes
    ) {
      last.lines.push(line);
      last.bytes += line.length;
    } else segments.push({ lines: [line], bytes: line.length });
  }
  return segments.map(({ lines, bytes }) => ({
    pageCount: lines.length,
    uncompressedBytes: bytes,
    open: () => Readable.from(lines),
  }));
}
