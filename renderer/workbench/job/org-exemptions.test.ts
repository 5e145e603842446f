import { expect, test } from 'vitest';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { splitExempted } from '../kinds/audit/masked-or-exempted.ts';
import { countSensitiveEntities } from '../kinds/item-facts.ts';
import { useOrgExemptions } from './org-exemptions.ts';

test('a bank that one document sues, or that the user masks there, is masked in the others as well', () => {
  startPage();
  const texts = [
    '被告：甲市农村商业银行股份有限公司，住所地甲市。',
    '在甲市农村商业银行、乙市商业银行和丙市商业银行开户。',
  ];
  const items = texts.map((documentText, index) => {
    const file = { name: `${index}.docx`, size: index, type: '.docx' };
    return Object.assign(createBatchItem(file, 'docx'), { documentText, detectStatus: 'ready' });
  });
  const [first, second] = useDocuments().add(items);
  const added = { id: 'added', type: 'org_name', text: '丙市商业银行', userAdded: true, meta: {} };
  useActiveReview().editFindings(first, (draft) => ({
    ...draft,
    entities: [added as unknown as ReviewEntity],
  }));
  const banks = ['甲市农村商业银行', '乙市商业银行', '丙市商业银行'].map((text) => {
    const startOffset = texts[1].indexOf(text);
    return { id: text, type: 'org_name', text, startOffset, endOffset: startOffset + text.length, meta: {} };
  }) as unknown as ReviewEntity[];
  useActiveReview().editFindings(second, (draft) => ({ ...draft, entities: banks }));
  expect(countSensitiveEntities(second)).toBe(3);
  useOrgExemptions().toggleOrgCategory({ category: 'financial', exempted: true });
  const { exempted } = splitExempted(banks, texts[1]);
  expect(exempted.map(({ text }) => text)).toEqual(['乙市商业银行']);
  expect(countSensitiveEntities(second)).toBe(2);
});
