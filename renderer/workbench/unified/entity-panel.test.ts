/*
 * Drives the project's entity panel through the stores of the workbench, with two documents that
 * hold the same three names. The shared setup puts both under unified numbering and opens the
 * panel; the tests then change tokens or groups and read the outcome from the project store, the
 * drafts or the touched flag. Where an action asks the user first, the test has to answer the
 * confirm store while that action is still pending. The last test needs no documents and looks at
 * the profile requests instead.
 */
import { expect, test } from 'vitest';
import { SYSTEM_PROFILE } from '#main/shell/profiles/system-profile.ts';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useOrgExemptions } from '../job/org-exemptions.ts';
import { useProjectEdits } from './audit/project-edits.ts';
import { useEntityPanel } from './entity-panel.ts';
import { useMappingSync } from './mapping-sync.ts';
import { useNumbering } from './numbering.ts';

const TEXT = '张建国，李小明，王丽华';
const [ZHANG, LI, WANG] = TEXT.split('，').map((name) => `name_cn:${name}`);

async function start() {
  startPage();
  for (const name of ['a.docx', 'b.docx']) {
    const item = createBatchItem({ name, path: name, size: 1, type: '.docx' }, 'docx');
    // No detection runs here, so the status is set by hand. The panel won't open while a document
    // is queued or being detected, and the sync passes over one that is not ready.
    Object.assign(item, { documentText: TEXT, detectStatus: 'ready' });
    useDocuments().add([item]);
    const matches = TEXT.split('，').map((original) => {
      // The end is exclusive: names of three characters with one comma between them lie at 0 to 3,
      // 4 to 7 and 8 to 11.
      const position = { start: TEXT.indexOf(original), end: TEXT.indexOf(original) + original.length };
      return { type: 'name_cn', original, masked: '', confidence: 0.9, position, meta: {} };
    });
    useActiveReview().takeFindings(item, matches, { isFinal: true });
  }
  // Awaited before the panel is opened, since opening does nothing outside unified mode.
  await useNumbering().setPseudonymNumberingMode('unified');
  const panel = useEntityPanel();
  panel.openProjectEntityPanel();
  const project = useProjectModeStore();
  // One sorted list of keys per entity, so that a comparison does not depend on which key of a
  // merged group leads it.
  const groups = () => project.allProjectEntities.map(({ key, mergedKeys }) => [key, ...mergedKeys].sort());
  return { panel, project, groups };
}

/**
 * Has to run beside the action that asks, not after it: that action does not resolve before its
 * question is answered. Polling covers the time until the dialog is there.
 */
async function answers(answer: 'confirm' | 'cancel') {
  await expect.poll(() => useConfirmStore().active?.title).toBe('该假名已被使用');
  useConfirmStore()[answer]();
}

test('a merge under the token of somebody else takes them in, or does not happen', async () => {
  const { panel, project, groups } = await start();
  const token = project.sharedMapping.get(WANG) ?? '';
  await Promise.all([panel.merge([ZHANG, LI], token), answers('cancel')]);
  // Cancelling leaves three groups of one key each. The same merge confirmed gives one group of
  // three, although the third key was never passed in: it comes along as the holder of the token.
  expect(groups()).toHaveLength(3);
  await Promise.all([panel.merge([ZHANG, LI], token), answers('confirm')]);
  expect(groups()).toEqual([[ZHANG, LI, WANG].sort()]);
  expect(project.sharedMapping.get(ZHANG)).toBe(token);
});

test.each([
  ['renamed', ({ updateToken }) => updateToken(ZHANG, '甲方', 1)],
  ['reset', ({ resetToken }) => resetToken(ZHANG, 1)],
  ['merged', ({ merge }) => merge([ZHANG, LI], '当事人')],
  [
    'no longer split',
    async () => {
      const split = { originalKey: ZHANG, splitToken: '【甲】', label: '', fileNames: [] };
      // Not awaited yet, because it resolves only after the confirmation that follows.
      const undone = useProjectEdits().confirmUnsplit(split);
      useConfirmStore().confirm();
      await undone;
    },
  ],
] satisfies [string, (panel: ReturnType<typeof useEntityPanel>) => Promise<void>][])(
  'an entity that is %s is work that would be missed',
  async (_, work) => {
    const { panel } = await start();
    // The setup may have touched the workspace already, so the flag is cleared to make sure that
    // the work itself sets it.
    useWorkspaceStore().isTouched = false;
    await work(panel);
    expect(useWorkspaceStore().isTouched).toBe(true);
  },
);

