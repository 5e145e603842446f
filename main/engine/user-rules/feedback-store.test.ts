/*
 * Exercises the feedback store through a real file in a temporary folder that is made and removed
 * around each test. Most cases write the JSON of an earlier state by hand, open a store on it, and
 * then compare the file on the disk with what is expected. No store is shared between tests, so
 * whatever carries over from one opened store to the next has gone through the file.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { FeedbackStore } from './feedback-store.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'feedback-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Constructing a store loads the file at once, so a file that a test prepares must be written
 * before this call.
 */
const open = () => new FeedbackStore({ storage_path: folder });
const file = () => join(folder, 'feedback_json.dat');
const stored = () => JSON.parse(readFileSync(file(), 'utf8'));

test('feedback of the page and of older callers becomes the same record, without words of the document', () => {
  const page = { documentName: '合同.docx', entityType: 'phone', entityText: '张建国', feedbackType: 'FP' };
  const older = {
    file_identifier: 'f',
    entity_type: 'phone',
    entity_text: '张建国',
    start_offset: 7,
    note: '合同',
  };
  // Offsets and scores fall back with ??, so a 0 counts as given: startOffset 0 wins over
  // start_offset 9, while the null in the second input gives way to 7. Without a feedbackType the
  // record becomes a false negative.
  const count = open().addFeedbackBatch([
    { ...page, startOffset: 0, start_offset: 9, endOffset: 1, confidence: 0, notes: 'n' },
    { ...older, startOffset: null, original_score: 0.5 },
  ]);
  expect(count).toBe(2);
  expect(open().addFeedbackBatch([])).toBe(0);
  const { feedbacks, audit_logs } = stored();
  expect(readFileSync(file(), 'utf8')).not.toMatch(/合同|张建国/);
  expect(feedbacks).toMatchObject([
    { type: 'false_positive', entity_type: 'phone', start_offset: 0, end_offset: 1, original_score: 0 },
    { type: 'false_negative', entity_type: 'phone', start_offset: 7, end_offset: 0, original_score: 0.5 },
  ]);
  // One entry for each batch, not each record: the batch of two and the empty one.
  expect(audit_logs).toHaveLength(2);
});

test('records of an earlier version lose the words of their documents, on the disk too', () => {
  const old = {
    id: '1',
    type: 'false_positive',
    entity_type: 'phone',
    start_offset: 7,
    file_name: '合同.docx',
  };
  const texts = { file_identifier: '合同', entity_text: '张建国', context: '原告张建国', note: '张' };
  writeFileSync(file(), JSON.stringify({ feedbacks: [{ ...old, ...texts }] }));
  // Opening is enough: load() saves again as soon as one record still holds texts.
  open();
  expect(readFileSync(file(), 'utf8')).not.toMatch(/合同|张/);
  expect(stored().feedbacks).toMatchObject([{ id: '1', entity_type: 'phone', start_offset: 7 }]);
});

test('learned words leave the file when they expire, the words of the user do not', () => {
  const memory = { rule_type: 'whitelist', entity_type: 'name_cn', expires_at: '2020-01-01T00:00:00.000Z' };
  const own = { ...memory, id: '1', pattern: '甲', source: 'user_dictionary' };
  const memories = [own, { ...memory, id: '2', pattern: '乙', source: 'feedback' }];
  writeFileSync(file(), JSON.stringify({ memories }));
  const store = open();
  expect([store.getDictionaryEntries(), store.getAllMemories()]).toEqual([[own], [own]]);
  // Loading leaves expired words on the disk; they go with the next save.
  store.save();
  expect(stored().memories).toEqual([own]);
});

test('hint statistics are archived once for a version', () => {
  const stats = [{ key: 'a', shown: 3 }];
  writeFileSync(file(), JSON.stringify({ dictionary_hint_stats: stats, dictionary_hint_guide_shown: true }));
  open().archiveLegacyDictionaryHints(1);
  // This second store reads version 1 from the saved archives and returns early. Otherwise it
  // would append another archive, with empty statistics.
  open().archiveLegacyDictionaryHints(1);
  expect(stored()).toMatchObject({ dictionary_hint_stats: [], dictionary_hint_guide_shown: false });
  expect(stored().deprecated_dictionary_hint_archives).toMatchObject([
    { migrationVersion: 1, stats, guideShown: true },
  ]);
});

test('the audit log keeps its newest thousand entries', () => {
  const audit_logs = Array.from({ length: 1000 }, (_, id) => ({ id }));
  writeFileSync(file(), JSON.stringify({ audit_logs }));
  // Even an empty batch is logged: 1001 entries are cut to the last 1000, and id 0 drops out.
  open().addFeedbackBatch([]);
  expect(stored().audit_logs).toHaveLength(1000);
  expect(stored().audit_logs[0]).toEqual({ id: 1 });
});

// The first content breaks off and can't be parsed. The second is valid JSON, but its memories are
// no array, so load() fails on map.
test.each(['{"feedbacks": [{"id": "1"', '{"feedbacks": [], "memories": {"a": 1}}'])(
  'a damaged file is kept beside the new one: %s',
  (content) => {
    writeFileSync(file(), content);
    const store = open();
    expect(store.loadFailed).toBe(true);
    store.addFeedbackBatch([{}]);
    // The first save cleared loadFailed, so this one moves nothing aside and a single damaged copy
    // remains.
    store.addFeedbackBatch([{}]);
    expect(stored().feedbacks).toHaveLength(2);
    const kept = readdirSync(folder).filter((name) => name.includes('.damaged-'));
    expect(kept.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([content]);
  },
);
