import { useTemplateRef } from 'vue';
import type { PasswordField } from './password-form.ts';

/** Focuses the input with that `name` below the element whose ref is "fields". */
export function useFieldFocus(): (field: PasswordField) => void {
  const fields = useTemplateRef<HTMLElement>('fields');
  // After the running request has ended and its view is drawn: until then the field may be absent or disabled.
  return (field) =>
    void setTimeout(() => fields.value?.querySelector<HTMLElement>(`[name="${field}"]`)?.focus());
}
