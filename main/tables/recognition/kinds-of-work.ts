// 钢结构安装, 设备安装 and 非标安装 are the works of a plan, of which the engine takes one for a firm; 青禾安装 among others may be one.
import { wordsOf } from '#main/entities/dictionary.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { NAME_FIELDS } from './header-fields.ts';
import { columnOf, type RecognitionChunk } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';

const WORK = /..(?:安装|制作|施工|调试|拆除|敷设|吊装|检修|浇筑|砌筑|开挖|回填|粉刷|防腐)(?:工程)?$/;
const FEWEST_WORKS = 3;

/** Asks for the findings of one chunk. */
export function kindOfWorkTest({ spans }: RecognitionChunk) {
  let works: Map<string, Set<string>> | undefined;
  const worksOf = (column: string) => {
    if (!works) {
      works = new Map();
      for (const { value, cellRef } of spans) {
        const text = value.trim();
        if (!WORK.test(text) || !saysWhatIsDone(text)) continue;
        const key = columnOf(cellRef);
        works.set(key, (works.get(key) ?? new Set<string>()).add(text));
      }
    }
    return works.get(column)?.size ?? 0;
  };
  return ({ field, cellRef, value }: RecognitionSpan, { type, original }: PIIMatch): boolean =>
    type === 'org_name' &&
    !NAME_FIELDS.includes(field) &&
    WORK.test(original) &&
    (saysWhatIsDone(original.trim()) || original.trim().length < 5) &&
    value.trim().endsWith(original.trim()) &&
    worksOf(columnOf(cellRef)) >= FEWEST_WORKS;
}

/** 钢|结构|安装, but not 青|禾|安装 */
const saysWhatIsDone = (text: string): boolean => {
  const words = wordsOf(text);
  return words.every(({ word }, index) => word.length > 1 || words[index + 1]?.word.length > 1);
};
