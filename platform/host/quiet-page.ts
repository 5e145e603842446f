// Keys, wheel and mouse call up things of the browser's own: its menus, the find bar, the zoom bubble, help, the task
// manager. A page can refuse each, so every document and frame of every window gets a script that does.

/** With Ctrl or Command these edit, move the caret or end the application; all others belong to the browser. */
const EDITING_KEYS = /^(?:[acqvxyz]|Arrow\w+|Home|End|Backspace|Delete|Insert|Enter)$/;
/** With Shift too: redo, paste as plain text, and selecting. */
const SHIFTED_EDITING_KEYS = /^(?:[vz]|Arrow\w+|Home|End)$/;
const DEVELOPER_KEYS = /^[ijc]$/;
/** With Alt: the browser's menu, home page and feedback form. */
const ALT_KEYS = /^(?:[defi]|Home)$/;

/**
 * The refusal comes after the page's own listeners, which see the event untouched and may use the key. It waits at
 * every stop of the event's way, since the page may end that early.
 */
export function quietPageScript(developerTools: boolean): string {
  const isMac = process.platform === 'darwin';
  return `{
const callsBrowser = (event) => {
  // On a Russian keyboard Ctrl+C has another letter.
  const letter = /^[^ -~]$/.test(event.key) ? /^Key(.)$/.exec(event.code)?.[1] : undefined;
  const key = event.key?.length === 1 ? (letter ?? event.key).toLowerCase() : event.key;
  if (key === 'F12') return ${!developerTools};
  if (/^F\\d+$/.test(key)) return !(event.altKey && key === 'F4') && !(event.shiftKey && key === 'F10');
  if (${isMac} && event.metaKey && event.altKey) return !(${developerTools} && /^Key[IJC]$/.test(event.code));
  // Ctrl with Alt is AltGr, which types.
  if (event.altKey) return ${!isMac} && !event.ctrlKey && ${ALT_KEYS}.test(key);
  if (!event.${isMac ? 'metaKey' : 'ctrlKey'}) return event.shiftKey && key === 'Escape';
  if (!event.shiftKey) return !${EDITING_KEYS}.test(key);
  return !${SHIFTED_EDITING_KEYS}.test(key) && !(${developerTools} && ${DEVELOPER_KEYS}.test(key));
};
const refuse = (event) => {
  const done = new AbortController();
  const atLastStop = (seen) => {
    if (seen === event && (event.cancelBubble || event.currentTarget === window)) event.preventDefault();
  };
  for (const stop of event.composedPath()) {
    stop.addEventListener(event.type, atLastStop, { signal: done.signal, passive: false });
  }
  setTimeout(() => done.abort());
};
addEventListener('keydown', (event) => callsBrowser(event) && refuse(event), true);
if (${!developerTools}) addEventListener('contextmenu', refuse, true);
// Only while Ctrl is held: such a listener makes all scrolling wait for the page's script.
const refuseZoom = (event) => event.ctrlKey && refuse(event);
for (const type of ['keydown', 'keyup', 'pointermove']) {
  addEventListener(type, ({ ctrlKey }) => {
    if (ctrlKey) addEventListener('wheel', refuseZoom, { capture: true, passive: false });
    else removeEventListener('wheel', refuseZoom, true);
  }, true);
}
}`;
}
