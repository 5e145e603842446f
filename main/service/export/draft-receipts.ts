// Saving a long draft can outlive the page's wait, or be sent twice. A save runs once for each request id, and the
// page can ask for its result later.

const KEPT_RECEIPTS = 512;

export type DraftSaveResult = { success: boolean; error?: string; [field: string]: unknown };

interface Receipt {
  owner: number;
  result?: DraftSaveResult;
}

export class DraftSaveReceipts {
  /** In the order in which the saves started. */
  readonly #receipts = new Map<string, Receipt>();

  async save(
    owner: number,
    requestId: string,
    action: () => Promise<DraftSaveResult>,
  ): Promise<DraftSaveResult> {
    if (this.#receipts.has(requestId)) {
      return this.query(owner, requestId) ?? { success: false, error: 'DRAFT_SAVE_ALREADY_RUNNING' };
    }
    const receipt: Receipt = { owner };
    this.#receipts.set(requestId, receipt);
    let result: DraftSaveResult;
    try {
      result = await action();
    } catch {
      result = { success: false, error: 'DRAFT_SAVE_FAILED' };
    }
    receipt.result = result;
    this.#dropOldest(receipt);
    return result;
  }

  query(owner: number, requestId: string): DraftSaveResult | undefined {
    const receipt = this.#receipts.get(requestId);
    return receipt?.owner === owner ? receipt.result : undefined;
  }

  #dropOldest(newest: Receipt): void {
    if (this.#receipts.size <= KEPT_RECEIPTS) return;
    for (const [requestId, receipt] of this.#receipts) {
      if (!receipt.result || receipt === newest) continue;
      this.#receipts.delete(requestId);
      return;
    }
  }
}
