import { randomUUID } from 'node:crypto';
import type { AiQuickEntity } from '#shared/aicollab/job-view.ts';

const PATTERNS: { label: string; pattern: RegExp }[] = [
  // "联系人：张三"
  { label: '姓名', pattern: /(?:甲方代表|乙方代表|联系人)[：:]\s*([\u4e00-\u9fa5]{2,4})/g },
  // "北京某某有限公司"
  { label: '机构', pattern: /([\u4e00-\u9fa5]{2,24}(?:有限责任公司|有限公司|律师事务所))/g },
  // "住所：北京市海淀区某路1号"
  { label: '地址', pattern: /(?:地址|住所)[：:]\s*([^\r\n。；]{5,40})/g },
];

/** A first look before recognition has run: names that a file name must not give away. */
export function scanQuickEntities(text: string): AiQuickEntity[] {
  return PATTERNS.flatMap(({ label, pattern }) => {
    const values = new Set(Array.from(text.matchAll(pattern), (match) => match[1]!.trim()));
    return [...values].map((original, index) => ({
      id: randomUUID(),
      type: label,
      original,
      token: `【${label}${String(index + 1).padStart(3, '0')}】`,
    }));
  });
}
