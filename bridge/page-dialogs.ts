// Dialogs for machines whose system has none: a message with buttons, or a field for the path of a file.
import type { MessageQuestion, PathQuestion } from './contract/desktop.ts';

const DIALOG_STYLE =
  'width:min(460px,90vw);padding:22px 24px;border:0;border-radius:10px;background:#fff;color:#1f1f29;' +
  'font:14px/1.7 system-ui,sans-serif;box-shadow:0 12px 48px rgb(0 0 0/.35);white-space:pre-wrap';
const TITLE_STYLE = 'margin:0 0 8px;font-size:16px;font-weight:600';
const DETAIL_STYLE = 'margin:0 0 12px;color:#5b5b6b';
const FIELD_STYLE =
  'box-sizing:border-box;width:100%;margin-bottom:12px;padding:7px 9px;border:1px solid #c9c9d6;' +
  'border-radius:6px;font:inherit';
const ROW_STYLE = 'display:flex;flex-wrap:wrap;justify-content:flex-end;gap:10px';
const BUTTON_STYLE =
  'padding:6px 16px;border:1px solid #c9c9d6;border-radius:6px;background:#fff;color:inherit;font:inherit';

export function askUser(question: MessageQuestion | PathQuestion, answer: (value: unknown) => void): void {
  const dialog = document.createElement('dialog');
  dialog.style.cssText = DIALOG_STYLE;
  const finish = (value: unknown) => {
    dialog.remove();
    answer(value);
  };
  const row = element('div', ROW_STYLE, '');
  const addButton = (label: string, value: () => unknown) => {
    const button = element('button', BUTTON_STYLE, label);
    button.onclick = () => finish(value());
    row.append(button);
  };
  if (question.title) dialog.append(element('h2', TITLE_STYLE, question.title));
  if ('buttons' in question) {
    dialog.append(
      element('p', DETAIL_STYLE, [question.message, question.detail].filter(Boolean).join('\n\n')),
    );
    question.buttons.forEach((label, index) => {
      addButton(label, () => index);
    });
    dialog.oncancel = () => finish(question.cancelId);
  } else {
    const field = element(question.multiple ? 'textarea' : 'input', FIELD_STYLE, '');
    const hint = question.multiple ? '请输入完整路径，每行一个' : '请输入完整路径';
    // The browser would keep the path in its profile.
    field.autocomplete = 'off';
    field.value = question.defaultPath;
    field.setAttribute('aria-label', hint);
    const endings = question.endings ? `${hint}（${question.endings}）` : hint;
    dialog.append(element('p', DETAIL_STYLE, [question.notice, endings].filter(Boolean).join('\n')), field);
    const typedPaths = () => field.value.split('\n').map((path) => path.trim());
    addButton('取消', () => []);
    addButton('确定', typedPaths);
    field.onkeydown = (event: KeyboardEvent) => {
      // A field of several lines needs the key for itself.
      if (event.key === 'Enter' && !event.isComposing && !question.multiple) finish(typedPaths());
    };
    dialog.oncancel = () => finish([]);
  }
  dialog.append(row);
  document.body.append(dialog);
  dialog.showModal();
  if ('buttons' in question) row.querySelectorAll('button')[question.defaultId]?.focus();
}

function element<Name extends 'h2' | 'p' | 'div' | 'button' | 'input' | 'textarea'>(
  name: Name,
  style: string,
  text: string,
): HTMLElementTagNameMap[Name] {
  const created = document.createElement(name);
  created.style.cssText = style;
  if (text) created.textContent = text;
  return created;
}
