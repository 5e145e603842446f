import { posix } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { localName } from '#main/base/xml/xml-reader.ts';
import { relationshipId, type XmlElement } from '#main/base/xml/xml-tree.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import { MAX_SHEET_COLUMNS, MAX_SHEET_ROWS } from '#shared/tables/table-limits.ts';
import type { TableBook, TableImage, TableSheet } from '#shared/tables/workbook.ts';
import { inMebibytes, TABLE_STREAM_LIMITS, tableLimit } from '../table-limits.ts';
import { isStreamed, type PackageParts } from '../table-source.ts';
import { child, children, ofKind, ownText, readPackageXml, readPartRelationships } from './package-parts.ts';
import { widenSheet } from './sheet-parser.ts';

const ANCHORS = ['twoCellAnchor', 'oneCellAnchor', 'absoluteAnchor'];
const MEDIA_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
};
const EMU_PER_PIXEL = 9525;
const MAX_PREVIEW_BYTES = 8 * 1024 ** 2;
export const MAX_PICTURE_ROWS = 500;
export const MAX_PICTURE_COLUMNS = 100;

/** In document order, also those inside alternative content. A picture's id holds its place in this list. */
export function drawingAnchors(parent: XmlElement): XmlElement[] {
  return children(parent).flatMap((element) =>
    ANCHORS.includes(localName(element.name)) ? [element] : drawingAnchors(element),
  );
}

export function pictureId(sheetId: string, drawingPath: string, anchorIndex: number): string {
  return `${sheetId}:${drawingPath}:${anchorIndex}`;
}

export async function readPictures(parts: PackageParts, book: TableBook, sheet: TableSheet): Promise<void> {
  for (const { target: drawingPath } of ofKind(await readPartRelationships(parts, sheet.path), 'drawing')) {
    const { root } = await readPackageXml(parts, drawingPath);
    const media = new Map(
      ofKind(await readPartRelationships(parts, drawingPath), 'image').map(({ id, target }) => [id, target]),
    );
    for (const [index, anchor] of drawingAnchors(root).entries()) {
      const blip = child(anchor, 'pic', 'blipFill', 'blip');
      const embedId = (blip && relationshipId(blip, 'embed')) ?? '';
      const mediaPath = media.get(embedId);
      const range = anchoredRange(anchor, sheet);
      if (!mediaPath || !range) {
        book.warnings.push(`${sheet.name} 含无法按单元格定位的绘图对象，未支持人工替换。`);
        continue;
      }
      const supported =
        parts.entries.has(mediaPath) &&
        mediaType(mediaPath) !== undefined &&
        range.r2 - range.r1 < MAX_PICTURE_ROWS &&
        range.c2 - range.c1 < MAX_PICTURE_COLUMNS;
      if (!supported) book.warnings.push(`${sheet.name} 有图片格式或范围超出当前支持，不能处理该图片。`);
      const id = pictureId(sheet.id, drawingPath, index);
      sheet.images.push({
        id,
        sheetId: sheet.id,
        range,
        mediaPath,
        drawingPath,
        relationshipId: embedId,
        supported,
      });
      widenSheet(sheet, range);
    }
    const { pictures } = TABLE_STREAM_LIMITS;
    if (isStreamed({ book }) && sheet.images.length > pictures) {
      tableLimit(`大表图片超过 ${pictures} 张，请拆分文件后审查`);
    }
  }
}

/** A picture that is too large for a preview can still be masked. */
export async function addPreviews(parts: PackageParts, book: TableBook): Promise<void> {
  const previews = new Map<string, string>();
  let total = 0;
  const wantsPreview = ({ supported, mediaPath }: TableImage) =>
    supported && (parts.entries.get(mediaPath)?.size ?? 0) < MAX_PREVIEW_BYTES;
  for (const image of book.sheets.flatMap(({ images }) => images).filter(wantsPreview)) {
    const { mediaPath } = image;
    image.dataUrl =
      previews.get(mediaPath) ??
      `data:${mediaType(mediaPath)};base64,${(await buffer(parts.entryStream(mediaPath))).toString('base64')}`;
    previews.set(mediaPath, image.dataUrl);
    total += image.dataUrl.length;
    if (isStreamed({ book }) && total > TABLE_STREAM_LIMITS.metadataBytes) {
      tableLimit(
        `图片预览合计超过 ${inMebibytes(TABLE_STREAM_LIMITS.metadataBytes)}，请拆分图片较多的工作簿`,
      );
    }
  }
}

function mediaType(path: string): string | undefined {
  return MEDIA_TYPES[posix.extname(path).toLowerCase()];
}

function anchoredRange(anchor: XmlElement, sheet: TableSheet): CellRange | undefined {
  const [from, to, extent] = ['from', 'to', 'ext'].map((local) => child(anchor, local));
  if (!from) return undefined;
  const numberIn = (corner: XmlElement, local: string) => Number(ownText(child(corner, local)));
  const span = (axis: 'row' | 'col', size: string, sizeOf: (index: number) => number, count: number) => {
    const first = numberIn(from, axis);
    if (to) return [first, Math.max(first, numberIn(to, axis) - (numberIn(to, `${axis}Off`) ? 0 : 1))];
    let rest = (Number(extent?.attributes[size] ?? 0) + numberIn(from, `${axis}Off`)) / EMU_PER_PIXEL;
    let last = first;
    for (rest -= sizeOf(last); rest > 0 && last >= 0 && last < count - 1; rest -= sizeOf(last)) last++;
    return [first, last];
  };
  const [r1, r2] = span('row', 'cy', (row) => sheet.rowHeights[row] ?? 32, MAX_SHEET_ROWS);
  const [c1, c2] = span('col', 'cx', (col) => sheet.colWidths[col] ?? 120, MAX_SHEET_COLUMNS);
  const isOnSheet =
    [r1, c1, r2, c2].every((bound) => Number.isInteger(bound) && bound >= 0) &&
    r2 < MAX_SHEET_ROWS &&
    c2 < MAX_SHEET_COLUMNS;
  return isOnSheet ? { r1, c1, r2, c2 } : undefined;
}
