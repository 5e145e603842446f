/*
 * Renders the facts of one failure bundle as lines of Chinese text. The records' details are
 * merged three ways: over everything, over what the connector wrote, and over the application's
 * own task_state records, so that the mode asked for stands beside the mode the task really had.
 * Nothing is read or written here. The caller must hand the records over in order of time, as both
 * the merging and the latest failure, record and state go by position.
 */
import { AI_ADAPTERS } from '#shared/aicollab/adapters.ts';
import type { ClientFacts } from './client-facts.ts';
import type { DetailsSummary } from './details-summary.ts';
import type { DiagnosticRecord } from './diagnostic-record.ts';
import type { AI_COLLAB_TASK_PURPOSES } from './vocabulary.ts';

/**
 * Keyed by the purposes of the vocabulary, so a purpose added there doesn't compile until it has a
 * label here.
 */
const GOAL_LABELS: Record<(typeof AI_COLLAB_TASK_PURPOSES)[number], string> = {
  contract_review: '合同审查',
  document_comparison: '文档对比',
  proofreading: '错别字检查',
  summary: '摘要',
  clause_revision: '条款修改',
  relation_extraction: '关系提取',
  timeline: '时间线',
  redaction: '脱敏',
  restoration: '还原',
  other: '其他',
};

export interface BundleFacts {
  diagnosticId: string;
  adapter: DiagnosticRecord['adapter'];
  /** The oldest first, at least one of them failed. */
  records: DiagnosticRecord[];
  client: Partial<ClientFacts>;
  isTruncated: boolean;
}

/** What the user and support read first. */
export function bundleSummary({ diagnosticId, adapter, records, client, isTruncated }: BundleFacts): string {
  const all = mergedDetails(records);
  const asked = mergedDetails(records.filter(({ side }) => side === 'connector'));
  const task = mergedDetails(
    records.filter(({ side, stage }) => side === 'morvek' && stage === 'task_state'),
  );
  const last = records.at(-1);
  // May be an earlier record than `last`: after a failure followed by a success, the two lines of
  // the summary differ.
  const failed = records.findLast(({ outcome }) => outcome === 'failed');
  // The caller strips facts that are 'unknown' from `client`; the word comes back here.
  const fact = (name: keyof ClientFacts) => client[name] ?? 'unknown';
  return [
    'AI 协作失败诊断',
    `排查编号：${diagnosticId}`,
    `客户端：${adapter === 'unknown' ? '未知' : AI_ADAPTERS[adapter]}`,
    `客户端版本：${fact('clientVersion')}（来源：${fact('clientVersionSource')}）`,
    `安装包版本：${fact('installedClientVersion')}（仅代表安装信息，不证明当前运行版本）`,
    `连接器版本：${fact('connectorVersion')}；协议：${fact('protocolVersion')}`,
    `模型：${fact('modelName')}；版本：${fact('modelVersion')}；来源：${fact('modelSource')}`,
    `AI 声明的任务目标：${listed(asked.goals?.map((goal) => GOAL_LABELS[goal])) ?? '未提供'}`,
    `请求模式：${asked.taskMode ?? '未提供'}；实际任务模式：${task.taskMode ?? '未进入任务或未知'}；视角：${asked.perspective ?? '未提供'}`,
    `还原授权：${answer(task.allowRestorePath, '已包含', '未包含')}；假名表可用：${answer(task.mappingAvailable, '是', '否')}`,
    `OCR 启动健康检查：${answer(all.ocrAvailable, '通过', '失败')}`,
    `输入：${all.fileCount ?? '未知'} 份；格式：${listed(all.inputFormats) ?? '未知'}`,
    `成果要求：${listed(all.outputKinds) ?? '未提供'}；格式：${all.requestedResultFormat ?? all.resultFormat ?? '未提供'}`,
    ...documentLines(records),
    `最近失败：${failed?.at}；阶段：${failed?.stage}；错误码：${failed?.code ?? 'INTERNAL_ERROR'}`,
    `最近记录：${last?.at}；状态：${last?.state ?? last?.outcome}`,
    `事件数量：${records.length}；历史可能截断：${isTruncated ? '是' : '仅保留限额内近期记录'}`,
    '请结合协作过程.jsonl 中的请求与实际状态判断原因；AI 声明不等于用户原话或执行证据。',
    '未收到请求不能证明外部 AI 故障。插件未运行、AI 未调用工具或客户端内部失败可能需要客户端日志。',
    '本包不包含文档、原文、聊天全文、真实文件名、完整路径、假名映射或密钥。unknown 表示未提供或无法核实。',
  ].join('\r\n');
}

/** One for each document of a batch. */
function documentLines(records: DiagnosticRecord[]): string[] {
  // Only a record with both ids is of a document; for others the empty list adds nothing. The set
  // keeps the order of first appearance, which gives the documents their numbers.
  const documents = new Set(records.flatMap(({ jobId, parentJobId }) => (parentJobId && jobId) || []));
  return [...documents].map((jobId, index) => {
    const own = records.filter((record) => record.jobId === jobId);
    const formats = own.find(({ details }) => details.inputFormats)?.details.inputFormats;
    return `文件 ${index + 1}：${listed(formats) ?? '未知格式'}；最近状态 ${own.at(-1)?.state ?? '见事件记录'}`;
  });
}

/** The later ones win. */
function mergedDetails(records: DiagnosticRecord[]): DetailsSummary {
  // Works because a summary leaves out what it doesn't know: a later record without `fileCount`
  // keeps the earlier count, where an undefined one would erase it.
  return Object.assign({}, ...records.map(({ details }) => details));
}

function listed(words: readonly string[] | undefined): string | undefined {
  // Undefined passes through, so that the caller's `??` can put its own wording there.
  return words?.join('、');
}

function answer(value: boolean | undefined, yes: string, no: string): string {
  // False is an answer; only a missing value is reported as not known.
  if (value === undefined) return '未知';
  return value ? yes : no;
}
