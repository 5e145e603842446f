// Asks for the passwords that open locked documents. Each question is answered exactly once.
import { computed, ref } from 'vue';

export interface LockedDocument {
  id: string;
  name: string;
  /** Answers null once the document is open, else the text to show. Never fails. */
  unlock(password: string): Promise<string | null>;
}

export interface PasswordRow extends LockedDocument {
  password: string;
  error: string;
  unlocked: boolean;
}

export function usePasswordPrompt() {
  /** Empty while nothing is asked. */
  const rows = ref<PasswordRow[]>([]);
  const busy = ref(false);
  let answerCaller: ((unlocked: boolean) => void) | null = null;

  const isReady = computed(
    () => !busy.value && rows.value.length > 0 && rows.value.every((row) => row.unlocked || row.password),
  );

  /** True once all are open, false when the user gave up or a newer question came. */
  function ask(documents: readonly LockedDocument[]): Promise<boolean> {
    settle(false);
    rows.value = documents.map((document) => ({ ...document, password: '', error: '', unlocked: false }));
    return new Promise((resolve) => {
      answerCaller = resolve;
    });
  }

  function settle(unlocked: boolean): void {
    const resolve = answerCaller;
    answerCaller = null;
    rows.value = [];
    busy.value = false;
    resolve?.(unlocked);
  }

  function type(id: string, password: string): void {
    const row = rows.value.find((candidate) => candidate.id === id);
    if (row) Object.assign(row, { password, error: '' });
  }

  async function submit(): Promise<void> {
    if (!isReady.value) return;
    const asked = rows.value;
    busy.value = true;
    for (const row of asked.filter(({ unlocked }) => !unlocked)) {
      const error = await row.unlock(row.password);
      if (rows.value !== asked) return;
      Object.assign(row, error === null ? { unlocked: true, password: '', error: '' } : { error });
    }
    busy.value = false;
    if (asked.every(({ unlocked }) => unlocked)) settle(true);
  }

  function cancel(): void {
    if (!busy.value) settle(false);
  }

  return { rows, busy, isReady, ask, type, submit, cancel, abandon: () => settle(false) };
}
