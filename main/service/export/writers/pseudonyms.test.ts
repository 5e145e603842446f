/*
 * Saves the pseudonym table of a small Word file whose header is removed, and reads back which
 * originals it recorded, in their order.
 */
import { expect, test } from 'vitest';
import { makeDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { createTestTables, pseudonymAt } from '#tests/helpers/documents/pseudonym-tables.ts';
import { saveDocxPseudonymTable } from './pseudonyms.ts';
import type { ApplyTask } from './task.ts';

test('a place that does not leave puts the spellings of a number out of step no more', async () => {
  const { tables } = await createTestTables();
  const bodies = ['13812345678', '138-1234-5678'];
  const inHeader = { region: 'header_footer' };
  // The number in the header is dropped, as its pseudonym also stands in the body. The name stands
  // nowhere else, so it stays although its place goes.
  const matches = [
    ...bodies.map((text, at) => pseudonymAt(text, '【联系001】', 20 * at, {}, 'phone')),
    pseudonymAt(bodies[1], '【联系001】', 60, inHeader, 'phone'),
    pseudonymAt('张三', '【姓名001】', 80, inHeader),
  ];
  const task = {
    ...{ request: {}, fileName: 'a.docx', pseudonymTables: tables, signal: new AbortController().signal },
    source: { buffer: makeDocx({ body: bodies }) },
    savedTables: [],
  } as unknown as ApplyTask;
  const saved = await saveDocxPseudonymTable(task, matches, ['header_footer']);
  const { occurrences = [] } = await tables.readByPath(saved?.filePath ?? '');
  // A third number here would put the two spellings out of step with the places in the file.
  expect(occurrences.map(({ original }) => original)).toEqual([...bodies, '张三']);
});
