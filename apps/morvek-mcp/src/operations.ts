// What each tool does, in terms of the application's own operations.
import type { AiArtifactView, AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { AI_MASKING_MODES, AI_TASK_MODES } from '#shared/aicollab/redaction-options.ts';
import type { McpToolName } from '#shared/aicollab/tool-names.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { type Fields, textOf } from '#shared/unknown-values.ts';
import { batchDelivery } from './batchDelivery.ts';
import { ADAPTER_VERSION } from './buildInfo.ts';
import { type ToolTurn, waitFor, waitForDelivery } from './conversation.ts';
import { checkArtifact } from './exchange-files.ts';
import { AdapterError } from './gatewayClient.ts';
import { AFTER_SUBMISSION, stepAfterRestore, stepBeforeRestore, stepWhileWaiting } from './next-steps.ts';

/**
 * Carries out each tool as one or more requests to the application and adds what the assistant
 * should do next. An operation receives the turn, which holds `ask` and the conversation's memory,
 * and arguments that are already checked and in camelCase. Answers mostly pass through guided,
 * which fills in instructions only where the application gave none. The tools are linked by the
 * conversation: withSlot notes each result slot and the time of first receipt, and
 * submit_workspace_result accepts only a slot noted there, so a document must be received before
 * its result can be submitted that way.
 */
type Operation = (turn: ToolTurn, args: Fields) => Promise<Fields>;

const AWAIT_DELIVERY = '请用 jobId 调用 check_document_delivery 持续等待。';
const AWAIT_RESTORE =
  '请用 jobId 调用 check_restore_completion 持续等待；Tavrin弹出密码框时，由用户在本机输入。';
const WRITE_RESULT =
  '请读取 exchangePath（及 attachments 中各文件）并完成用户的要求，所有假名须原样保留。成果写入 slotPath 后调用 submit_reviewed_document；无法写入该位置时，写在你的工作区并调用 submit_workspace_result。';

export const OPERATIONS: Record<McpToolName, Operation> = {
  start_morvek_redaction: (turn, args) => startReview(turn, args, 'automatic'),
  start_morvek_redaction_for_user_manual_review: (turn, args) => startReview(turn, args, 'human_review'),

  async start_morvek_restoration({ ask }, args) {
    return afterStart(await ask('start_local_restore', args), AWAIT_RESTORE);
  },

  async check_document_delivery(turn, args) {
    const view = await waitForDelivery(turn, args);
    const documents = view.documents && batchDelivery(view.documents as AiCollabJobView[]);
    // For a batch the fields from batchDelivery replace those of the view, so the lookup below
    // uses the merged nextAction. For a single document the spread of undefined adds nothing.
    const delivery = whileWaiting({ ...view, ...documents });
    // If the wait must be repeated, whileWaiting has already set a text and guided keeps it; the
    // submission text applies only once nothing is left to wait for.
    return guided(delivery, AFTER_SUBMISSION[textOf(delivery.nextAction)]);
  },

  // outputFormat is held back from the first request and used only for the slot, whereas
  // resultKind and replaceSlotId go into both.
  async receive_sanitized_document(turn, { outputFormat, ...args }) {
    const artifact = await turn.ask('get_sanitized_artifact', args);
    return withSlot(turn, artifact, { ...args, outputFormat });
  },

  submit_reviewed_document: submit,

  async submit_workspace_result(turn, args) {
    const { slots, receivedAt } = turn.conversation;
    // Fails before the application is asked when the slot is not one that withSlot noted in this
    // conversation.
    if (!slots.has(textOf(args.slotId)))
      throw new AdapterError('SLOT_NOT_AVAILABLE', '本次对话没有领取过这个结果槽');
    // withSlot sets receivedAt before it stores a slot, so a slot found above comes with a time.
    return submit(turn, { ...args, receivedAt });
  },

  async check_restore_completion(turn, { waitSeconds, ...params }) {
    // A plain status request comes first, so that a job which cannot be restoring yet is answered
    // at once instead of after a full wait.
    const view = await turn.ask('get_review_status', { jobId: params.jobId });
    const first = stepBeforeRestore(view);
    if (first) return guided(view, first);
    const waited = await waitFor(turn, 'wait_restore_completion', params, { waitSeconds });
    // whileWaiting has to run first: where it sets a text, the outcome of stepAfterRestore is
    // ignored.
    return guided(whileWaiting(waited), stepAfterRestore(waited));
  },

  async resume_morvek_task({ ask }, args) {
    return afterStart(await ask('resume_secure_review', args), AWAIT_DELIVERY);
  },

  async get_morvek_capabilities({ ask }) {
    // A failed ping becomes part of the answer rather than an error, so the tool can report that
    // the application is not running.
    const application = await ask('gateway_ping', {}).then(
      ({ ready, ocr }) => ({ running: true, ready, ocr }),
      (error) => {
        const code = codeOf(error);
        // Only CLIENT_NOT_RUNNING counts as not running. With UNAUTHORIZED, for example, `running`
        // is true and the code and message tell the rest.
        return { running: code !== 'CLIENT_NOT_RUNNING', code, message: messageOf(error) };
      },
    );
    return {
      application,
      adapterVersion: ADAPTER_VERSION,
      inputFormats: ['docx', 'doc', 'wps', 'xlsx', 'csv', 'md', 'pdf', 'jpg', 'jpeg', 'png'],
      resultFormats: ['docx', 'md', 'xlsx', 'csv'],
      taskModes: AI_TASK_MODES,
      maskingModes: AI_MASKING_MODES,
      limits: { filesPerTask: 100, sourceMegabytes: 50, resultMegabytes: 20 },
      ...(application.running && { instructions: '需要处理文档时，请调用 start_morvek_redaction。' }),
    };
  },

  list_morvek_saved_settings: ({ ask }) => ask('get_configuration_catalog', {}),

  async open_morvek_restore({ ask }, args) {
    return guided(await ask('request_local_restore', args), AWAIT_RESTORE);
  },

  async continue_current_document_review(turn, { jobId, ...choice }) {
    return withSlot(turn, await turn.ask('continue_review', { jobId }), { jobId, ...choice });
  },
};

async function startReview(
  { ask }: ToolTurn,
  { taskSummary: _, ...args }: Fields,
  executionMode: string,
): Promise<Fields> {
  // Empty lists are gone by now, so source_path together with `source_paths: []` does not end up
  // here.
  if (args.sourcePath && args.sourcePaths) {
    throw new AdapterError('INVALID_TOOL_ARGUMENTS', 'source_path 与 source_paths 请只填写一个');
  }
  // The order of the spread matters: purpose is a default that the arguments may replace, while
  // executionMode comes last and cannot be overridden. taskSummary has been taken out and is not
  // sent.
  const view = await ask('start_secure_review', { purpose: 'general_analysis', ...args, executionMode });
  return afterStart(view, AWAIT_DELIVERY);
}

async function submit({ ask }: ToolTurn, args: Fields): Promise<Fields> {
  const result = await ask('submit_pseudonymized_result', args);
  return guided(result, AFTER_SUBMISSION[textOf(result.nextAction)]);
}

/** A masked document with the place for what the assistant makes of it. */
async function withSlot(
  { ask, conversation }: ToolTurn,
  artifact: Fields,
  { jobId, outputFormat, resultKind, replaceSlotId }: Fields,
): Promise<Fields> {
  // Comes before the slot is requested: if the check throws, no slot is allocated and the
  // conversation stays as it was.
  await checkArtifact(artifact as Fields & AiArtifactView);
  // Keeps the time of the first document received; later ones do not move it.
  conversation.receivedAt ??= Date.now();
  const artifactId = textOf(artifact.artifactId);
  // Who reads the document once more goes on with the slot that he has.
  const current =
    conversation.slots.get(textOf(replaceSlotId)) ??
    [...conversation.slots.values()].findLast((slot) => slot.artifactId === artifactId);
  // Starts from the earlier slot's choice and replaces only what was given now. A slot with docx,
  // read again with resultKind derived_report, stays docx and becomes a derived report.
  const choice = {
    ...current?.choice,
    ...(outputFormat !== undefined && { outputFormat: textOf(outputFormat) }),
    ...(resultKind !== undefined && { resultKind: textOf(resultKind) }),
  };
  const slot = await ask('allocate_result_slot', { jobId, artifactId, ...choice, replaceSlotId });
  const { roundId, slotId, slotPath } = slot;
  // A new slotId goes to the end of the map, which is why findLast above finds the newest slot of
  // an artifact.
  conversation.slots.set(textOf(slotId), {
    roundId: textOf(roundId),
    slotId: textOf(slotId),
    slotPath: textOf(slotPath),
    artifactId,
    choice,
  });
  return guided({ ...slot, sanitizedArtifact: artifact }, WRITE_RESULT);
}

/** A repeated request may find its job under way. */
function afterStart(view: Fields, next: string): Fields {
  return guided(view, view.authorizationRequired ? `请提示用户在Tavrin中查看并授权本次任务。${next}` : next);
}

/** The application's own words go first. */
function guided(result: Fields, instructions: string | undefined): Fields {
  // Undefined instructions leave the key with no value, and JSON.stringify drops it when server.ts
  // writes the answer.
  return result.instructions ? result : { ...result, instructions };
}

function whileWaiting(view: Fields): Fields {
  const { retry } = (view.wait ?? {}) as Fields;
  // Only a literal true asks for another call; a view without `wait`, or with retry false, comes
  // back unchanged.
  return retry === true ? guided(view, stepWhileWaiting(view)) : view;
}
