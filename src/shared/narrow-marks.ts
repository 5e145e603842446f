/** Marks that a Chinese text may have in two widths. What the user sees masked and what is masked must agree on them. */
export const NARROW_MARK_OF: Readonly<Record<string, string>> = {
  '（': '(',
  '）': ')',
  '，': ',',
  '。': '.',
  '：': ':',
  '；': ';',
};
