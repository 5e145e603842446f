// A Markdown document in a review file. Each finding is kept with its place in the source and in the scanned text.

import type {
  MarkdownReviewDraft,
  SerializedMarkdownEntity,
} from '#renderer/views/document-review/review-contract.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { exportModeFromDraft, modeSettingsOf } from '#renderer/workbench/documents/export-modes.ts';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import { fnv1aTextHash } from '#shared/workspace/anchors.ts';
import {
  markdownExtensionOf,
  type RecognitionProgress,
  type WorkspaceDocument,
} from '#shared/workspace/documents.ts';
import type { MarkdownReviewEntity, MarkdownReviewDraft as StoredDraft } from '#shared/workspace/drafts.ts';
import {
  CONTEXT_LENGTH,
  detectionEntity,
  restoredEntity,
  restoredSettings,
  storedEntity,
  storedHead,
  storedSettings,
} from './common.ts';
import { mapMarkdownEntityToScan, markdownRegionOf } from './markdown-places.ts';

type StoredMarkdownEntity = MarkdownReviewEntity & {
  confidence?: number;
  sourceExact?: boolean;
  contextBefore?: string;
  contextAfter?: string;
  amountFuzzMeta?: object;
};

interface MarkdownTexts {
  source: string;
  scanText: string;
  sidecar: MarkdownSourceSidecar;
}

function storedMarkdownEntity(entity: SerializedMarkdownEntity, { scanText, sidecar }: MarkdownTexts) {
  const { scanStart, scanEnd, sourceStart, sourceEnd, confidence, usePseudonym, customReplacement } = entity;
  return {
    ...storedEntity(entity),
    confidence,
    startOffset: scanStart,
    endOffset: scanEnd,
    sourceStart,
    sourceEnd,
    sourceExact: entity.meta.markdownSourceExact === true,
    usePseudonym,
    customReplacement,
    contextBefore: entity.contextBefore || scanText.slice(Math.max(0, scanStart - CONTEXT_LENGTH), scanStart),
    contextAfter: entity.contextAfter || scanText.slice(scanEnd, scanEnd + CONTEXT_LENGTH),
    textHash: entity.textHash || fnv1aTextHash(entity.text),
    region: markdownRegionOf(entity, sidecar),
  } satisfies StoredMarkdownEntity;
}

function restoredMarkdownEntity(
  stored: StoredMarkdownEntity,
  texts: MarkdownTexts,
): SerializedMarkdownEntity {
  const {
    sourceStart,
    sourceEnd,
    region,
    textHash,
    confidence = 1,
    contextBefore = '',
    contextAfter = '',
  } = stored;
  const { scanStart, scanEnd, sourceExact } = mapMarkdownEntityToScan(
    stored,
    texts.scanText,
    texts.sidecar,
    texts.source,
  );
  const entity = restoredEntity(stored);
  return {
    ...entity,
    startOffset: scanStart,
    endOffset: scanEnd,
    scanStart,
    scanEnd,
    sourceStart,
    sourceEnd,
    region,
    score: confidence,
    confidence,
    normalizedText: stored.normalizedText ?? stored.text,
    contextBefore,
    contextAfter,
    textHash,
    userAdded: stored.userAdded === true,
    usePseudonym: stored.usePseudonym,
    customReplacement: stored.customReplacement,
    meta: {
      ...stored.amountFuzzMeta,
      ...entity.meta,
      source: (stored.source as FindingSource | undefined) ?? 'markdown',
      coordinateSpace: 'markdown_source',
      markdownSourceStart: sourceStart,
      markdownSourceEnd: sourceEnd,
      markdownScanStart: scanStart,
      markdownScanEnd: scanEnd,
      markdownSourceExact: sourceExact,
      region,
      textHash,
    },
  };
}

export function buildMarkdownWorkspaceDocument(
  item: BatchItem,
  draft: MarkdownReviewDraft,
  recognitionProgress: RecognitionProgress,
): WorkspaceDocument {
  const { markdownSource: source, documentText: scanText, markdownSourceSidecar: sidecar } = item;
  const entities = sidecar
    ? draft.entities.map((entity) => storedMarkdownEntity(entity, { source, scanText, sidecar }))
    : [];
  const mode = exportModeFromDraft(draft);
  const { pseudonymTableName } = item;
  const { scrollTop, scrollLeft, searchText, firstVisibleLine } = draft.viewport;
  const review: StoredDraft = {
    schemaVersion: 2,
    kind: 'markdown',
    ...storedSettings(draft),
    exportMaskingMode: draft.exportMaskingMode,
    entities,
    blockerDecisions: draft.blockerDecisions,
    exportMode: mode,
    pseudonymTableName,
    viewport: { scrollTop, scrollLeft, searchText, firstVisibleLine },
  };
  const sourceExtension = markdownExtensionOf(item.file.name);
  return {
    ...storedHead(item),
    fileKind: 'markdown',
    sourceEntry: `documents/${item.id}/source${sourceExtension}`,
    detection: {
      documentText: item.documentText,
      entities: entities.map((entity) => {
        const { sourceStart, sourceEnd, region, contextBefore, contextAfter, textHash } = entity;
        const place = {
          sourceStart,
          sourceEnd,
          scanStart: entity.startOffset,
          scanEnd: entity.endOffset,
          region,
        };
        return detectionEntity(entity, entity.confidence, {
          kind: 'markdown',
          ...place,
          contextBefore,
          contextAfter,
          textHash,
        });
      }),
      bboxes: [],
      recognitionProgress,
      ...(sidecar && { markdownSourceSidecar: sidecar }),
    },
    review,
    exportState: {
      kind: 'markdown',
      mode,
      pseudonym: draft.enablePseudonymization,
      fullMask: mode === 'full_star',
      pseudonymTableName,
      sourceExtension,
    },
  };
}

export async function restoreMarkdownDocument(
  { detection, review }: WorkspaceDocument,
  readSource: () => Promise<Uint8Array>,
): Promise<Partial<BatchItem>> {
  const { markdownSourceSidecar: sidecar, documentText: scanText = '' } = detection;
  if (review.kind !== 'markdown') throw new Error('不支持的脱敏审查文件类型');
  // A document that was saved before it had been read starts from its detection.
  if (!sidecar) return {};
  const source = new TextDecoder('utf-8', { fatal: true }).decode(await readSource());
  const settings = { ...restoredSettings(review), exportMaskingMode: review.exportMaskingMode };
  const reviewDraft: MarkdownReviewDraft = {
    schemaVersion: 2,
    kind: 'markdown',
    ...settings,
    // Its mode in one word outranks the single switches.
    ...(exportModeFromDraft(settings) !== review.exportMode && modeSettingsOf(review.exportMode)),
    entities: review.entities.map((entity) => restoredMarkdownEntity(entity, { source, scanText, sidecar })),
    selectedEntityId: null,
    removeHeaderFooter: false,
    removeImages: false,
    removeComments: false,
    commentHandlingMode: 'keep',
    blockerDecisions: review.blockerDecisions,
    pseudonymTableName: review.pseudonymTableName,
    viewport: { ...review.viewport, zoom: 1 },
  };
  return { documentText: scanText, markdownSource: source, markdownSourceSidecar: sidecar, reviewDraft };
}
