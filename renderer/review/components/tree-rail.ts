/** Sets `--rail-end` so that a line down the container's side stops at the middle of its last row. */
export function treeRailEnd(container: HTMLElement, rows: ArrayLike<Element>): DOMRect | undefined {
  if (rows.length === 0) {
    container.style.removeProperty('--rail-end');
    return undefined;
  }
  const box = container.getBoundingClientRect();
  const last = rows[rows.length - 1].getBoundingClientRect();
  container.style.setProperty('--rail-end', `${Math.max(0, box.bottom - last.top - last.height / 2)}px`);
  return box;
}
