/*
 * Connects the rule set channels with the store and with Excel files. Each handler runs inside
 * answer, so a page gets an envelope even when something throws. Simple requests go straight to
 * the store; those for workbooks first ask for a path, and a cancelled dialog ends as a success
 * with null. An import only returns a preview, and the page has to send an update to keep any of
 * it.
 */
import type { Envelope } from '#bridge/contract/envelope.ts';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { handle } from '#main/base/channels.ts';
import type { RuleSetStore } from '#main/engine/user-rules/rule-set-store.ts';
import { answerInEnvelope } from '#main/service/failures/envelope.ts';
import { askSavePath } from '#main/service/save-path.ts';
import { showOpenDialog } from '#platform/dialogs.ts';
import type { DesktopWindow } from '#platform/types.ts';
import {
  createRuleTemplate,
  createRuleWorkbook,
  readRuleWorkbook,
  workbookFileName,
} from './rule-set-workbook.ts';

const FILTERS = [{ name: 'Excel 工作簿', extensions: ['xlsx'] }];

/**
 * The code given here is for errors that bring none of their own; a revision conflict, for
 * example, keeps its code.
 */
function answer<Data>(run: () => Promise<Data>): Promise<Envelope<Data>> {
  return answerInEnvelope('RULESET_OPERATION_FAILED', run);
}

/** Answers nothing when the user cancels. */
async function saveWorkbook(
  dialog: { title: string; defaultPath: string; parent: DesktopWindow },
  createContent: () => Promise<Uint8Array>,
): Promise<{ filePath: string } | null> {
  // The extension list makes "名单" end up as "名单.xlsx".
  const filePath = await askSavePath({ ...dialog, filters: FILTERS }, ['xlsx']);
  if (!filePath) return null;
  // The content is made only once a path is chosen, so cancelling costs no workbook.
  await replaceFileAtomically(filePath, await createContent());
  return { filePath };
}

export function registerRuleSetIpc(store: RuleSetStore): void {
  handle('ruleset:list', () => answer(() => store.list()));
  handle('ruleset:get', (_page, request) => answer(() => store.get(request.id)));
  handle('ruleset:create', (_page, request) => answer(() => store.create(request)));
  handle('ruleset:update', (_page, request) => answer(() => store.update(request)));
  handle('ruleset:delete', (_page, request) =>
    answer(async () => {
      await store.delete(request.id);
      return null;
    }),
  );
  handle('ruleset:set-active', (_page, request) =>
    answer(async () => ({ activeRuleSetId: await store.setActive(request.id) })),
  );
  handle('ruleset:preview-workspace-promotion', (_page, request) =>
    answer(async () => {
      const { ruleSet } = await store.get(request.id);
      return store.previewPromotion(ruleSet, request.corrections);
    }),
  );
  handle('ruleset:import-excel', ({ window }, request) =>
    answer(async () => {
      const title = '导入黑白名单 Excel';
      const { canceled, filePaths } = await showOpenDialog({ title, filters: FILTERS, parent: window });
      const [filePath] = filePaths;
      // Also covers a dialog that was confirmed without a file.
      if (canceled || !filePath) return null;
      // Read after the dialog, which may stay open for long, so the preview compares with the
      // entries as they are now.
      const { ruleSet } = await store.get(request.id);
      const { rows, errors } = await readRuleWorkbook(filePath);
      return store.previewImport(ruleSet, filePath, rows, errors);
    }),
  );
  handle('ruleset:export-excel', ({ window }, request) =>
    answer(async () => {
      // Read before the dialog, because the proposed file name comes from the set's name. The
      // workbook holds the set as it was then.
      const { ruleSet } = await store.get(request.id);
      const defaultPath = workbookFileName(ruleSet.name);
      const dialog = { title: '导出黑白名单 Excel', defaultPath, parent: window };
      return saveWorkbook(dialog, () => createRuleWorkbook(ruleSet));
    }),
  );
  handle('ruleset:download-excel-template', ({ window }) =>
    answer(() => {
      const defaultPath = '黑白名单导入模板.xlsx';
      const dialog = { title: '下载黑白名单 Excel 模板', defaultPath, parent: window };
      // Needs no rule set: the template is the same for all, so the store isn't asked.
      return saveWorkbook(dialog, createRuleTemplate);
    }),
  );
}
