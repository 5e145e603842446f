// An assistant waits for its documents. The answer tells it what to do next, and what to tell the user.

import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { jobWorkflow } from '#main/aicollab/jobs/job-views.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import { AI_COLLAB_FAILURE_MESSAGES } from '#shared/aicollab/failure-messages.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type { AiCollabJobView, AiJobStatistics, AiRecognitionHold } from '#shared/aicollab/job-view.ts';
import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import { fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import type { JobDesk, WaitedView } from '../job-desk.ts';
import { NEXT_ACTIONS } from '../results/submit-result.ts';

export interface ReviewDelivery extends WaitedView {
  executionMode: AiCollabRedactionOptions['executionMode'];
  /** A tool to call, or what else there is to do. */
  nextAction: string;
  userMessage?: string;
  instructions?: string;
  failedDocumentCount: number;
  visualFallbackCount: number;
  humanReviewRecommended: true;
}

const DELIVERED_STATES: readonly AiCollabJobState[] = [
  'sanitized_artifact_ready',
  'analyzing_by_ai',
  'validating_ai_result',
  'restoring',
  'round_completed',
];
const PREPARING_STATES: readonly AiCollabJobState[] = [
  'waiting_for_session_authorization',
  'waiting_for_user_file_selection',
  'waiting_for_human_review',
  'building_sanitized_artifact',
  'waiting_for_task_selection',
];
const STOPPED_STATES = ['failed', 'cancelled_by_user'] as const;
/** In which a recognition that waits no longer matters. */
const RECOGNISED_STATES: readonly AiCollabJobState[] = [
  ...STOPPED_STATES,
  'completed',
  'round_completed',
  'sanitized_artifact_ready',
];

export async function waitForReviewDelivery(
  desk: JobDesk,
  caller: AiCollabCaller,
  params: unknown,
): Promise<ReviewDelivery> {
  const { jobId, waitSeconds, afterUpdatedAt } = fieldsOf(params);
  // What was found is worth telling while the user still reviews it, but only once.
  const hasNews = (job: AiCollabJob) =>
    job.state === 'waiting_for_human_review' &&
    (job.statistics !== undefined || job.recognitionHold?.reason === 'user_is_asked') &&
    job.updatedAt !== afterUpdatedAt;
  const known = await desk.owned(caller, jobId);
  await desk.showAgain(known);
  const wait = hasNews(known)
    ? { timedOut: false, retry: true }
    : (await desk.waitForStates(caller, jobId, waitSeconds, DELIVERED_STATES, hasNews)).wait;
  const job = await desk.owned(caller, jobId);
  const view = await desk.projectWithDocuments(job);
  return deliveryOf(job, { ...view, ...(wait && { wait }) });
}

function deliveryOf(job: AiCollabJob, view: WaitedView): ReviewDelivery {
  const documents: readonly AiCollabJobView[] = view.documents ?? [view];
  const hasStopped = isOneOf(job.state, STOPPED_STATES);
  const executionMode = job.redactionOptions?.executionMode ?? 'automatic';
  const isWithUser =
    job.state === 'waiting_for_human_review' && (executionMode === 'human_review' || unmaskedCount(job) > 0);
  const delivery: ReviewDelivery = {
    ...view,
    executionMode,
    nextAction: hasStopped
      ? 'report_failed_documents'
      : isWithUser
        ? 'wait_for_user_review_in_morvek'
        : nextToolFor(job),
    failedDocumentCount: documents.filter(({ status }) => status === 'failed').length,
    visualFallbackCount: documents.filter(({ sanitizedArtifact }) => sanitizedArtifact?.fallbackReason)
      .length,
    humanReviewRecommended: true,
  };
  if (hasStopped) return { ...delivery, wait: { timedOut: false, retry: false }, ...failureTexts(job) };
  if (PREPARING_STATES.includes(job.state)) delivery.wait ??= { timedOut: false, retry: true };
  if (isWithUser && unmaskedCount(job) > 0) return { ...delivery, ...unmaskedTexts(unmaskedCount(job)) };
  if (job.recognitionHold && !RECOGNISED_STATES.includes(job.state)) {
    return { ...delivery, ...holdTexts(job.recognitionHold) };
  }
  if (!job.statistics) return delivery;
  return { ...delivery, ...statisticsTexts(job.state, job.statistics, delivery, openText(documents)) };
}

/** Of a job in which nobody has to look on, the documents that are handed over only after the user's yes. */
function unmaskedCount({ redactionOptions, statistics }: AiCollabJob): number {
  if (redactionOptions?.executionMode !== 'automatic' || statistics?.humanReviewed) return 0;
  return statistics?.perDocument?.filter(({ entityCount }) => entityCount === 0).length ?? 0;
}

function nextToolFor(job: AiCollabJob): string {
  const { state } = job;
  // It delivers nothing, and its result has no round that an assistant could name.
  if (jobWorkflow(job) === 'standalone_restore') return 'check_restore_completion';
  if (PREPARING_STATES.includes(state)) return 'check_document_delivery';
  return NEXT_ACTIONS[state] ?? 'receive_sanitized_document';
}

type Texts = Required<Pick<ReviewDelivery, 'userMessage' | 'instructions'>>;

function failureTexts({ state, failureCode }: AiCollabJob): Texts {
  if (state === 'cancelled_by_user') {
    return {
      userMessage: '本次任务已在Tavrin中拒绝或取消，不再向 AI 交付文档。',
      instructions:
        '请用中文转述 userMessage，不要继续轮询，也不要自行重新发起；仅在用户再次要求时新建任务。',
    };
  }
  if (failureCode === 'SETTINGS_NOT_AVAILABLE') {
    return {
      userMessage: `${AI_COLLAB_FAILURE_MESSAGES[failureCode]}。请核对名称。`,
      instructions:
        '请向用户核对 profile 和 rule_set 的名称后重新调用 start_morvek_redaction；用户没有指定时请省略，按用户当前的设置处理。',
    };
  }
  if (failureCode === 'RECOGNITION_BACKEND_NOT_READY') {
    return {
      userMessage:
        '识别引擎尚未就绪（常见于应用冷启动后立即提交），本批文档未交付给 AI。请稍后重试；引擎就绪后任务会自动继续，无需人工核查。',
      instructions:
        '请用中文告知用户识别引擎尚未就绪、稍后重新提交即可，不要声称文档识别失败，也不要要求人工核查。',
    };
  }
  return {
    userMessage: '本次处理未完成，失败文档未交付给 AI。请在Tavrin中查看失败项并人工核查。',
    instructions: '请用中文告知用户失败，不要继续轮询此任务或声称全部文档已完成。',
  };
}

function unmaskedTexts(count: number): Texts {
  return {
    userMessage: `有 ${count} 份文档没有识别到敏感信息，将按原文交付。请在Tavrin中检查并确认，之后才会交付。`,
    instructions: '请用中文转述 userMessage，等待用户在Tavrin中确认，并继续调用 check_document_delivery。',
  };
}

function holdTexts({ reason, waitedMs, imageLike, pageCount }: AiRecognitionHold): Texts {
  if (reason === 'user_is_asked') {
    return {
      userMessage: 'Tavrin正在等待您处理弹出的提示（如确认或输入密码），处理后任务会自动继续。',
      instructions:
        '请立即用中文转述 userMessage，并继续调用 check_document_delivery；不要代为索取密码，也不要声称仍在识别。',
    };
  }
  const seconds = Math.max(Math.ceil(waitedMs / 1000), 1);
  const kind = imageLike ? '含图片型文档' : '文档待识别';
  const pages = pageCount === undefined ? '' : `，共 ${pageCount} 页`;
  return {
    userMessage: `Tavrin正在等待识别引擎就绪（已等待约 ${seconds} 秒，${kind}${pages}），就绪后将自动继续识别，请稍后再查询。`,
    instructions:
      '请用中文告知用户文档仍在处理中、识别引擎就绪后会自动继续，稍后再查询；不要把等待当作识别失败，也不要要求人工核查。',
  };
}

/** As the result dialog tells a user who exports for himself. */
function openText(documents: readonly AiCollabJobView[]): string {
  const reported = documents.flatMap(({ statistics }) => statistics ?? []);
  const points = new Set(reported.flatMap(({ openPoints = [] }) => openPoints));
  const left = reported.reduce((sum, { leftReadable = 0 }) => sum + leftReadable, 0);
  const missing = documents.flatMap(({ status }, index) =>
    isOneOf(status, STOPPED_STATES) ? index + 1 : [],
  );
  return [
    missing.length > 0 && `本批的文档 ${missing.join('、')} 处理失败，未交付给 AI，请在Tavrin中查看。`,
    points.size > 0 && `以下内容未经完整检查，可能仍有敏感信息，需人工核查：${[...points].join('；')}。`,
    left > 0 && `另有 ${left} 处由用户选择保留原文。`,
  ]
    .filter(Boolean)
    .join('');
}

function statisticsTexts(
  state: AiCollabJobState,
  statistics: AiJobStatistics,
  delivery: ReviewDelivery,
  open: string,
): Texts {
  const { documentCount, entityCount, lowConfidenceCount, unknownConfidenceCount } = statistics;
  const { visualFallbackCount } = delivery;
  const isReviewedByHand = delivery.executionMode === 'human_review';
  const parts = [
    `Tavrin已完成 ${documentCount} 份文档的软件内识别，共识别 ${entityCount} 处敏感实体，其中 ${lowConfidenceCount} 处低置信实体。`,
    unknownConfidenceCount !== 0 && `另有 ${unknownConfidenceCount} 处实体无法判断置信度。`,
    statistics.humanReviewed
      ? '您已完成人工复核。'
      : isReviewedByHand
        ? '尚未完成人工复核，需在Tavrin内完成后才能交付。'
        : '尚未进行人工复核，建议检查识别结果；自动流程无需等待人工确认。',
    open,
    !statistics.humanReviewed && modeNote(state, isReviewedByHand),
    visualFallbackCount !== 0 &&
      `其中 ${visualFallbackCount} 份 Markdown 未能交付，已改用校验通过的假名 PDF/图片继续审查。`,
  ];
  return {
    userMessage: parts.filter(Boolean).join(''),
    instructions:
      '请立即用中文完整转述 userMessage，再继续后续工具调用。若 documents 中存在失败项，须明确说明失败数量和审查范围，不能声称全部文件已处理。人工模式须等待用户在Tavrin完成复核；全自动模式的 QAV 仅在导出后打开，不需要确认、关闭或在聊天中回复才能继续。',
  };
}

function modeNote(state: AiCollabJobState, isReviewedByHand: boolean): string {
  const isUnderWay = isOneOf(state, [
    'waiting_for_human_review',
    'building_sanitized_artifact',
    'sanitized_artifact_ready',
  ] as const);
  if (!isUnderWay) return '';
  if (isReviewedByHand) {
    return 'Tavrin已打开统一脱敏审查界面（QAV）。当前为人工审查模式：完成复核并导出后，AI 才会继续；退出不视为完成复核。';
  }
  return state === 'sanitized_artifact_ready'
    ? '当前为全自动模式：假名稿已经交付；AI 可立即领取。QAV 只供自愿检查，不需要点击完成复核。批量逐份审查时从 documents 领取；综合报告按父任务及附件领取。'
    : '当前为全自动模式：Tavrin正在后台识别并导出，完成后才会打开统一脱敏审查界面（QAV）供检查；AI 不必等待人工点击。';
}
