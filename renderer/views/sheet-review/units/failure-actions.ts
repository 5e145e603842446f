// What the buttons under a failure do.
import { ref } from 'vue';
import { type TableAction, tableOperationFailureText } from '#renderer/review/model/units/table-operation.ts';
import { runExcelOperation } from '#renderer/review/tables/run-operation.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useCaseStore } from '#renderer/shell/case-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { codedError } from '#shared/errors.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import type { SheetReviewEmit } from '../sheet-review-contract.ts';
import type { SheetAudit } from './audit.ts';
import type { Formulas } from './formulas.ts';
import type { Marking } from './marking.ts';
import type { ControllerName, Operations } from './operations.ts';
import type { SheetSearch } from './search.ts';
import type { Selecting } from './selecting.ts';
import type { SheetDraft } from './sheet-draft.ts';

const HELP_OF_CODE: Record<string, string> = {
  EXCEL_VALUE_CACHE_MISSING:
    '在 Excel/WPS 中打开原件，完成公式计算并保存。保存当前 QAV 后，将重新保存的文件作为新审查导入；旧标记不会自动套用到内容不同的新文件。',
  TABLE_MARK_LIMIT:
    '先保存当前 QAV。在 Excel/WPS 中将原表按工作表或行范围另存为多份文件，再分别导入审查。拆分后的文件属于新原件。',
  ENOSPC: '表格临时文件使用系统临时目录所在磁盘。请释放该磁盘空间；仅更换导出目录不能解除临时空间不足。',
};
const GENERAL_HELP =
  '可缩小行范围、改查当前工作表或逐处划选补录。小范围仍失败时，先保存 QAV，再恢复表格处理；保存失败时请保留当前窗口。';
const NO_ISSUE_HELP =
  '请在 Excel/WPS 中检查公式计算结果。当前问题没有可靠的单元格定位，软件不会猜测跳转位置。';

interface Needs {
  state: SheetDraft;
  operations: Operations;
  selecting: Selecting;
  marking: Marking;
  search: SheetSearch;
  audit: SheetAudit;
  formulas: Formulas;
}

export function useFailureActions(emit: SheetReviewEmit, needs: Needs) {
  const { state, operations, selecting, marking, search, audit, formulas } = needs;
  const { main, rangeInput, help } = operations;
  const toast = useToastStore();
  const caseStore = useCaseStore();
  const [rangeStart, rangeEnd] = [ref(1), ref(1)];

  async function recover(name: ControllerName, rebind = false): Promise<boolean> {
    const controller = operations[name];
    const run = async (signal: AbortSignal) => {
      const request = { sessionId: state.session.value.sessionId, rebind };
      const answer = operations.accepted(await runExcelOperation(pelno().excel, 'recover', request, signal));
      if (answer.canceled) throw codedError('TABLE_OPERATION_CANCELLED', '已取消重新选择原件');
      const { sessionId, fileName, sourceRef, book } = answer;
      state.session.value = { sessionId, fileName, sourceRef, book };
      emit('table-recovered', state.session.value);
      return { committed: true };
    };
    if (!(await controller.execute(controller.state.scope, '恢复表格处理', 'recover', run))) return false;
    if (name === 'search') await search.search();
    else if (name === 'formula') await formulas.replan();
    else if (name === 'main') main.state.text = '表格处理已恢复，当前修改已保留，请再次提交原操作。';
    return true;
  }

  function narrow(name: ControllerName, text: string, ranges?: CellRange[]): void {
    const scope = { sheetId: state.sheet.value.id, ranges };
    rangeInput.value = null;
    operations[name].clear();
    if (name === 'search') {
      operations.searchScope.value = scope;
      return;
    }
    operations.processingScope.value = scope;
    operations[name].state.text = text;
    void audit.check();
  }

  function useRange(name: ControllerName): void {
    const { rows, cols } = state.sheet.value;
    const [first, last] = [rangeStart.value, rangeEnd.value];
    if (!Number.isInteger(first) || !Number.isInteger(last) || first < 1 || last < first || last > rows) {
      toast.warning('请输入有效的起止行号。');
    } else
      narrow(name, '处理范围已调整，请再次提交。', [{ r1: first - 1, r2: last - 1, c1: 0, c2: cols - 1 }]);
  }

  function askForRange(name: ControllerName): void {
    const { r1 = 0, r2 = state.sheet.value.rows - 1 } = selecting.ranges.value.at(0) ?? {};
    [rangeStart.value, rangeEnd.value, rangeInput.value] = [r1 + 1, r2 + 1, name];
  }

  function leaveToSingleCells(name: ControllerName): void {
    marking.closeManualDialog();
    audit.close();
    selecting.closeMenu();
    rangeInput.value = null;
    operations[name].clear();
    main.state.text = '可在当前单元格双击划选需要补录的文字，再使用此处添加。';
  }

  async function copyFailure(name: ControllerName): Promise<void> {
    const { failure, name: operation } = operations[name].state;
    if (!failure) return;
    const text = tableOperationFailureText(caseStore.environment.appVersion ?? '', operation, failure);
    const answer = await pelno()
      .clipboard.writeText(text)
      .catch(() => null);
    if (answer?.success) toast.success('问题信息已复制，不包含表格内容。');
    else toast.warning(`无法复制，请记录错误编号：${failure.code}`);
  }

  function locateIssue(): void {
    if (operations.issue.value) selecting.locate(operations.issue.value);
    else help.value = NO_ISSUE_HELP;
  }

  /** The others follow an export, which the workbench runs and answers for. */
  const actions: Partial<Record<TableAction, (name: ControllerName) => unknown>> = {
    retry: (name) => (name === 'page' ? recover(name) : operations[name].retry()),
    individual: leaveToSingleCells,
    range: askForRange,
    sheet: (name) => narrow(name, '处理范围已改为当前工作表，请再次提交。'),
    recover: (name) => recover(name),
    'choose-source': (name) => recover(name, true),
    save: () => emit('save-progress', false),
    'save-as': () => emit('save-progress', true),
    reopen: () => emit('reopen-progress'),
    locate: locateIssue,
    help: (name) => {
      help.value = HELP_OF_CODE[operations[name].state.failure?.code ?? ''] ?? GENERAL_HELP;
    },
    copy: copyFailure,
  };

  return { actions, rangeStart, rangeEnd, useRange, recover };
}
