import { expect, test } from 'vitest';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { useAiJob } from '../ai-job/ai-job.ts';
import { createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useEntityScope } from './entity-scope.ts';
import { useDetectionQueue } from './queue.ts';

const DETECT = 'desensitization:detect-only';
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
    enabledRules: ['phone', 'mobile', 'landline'],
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
