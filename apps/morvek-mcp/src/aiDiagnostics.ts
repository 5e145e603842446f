// The adapter writes into the application's own journal, so that one failure bundle tells both sides of a story.
import { AiCollabDiagnostics } from '#main/aicollab/diagnostics/ai-collab-diagnostics.ts';
import type { DiagnosticEvent } from '#main/aicollab/diagnostics/diagnostic-event.ts';
import { ADAPTER_VERSION, BUILD_ID } from './buildInfo.ts';

export interface AdapterJournal {
  record(event: DiagnosticEvent): void;
  /** Resolves when everything so far is written. */
  flush(): Promise<void>;
}

/** `common` stands in every event: whose adapter this is, and which conversation. */
export function openJournal(
  userDataPath: string,
  isDevelopment: boolean,
  common: Pick<DiagnosticEvent, 'adapter' | 'sessionId'>,
): AdapterJournal {
  const journal = new AiCollabDiagnostics(userDataPath, {
    side: 'connector',
    appVersion: ADAPTER_VERSION,
    buildId: BUILD_ID,
    development: isDevelopment,
  });
  return {
    record: (event) => void journal.record({ ...common, ...event }),
    flush: () => journal.flush(),
  };
}