// The token's holder is among the merged keys, so no question comes up and no answer is prepared.
// Three entities become two: the pair and the one left over.
test('the token of one that is merged too is nobody else’s', async () => {
  const { panel, project, groups } = await start();
  await panel.merge([ZHANG, LI], project.sharedMapping.get(LI) ?? '');
  expect(useConfirmStore().active).toBeNull();
  expect(groups()).toHaveLength(2);
});

test('a choice that an older review left open is asked for until it is made for the project', async () => {
  const { panel, project } = await start();
  const { batchItems } = useDocuments();
  // One list of values per document, in the order of the batch; undefined where a draft has no
  // entry or the entry no such list.
  const choices = () =>
    batchItems.map(({ reviewDraft }) => {
      const entry = reviewDraft?.pseudonymEntries.find(({ key }) => key === ZHANG);
      return entry?.legacyChoices?.map(({ value }) => value);
    });
  const legacyChoices = [{ value: '甲方' }, { value: '乙方' }];
  for (const item of batchItems) {
    useActiveReview().editFindings(item, (draft) => ({
      ...draft,
      pseudonymEntries: draft.pseudonymEntries.map((entry) =>
        entry.key === ZHANG ? { ...entry, legacyChoices } : entry,
      ),
    }));
  }
  // Changing another name and rebuilding rewrites the drafts. The project's token for the first
  // name brings no choices of its own, so each draft keeps those it had.
  project.updateToken(LI, '丙方');
  await useMappingSync().rebuildUnifiedMapping();
  expect(choices()).toEqual([
    ['甲方', '乙方'],
    ['甲方', '乙方'],
  ]);
  await panel.updateToken(ZHANG, '甲方', 1);
  // An empty list, not a missing one: only a missing list lets a draft fall back on its open
  // choices, so the empty one is what clears them.
  expect(choices()).toEqual([[], []]);
});

test('the panel goes with the unified mode', async () => {
  const { panel } = await start();
  expect(panel.isShown).toBe(true);
  await useNumbering().setPseudonymNumberingMode('independent');
  // The panel closes in a watcher that runs after the change of mode, hence the poll. Opening it
  // again is then refused outright.
  await expect.poll(() => panel.isOpen).toBe(false);
  panel.openProjectEntityPanel();
  expect(panel.isOpen).toBe(false);
});

test('a kind of organisation that stays readable for good, or no longer does, follows at once in this review too', async () => {
  const own = { ...SYSTEM_PROFILE, id: 'own', readonly: false };
  const preferences = { schemaVersion: 1, defaultProfileId: 'own', updatedAt: '' } as never;
  const page = startPage({
    'profile:duplicate': () => ({ success: true, data: own }),
    'profile:get': ({ id }) => ({ success: true, data: id === 'own' ? own : SYSTEM_PROFILE }),
    'preference:set-default-profile': () => ({ success: true, data: preferences }),
    'profile:update': ({ profile }) => ({ success: true, data: profile }),
  });
  const exemptions = useOrgExemptions();
  // A choice for this review alone that contradicts the lasting one below. If it stayed in force,
  // it would hide the change of the profile.
  exemptions.toggleOrgCategory({ category: 'judicial', exempted: false });
  await useEntityPanel().persistOrgExemption({ category: 'judicial', exempted: true });
  expect(page.calls('profile:update')).toMatchObject([
    { profile: { id: 'own', orgExemption: { judicial: true } } },
  ]);
  expect(exemptions.run.categoryOverrides.judicial).toBe(true);
  // The profile in force is now the editable copy, so nothing is duplicated again, and the second
  // toast speaks of writing to the profile instead of copying it.
  await useEntityPanel().persistOrgExemption({ category: 'judicial', exempted: false });
  expect(exemptions.run.categoryOverrides.judicial).toBe(false);
  expect(page.toasts()).toEqual(['已设为长期保留（已复制为自定义方案）', '已设为长期必遮（写入方案）']);
});
