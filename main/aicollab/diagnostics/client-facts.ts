/*
 * Reduces what is told of the assistant's program and model to a fixed set of facts, each checked
 * by its own rule. What fails its rule becomes 'unknown' instead of being left out, so later code
 * can compare with that one word.
 */
import { fieldsOf } from '#shared/unknown-values.ts';
import { choice, textOfForm, versionText } from './value-rules.ts';

/** "gpt-5.1", "claude-sonnet-4", "qwen3:32b" */
const MODEL_NAME =
  /^(?:gpt|o1|o3|o4|claude|gemini|deepseek|qwen|kimi|glm|minimax|doubao|llama)[A-Za-z0-9._:+-]{0,72}$/i;
/** The protocol's versions are dates. */
const DATE = /^\d{4}-\d{2}-\d{2}$/;

export type ClientFacts = ReturnType<typeof clientFacts>;

/** What is known of the assistant's program and model; nobody can check it. */
export function clientFacts(client: unknown) {
  const given = fieldsOf(client);
  // Kept aside because `installedVersionSource` follows from it: without a version there is no
  // source either.
  const installedClientVersion = versionText(given.installedClientVersion);
  const modelName = textOfForm(given.modelName, MODEL_NAME) ?? 'unknown';
  // May be undefined. It counts only beside a known model name: 'ai_declared' with a name that
  // fails the pattern ends as 'unknown' for both.
  const modelSource = choice(given.modelSource, ['client_handshake', 'host_runtime', 'ai_declared'] as const);
  return {
    clientVersion: versionText(given.clientVersion),
    installedClientVersion,
    clientVersionSource:
      choice(given.clientVersionSource, ['client_handshake', 'host_runtime'] as const) ?? 'unknown',
    installedVersionSource: installedClientVersion === 'unknown' ? 'unknown' : 'installed_package',
    connectorVersion: versionText(given.connectorVersion),
    protocolVersion: textOfForm(given.protocolVersion, DATE) ?? versionText(given.protocolVersion),
    modelName,
    modelVersion: versionText(given.modelVersion),
    modelSource: (modelName !== 'unknown' && modelSource) || 'unknown',
  };
}
