import { expect, test } from 'vitest';
import { SYSTEM_PROFILE } from '#main/shell/profiles/system-profile.ts';
import { useRulesetsStore } from '#renderer/shell/rule-sets/rulesets-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { RuleEntryV1, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { CHOICE_IDS } from '../documents/entity-choices.ts';
import { useAiJob } from '../job/ai-job.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { useSnapshot } from '../review-file/snapshot.ts';
import { useEntityScope } from './entity-scope.ts';
import { prepareJobSettings, readableInAutomaticRun } from './job-settings.ts';
import { useDetectionQueue } from './queue.ts';
import { useDetectionRequests } from './requests.ts';

const DETECT = 'desensitization:detect-only';
const ENTRIES = [
  { kind: 'forceSkip', pattern: '张建国' },
  { kind: 'forceDetect', pattern: '宏图' },
] as RuleSetV1['entries'];
const RULE_SET = { id: 'r', name: '客户名单', entries: [] } as unknown as RuleSetV1;

test('each document of a job is recognised under what was asked for it, and the user’s choice stays', async () => {
  const page = startPage({
    'ruleset:list': () => ({ success: true, data: { items: [RULE_SET as never], activeRuleSetId: null } }),
    'ruleset:get': () => ({ success: true, data: { ruleSet: RULE_SET, revision: 1 } }),
  });
  const documents = useDocuments();
  const asked = [
    { documentType: 'contract', ruleSet: ' 客户名单', advanced: { entityTypes: ['phone'] } },
    { documentType: 'auto', advanced: { profile: '没有的方案' } },
    { documentType: 'auto' },
  ];
  const names = ['甲.docx', '乙.docx', '丙.docx'];
  const jobs = asked.map((redactionOptions, index) => ({
    jobId: names[index],
    sourceRequest: { paths: [names[index]] },
    redactionOptions: { outputFormats: ['original'], maskingMode: 'pseudonym', ...redactionOptions },
  }));
  useAiJob().aiCollabJob = {
    jobId: 'j',
    workflow: 'secure_review',
    documents: jobs,
  } as never as AiCollabJobView;
  documents.aiJobId = 'j';
  const files = names.map((name) => ({
    ...{ name, path: name, size: 1, type: '.docx' },
    sourceRef: { id: name, fileName: name },
  }));
  const items = documents.add(files.map((file) => createBatchItem(file, 'docx')));
  const own = useEntityScope().selectedTypeIds;
  void useDetectionQueue().enqueue(items);

  const first = await page.next(DETECT);
  expect(first.request).toMatchObject({
    enabledRules: ['phone'],
    overrideDocType: 'contract',
    ruleSetSnapshot: RULE_SET,
  });
  first.answer({ success: false, error: '' });
  const last = await page.next(DETECT);
  expect(last.request).toMatchObject({ fileName: '丙.docx', ruleSetSnapshot: null });
  expect(items[1].detectError).toContain('未找到脱敏方案“没有的方案”');
  useEntityScope().enableFor(items[0], ['email']);
  expect(useEntityScope().typeIdsFor(items[0])).toEqual(['phone', 'email']);
  expect([useEntityScope().selectedTypeIds, useEntityScope().typeIdsFor(items[2])]).toEqual([own, own]);
});

test('in an automatic job the user’s own list and profile keep masking, whatever the assistant names', async () => {
  const asked = { ...RULE_SET, entries: ENTRIES };
  const own = {
    ...{ id: 'own', name: '我的名单', applicability: { mode: 'all', materialRouteKeys: [] } },
    entries: [{ kind: 'forceDetect', pattern: '远大' }],
  } as unknown as RuleSetV1;
  const excel = { defaultMode: 'default_pseudonym', outputFormat: 'xlsx', recognizeAmounts: false } as const;
  const lenient = { ...SYSTEM_PROFILE, id: 'p', excel, orgExemption: { government: true } };
  startPage({
    'ruleset:list': () => ({ success: true, data: { items: [asked as never], activeRuleSetId: 'own' } }),
    'ruleset:get': ({ id }) => ({
      success: true,
      data: { ruleSet: id === 'own' ? own : asked, revision: 1 },
    }),
    'profile:list': () => ({
      success: true,
      data: { items: [{ ...lenient, name: '宽松' }], preferences: {} } as never,
    }),
    'profile:get': () => ({ success: true, data: lenient }),
  });
  const redactionOptions = {
    ...{ executionMode: 'automatic', documentType: 'auto', outputFormats: ['original'] },
    ...{ ruleSet: '客户名单', advanced: { profile: '宽松' } },
  };
  useAiJob().aiCollabJob = {
    ...{ jobId: 'j', workflow: 'secure_review', redactionOptions },
    sourceRequest: { paths: ['表.xlsx'] },
  } as never as AiCollabJobView;
  const documents = useDocuments();
  documents.aiJobId = 'j';
  const file = { name: '表.xlsx', path: '表.xlsx', size: 1, type: '.xlsx' };
  const [item] = documents.add([createBatchItem(file, 'excel')]);
  useEntityScope().excelRecognizeAmounts = true;
  await prepareJobSettings(item);

  const { entries } = useDetectionRequests().ruleSetFor(item)!;
  expect(entries.map(({ pattern }) => pattern)).toEqual(['远大', '宏图']);
  expect(useEntityScope().tableTypeIdsFor(item)).toContain('contract_amount');
  expect(resolveItemProfile(item)).toMatchObject({ id: 'p', orgExemption: { government: false } });
});

