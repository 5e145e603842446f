import { describe, expect, test } from 'vitest';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { anchorMatchesToMarkdownSource } from '#main/markdown/detection-mapping.ts';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import { hideEntityByType } from '#renderer/review/model/decisions/type-visibility.ts';
import { emptyOrgExemptionOverrides } from '#renderer/review/model/org-exemption.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { asRejected } from '#renderer/review/screen/review-state.ts';
import { manualPictureFinding } from '#renderer/views/document-review/docx-preview/manual-region.ts';
import { entitiesFrom } from '#renderer/views/document-review/findings/entity-list.ts';
import { serializeMarkdownEntity } from '#renderer/views/document-review/findings/markdown-entity.ts';
import {
  missedFinding,
  pictureSpotOf,
  spotAt,
} from '#renderer/views/document-review/findings/missed-findings.ts';
import {
  type BatchItem,
  createBatchItem,
  type ReviewableKind,
} from '#renderer/workbench/documents/batch-item.ts';
import { buildExportPlan } from '#renderer/workbench/export/plan/export-plan.ts';
import { buildRecognitionProgressRecord } from '#renderer/workbench/review-file/stored-progress.ts';
import { cloneJson } from '#shared/clone-json.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isHiddenByType } from '#shared/workspace/finding-origin.ts';
import { validateDocumentV2 } from '#shared/workspace/validate-document-v2.ts';
import { DOCUMENT_KINDS } from '../document-kinds.ts';

const COURT = '杭州市西湖区人民法院';
const COMPANY = '杭州云帆科技有限公司';
const TYPES: Record<string, string> = {
  张三: 'name_cn',
  [COMPANY]: 'org_name',
  '13800138000': 'phone',
  '128,000元': 'contract_amount',
  'zhang@example.com': 'email',
};
const REST = `向${COMPANY}借款128,000元，电话13800138000，邮箱 zhang@example.com 。此致${COURT}`;
const PICTURE = 'word/media/image1.png';

function detect(text: string): PIIMatch[] {
  return [...findPatternMatches(text, Object.keys(TYPES)).values()].flat().map(({ pattern, start, end }) => ({
    type: TYPES[pattern],
    original: pattern,
    masked: generateMaskedText(TYPES[pattern], pattern),
    position: { start, end },
    confidence: 0.9,
    meta: pattern === COMPANY ? { fullName: COMPANY, definedInDocument: true } : {},
  }));
}

const reviewedTextOf = (item: BatchItem) => DOCUMENT_KINDS[item.fileKind].export.reviewedText(item);

/** What a view does with a draft: takes it in, lets the user work, and hands it out again. */
function review(item: BatchItem, work = (entities: ReviewEntity[]) => entities): ReviewEntity[] {
  const draft = item.reviewDraft!;
  const entities = work(entitiesFrom(draft.entities, reviewedTextOf(item)));
  const serialized = () => entities.map((entity) => serializeMarkdownEntity(entity, draft, new Map()));
  item.reviewDraft = { ...draft, entities: item.fileKind === 'markdown' ? serialized() : entities };
  return entities;
}

function detected(kind: ReviewableKind, fields: Partial<BatchItem>, findings: PIIMatch[]): BatchItem {
  const [type] = DOCUMENT_KINDS[kind].extensions;
  const item = createBatchItem({ name: `借条${type}`, size: 1, type }, kind);
  Object.assign(item, fields, { detectStatus: 'ready' });
  const empty = DOCUMENT_KINDS[kind].emptyDraft(item, { profile: null, mode: 'default_star' });
  item.reviewDraft = DOCUMENT_KINDS[kind].withFindings(item, empty, findings, true);

  const document = reviewedTextOf(item);
  const start = document.text.indexOf(COURT);
  const court = missedFinding(
    'entity-manual-1',
    spotAt(document, { start, end: start + COURT.length })!,
    'org_name',
  );
  review(item, (entities) => [
    ...entities.map((entity) => {
      if (entity.type === 'phone') return asRejected(entity, '误报', true);
      return entity.type === 'email' ? hideEntityByType(entity, false) : entity;
    }),
    court,
  ]);
  return item;
}

