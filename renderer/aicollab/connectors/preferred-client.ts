// Which of the supported assistants the panel shows first.
import type { AiAdapterId } from '#shared/aicollab/adapters.ts';
import type { McpConnectorEntry } from '#shared/aicollab/connectors.ts';

const PREFERENCE_KEY = 'morvek-mcp-preferred-client';

export function rememberClient(id: AiAdapterId): void {
  try {
    localStorage.setItem(PREFERENCE_KEY, id);
  } catch {
    // He merely chooses again the next time.
  }
}

function rememberedClient(): string | null {
  try {
    return localStorage.getItem(PREFERENCE_KEY);
  } catch {
    return null;
  }
}

/** The one that the user chose last, else the only one that he has set up. */
export function preferredClient(listed: readonly McpConnectorEntry[]): AiAdapterId {
  const remembered = rememberedClient();
  const setUp = listed.filter(({ selected }) => selected);
  const preferred = listed.find(({ id }) => id === remembered) ?? (setUp.length === 1 ? setUp[0] : listed[0]);
  return preferred?.id ?? 'qwenwork';
}
