import { computed, reactive } from 'vue';
import { MIN_PASSWORD_LENGTH } from './auth-texts.ts';

export type PasswordField = 'current' | 'next' | 'confirmation';
export type PasswordForm = ReturnType<typeof createPasswordForm>;

/** The three fields and two lines that every password dialog has. It runs one request at a time. */
export function createPasswordForm(focus: (field: PasswordField) => void) {
  const form = reactive({
    current: '',
    next: '',
    confirmation: '',
    error: '',
    notice: '',
    isBusy: false,
    isLongEnough: computed(
      (): boolean => Math.min(form.next.length, form.confirmation.length) >= MIN_PASSWORD_LENGTH,
    ),
    focus,

    /** @param unconfirmedText Shown when the back end gives no answer at all. */
    async run(unconfirmedText: string, request: () => Promise<void>): Promise<void> {
      if (form.isBusy) return;
      Object.assign(form, { isBusy: true, error: '', notice: '' });
      try {
        await request();
      } catch {
        form.error = unconfirmedText;
      } finally {
        form.isBusy = false;
      }
    },

    askAgain(field: PasswordField, error: string): void {
      form.error = error;
      form[field] = '';
      focus(field);
    },

    emptyFields(): void {
      Object.assign(form, { current: '', next: '', confirmation: '' });
    },
  });
  return form;
}
