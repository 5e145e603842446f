/*
 * Holds what must be settled before a restore: the list of tables, how far its loading got, and
 * whether the password was given. loadMappingTables fetches the list and the state of
 * authentication together, openWithoutTables only the latter. The restore flow then fetches a
 * token right before each request that needs one, and calls askPassword when it gets null.
 */
import { ref, shallowRef } from 'vue';
import { pelno } from '#renderer/shell/back-end.ts';
import type { ListedPseudonymTable } from '#shared/pseudonym-table.ts';

export type RestoreAccess = ReturnType<typeof createRestoreAccess>;

/** What stands before a restore: the password, and the list of tables that it opens. */
export function createRestoreAccess() {
  const tables = shallowRef<ListedPseudonymTable[]>([]);
  const unreadableFiles = shallowRef<readonly string[]>([]);
  const listState = ref<'loading' | 'failed' | 'locked' | 'read'>('loading');
  const needsPasswordSetup = ref(false);
  const isAuthenticated = ref(false);
  const isPasswordAsked = ref(false);

  function askPassword(): void {
    isAuthenticated.value = false;
    isPasswordAsked.value = true;
  }

  /** A token is good for one request, so none is kept. */
  async function requestRestoreSessionToken(): Promise<string | null> {
    // A call that throws counts like a refusal: both give null and leave isAuthenticated false.
    const answer = await pelno()
      .auth.restoreSessionToken()
      .catch(() => null);
    isAuthenticated.value = answer?.success ?? false;
    return answer?.success ? answer.authToken : null;
  }

  async function loadMappingTables(): Promise<void> {
    listState.value = 'loading';
    // The token itself is dropped here; it is requested for the sake of isAuthenticated.
    const [answer] = await Promise.all([
      pelno()
        .pseudonym.listMappings()
        .catch(() => null),
      requestRestoreSessionToken(),
    ]);
    const code = answer?.success ? undefined : answer?.code;
    tables.value = answer?.records ?? [];
    unreadableFiles.value = (answer?.success && answer.unreadableFiles) || [];
    needsPasswordSetup.value = code === 'KEY_HIERARCHY_NOT_CONFIGURED';
    if (needsPasswordSetup.value || code === 'KEY_HIERARCHY_LOCKED') {
      listState.value = 'locked';
      // Has to follow both answers, because askPassword sets isAuthenticated back to false even if
      // the token request has just made it true.
      askPassword();
    } else listState.value = answer?.success ? 'read' : 'failed';
  }

  /** For what needs the password, but no table. */
  async function openWithoutTables(): Promise<void> {
    await requestRestoreSessionToken();
    listState.value = 'read';
  }

  return {
    tables,
    unreadableFiles,
    listState,
    needsPasswordSetup,
    isAuthenticated,
    isPasswordAsked,
    askPassword,
    requestRestoreSessionToken,
    loadMappingTables,
    openWithoutTables,
  };
}
