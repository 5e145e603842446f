// 营收(万元)⏎2024年：300⏎2023年：260: a form says once that it asks for money, and then names the years.

import type { Sum } from './sums-in-sentences.ts';

const LABEL =
  /(?:收入?|利润?|支出?|成本|费用?|投入|投资|产值|[总金税]额|薪酬|资产|负债)[\u4e00-\u9fa5]{0,6}[（(](?:单位[：:])?(?:[百千万亿]?元|万)[^（）()\n]{0,16}[)）]/g;
/** 2024年：300, 2025年(预期) 300, and 2023年 with nothing behind it */
const YEAR =
  /[\s/／、，；;：:]{0,12}(?:19|20)\d\d年度?(?:[（(][\u4e00-\u9fa5]{1,4}[)）])?[：: \t_]{0,12}(?<sum>(?!20\d\d年)-?\d[\d,]{0,12}(?:\.\d{1,4})?)?(?![\d%％])/dy;

export function* sumsOfYears(text: string): Iterable<Sum> {
  for (const { 0: label, index } of text.matchAll(LABEL)) {
    YEAR.lastIndex = index + label.length;
    for (let year = YEAR.exec(text); year; year = YEAR.exec(text)) {
      const sum = year.groups!.sum;
      if (sum) yield { text: sum, start: year.indices!.groups!.sum![0], whole: sum };
    }
  }
}
