// Where one occurrence of a text stands, so that a decision about it can be found again.

import {
  demand,
  demandBox,
  demandNumber,
  demandNumbers,
  demandPageBox,
  demandText,
  demandTexts,
  isList,
} from '../demand.ts';
import { fnv1a } from '../fnv-hash.ts';
import type { PlacedBox, Rect } from '../geometry/boxes.ts';
import { type Fields, isRecord } from '../unknown-values.ts';

interface TextContext {
  contextBefore: string;
  contextAfter: string;
  /** "fnv1a32:1a47e90b" for "abc". */
  textHash: string;
}

interface DocxAnchor extends TextContext {
  kind: 'docx';
  startOffset: number;
  endOffset: number;
  region?: string;
}

interface PdfAnchor {
  kind: 'pdf';
  pageNumber: number;
  bboxes: PlacedBox[];
  textStart?: number;
  textEnd?: number;
  textHash: string;
}

interface ImageAnchor {
  kind: 'image';
  bbox: Rect;
}

interface MarkdownAnchor extends TextContext {
  kind: 'markdown';
  sourceStart: number;
  sourceEnd: number;
  scanStart: number;
  scanEnd: number;
  region: string;
}

export type ReviewOccurrenceAnchorV1 = DocxAnchor | PdfAnchor | ImageAnchor;
export type ReviewOccurrenceAnchorV2 = ReviewOccurrenceAnchorV1 | MarkdownAnchor;

function checkDocxAnchor(anchor: Fields): void {
  demandNumbers(anchor, 'startOffset', 'endOffset');
  demandTexts(anchor, 'contextBefore', 'contextAfter', 'textHash');
}

export function validateOccurrenceAnchorV1(anchor: unknown): asserts anchor is ReviewOccurrenceAnchorV1 {
  demand(isRecord(anchor), 'ReviewOccurrenceAnchorV1 must be an object');
  if (anchor.kind === 'docx') {
    checkDocxAnchor(anchor);
  } else if (anchor.kind === 'pdf') {
    demandNumber(anchor, 'pageNumber');
    demandText(anchor, 'textHash');
    demand(isList(anchor.bboxes) && anchor.bboxes.length > 0, 'PDF anchors require at least one bbox');
    anchor.bboxes.forEach(demandPageBox);
  } else {
    demand(anchor.kind === 'image', 'ReviewOccurrenceAnchorV1.kind is invalid');
    demandBox(anchor.bbox);
  }
}

export function validateOccurrenceAnchorV2(anchor: unknown): asserts anchor is ReviewOccurrenceAnchorV2 {
  demand(isRecord(anchor), 'ReviewOccurrenceAnchorV2 must be an object');
  if (anchor.kind === 'markdown') {
    const [sourceStart, sourceEnd, scanStart, scanEnd] = demandNumbers(
      anchor,
      'sourceStart',
      'sourceEnd',
      'scanStart',
      'scanEnd',
    );
    demandTexts(anchor, 'region', 'contextBefore', 'contextAfter', 'textHash');
    demand(sourceStart >= 0 && sourceStart < sourceEnd, 'Markdown source anchor range is invalid');
    demand(scanStart >= 0 && scanStart < scanEnd, 'Markdown scan anchor range is invalid');
  } else if (anchor.kind === 'docx') {
    checkDocxAnchor(anchor);
  } else if (anchor.kind === 'pdf') {
    demandNumber(anchor, 'pageNumber');
    demand(isList(anchor.bboxes), 'PDF anchor bboxes are invalid');
    demandText(anchor, 'textHash');
  } else {
    demand(anchor.kind === 'image', 'ReviewOccurrenceAnchorV2.kind is invalid');
    demand(isRecord(anchor.bbox), 'Image anchor bbox is invalid');
  }
}

export function fnv1aTextHash(text: string): string {
  return `fnv1a32:${fnv1a(text).toString(16).padStart(8, '0')}`;
}