function wordReview(): BatchItem {
  const documentText = `张三${REST}`;
  const line = { text: '王五代王五签收', bbox: [], confidence: 1 };
  const ocrImageInfos = [{ path: PICTURE, width: 100, height: 100, lines: [line] }];
  const item = detected('docx', { documentText, ocrImageInfos }, detect(documentText));
  const inPicture = { source: 'image_ocr', imagePath: PICTURE, imageIndex: 0, lineIndex: 0 } as const;
  const second = { ...inPicture, occurrence: 1, lineText: line.text, start: 200, end: 202 };
  const drawn = {
    ...{ imagePath: PICTURE, imageDomId: 'docx-img-0', imageDomIndex: 0, imageWidth: 100, imageHeight: 100 },
    bbox: { x: 10, y: 10, width: 20, height: 20 },
    displayRatioBbox: { x: 0.1, y: 0.1, width: 0.2, height: 0.2 },
  };
  const marker = { id: 'region-1', text: '手动遮盖区域001' };
  review(item, (entities) => [
    ...entities,
    missedFinding('entity-batch-img-1', pictureSpotOf(second, '王五'), 'name_cn'),
    manualPictureFinding(drawn, { kind: 'region', marker }, entities, documentText)!,
  ]);
  return item;
}

function markdownReview(): BatchItem {
  const markdownSource = `# 借条\r\n\r\n![照片](a.png)张**三**${REST}\r\n`;
  const parsed = new MarkdownInputAdapter().parse('借条.md', Buffer.from(markdownSource));
  const fields = { markdownSource, markdownSourceSidecar: parsed.sidecar, documentText: parsed.scanText };
  return detected('markdown', fields, anchorMatchesToMarkdownSource(parsed, detect(parsed.scanText)));
}

async function savedAndOpened(item: BatchItem): Promise<BatchItem> {
  const kind = DOCUMENT_KINDS[item.fileKind];
  const progress = buildRecognitionProgressRecord(item, '2026-01-01T08:00:00.000Z');
  const stored = cloneJson(kind.toStored(item, item.reviewDraft!, progress)!);
  validateDocumentV2(stored, new Set());
  const fields = await kind.fromStored(stored, async () => Buffer.from(item.markdownSource));
  return Object.assign(createBatchItem(item.file, item.fileKind), fields);
}

function outcomeOf(item: BatchItem) {
  const decisions = review(item).map((entity) => {
    const { reviewState, reviewDecisionScope, ocrLineIndex, ocrOccurrenceIndex, manualRegionOnly } =
      entity.meta;
    const place = [entity.startOffset, entity.endOffset, ocrLineIndex, ocrOccurrenceIndex, manualRegionOnly];
    return [entity.id, entity.text, reviewState?.status, reviewDecisionScope, isHiddenByType(entity), place];
  });
  // Courts stay readable, unless the user has marked one.
  const orgOverrides = { ...emptyOrgExemptionOverrides(), categoryOverrides: { judicial: true } };
  const { request } = buildExportPlan(item, DOCUMENT_KINDS[item.fileKind].export, {
    profile: null,
    orgOverrides,
  });
  return { decisions, ...request };
}

describe('a stored document', () => {
  test.each([
    ['Word', wordReview],
    ['Markdown', markdownReview],
  ])('of %s has the same decisions and the same export, however often it is saved', async (_, make) => {
    let item = make();
    const first = outcomeOf(item);
    expect(first.matches?.map(({ original }) => original)).toEqual(expect.arrayContaining(['张三', COURT]));
    for (let round = 0; round < 2; round++) {
      item = await savedAndOpened(item);
      expect(outcomeOf(item)).toEqual(first);
    }
  });
});
