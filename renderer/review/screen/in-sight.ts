/** Whether any part of a finding's mark lies in the part of the document that the user sees. */
export function isMarkInSight(scroller: HTMLElement | null | undefined, id: string): boolean {
  if (!scroller) return false;
  const frame = scroller.getBoundingClientRect();
  return [...scroller.querySelectorAll(`[data-id="${CSS.escape(id)}"]`)].some((mark) => {
    const { top, bottom, left, right } = mark.getBoundingClientRect();
    const isDrawn = bottom > top && right > left;
    return isDrawn && top < frame.bottom && bottom > frame.top && left < frame.right && right > frame.left;
  });
}
