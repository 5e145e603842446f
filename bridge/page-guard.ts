// Keeps the page in its window. A browser lets pages navigate, reload, open tabs and save themselves; in an
// application all of that would lose the user's work or show what isn't ours.

import type { PageSettings } from './contract/desktop.ts';
import type { MessageArgs, MessageChannel } from './contract.ts';

/** With Ctrl or Command: new window, tab, open, save, print, source, reload and the like. */
const BROWSER_LETTERS = new Set('ntosupjhdrlkegw0123456789'.split(''));
const DEVELOPER_LETTERS = new Set('ijcu'.split(''));
const EDITABLE = 'input, textarea, [contenteditable]:not([contenteditable="false"])';
const PLAIN_INPUTS = /^(?:button|checkbox|color|file|image|radio|range|reset|submit)$/;

const MENU_STYLE =
  'position:fixed;z-index:2147483647;min-width:140px;padding:4px;border:1px solid #c9c9d6;border-radius:6px;' +
  'background:#fff;color:#1f1f29;font:13px/1.4 system-ui,sans-serif;box-shadow:0 6px 20px rgb(0 0 0/.2)';
const ITEM_STYLE =
  'display:block;width:100%;padding:5px 12px;border:0;border-radius:4px;background:none;color:inherit;' +
  'font:inherit;text-align:left;cursor:default';
const LINE_STYLE = 'margin:4px 0;border:0;border-top:1px solid #e4e4ec';

/** Answers the function that takes the settings of the window. */
export function guardPage(
  send: <Channel extends MessageChannel>(channel: Channel, ...args: MessageArgs<Channel>) => void,
): (settings: PageSettings) => void {
  let settings: PageSettings = { blockedKeys: [], editMenu: null, developerTools: true };

  addEventListener('keydown', (event) => {
    if (isBlocked(event, settings)) event.preventDefault();
  });
  // A file dropped beside its target would replace the page.
  addEventListener('dragover', (event) => event.preventDefault());
  addEventListener('drop', (event) => event.preventDefault());
  // Every way to leave the page or close its window goes through the back end, which decides.
  addEventListener('beforeunload', (event) => event.preventDefault());
  addEventListener('resize', () => send('desktop:placement'));
  document.addEventListener('visibilitychange', () => send('desktop:placement'));
  addEventListener('focus', () => send('desktop:focus', true));
  addEventListener('blur', () => send('desktop:focus', false));
  send('desktop:focus', document.hasFocus());

  const openElsewhere = (event: MouseEvent) => {
    const link = event.target instanceof Element ? event.target.closest('a') : null;
    if (event.defaultPrevented || !link?.href || link.hasAttribute('download')) return;
    const isInside =
      new URL(link.href).origin === location.origin && link.target !== '_blank' && event.button === 0;
    if (isInside || link.protocol === 'blob:') return;
    event.preventDefault();
    send('desktop:open', link.href);
  };
  addEventListener('click', openElsewhere);
  addEventListener('auxclick', openElsewhere);
  window.open = (address) => {
    if (address) send('desktop:open', new URL(address, location.href).href);
    return null;
  };

  addEventListener('contextmenu', (event) => {
    if (!settings.editMenu || event.defaultPrevented) return;
    event.preventDefault();
    if (isEditable(event.target))
      showEditMenu(event, settings.editMenu, (index) => send('desktop:menu', index));
  });

  return (next) => {
    settings = next;
  };
}

function isBlocked(event: KeyboardEvent, { blockedKeys, developerTools }: PageSettings): boolean {
  const key = event.key.length === 1 ? event.key.toLowerCase() : event.key;
  const isCommand = event.ctrlKey || event.metaKey;
  if (isCommand && event.shiftKey && DEVELOPER_LETTERS.has(key)) return !developerTools;
  if (isCommand && !event.altKey && BROWSER_LETTERS.has(key)) return true;
  if (key === 'F5' || key === 'F3' || (key === 'F12' && !developerTools)) return true;
  return blockedKeys.some(
    (blocked) =>
      blocked.key === key &&
      blocked.alt === event.altKey &&
      blocked.control === event.ctrlKey &&
      blocked.shift === event.shiftKey &&
      blocked.meta === event.metaKey,
  );
}

function isEditable(target: EventTarget | null): boolean {
  const field = target instanceof Element ? target.closest(EDITABLE) : null;
  return !!field && !(field instanceof HTMLInputElement && PLAIN_INPUTS.test(field.type));
}

function showEditMenu(
  at: MouseEvent,
  items: NonNullable<PageSettings['editMenu']>,
  choose: (index: number) => void,
): void {
  const menu = document.createElement('div');
  menu.setAttribute('role', 'menu');
  menu.style.cssText = MENU_STYLE;
  items.forEach((item, index) => {
    const entry = document.createElement(item.separator ? 'hr' : 'button');
    entry.style.cssText = item.separator ? LINE_STYLE : ITEM_STYLE;
    if (!item.separator) {
      entry.textContent = item.label ?? '';
      entry.setAttribute('role', 'menuitem');
      entry.onpointerenter = () => entry.style.setProperty('background', '#ece8f6');
      entry.onpointerleave = () => entry.style.setProperty('background', 'none');
      entry.onclick = () => {
        close();
        choose(index);
      };
    }
    menu.append(entry);
  });
  const close = () => {
    menu.remove();
    removeEventListener('pointerdown', closeOutside, true);
    removeEventListener('keydown', closeByKey, true);
    removeEventListener('blur', close);
  };
  const closeOutside = (event: Event) => {
    if (!menu.contains(event.target as Node)) close();
  };
  const closeByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    close();
  };
  // The field keeps the focus and its selection, which the commands work on.
  menu.onmousedown = (event) => event.preventDefault();
  document.body.append(menu);
  const { width, height } = menu.getBoundingClientRect();
  menu.style.left = `${Math.max(0, Math.min(at.clientX, innerWidth - width))}px`;
  menu.style.top = `${Math.max(0, Math.min(at.clientY, innerHeight - height))}px`;
  addEventListener('pointerdown', closeOutside, true);
  addEventListener('keydown', closeByKey, true);
  addEventListener('blur', close);
}
