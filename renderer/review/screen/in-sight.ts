import type { Ref } from 'vue';
import type { ReviewSelection } from '../model/units/review-selection.ts';
import { SHOWN_BEFORE_DELETION } from './undo-texts.ts';

export interface ShownDocument {
  surface: Readonly<
    Ref<{ scrollElement(): HTMLElement | null; scrollToEntity(id: string): Promise<boolean> } | null>
  >;
  notice: Ref<string>;
}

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

/** Before a key deletes the selected finding: what the user doesn't see is shown, and he presses once more. */
export async function isSelectedSeen(
  selection: ReviewSelection,
  { surface, notice }: ShownDocument,
): Promise<boolean> {
  const id = selection.selectedEntityId.value;
  if (!id || isMarkInSight(surface.value?.scrollElement(), id)) return true;
  if (await surface.value?.scrollToEntity(id)) notice.value = SHOWN_BEFORE_DELETION;
  // It has no mark: the sidebar shows it, and a notice says why.
  else if (selection.isSuccessorSelected()) selection.selectEntity(id);
  else return true;
  return false;
}
