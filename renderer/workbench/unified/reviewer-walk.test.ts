// Whatever a reviewer does, the preview, the export, the pseudonym table and the restored text say the same.
import { expect, test } from 'vitest';
import { ref, shallowRef } from 'vue';
import { restoreMarkdownText } from '#main/service/restore/markdown-restore.ts';
import { buildPseudonymTable } from '#main/storage/pseudonym-tables/build-table.ts';
import { buildRestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { InheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { makePseudonymKey } from '#renderer/review/model/entity-keys.ts';
import { usePseudonymEntries } from '#renderer/review/model/pseudonyms/use-pseudonym-entries.ts';
import { asRejected } from '#renderer/review/screen/review-state.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import {
  type BatchItem,
  createBatchItem,
  type FindingsDraft,
  findingsDraftOf,
} from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useOrgExemptions } from '../job/org-exemptions.ts';
import { buildExportPlan } from '../kinds/export/export-plan.ts';
import { WORD_EXPORT } from '../kinds/export/text-kinds.ts';
import { materializeBatchPseudonyms, setItemExportMode } from './document-settings.ts';
import { useMappingSync } from './mapping-sync.ts';
import { useNumbering } from './numbering.ts';

const STEPS = 40;
const DOCUMENTS = [
  '原告：顾明远，电话13812345678。被告：李小明。顾明远与李小明签字，欧阳建国见证。',
  '被告：李小明，电话13987654321。证人歐陽建國称，顾明远已付款。歐陽建國签字。',
  '顾明远、张丽华与李小明对账，电话13987654321。张丽华签字。',
  '证人欧阳建国到庭，张丽华的电话是13812345678。欧阳建国签字。',
];
const TEXTS = ['顾明远', '李小明', '欧阳建国', '歐陽建國', '张丽华', '13812345678', '13987654321'];
const TOKENS = ['【某甲】', '【某乙】', '【顾某1】', '【联系002】', '【姓名001】'];
const typeOf = (text: string) => (/\d/.test(text) ? 'phone' : 'name_cn');
const keyOf = (text: string) => makePseudonymKey(typeOf(text), text);

/** The same numbers for the same seed. */
function randomFrom(seed: number) {
  let state = seed;
  const below = (limit: number) => {
    state = (state * 48271) % 2147483647;
    return state % limit;
  };
  return <T>(list: readonly T[]): T => list[below(list.length)];
}

function addDocument(documentText: string): void {
  const name = `${useDocuments().batchItems.length + 1}.docx`;
  const file = { name, size: 1, type: '.docx', sourceRef: { id: name, fileName: name } };
  const item = Object.assign(createBatchItem(file, 'docx'), { documentText, detectStatus: 'ready' });
  const matches = TEXTS.flatMap((original) =>
    [...documentText.matchAll(new RegExp(original, 'g'))].map(({ index }) => ({
      ...{ type: typeOf(original), original, masked: '', confidence: 0.9, meta: {} },
      position: { start: index, end: index + original.length },
    })),
  );
  useDocuments().add([item]);
  useActiveReview().takeFindings(item, matches, { isFinal: true });
  setItemExportMode(item, 'custom_pseudonym');
}

/** What leaves of a document: its text and the table, by which it comes back. */
function exported(item: BatchItem, draft: FindingsDraft) {
  const isUnified = useProjectModeStore().isUnifiedMode;
  const orgOverrides = useOrgExemptions().inForce;
  const settings = { profile: null, orgOverrides, isUnified, isNamePart: () => false };
  const { matches } = buildExportPlan(item, WORD_EXPORT, settings, draft);
  const { mappingData } = buildRestoreMapping(buildPseudonymTable(matches, item.file.name));
  const replacements = matches.map(({ position, masked }) => ({ ...position, text: masked }));
  return { text: withReplaced(item.documentText, replacements), mappingData };
}

const withReplaced = (text: string, places: readonly { start: number; end: number; text: string }[]) =>
  places
    .toSorted((a, b) => b.start - a.start)
    .reduce((rest, place) => rest.slice(0, place.start) + place.text + rest.slice(place.end), text);

