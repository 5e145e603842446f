import type { Envelope } from '#bridge/contract/envelope.ts';
import type { WorkspaceSaveResult, WorkspaceSaveState } from '#bridge/contract/workspace.ts';

const KEPT_RECEIPTS = 100;
const LIFETIME_MS = 60 * 60_000;

type SaveAnswer = Envelope<WorkspaceSaveResult>;

interface Receipt {
  pageId: number;
  startedAt: number;
  running: Promise<SaveAnswer>;
  answer?: SaveAnswer;
}

/** A page that has lost the answer of a save gets it again, without a second save. */
export class SaveReceipts {
  readonly #receipts = new Map<string, Receipt>();

  async once(pageId: number, requestId: string, save: () => Promise<SaveAnswer>): Promise<SaveAnswer> {
    if (!requestId) return save();
    const known = this.#receipts.get(requestId);
    if (known?.pageId === pageId) return known.running;
    if (known) {
      return {
        success: false,
        error: { code: 'WORKSPACE_SAVE_REQUEST_CONFLICT', message: '保存任务编号已由其他窗口使用' },
      };
    }
    const receipt: Receipt = { pageId, startedAt: Date.now(), running: save() };
    this.#receipts.set(requestId, receipt);
    this.#prune();
    receipt.answer = await receipt.running;
    return receipt.answer;
  }

  stateOf(pageId: number, requestId: string): WorkspaceSaveState {
    const receipt = this.#receipts.get(requestId);
    if (receipt?.pageId !== pageId) return { state: 'missing' };
    return receipt.answer ? { state: 'completed', receipt: receipt.answer } : { state: 'running' };
  }

  #prune(): void {
    for (const [id, { startedAt, answer }] of this.#receipts) {
      if (this.#receipts.size <= KEPT_RECEIPTS && Date.now() - startedAt < LIFETIME_MS) return;
      if (answer) this.#receipts.delete(id);
    }
  }
}
