import { expect, test } from 'vitest';
import { codedError } from '#shared/errors.ts';
import { fileKindOf } from '#shared/file-kinds.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import {
  countLowConfidenceEntities,
  hasRestorableEntities,
  isDeliverableMarkdownResult,
  runWithVisualFallback,
} from './delivery-checks.ts';
import { migrateEntitySelection } from './entity-selection.ts';
import { buildExportOptionsFromProfile } from './options-from-profile.ts';
import {
  decideOcrBackendHold,
  largePagesNote,
  mergeCompletedOcrPages,
  pageListLabel,
  pendingRecognitionPages,
} from './recognition-progress.ts';

test.each([
  ['', ['signature', 'face']],
  ['2026-09-01', ['signature']],
  ['2026-10-18T16:00:00Z', []],
])('a choice of types saved at "%s" gains %o', (savedAt, gained) => {
  const selection = new Set<string>();
  migrateEntitySelection(selection, Date.parse(savedAt));
  expect([...selection]).toEqual(gained);
});

test('the options of an export follow from the profile', () => {
  const profile = {
    docx: { defaultMode: 'full_star', exportMarkdown: true },
    pdf: { defaultMode: 'default_pseudonym', maskStyle: 'white', exportPdfAsDocx: true },
    batch: {
      docxDefaultMode: 'selective_pseudonym',
      pseudonymTableNameTemplates: { singleDocument: '{fileName}的表' },
    },
  } as DesensitizationProfileV1;
  expect(buildExportOptionsFromProfile(profile, 'docx', '$&合同.final.docx')).toMatchObject({
    ...{ mode: 'full_star', fullMask: true, pseudonym: false, exportMarkdown: true },
    pseudonymTableName: '$&合同.final的表',
  });
  expect(buildExportOptionsFromProfile(profile, 'docx', '', true)).toMatchObject({
    ...{ fullMask: false, pseudonym: true, pseudonymTableName: '文档的表' },
    materialDefault: { source: 'profile.batch', mode: 'selective_pseudonym' },
  });
  const ofPdf = [false, true].map((isBatch) => buildExportOptionsFromProfile(profile, 'pdf', 'a', isBatch));
  expect(ofPdf).toMatchObject([
    { redact: true, redactPseudo: true, maskStyle: 'white', exportDocx: true, exportMarkdown: false },
    { exportDocx: false },
  ]);
});

test('kinds of file', () => {
  const names = ['C:\\a.b\\合同.WPS', 'a.markdown', 'a.csv', 'a.JPEG', '/a/.pdf', 'a.pdf/b'];
  expect(names.map(fileKindOf)).toEqual(['docx', 'markdown', 'excel', 'image', 'unsupported', 'unsupported']);
});

test('pages of a run, and the wait for OCR', () => {
  expect(
    mergeCompletedOcrPages([3, 9], [1, 2, 3], {
      completedPageNumbers: [1, 2],
      failures: [{ pageNumber: 2 }],
    }),
  ).toEqual([1, 3]);
  expect([false, true].map((targetsOnly) => pendingRecognitionPages([1], [], 3, [2], targetsOnly))).toEqual([
    [3],
    [],
  ]);
  expect(pageListLabel([9, 1, 3, 3, 0, 2, 5, 7, 8])).toBe('1、2、3、5、7、8等');
  const actions = [undefined, 1, 0].map(
    (holdSinceMs) =>
      decideOcrBackendHold({ status: { state: 'starting' }, holdSinceMs, now: 120_000 }).action,
  );
  expect(actions).toEqual(['hold', 'hold', 'retryable-timeout']);
});

test('a page that is too large for the seal check is named once no other is open', () => {
  const noteFor = (completedPageNumbers: number[], deleted?: number[]) =>
    largePagesNote({ status: 'deferred', completedPageNumbers, oversizePageNumbers: [2] }, 3, deleted);
  expect([noteFor([1]), noteFor([1], [3]), noteFor([1, 3], [2])]).toEqual([
    '',
    '第 2 页幅面过大，无法自动检查印章，请人工检查',
    '',
  ]);
});

test('a refused Markdown result falls back, an unconfirmed one never', async () => {
  const visual = async () => 'visual';
  expect(
    await runWithVisualFallback(
      async () => 'text',
      visual,
      () => false,
    ),
  ).toMatchObject({ result: 'visual', visualFallback: true });
  const unconfirmed = codedError('APPLY_RESULT_UNCONFIRMED', '');
  await expect(
    runWithVisualFallback(
      () => Promise.reject(unconfirmed),
      visual,
      () => true,
    ),
  ).rejects.toBe(unconfirmed);
  const report = { status: 'degraded', issueCode: 'MD-W101', format: { contentCoverage: 1 } } as const;
  const changes = [
    {},
    { issueCode: 'MD-W104' },
    { format: {} },
    { format: { contentCoverage: 1, issues: ['page'] } },
  ];
  expect(changes.map((change) => isDeliverableMarkdownResult({ ...report, ...change }))).toEqual([
    true,
    false,
    false,
    false,
  ]);
});

test('what an export may hand on', () => {
  const token = { meta: { pseudonym: true } };
  const stars = { meta: { pseudonym: false, mixedAction: 'full_star' } };
  const fuzzed = { meta: { pseudonym: true, mixedAction: 'amount_fuzz' } };
  expect([[], [stars, fuzzed], [stars, token]].map(hasRestorableEntities)).toEqual([false, false, true]);
  expect(
    countLowConfidenceEntities([{ confidence: 1.2 }, { score: 0.79, confidence: 0.95 }, { score: 0.8 }]),
  ).toEqual({ entityCount: 3, lowConfidenceCount: 1, unknownConfidenceCount: 1 });
});
