import { expect, test } from 'vitest';
import { SYSTEM_PROFILE } from '#main/shell/profiles/system-profile.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { profilesBackEnd } from '#tests/helpers/profiles-back-end.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { createBatchItem, type ReviewableKind } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { filterToEnabledTypes } from '../documents/entity-choices.ts';
import { useSession } from '../documents/session.ts';
import { useOrgExemptions } from '../job/org-exemptions.ts';
import { useEntityScope } from './entity-scope.ts';

const NARROW = {
  ...SYSTEM_PROFILE,
  id: 'narrow',
  name: '只找电话',
  enabledEntityTypeIds: ['phone' as const],
};

test('a profile and a choice by hand last over reviews and a restart, and the choice goes only with consent', async () => {
  const page = startPage(profilesBackEnd([NARROW]));
  await useProfilesStore().refresh();
  const scope = useEntityScope();
  scope.setTypeEnabled('phone', false);
  const switchAnswering = (answer: 'confirm' | 'cancel') => {
    const switched = scope.switchProfile('narrow');
    useConfirmStore()[answer]();
    return switched;
  };
  expect(await switchAnswering('cancel')).toBe(false);
  expect(scope.selectedTypeIds).not.toContain('phone');
  expect(await switchAnswering('confirm')).toBe(true);
  // The profile is older than these two types, and so has not turned them down.
  expect(scope.selectedTypeIds).toEqual(['phone', 'face', 'signature']);
  scope.setTypeEnabled('face', false);
  scope.excelRecognizeAmounts = true;

  // A review file brings its own range, and takes it away again.
  scope.restoreSelection({ entitySelection: ['email'], updatedAt: new Date().toISOString() }, false);
  expect(scope.selectedTypeIds).toEqual(['email']);
  await useSession().resetToHome();
  expect([scope.selectedTypeIds, scope.excelRecognizeAmounts]).toEqual([['phone', 'signature'], true]);

  page.reload();
  await useProfilesStore().ensureSelected();
  const later = useEntityScope();
  expect([later.selectedTypeIds, later.excelRecognizeAmounts]).toEqual([['phone', 'signature'], true]);

  const switched = later.switchProfile('narrow');
  useConfirmStore().confirm();
  await switched;
  page.reload();
  await useProfilesStore().ensureSelected();
  expect(useEntityScope().selectedTypeIds).toEqual(['phone', 'face', 'signature']);
});

test('a choice whose time was stored as a number is as old as that says', () => {
  startPage();
  const enabled = { face: false, signature: false };
  const stored = { overridden: true, enabled, savedAt: Date.parse('2026-12-01') };
  localStorage.setItem('pelno.desens.entity-selection.v1', JSON.stringify(stored));
  expect(useEntityScope().selectedTypeIds).not.toContain('face');
});

test('the chosen profile is named while the system’s stands in for it, and is back by itself', async () => {
  const backEnd = profilesBackEnd([NARROW], 'narrow');
  startPage(backEnd);
  const profiles = useProfilesStore();
  backEnd.hold('narrow');
  await profiles.ensureSelected();
  expect([profiles.missing?.name, profiles.chosen?.id]).toEqual(['只找电话', 'system-default']);
  backEnd.hold(null);
  await profiles.refresh();
  await profiles.ensureSelected();
  expect([profiles.missing, profiles.chosen?.id]).toEqual([null, 'narrow']);
});

test.each<[string, ReviewableKind[], RegExp]>([
  ['texts alone', ['docx'], /^全部 \d+ 类$/],
  ['tables alone', ['excel'], /^已选 \d+ 类，不含金额$/],
  ['both', ['docx', 'excel'], /^全部 \d+ 类，表格中的金额保留原文$/],
])('the summary says what stays readable by default: %s', async (_, kinds, summary) => {
  startPage(profilesBackEnd([]));
  await useProfilesStore().ensureSelected();
  const files = kinds.map((kind) => createBatchItem({ name: kind, size: 1, type: '' }, kind));
  useDocuments().add(files);
  expect(useEntityScope().summary).toMatch(summary);
});

test('a type that was added to one document is not said to have been sought in the others', async () => {
  startPage(profilesBackEnd([]));
  await useProfilesStore().ensureSelected();
  const [first, second, later] = ['a', 'b', 'c'].map((name) =>
    createBatchItem({ name, size: 1, type: '' }, 'docx'),
  );
  const scope = useEntityScope();
  scope.setTypeEnabled('contract_amount', false);
  useDocuments().add([first, second]);
  first.detectStatus = 'ready';
  second.detectStatus = 'ready';

  scope.enableFor(first, ['contract_amount']);
  expect(scope.inForceText).toMatch(/已选 \d+ 类，不含金额$/);
  scope.enableFor(second, ['contract_amount']);
  useDocuments().add([later]);
  expect(scope.typeIdsFor(later)).toContain('contract_amount');
  expect(scope.inForceText).toBe('脱敏方案：系统默认');
});

test('organisations that stay readable are named where documents begin and leave', async () => {
  const exempting = {
    ...SYSTEM_PROFILE,
    id: 'x',
    name: '常用',
    orgExemption: { judicial: true, financial: true },
  };
  startPage(profilesBackEnd([exempting], 'x'));
  const profiles = useProfilesStore();
  await profiles.ensureSelected();
  const scope = useEntityScope();
  useDocuments().add([createBatchItem({ name: 'a', size: 1, type: '' }, 'docx')]);
  expect(scope.inForceText).toBe('脱敏方案：常用（司法机关、金融机构保留原文）');
  useOrgExemptions().toggleOrgCategory({ category: 'financial', exempted: false });
  expect(scope.nameWithExemptions('常用', profiles.chosen)).toBe('常用（司法机关保留原文）');
});

test('only findings of a type that was switched off are dropped, and none that the black list masks', () => {
  const types = ['name_kinship', 'name_new_rule', 'uscc_old', 'other', 'hotline_400_800', 'email'];
  const kept = filterToEnabledTypes(
    types.map((type) => ({ type })),
    ['name', 'uscc'],
  );
  expect(kept.map(({ type }) => type)).toEqual(types.slice(0, 4));
  const listed = { type: 'email', meta: { ruleTrace: [{ action: 'forceDetect' }] } };
  expect(filterToEnabledTypes([listed] as never, [])).toEqual([listed]);
  const both = { type: 'org_name', meta: { alsoType: 'name_cn' } };
  expect(
    [['name'], ['org_name'], ['email']].map((ids) => filterToEnabledTypes([both], ids as never)),
  ).toEqual([[{ ...both, type: 'name_cn' }], [both], []]);
});
