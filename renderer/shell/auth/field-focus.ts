import { useTemplateRef } from 'vue';
import { isInFront } from '#renderer/design/open-dialogs.ts';
import type { PasswordField } from './password-form.ts';

/** Focuses the input with that `name` below the element whose ref is "fields", once no other dialog covers it. */
export function useFieldFocus(): (field: PasswordField) => void {
  const fields = useTemplateRef<HTMLElement>('fields');
  const focus = (field: PasswordField) => {
    const input = fields.value?.querySelector<HTMLElement>(`[name="${field}"]`);
    if (isInFront(input)) input?.focus();
    // A dialog that closes hands the focus to the one below it.
    else input?.closest('[role=dialog]')?.addEventListener('focus', () => input.focus(), { once: true });
  };
  // After the running request has ended and its view is drawn: until then the field may be absent or disabled.
  return (field) => void setTimeout(focus, 0, field);
}
