import { expect, test } from 'vitest';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { moveFindings } from './moved-findings.ts';

test('findings follow the text of their pages through other line breaks', () => {
  const before = '原告张\n三起诉。\n\n歪页李四\n\n被告王 五答辩。';
  const text = '原告\n张三起诉。\n正页：李四到庭\n被告\n王五答辩。';
  const placed = (found: string): ReviewEntity => {
    const startOffset = before.indexOf(found);
    const fields = { id: found, type: 'name_cn', masked: '', meta: {} };
    return { ...fields, text: found, startOffset, endOffset: startOffset + found.length };
  };
  const document = { text, units: [{ text: '', pageNumber: 2, anchors: [{}] }] };
  const moved = moveFindings(
    ['张\n三', '李四', '王 五'].map(placed),
    before,
    document as unknown as CanonicalDocumentSidecar,
  );
  // The turned page has been read anew, and its findings with it.
  expect(moved.map(({ startOffset, endOffset }) => text.slice(startOffset, endOffset))).toEqual([
    '张三',
    '',
    '王五',
  ]);
});
