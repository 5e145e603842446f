// 海州第二医院·青禾雅居, 云岭区中医院(苕溪大道), 海州第二医院苕南新城: under 签到地址 the engine stops behind the best known place of a cell,
// and the rest tells where somebody lives.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const LIKE_ESTATE = '(?:[城苑园府湾庭轩邸郡]|小区|公寓|新村)';
const LIKE_PLACE = `(?:${LIKE_ESTATE}|[处店楼室旁侧校厂库房栋幢座]|公司|集团|中心|大厦|广场|对面|附近|隔壁)`;
/** Behind a dot, in brackets, or by itself or behind a comma if it ends like a place */
const REST = new RegExp(
  `^\\s*(?:[·•・]\\s*([\\p{L}\\d·•・()（） -]{3,40})|[（(]([^（）()]{3,40})[）)]|(\\p{Script=Han}{2,10}${LIKE_ESTATE})|` +
    `\\p{Script=Han}{0,4}[，,；;]\\s*([\\p{L}\\d]{3,30}${LIKE_PLACE}))\\s*$`,
  'u',
);
/** 住院部, 门诊三楼, 北院区: every house has them. 已停业, 无人接听, 注册地申报 and 电话 say something else. */
const SAYS_LITTLE =
  /^(?:(?:门诊|住院|急诊|急救|发热|外科|内科|综合|医技|行政|办公|教学|实验)\p{Script=Han}{0,4}|[东南西北中新老旧本总分]{1,2}(?:院区?|校区|厂区|园区|区|门))$|^(?:已|未|无|不|请|暂|待|放|送|勿|别|到付)|(?:中|申报|登记|备案)$|电话|手机|联系|\d{7}/u;

export function restsOfPlaces({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const ends = new Map<number, number>();
  for (const { type, position } of findings) {
    if (type !== 'address' && type !== 'org_name') continue;
    const span = spanAround(spans, position);
    if (span?.field === '联系地址' && span.isUnderHeader)
      ends.set(span.end, Math.max(position.end, ends.get(span.end) ?? 0));
  }
  return [...ends].flatMap(([end, from]): PIIMatch[] => {
    const rest = from < end ? text.slice(from, end) : '';
    const original = REST.exec(rest)?.slice(1).find(Boolean)?.trim();
    if (!original || SAYS_LITTLE.test(original)) return [];
    const start = from + rest.indexOf(original);
    return [tableMatch('address', original, { start, end: start + original.length })];
  });
}
