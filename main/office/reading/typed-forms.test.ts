/*
 * Tests that typed brackets come back, while 3.5万元, first met as 3。5万元 across two sentences, keeps
 * its own point and gets no entry.
 */
import { expect, test } from 'vitest';
import { makeDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { findTypedForms } from './typed-forms.ts';

test('a name gets the brackets of the document back, and a sum no mark of another place', () => {
  const bytes = makeDocx({ body: ['华砺（上海）公司，见附件3。', '5万元为定金，货款3.5万元。'] });
  expect([...findTypedForms(bytes, ['华砺(上海)公司', '3.5万元'])]).toEqual([
    ['华砺(上海)公司', '华砺（上海）公司'],
  ]);
});
