// The one client of the name model that this process has, shared by everything that looks for names.

import { NerProcessClient } from './ner-process-client.ts';
import { appendNerRuntimeLog } from './ner-runtime-log.ts';
import type { NerClient } from './protocol.ts';

const COMPONENT = 'SharedNerService';

let held: (NerClient & { dispose?(): void }) | undefined;
let lastInitialised: NerClient | undefined;
let initialising: Promise<NerClient | null> | undefined;

/** The client itself, created on the first call and not initialised by it. */
export function getNerService(): NerClient {
  held ??= new NerProcessClient();
  return held;
}

/** Puts another client into the holder: a test's own, for example. */
export function setNerService(client: NerClient | undefined): void {
  held = client;
}

/** Ends the model's process; a later call of `getNerService` makes a new client. */
export function disposeNerService(): void {
  held?.dispose?.();
  held = undefined;
}

/** The client, ready to predict, or null while the model is unavailable. The next call tries again. */
export function getSharedNerService(): Promise<NerClient | null> {
  const client = getNerService();
  if (client === lastInitialised) {
    if (client.isReady()) return Promise.resolve(client);
    if (initialising) return initialising;
  }
  lastInitialised = client;
  const attempt = initialise(client).finally(() => {
    if (initialising === attempt) initialising = undefined;
  });
  initialising = attempt;
  return attempt;
}

async function initialise(client: NerClient): Promise<NerClient | null> {
  try {
    const usable = await client.init();
    if (usable && client.isReady() && client === lastInitialised) return client;
    appendNerRuntimeLog(COMPONENT, 'init-returned-false', undefined, { ready: client.isReady() });
  } catch (error) {
    appendNerRuntimeLog(COMPONENT, 'init-failed', error);
  }
  if (client === lastInitialised) lastInitialised = undefined;
  return null;
}