test.each(['automatic', 'human_review'])(
  'what an assistant names only adds to the user’s list, also once the review is stored (%s)',
  async (executionMode) => {
    const list = (id: string, ...entries: Partial<RuleEntryV1>[]) =>
      ({
        id,
        name: id,
        applicability: { mode: 'all', materialRouteKeys: [] },
        entries,
      }) as unknown as RuleSetV1;
    const own = list('own', { kind: 'forceDetect', pattern: '远大' });
    const asked = list('asked', ...ENTRIES);
    startPage({
      'ruleset:list': () => ({ success: true, data: { items: [asked as never], activeRuleSetId: 'own' } }),
      'ruleset:get': ({ id }) => ({
        success: true,
        data: { ruleSet: id === 'own' ? own : asked, revision: 1 },
      }),
    });
    const documents = useDocuments();
    documents.aiJobId = 'j';
    useAiJob().aiCollabJob = {
      ...{ jobId: 'j', workflow: 'secure_review', sourceRequest: { paths: ['甲.docx'] } },
      redactionOptions: {
        executionMode,
        documentType: 'auto',
        outputFormats: ['original'],
        ruleSet: 'asked',
      },
    } as never as AiCollabJobView;
    const [item, usersOwn] = documents.add(
      ['甲.docx', '乙.docx'].map((name) =>
        createBatchItem({ name, path: name, size: 1, type: '.docx' }, 'docx'),
      ),
    );
    await prepareJobSettings(item);
    documents.reviewing = true;
    const listed = (of: typeof item) =>
      useDetectionRequests()
        .ruleSetFor(of)
        ?.entries.map(({ pattern }) => pattern);
    for (const isStored of [false, true]) {
      expect(useWorkspaceStore().isOpen).toBe(isStored);
      expect([item, usersOwn].map(listed)).toEqual([['远大', '宏图'], ['远大']]);
      await useSnapshot().buildActiveWorkspaceSnapshot();
      expect(useWorkspaceStore().snapshot?.rulesetSnapshot?.id).toBe('own');
    }
  },
);

test('the question for consent also names what the user has chosen himself: types for the very documents, and his white list', async () => {
  const profile = { ...SYSTEM_PROFILE, enabledEntityTypeIds: CHOICE_IDS as never, updatedAt: '2030-01-01' };
  const ruleSet = { ...RULE_SET, entries: ENTRIES.map((entry) => ({ ...entry, enabled: true })) };
  startPage({
    'ruleset:list': () => ({ success: true, data: { items: [ruleSet as never], activeRuleSetId: 'r' } }),
    'ruleset:get': () => ({ success: true, data: { ruleSet, revision: 1 } }),
  });
  expect(readableInAutomaticRun(profile, ['甲.docx'])).toBe('');
  const file = { name: '甲.docx', path: '甲.docx', size: 1, type: '.docx' };
  useDocuments().add([createBatchItem(file, 'docx')]);
  useEntityScope().select(CHOICE_IDS.filter((id) => id !== 'phone'));
  expect(readableInAutomaticRun(profile, ['甲.docx'])).toMatch(/不含手机号\/座机$/);
  await useRulesetsStore().refresh();
  expect(readableInAutomaticRun(profile, ['乙.docx'])).toBe('白名单：客户名单（1 项保留原文）');
});
