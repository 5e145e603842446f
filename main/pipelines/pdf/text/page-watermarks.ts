// A watermark that names somebody may be a picture on the page, of which only some marks can be read.
import type { OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import type { PdfRenderer } from '#main/pdf/render/pdf-render-client.ts';
import { withRepeatedMarks } from '#main/pipelines/pictures/reading/repeated-marks.ts';
import { findMarksByInk } from '#main/pipelines/pictures/reading/watermark-ink.ts';
import type { ReadMark } from '#main/pipelines/pictures/reading/watermark-names.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import type { Point } from '#shared/geometry/boxes.ts';
import { matchBoxes } from '#shared/geometry/mask-geometry.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { glyphBoxes } from '#shared/pdf/span-location.ts';
import { groupByPage, type PdfText } from './pdf-text.ts';
import { passOnCancellation, type TextPdfRun } from './text-pdf-run.ts';

const DPI = 150;

/** With the places of its names and numbers that weren't read. */
export async function coverWatermarks(
  run: TextPdfRun,
  { pages, index }: PdfText,
  matches: PIIMatch[],
): Promise<PIIMatch[]> {
  const byPage = groupByPage(matches);
  const added: PIIMatch[] = [];
  let client: PdfRenderer | undefined;
  const findByInk = async (page: PdfSourcePage, marks: readonly ReadMark[]): Promise<Point[]> => {
    if (!client) {
      client = run.createRenderClient(run.options.cancelSignal);
      await client.request({ method: 'open', buffer: run.bytes });
    }
    const { pageNumber, pageWidth } = page;
    const { buffer, width, height } = await client.request({
      method: 'render',
      pageNumber,
      dpi: DPI,
      mayShrink: true,
    });
    const scale = width / pageWidth;
    const scaled = ([x, y]: Point): Point => [x * scale, y * scale];
    const inPicture = marks.map(({ line, centre, read }) => ({
      line: { ...line, bbox: { ...line.bbox, polygon: line.bbox.polygon?.map(scaled) } },
      centre: scaled(centre),
      read,
    }));
    const found = await findMarksByInk(inPicture, { bytes: buffer, width, height }, 0);
    return found.map(([x, y]) => [x / scale, y / scale]);
  };
  try {
    for (const [at, page] of pages.entries()) {
      const own = byPage.get(page.pageNumber) ?? [];
      if (own.length === 0 || !page.textBlocks.some(({ qualitySource }) => qualitySource === 'ocr')) continue;
      const lines = page.textBlocks.flatMap((block) => lineOf(block, index.pageOffsets[at]) ?? []);
      const size = { width: page.pageWidth, height: page.pageHeight };
      const marked = await withRepeatedMarks(own, lines, size, (marks) => findByInk(page, marks));
      added.push(...marked.slice(own.length).map((match) => onPage(match, page.pageNumber)));
    }
  } catch (error) {
    // Those that were read are covered all the same.
    passOnCancellation(run, error);
  } finally {
    client?.dispose();
  }
  return [...matches, ...added];
}

function lineOf(block: PdfTextBlock, offset: number): OcrTextLine | undefined {
  const { text, x, y, width, height, textStart = -1, textEnd = -1 } = block;
  if (textStart < 0) return undefined;
  const charBoxes = block.sourceCharBoxes ?? glyphBoxes(block);
  const [first, last] = [charBoxes[0]?.bbox, charBoxes.at(-1)?.bbox];
  const polygon = first && last ? [first[0], last[1], last[2], first[3]] : cornersOf(block);
  const span: [number, number] = [offset + textStart, offset + textEnd];
  return {
    text,
    lineIndex: 0,
    bbox: { x, y, width, height, coordinateType: 'canvas', polygon },
    confidence: 1,
    charOffsets: span,
    charBoxes,
    normalizedText: text,
    normalizedCharOffsets: span,
    offsetMap: [],
  };
}

function onPage({ meta, ...match }: PIIMatch, pageNumber: number): PIIMatch {
  const boxes = matchBoxes({ ...match, meta }).map(({ x, y, width, height }) => ({ x, y, width, height }));
  const place = { pageNumber, bbox: boxes[0], ...(boxes.length > 1 && { bboxes: boxes }) };
  return { ...match, ...place, meta: { ...meta, ...place } };
}
