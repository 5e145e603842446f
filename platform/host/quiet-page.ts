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
// Such a listener makes scrolling wait for the page's script, so there is one only while Ctrl is held. And whenever it comes
// or goes, the browser revisits all that its element holds: on the window, that is a whole long document.
const refuseZoom = (event) => event.ctrlKey && event.preventDefault();
let underPointer = window;
let guarded;
for (const type of ['keydown', 'keyup', 'pointerover', 'pointermove']) {
  addEventListener(type, ({ ctrlKey, target }) => {
    if (type.startsWith('pointer')) underPointer = target;
    const next = ctrlKey ? underPointer : undefined;
    if (next === guarded) return;
    guarded?.removeEventListener('wheel', refuseZoom, true);
    next?.addEventListener('wheel', refuseZoom, { capture: true, passive: false });
    guarded = next;
  }, true);
}
}`;
}
