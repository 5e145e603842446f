import { expect, test } from 'vitest';
import type { ProjectEntityRow } from '#renderer/project/pseudonyms/entity-rows.ts';
import { emptyOrgExemptionOverrides } from '#renderer/review/model/org-exemption.ts';
import { newPseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { type BatchItem, createBatchItem, type FindingsDraft } from '../documents/batch-item.ts';
import { defaultReviewDraft } from '../hosting/default-draft.ts';
import { projectPanelEntities } from './panel-entities.ts';

const AMOUNT = '4680000元';
const COURT = '上海市浦东新区人民法院';

function itemOf(name: string, text: string, type: string, changes: Partial<FindingsDraft> = {}): BatchItem {
  const item = createBatchItem({ name, path: name, size: 1, type: '.docx' }, 'docx');
  const entity: ReviewEntity = { id: name, type, text, startOffset: 0, endOffset: text.length, meta: {} };
  Object.assign(item, { detectStatus: 'ready', documentText: text });
  item.reviewDraft = {
    ...(defaultReviewDraft(item) as FindingsDraft),
    ...{ entities: [entity], enablePseudonymization: true, pseudonymStyle: 'custom' },
    ...changes,
  } as FindingsDraft;
  return item;
}

function rowOf(key: string, items: readonly BatchItem[]): ProjectEntityRow {
  const [baseType, normalized] = key.split(':');
  return {
    ...{ key, baseType, normalized, displayText: normalized, token: '【金额1】' },
    fileOccurrences: items.map(({ id, file }) => ({ fileId: id, fileName: file.name, occurrences: 1 })),
    ...{ totalOccurrences: items.length, mergedKeys: [], splits: [] },
  };
}

test('an amount says how each document writes it', () => {
  startPage();
  const key = `contract_amount:${AMOUNT}`;
  const entry = newPseudonymEntry(key, '【金额1】', 1);
  const code = itemOf('code', AMOUNT, 'contract_amount', { pseudonymEntries: [entry] });
  const range = itemOf('range', AMOUNT, 'contract_amount', {
    pseudonymStyle: 'selective',
    pseudonymEntries: [{ ...entry, action: 'amount_range' }],
  });
  const stars = itemOf('stars', AMOUNT, 'contract_amount', { enablePseudonymization: false });
  const reviewOf = (...items: BatchItem[]) => {
    const policy = { profile: null, orgExemptions: emptyOrgExemptionOverrides() };
    const [row] = projectPanelEntities([rowOf(key, items)], items, policy);
    return row.amountReview && [row.amountReview.text, row.amountReview.state];
  };
  expect(reviewOf(code)).toEqual(['【金额1】', 'pseudonym']);
  expect(reviewOf(range)).toEqual([expect.stringContaining('1,000,000'), 'amount_range']);
  expect(reviewOf(code, range, stars)).toEqual(['按文档设置', 'mixed']);
  // Nobody has chosen a way for it.
  expect(reviewOf(stars)).toBeUndefined();
});

test('an organisation is kept only when every document keeps it', () => {
  startPage();
  const asParty = itemOf('party', COURT, 'org_name');
  asParty.documentText = `被告：${COURT}`;
  const other = itemOf('other', COURT, 'org_name');
  const isKept = (items: BatchItem[], restored: string[] = []) => {
    const orgExemptions = { categoryOverrides: { judicial: true }, restoredNames: new Set(restored) };
    const [row] = projectPanelEntities([rowOf(`org_name:${COURT}`, items)], items, {
      profile: null,
      orgExemptions,
    });
    expect(row.orgExemption?.categoryLabel).toBe('司法机关');
    return row.orgExemption?.exempted;
  };
  expect(isKept([other])).toBe(true);
  expect(isKept([other, asParty])).toBe(false);
  expect(isKept([other], [COURT])).toBe(false);
  expect(isKept([])).toBe(false);
});
