// From whatever an operation on a spreadsheet threw to a text for the user and what can be done next.
import { isObject, textOf } from '#shared/unknown-values.ts';
import type { TableOperationFailure } from '../model/units/table-operation.ts';

type Advice = Pick<TableOperationFailure, 'message' | 'actions'>;

interface Operation {
  scope: string;
  /** As the texts call it: "搜索". */
  name: string;
}

interface FailureClass extends Advice {
  codes: RegExp;
  /** Without it the error keeps its own. */
  code?: string;
  /** From the second attempt on. */
  later?: Advice;
}

export const TABLE_MARK_LIMIT_TEXT =
  '本文件已达到标记或识别断点容量上限。请保存当前进度，将原表拆分后分别审查；缩小单次选区不能解除此限制。';

/** EXCEL_EXPORT_FAILED. Anything else may quote the table, and the code is offered for copying. */
const PLAIN_CODE = /^[A-Z][A-Z0-9_]{1,60}$/;

const HAS_CHINESE = /\p{Script=Han}/u;

/** The first that fits decides. */
const FAILURE_CLASSES: readonly FailureClass[] = [
  {
    codes: /^TABLE_RESULT_UNCONFIRMED$/,
    message: '操作结果尚未确认，请核对结果，勿重复提交。',
    actions: ['check-result', 'copy'],
  },
  {
    codes: /^TABLE_SOURCE_CHANGED$/,
    message: '所选文件与导入原件不同。请作为新文件审查，当前进度已保留。',
    actions: ['save', 'help'],
  },
  {
    codes: /TASK_CANCELLED|TABLE_OPERATION_CANCELLED/,
    code: 'TABLE_OPERATION_CANCELLED',
    message: '已取消本次操作，标记未改变。',
    actions: ['retry'],
  },
  {
    codes: /ENOSPC|EDQUOT|DATA_DISK_FULL/,
    code: 'ENOSPC',
    message: '临时空间不足，处理无法继续。请释放临时文件所在磁盘的空间后再试。',
    actions: ['save-as', 'help', 'retry'],
  },
  {
    codes: /EACCES|EPERM|EBUSY|EROFS/,
    code: 'TABLE_PATH_NOT_WRITABLE',
    message: '文件未能保存。请关闭占用文件的程序，或选择本机其他可写位置。',
    actions: ['save-as', 'retry'],
  },
  {
    codes: /CSV_ENCODING_UNREPRESENTABLE/,
    message: '部分替换内容无法使用原 CSV 编码保存，可改用 UTF-8 导出。',
    actions: ['utf8'],
  },
  {
    codes: /SOURCE_|ENOENT/,
    code: 'TABLE_SOURCE_UNAVAILABLE',
    message: '无法读取表格原件，请重新选择导入时使用的原文件。',
    actions: ['choose-source', 'save', 'copy'],
  },
  {
    codes: /TABLE_WORKER_|TABLE_SESSION_/,
    code: 'TABLE_WORKER_EXIT',
    message: '表格处理暂时不可用，可恢复后继续本次操作。',
    actions: ['recover', 'save'],
    later: {
      message: '暂时无法恢复表格处理。当前审查修改仍保留，请先保存进度，再重新打开。',
      actions: ['save', 'recover', 'copy'],
    },
  },
  {
    codes: /EXCEL_ENTITY_/,
    message: '此处标记与单元格内容不一致或存在重叠，请定位确认后导出。',
    actions: ['locate'],
  },
  {
    codes: /EXCEL_VALUE_CACHE_MISSING/,
    code: 'EXCEL_VALUE_CACHE_MISSING',
    message: '部分公式没有已保存的计算结果。请在 Excel/WPS 中完成计算并保存，再重新导入。',
    actions: ['locate', 'help'],
  },
  {
    codes: /TABLE_MARK_LIMIT|TABLE_CHECKPOINT_LIMIT/,
    code: 'TABLE_MARK_LIMIT',
    message: TABLE_MARK_LIMIT_TEXT,
    actions: ['save', 'help'],
  },
  {
    codes: /TABLE_STREAM_LIMIT|TABLE_READ_LIMIT|TABLE_RECOGNITION_TEXT_LIMIT/,
    code: 'TABLE_READ_LIMIT',
    message: '当前处理范围超过容量限制。请缩小范围、输入更完整的文字，或分工作表处理。标记未改变。',
    actions: ['range', 'sheet', 'help'],
  },
  {
    codes: /EXCEL_COMPLEX_OUTPUT/,
    code: 'EXCEL_COMPLEX_OUTPUT',
    message: '当前内容无法按原格式完成本次脱敏，可改用仅值 XLSX。',
    actions: ['values', 'help'],
  },
];

function adviceForExport(isLater: boolean): Advice {
  return isLater
    ? {
        message: '导出仍未完成。请另选输出位置；仍失败时，保存进度后恢复表格处理，或调整导出格式。',
        actions: ['save-as', 'recover', 'save', 'copy', 'retry'],
      }
    : {
        message: '导出未完成，审查进度已保留。请重试，或选择其他输出位置。',
        actions: ['retry', 'save-as'],
      };
}

function generalAdvice({ scope, name }: Operation, isLater: boolean, reason: string): Advice {
  if (scope === 'export') {
    const advice = adviceForExport(isLater);
    // The back end's own refusals say what to do; what a library says is no help.
    return HAS_CHINESE.test(reason) ? { ...advice, message: reason } : advice;
  }
  return isLater
    ? {
        message: `${name}仍未完成。可缩小范围分批处理；小范围仍失败时，请保存进度并恢复表格处理。`,
        actions: ['range', 'sheet', 'individual', 'recover', 'save', 'copy', 'retry'],
      }
    : {
        message: `${name}未完成，当前标记已保留。请重试，或调整处理范围。`,
        actions: ['retry', 'range'],
      };
}

export function classifyTableOperationFailure(
  error: unknown,
  attempts = 1,
  operation: Operation = { scope: 'general', name: '操作' },
): TableOperationFailure {
  const fields = isObject(error) ? error : {};
  const code = textOf(fields.code) || textOf(fields.errorCode);
  const found = FAILURE_CLASSES.find(({ codes }) => codes.test(code));
  const { message, actions } =
    (attempts > 1 && found?.later) ||
    found ||
    generalAdvice(operation, attempts > 1, textOf(fields.message).trim());
  return {
    code: found?.code ?? (PLAIN_CODE.test(code) ? code : 'TABLE_OPERATION_FAILED'),
    message,
    actions,
    attempts,
  };
}
