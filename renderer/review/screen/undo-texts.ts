import { withoutSpace } from '#shared/without-space.ts';

const LONGEST_TEXT = 20;

export const deletedText = (count: number): string => `已删除 ${count} 处，可按 Ctrl+Z 撤销`;
export const SHOWN_BEFORE_DELETION = '已定位到所选内容，确认后再按一次删除';
export const SHOWN_BEFORE_UNDO = '已定位到补录的内容，再按一次 Ctrl+Z 将不再脱敏';

/** The text, where the places have one in common, and their number. */
export function placesText(places: readonly { text: string }[]): string {
  const count = `${places.length} 处`;
  const text = places[0]?.text ?? '';
  if (places.length === 0 || places.some((place) => withoutSpace(place.text) !== withoutSpace(text)))
    return count;
  const quoted = `“${text.length > LONGEST_TEXT ? `${text.slice(0, LONGEST_TEXT)}…` : text}”`;
  return places.length === 1 ? quoted : `${quoted} ${count}`;
}

export interface Outcome {
  /** Masked again. */
  back: readonly { text: string }[];
  /** No longer masked. */
  gone: readonly { text: string }[];
  /** What is masked in the place of those all the same. */
  found: number;
  undone: number;
  /** What something else has changed since. */
  left: number;
}

export const CHANGED_SINCE = '所选内容已有后续修改，未撤销';

export function undoneText({ back, gone, found, undone, left }: Outcome): string {
  if (undone === 0) return CHANGED_SINCE;
  const rest = left > 0 ? `，另有 ${left} 处已有后续修改，未撤销` : '';
  if (back.length > 0 && gone.length === 0) return `已撤销删除：${placesText(back)}${rest}`;
  if (gone.length > 0 && back.length === 0) {
    const effect = found > 0 ? `其中识别到的 ${found} 处仍会脱敏` : '不再脱敏';
    return `已撤销补录：${placesText(gone)}，${effect}${rest}`;
  }
  return `已撤销 ${undone} 处修改${rest}`;
}

export const NOTHING_TO_UNDO = '没有可撤销的修改';
/** Their earlier tokens may stand for somebody else by now. */
export const PROJECT_TOKENS_STAY = '假名由全部文档共用，无法撤销，请在假名核对台中改回';
