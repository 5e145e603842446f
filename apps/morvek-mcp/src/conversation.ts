// What the adapter remembers of one conversation, and the application's answers as the tools ask for them.
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { GatewayMethod } from '#shared/aicollab/tool-names.ts';
import { sleep } from '#shared/sleep.ts';
import { type Fields, fieldsOf, textOf } from '#shared/unknown-values.ts';

/** The application waits no longer for one request. */
const MAX_POLL_S = 45;
/** Left for the answer of the last poll to arrive. */
const ANSWER_MS = 5000;
const LEAST_PAUSE_MS = 1000;

interface ResultSlot {
  roundId: string;
  slotId: string;
  slotPath: string;
  artifactId: string;
  /** As the assistant chose them; the application settled the rest. */
  choice: { outputFormat?: string; resultKind?: string };
}

export interface Conversation {
  /** When the assistant got its first document. */
  receivedAt: number | undefined;
  /** The result slots by their ids, the newest last. */
  slots: Map<string, ResultSlot>;
  /** Of each job what the assistant was last told, and of which moment. */
  told: Map<string, { updatedAt: string; news: string }>;
}

/** One call of a tool. */
export interface ToolTurn {
  conversation: Conversation;
  /** When the assistant's program may give the call up. */
  deadline: number;
  ask(method: GatewayMethod, params: Fields | (() => Fields)): Promise<Fields>;
}

export function newConversation(): Conversation {
  return { receivedAt: undefined, slots: new Map(), told: new Map() };
}

/**
 * Asks again and again until something is settled, `isNews` says that the assistant should hear of it, or the time is
 * up. The assistant then sees from `wait` that it has to call again.
 */
export async function waitFor(
  { ask, deadline }: ToolTurn,
  method: GatewayMethod,
  params: Fields,
  { waitSeconds, isNews }: { waitSeconds: unknown; isNews?: (view: Fields) => boolean },
): Promise<Fields> {
  const latest = deadline - ANSWER_MS;
  const end = typeof waitSeconds === 'number' ? Math.min(latest, Date.now() + waitSeconds * 1000) : latest;
  const secondsLeft = () => Math.max(0, Math.round((end - Date.now()) / 1000));
  for (;;) {
    const askedAt = Date.now();
    const view = await ask(method, () => ({ ...params, waitSeconds: Math.min(MAX_POLL_S, secondsLeft()) }));
    if (fieldsOf(view.wait).retry !== true || isNews?.(view) || secondsLeft() === 0) return view;
    // It may have answered at once.
    await sleep(Math.max(0, askedAt + LEAST_PAUSE_MS - Date.now()));
  }
}

/** Waits until the documents are there, or the user should be told how it stands with them. */
export async function waitForDelivery(
  turn: ToolTurn,
  { jobId, waitSeconds }: Fields,
): Promise<Fields & Partial<AiCollabJobView>> {
  const { told } = turn.conversation;
  const id = textOf(jobId);
  const last = told.get(id);
  const params = { jobId, afterUpdatedAt: last?.updatedAt };
  const view = await waitFor(turn, 'wait_review_delivery', params, {
    waitSeconds,
    isNews: (answer) => {
      // Else the application would answer the next request at once, for the same change.
      params.afterUpdatedAt = textOf(answer.updatedAt);
      return newsOf(answer) !== (last?.news ?? '');
    },
  });
  told.set(id, { updatedAt: textOf(view.updatedAt), news: newsOf(view) });
  return view;
}

/** While a recognition waits, the text counts the seconds. */
function newsOf({ userMessage, status, recognitionHold }: Fields): string {
  if (!userMessage) return '';
  const { reason, imageLike, pageCount } = fieldsOf(recognitionHold);
  return JSON.stringify([status, recognitionHold ? [reason, imageLike, pageCount] : userMessage]);
}
