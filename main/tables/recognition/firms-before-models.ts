// 青禾/QH-II under 厂家/型号: the heading speaks of goods at its end, and so leaves open who has made them.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const OF_MAKERS =
  /^(?:厂[家商]|(?:制造|生产|供应|供货|经销|代理)(?:商|厂[家商]|单位))(?:名称)?[/／、及和](?:规格)?(?:型号|品牌|规格)$/;
/** But neither 国产/QH-II nor -/QH-II */
const MAKER =
  /^\s*(?!国产|进口|自[制产]|定制|不限|暂?无\s*[/／])([\p{L}\d][\p{L}\d·&.（）() -]{1,20}?)\s*[/／]/u;

export function makerBeforeModel({ target, heading, value, start }: RecognitionSpan): PIIMatch[] {
  const isAsked = target === 'value' && heading && OF_MAKERS.test(heading.replace(/\s/g, ''));
  const original = isAsked && MAKER.exec(value)?.[1];
  if (!original) return [];
  const from = start + value.indexOf(original);
  return [tableMatch('org_name', original, { start: from, end: from + original.length })];
}
