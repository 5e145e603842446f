import { UNSEEN } from '#shared/unseen.ts';

const BLANK_RUN = new RegExp(`[\\s${UNSEEN}]+`, 'g');
/** Characters between which no blank belongs: 张, ア, 한, （, “. */
const WIDE =
  /[\u1100-\u11ff\u2e80-\u30ff\u3130-\u318f\u3400-\u4dbf\u4e00-\u9fff\ua960-\ua97f\uac00-\ud7af\uf900-\ufaff\uff01-\uff60\u2014\u2018-\u201f\u2026]/;

/** "张 三" reads "张三"; "John   Doe" reads "John Doe". For display only. */
export function normalizeEntityDisplaySpacing(value?: string | null): string {
  return (value ?? '').replace(BLANK_RUN, (run: string, start: number, text: string) => {
    const before = text[start - 1];
    const after = text[start + run.length];
    if (!before || !after) return '';
    return WIDE.test(before) && WIDE.test(after) ? '' : ' ';
  });
}
