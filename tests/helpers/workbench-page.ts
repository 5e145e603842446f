// The stores of the page without a browser: fresh for each test, on the real bridge object, behind which the test
// plays the back end. A request that has no answer here waits until the test takes it with `next`.
import { createPinia, disposePinia, setActivePinia } from 'pinia';
import { onTestFinished, vi } from 'vitest';
import { createBridgeObjects } from '#bridge/bridge-object.ts';
import type {
  EventChannel,
  EventPayload,
  RequestAnswer,
  RequestArgs,
  RequestChannel,
} from '#bridge/contract.ts';
import { findKnownNames } from '#main/engine/names/known/known-names.ts';
import { SYSTEM_PROFILE } from '#main/shell/profiles/system-profile.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { doAtOnce } from '#shared/long-work.ts';

/**
 * What a test gives here replaces the usual answer of that channel. A channel set to undefined
 * loses its usual answer too, so its requests wait for `next`.
 */
export type BackEnd = {
  [Channel in RequestChannel]?: (...args: RequestArgs<Channel>) => RequestAnswer<Channel>;
};

/**
 * Calling `answer` settles the very promise on which the page is waiting.
 */
interface WaitingRequest<Channel extends RequestChannel> {
  request: RequestArgs<Channel>[0];
  answer(value: RequestAnswer<Channel>): void;
}

const USUAL_ANSWERS: BackEnd = {
  'ruleset:list': () => ({ success: true, data: { items: [], activeRuleSetId: null } }),
  'profile:get': () => ({ success: true, data: SYSTEM_PROFILE }),
  'profile:list': () => ({
    success: true,
    data: {
      items: [],
      preferences: {
        schemaVersion: 1,
        defaultProfileId: SYSTEM_PROFILE.id,
        lastSuccessfulExportByKind: {},
        updatedAt: '',
      },
    },
  }),
  'desensitization:read-source': ({ sourceRef }) => ({
    success: true,
    fileName: sourceRef.fileName,
    data: Uint8Array.of(1),
  }),
  'desensitization:release-sources': () => ({ success: true, released: 1, removedEngineCaches: 0 }),
  'desensitization:find-known-names': ({ texts, known }) => doAtOnce(findKnownNames(texts, known)),
  'desensitization:find-names-in-file-names': () => [],
  'ai-collab:list-pending': () => [],
  'ai-collab:list-unfinished-restores': () => [],
  'desensitization:cancel': ({ requestId }) => ({ success: true, canceled: true, requestId }),
};

/** One for all tests: whatever an earlier test has left running makes its own active again. */
const pinia = createPinia();

/**
 * The old stores are stopped before their pinia is overwritten, as their effects could no longer
 * be reached afterwards. The new content goes into the same object, so code that kept a reference
 * to it lands in the new stores.
 */
function startStores(): void {
  disposePinia(pinia);
  Object.assign(pinia, createPinia());
  setActivePinia(pinia);
}

export function startPage(backEnd: BackEnd = {}) {
  const answers = { ...USUAL_ANSWERS, ...backEnd } as Record<
    string,
    ((request: unknown) => unknown) | undefined
  >;
  // In the order of asking. `answer` is set only while a request waits and nobody has taken it.
  const calls: { channel: string; request: unknown; answer?: (value: unknown) => void }[] = [];
  const listeners = new Set<{ channel: string; listener: (payload: unknown) => void }>();
  const bridge = createBridgeObjects({
    invoke: (channel, request) =>
      new Promise((resolve) => {
        const answer = answers[channel];
        // Noted before it is answered, so a request shows up in `calls` even if its answer throws;
        // the throw then rejects the page's promise.
        calls.push({ channel, request, answer: answer ? undefined : resolve });
        if (answer) resolve(answer(request));
      }),
    send: () => {},
    on(channel, listener) {
      // An entry of its own for each subscription: a listener that is added twice is called twice,
      // and each unsubscribing removes only its own.
      const entry = { channel, listener };
      listeners.add(entry);
      return () => listeners.delete(entry);
    },
    pathForFile: async () => null,
    windowFrame: () => 'system',
  });
  // Lives outside startStores, so what the page has stored outlasts `reload` but not the test.
  const stored = new Map<string, string>();
  vi.stubGlobal('window', Object.assign(new EventTarget(), bridge));
  // Nothing is drawn.
  vi.stubGlobal('document', { hidden: true });
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });

  // Comes after the stubs, so that stores created from here on find the window and the storage.
  startStores();
  onTestFinished(() => {
    // The stores stop while the stubs still stand; otherwise an effect could run without a window.
    disposePinia(pinia);
    vi.unstubAllGlobals();
  });

  return {
    /** New stores over the same local storage. */
    reload: startStores,
    calls: <Channel extends RequestChannel>(channel: Channel) =>
      calls
        .filter((call) => call.channel === channel)
        .map(({ request }) => request as RequestArgs<Channel>[0]),
    // Hands out waiting requests oldest first and polls until there is one. With two requests on a
    // channel, the first call takes the first and the second call the other.
    next: <Channel extends RequestChannel>(channel: Channel): Promise<WaitingRequest<Channel>> =>
      vi.waitFor(
        () => {
          const call = calls.find((candidate) => candidate.channel === channel && candidate.answer);
          if (!call?.answer) throw new Error(`The page has not asked ${channel}.`);
          const waiting = { request: call.request as RequestArgs<Channel>[0], answer: call.answer };
          // Marks the request as taken, or the next call would get it again. The caller keeps the
          // function through `waiting`.
          call.answer = undefined;
          return waiting;
        },
        { interval: 1, timeout: 180_000 },
      ),
    // Calls the listeners at once and in order of subscription; a channel without listeners
    // ignores the payload.
    send<Channel extends EventChannel>(channel: Channel, payload: EventPayload<Channel>): void {
      for (const entry of listeners) if (entry.channel === channel) entry.listener(payload);
    },
    toasts: () => useToastStore().items.map(({ title }) => title),
  };
}
