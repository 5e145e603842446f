/*
 * Runs the adapter's tools directly on the application's real service, without a process or a pipe
 * between them, and checks the advice that the assistant gets. A job is moved from state to state,
 * partly by tool calls and partly by what the user would do in the window. After each move `steps`
 * puts the same three questions and collects the instructions. Asking isn't free of effects: one
 * of the three asks for a restore, and the later steps build on that.
 */
import { writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { AiCollabService } from '#main/aicollab/service/ai-collab-service.ts';
import type { JobDesk } from '#main/aicollab/service/job-desk.ts';
import type { GatewayMethod, McpToolName } from '#shared/aicollab/tool-names.ts';
import { codeOf } from '#shared/errors.ts';
import { type Fields, fieldsOf } from '#shared/unknown-values.ts';
import { CALLER, createTestDesk, GRANTED } from '#tests/helpers/ai-jobs.ts';
import { createReview, fileOf } from '#tests/helpers/ai-reviews.ts';
import { newConversation } from './conversation.ts';
import { AFTER_REFUSAL } from './next-steps.ts';
import { OPERATIONS } from './operations.ts';

/** An assistant that waits for nothing, on the application's own service. */
function startAssistant({ store, root, dependencies }: JobDesk) {
  const service = new AiCollabService({ store, root, dependencies, onJobChanged: () => {} });
  const answers: Partial<Record<GatewayMethod, (params: Fields) => Promise<unknown>>> = {
    start_secure_review: (params) => service.startSecureReview(CALLER, params),
    start_local_restore: (params) => service.startLocalRestore(CALLER, params),
    get_review_status: ({ jobId }) => service.getReviewStatus(CALLER, jobId),
    wait_review_delivery: (params) => service.waitForReviewDelivery(CALLER, params),
    wait_restore_completion: (params) => service.waitForRestoreCompletion(CALLER, params),
    get_sanitized_artifact: (params) => service.getArtifact(CALLER, params),
    allocate_result_slot: (params) => service.allocateSlot(CALLER, params),
    submit_pseudonymized_result: (params) => service.submitResult(CALLER, params),
    request_local_restore: (params) => service.requestRestore(CALLER, params),
  };
  // One conversation for all calls, since the slots and what was last told are remembered in it
  // from one tool to the next.
  const conversation = newConversation();
  const call = (tool: McpToolName, args: Fields): Promise<Fields> =>
    OPERATIONS[tool](
      {
        conversation,
        deadline: Date.now() + 60_000,
        // Parameters may come as a function, as with the real client, and are worked out at the
        // moment of asking.
        ask: async (method, params) =>
          fieldsOf(await answers[method]!(typeof params === 'function' ? params() : params)),
      },
      args,
    );
  /** What the assistant is told to do, by each tool that it may ask in any state of a job. */
  async function steps(jobId: unknown): Promise<string[]> {
    // The order is fixed, and the tests pick by it: 0 is the delivery, 1 the restore's completion,
    // 2 the opening of a restore.
    const told: string[] = [];
    for (const tool of [
      'check_document_delivery',
      'check_restore_completion',
      'open_morvek_restore',
    ] as const) {
      // Spreading `false` adds nothing, so only open_morvek_restore gets a round. With
      // `waitSeconds: 0` the time is up at once and waitFor returns the first answer.
      const round = tool === 'open_morvek_restore' && { roundId: 'mvr_0001' };
      // A refusal counts as advice too: its code leads to the text in AFTER_REFUSAL. A code
      // without one ends up as the word "undefined", which no expectation matches.
      const answer = await call(tool, { jobId, waitSeconds: 0, ...round }).catch(
        (error): Fields => ({ instructions: AFTER_REFUSAL[codeOf(error) ?? ''] }),
      );
      told.push(String(answer.instructions ?? answer.nextAction));
    }
    return told;
  }
  return { service, call, steps };
}

test('in every state of a job the assistant hears what comes next, or what the user has to do', async () => {
  const { desk, write } = await createTestDesk();
  const { service, call, steps } = startAssistant(desk);
  const { jobId } = (await call('start_morvek_redaction', {})) as { jobId: string };
  expect(await steps(jobId)).toEqual([
    expect.stringContaining('授权'),
    expect.stringContaining('check_document_delivery'),
    expect.stringContaining('请先提交'),
  ]);
  await service.authorizeFromRenderer(jobId, GRANTED, false);
  // Now that access is granted, it is up to the user to choose.
  expect((await steps(jobId))[0]).toContain('选择');
  await service.cancelFromRenderer(jobId);
  // A job that was cancelled has to say so, instead of sending the assistant into another wait.
  expect((await steps(jobId))[1]).toContain('已在Tavrin中拒绝或取消');

  // A restore by itself has no round, so that open_morvek_restore would lead nowhere.
  const restore = await call('start_morvek_restoration', { sourcePath: await write('稿.docx', 'x') });
  await service.authorizeFromRenderer(String(restore.jobId), GRANTED, true);
  const view = await call('check_document_delivery', { jobId: restore.jobId, waitSeconds: 0 });
  // Asked for a delivery, a job that only restores points to the tool that does fit it.
  expect(view).toMatchObject({ nextAction: 'check_restore_completion' });
});

test.each([
  ['ai_process_restore', '正在本机还原', 'continue_current_document_review'],
  ['ai_process', 'open_morvek_restore', undefined],
] as const)(
  'after the result of a job with %s it hears how the restore stands',
  async (taskMode, first, last) => {
    const { desk, jobId, release } = await createReview({ taskMode });
    const { service, call, steps } = startAssistant(desk);
    await release();
    const { roundId, slotId, slotPath } = await call('receive_sanitized_document', { jobId });
    // The result goes to the path that the application allocated, and fileOf gets that path as
    // well. The placeholder in the text is what the restore is about.
    await writeFile(String(slotPath), fileOf(String(slotPath), '【姓名001】应付款'));
    await call('submit_reviewed_document', { jobId, roundId, slotId });
    expect((await steps(jobId))[1]).toContain(first);
    // With `ai_process` the assistant is told to open the restore itself, and the test ends there.
    if (!last) return;
    await service.markRestoreFailedFromRenderer(jobId, String(roundId));
    // This round of `steps` also calls open_morvek_restore, and the completion marked below relies
    // on it. Leaving the call out would leave the restore failed.
    expect((await steps(jobId))[0]).toContain('重试');
    // Asking for it once more has taken the restore up again.
    await service.markRestoreCompletedFromRenderer(jobId, String(roundId), { replacementCount: 1 });
    // The earlier failure must not linger: once completed, the advice is to go on with the next
    // round of the review.
    expect((await steps(jobId))[1]).toContain(last);
  },
);
