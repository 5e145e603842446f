export type SearchBarVariant = 'unified' | 'image-pdf' | 'image';

export interface SearchProgress {
  variant: SearchBarVariant;
  searching: boolean;
  count: number;
  currentDisplay: number;
  total: number;
  notice: string;
  errorText: string;
  partialText: string;
}

const SEARCHING = '搜索中…';
const NOTHING = '无结果';

/** What stands beside the query: the position among the hits, a note, or both. */
export function searchCountTexts(search: SearchProgress): {
  position?: string;
  note?: string;
  noteDetail?: string;
} {
  const { variant, searching, count, currentDisplay, total, notice, errorText, partialText } = search;
  if (searching && (count <= 0 || variant === 'unified')) return { note: SEARCHING };
  if (variant === 'image-pdf') {
    if (count <= 0) return { note: errorText || partialText || NOTHING };
    const position = `${currentDisplay}/${count}`;
    if (partialText) return { position, note: '部分页面未就绪', noteDetail: partialText };
    return { position, note: searching ? SEARCHING : undefined };
  }
  const note = (variant === 'unified' && notice) || undefined;
  return count > 0 && total > 0
    ? { position: `${currentDisplay}/${total}`, note }
    : { note: note ?? NOTHING };
}
