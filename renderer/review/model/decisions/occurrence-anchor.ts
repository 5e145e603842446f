import { fnv1aBase36 } from '#shared/fnv-hash.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import type { ReviewOccurrenceAnchorV2 } from '#shared/workspace/anchors.ts';
import { normalizePattern } from '#shared/workspace/correction-patterns.ts';
import type { WorkspaceFileKind } from '#shared/workspace/documents.ts';

/** An entity of any kind of review, or a box on a picture. */
export interface Anchorable extends Partial<PageBox> {
  text?: string;
  original?: string;
  startOffset?: number;
  endOffset?: number;
  sourceStart?: number;
  sourceEnd?: number;
  region?: string;
  contextBefore?: string;
  contextAfter?: string;
  bbox?: PageBox;
  bboxes?: readonly PageBox[];
}

export function textHashOf(text: string): string {
  return fnv1aBase36(normalizePattern(text));
}

function boxOf({ x = 0, y = 0, width = 0, height = 0, shape }: Partial<PageBox>) {
  return { x, y, width, height, ...(shape !== undefined && { shape }) };
}

export function buildOccurrenceAnchor(kind: WorkspaceFileKind, entity: Anchorable): ReviewOccurrenceAnchorV2 {
  const textHash = textHashOf(entity.text || entity.original || '');
  const { startOffset = 0, endOffset = startOffset, region, contextBefore = '', contextAfter = '' } = entity;
  const context = { contextBefore, contextAfter, textHash };
  if (kind === 'docx') return { kind, startOffset, endOffset, ...(region && { region }), ...context };
  if (kind === 'markdown') {
    const { sourceStart = startOffset, sourceEnd = endOffset } = entity;
    return {
      kind,
      sourceStart,
      sourceEnd,
      scanStart: startOffset,
      scanEnd: endOffset,
      region: region || 'text',
      ...context,
    };
  }
  if (kind === 'pdf') {
    const boxes: readonly Partial<PageBox>[] = entity.bboxes?.length ? entity.bboxes : [entity.bbox ?? {}];
    const pageNumber = entity.pageNumber ?? boxes[0].pageNumber ?? 1;
    const bboxes = boxes.map((box) => ({ ...boxOf(box), pageNumber: box.pageNumber ?? pageNumber }));
    return { kind, pageNumber, bboxes, textHash };
  }
  const picture = { kind: 'image', bbox: boxOf(entity), textHash } as const;
  return picture;
}