/** The preview, and the draft with which it leaves the screen. */
function previewed(item: BatchItem, draft: FindingsDraft) {
  const isUnified = useProjectModeStore().isUnifiedMode;
  const live = draft.entities.filter(({ deleted }) => !deleted);
  const view = usePseudonymEntries({
    entities: shallowRef(draft.entities),
    visibleEntities: () => live,
    documentText: ref(item.documentText),
    unifiedMode: ref(isUnified),
    enablePseudonymization: ref(true),
    exportMaskingMode: ref('partial'),
    exportSettings: () => null,
    confirmStore: { open: async () => true },
    toast: { info: () => '', warning: () => '', remove: () => {} },
    setPreviewMode: () => {},
    emit: () => {},
    session: new InheritedPseudonymRegistry(),
    materialRoute: () => item.selectedRouteKey,
    isNamePart: ref(() => false),
    replacesByText: () => true,
  });
  view.loadPseudonymEntries(draft.pseudonymEntries);
  if (!isUnified) view.recomputePseudonymEntries({ restoreSaved: true });
  const replacements = live.map((entity) => {
    const { startOffset: start, endOffset: end } = entity;
    return { start, end, text: view.lookupPseudonym(entity) };
  });
  return {
    text: withReplaced(item.documentText, replacements),
    draft: { ...draft, pseudonymEntries: view.draftPseudonymEntries() },
  };
}

function check(item: BatchItem): void {
  const draft = findingsDraftOf(item)!;
  const preview = previewed(item, draft);
  expect(exported(item, preview.draft).text).toBe(preview.text);
  // One that nobody has opened leaves with what it was given meanwhile.
  for (const leaving of [draft, preview.draft]) {
    const { text, mappingData } = exported(item, leaving);
    expect(restoreMarkdownText(text, mappingData).text).toBe(item.documentText);
    for (const { deleted, text: name } of draft.entities)
      if (!deleted && draft.entities.every((other) => other.text !== name || !other.deleted))
        expect(text).not.toContain(name);
  }
}

test.each([1, 2, 3, 4])('after each step of a review, all that it leads to agrees (%i)', async (seed) => {
  startPage();
  const pick = randomFrom(seed * 7919);
  const [documents, project, numbering] = [useDocuments(), useProjectModeStore(), useNumbering()];
  const confirm = useConfirmStore();
  const texts = [...DOCUMENTS];
  addDocument(texts.shift()!);
  addDocument(texts.shift()!);

  const setDeleted = (isDeleted: boolean) => {
    const item = pick(documents.batchItems);
    const place = pick(findingsDraftOf(item)!.entities);
    if (!!place.deleted === isDeleted) return;
    useActiveReview().editFindings(item, (draft) => ({
      ...draft,
      entities: draft.entities.map((entity) => {
        if (entity !== place) return entity;
        if (isDeleted) return asRejected(entity, '', 'occurrence');
        return { ...entity, deleted: false, meta: { ...entity.meta, reviewState: undefined } };
      }),
    }));
  };
  const steps: Record<string, () => unknown> = {
    rename: () => project.isUnifiedMode && project.updateToken(keyOf(pick(TEXTS)), pick(TOKENS)),
    renameHere: () =>
      project.isUnifiedMode &&
      project.setTokenForFile(keyOf(pick(TEXTS)), pick(documents.batchItems).id, pick(TOKENS)),
    merge: () => project.isUnifiedMode && project.merge([pick(TEXTS), pick(TEXTS)].map(keyOf), pick(TOKENS)),
    split: () => project.isUnifiedMode && project.split(keyOf(pick(TEXTS)), [pick(documents.batchItems).id]),
    unmerge: () => {
      const merged = project.allProjectEntities.find(({ mergedKeys }) => mergedKeys.length > 0);
      if (merged) project.unmerge(merged.key);
    },
    delete: () => setDeleted(true),
    restore: () => setDeleted(false),
    add: () => texts.length > 0 && addDocument(texts.shift()!),
    switch: async () => {
      let isDone = false;
      const mode = project.isUnifiedMode ? 'independent' : 'unified';
      const switching = numbering.setPseudonymNumberingMode(mode).finally(() => (isDone = true));
      while (!isDone) {
        if (confirm.active) confirm.confirm();
        await new Promise((resolve) => setTimeout(resolve));
      }
      await switching;
    },
  };
  await steps.switch();
  for (let count = 0; count < STEPS; count++) {
    const name = pick(Object.keys(steps));
    await steps[name]();
    await useMappingSync().settleUnifiedMapping();
    await useMappingSync().rebuildUnifiedMapping();
    materializeBatchPseudonyms(documents.batchItems);
    try {
      documents.batchItems.forEach(check);
    } catch (error) {
      throw new Error(`After step ${count}, ${name}`, { cause: error });
    }
  }
});
