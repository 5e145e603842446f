// A menu goes when its item opens a dialog, so the dialog gives the focus back to where the menu came from.
const originOfPanel = new WeakMap<Element, Element | null>();

export function keepFocusOrigin(panel: Element, origin: Element | null): void {
  originOfPanel.set(panel, origin);
}

export function focusOrigin(): Element | null {
  const menu = document.activeElement?.closest('[role=menu]');
  return (menu && originOfPanel.get(menu)) ?? document.activeElement;
}
