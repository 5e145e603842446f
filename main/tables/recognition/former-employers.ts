// "Tom Reed（前Kelmar工程师）", "Theo Grant（Kelmar创始人）": the past of founders names firms that the model passes over.

import { BEGINS_WITH_REGION } from '#main/engine/names/bounds/org-name-start.ts';
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { isListedAsNoName } from '#main/engine/validators/listed-words.ts';
import { isProgram, TECHNICAL_TERMS } from '#main/engine/validators/org-noise.ts';
import { WELL_KNOWN_ORG_NAMES } from '#main/entities/organisations/org-lists.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const LATIN =
  "[A-Za-z][A-Za-z\\d.&'-]{2,}(?: [A-Z][A-Za-z\\d.&'-]*){0,3}(?![A-Za-z\\d]|项目|系统|平台|版本?|款|型)";
/** Of what somebody has been, and what a file was: 前CEO, 原PDF */
const POST =
  /^(?:C[A-Z]O|VP|SVP|HR|PM|AI|IT|VR|AR|UI|PhD|MBA|Dr|Mr|Ms|PDF|Word|Excel|PPT|APP|Mac|ID|SKU)(?![A-Za-z])/i;
const FORMER = new RegExp(
  `(?<=(?:^|[（(、，,；;/／\\s])[前原]\\s?)(?:${LATIN}|\\p{Script=Han}{2,6}?(?=(?:高级|首席|资深)?(?:工程师|研究员|科学家|副?总裁|高管)))`,
  'gmu',
);
const FOUNDER = new RegExp(`(?<=[（(]\\s?)${LATIN}(?=(?:联合)?创[始办]人)`, 'gu');

/** 海州星湖灯具厂 of 周总（海州星湖灯具厂老板）, which the model finds in one list and passes over in the next */
const OWNED = /(?<=\p{Script=Han}[（(]\s?)(?:(?!的)\p{Script=Han}){5,14}(?=老板娘?\s?[）)])/gu;

const isNoFirm = (text: string) => POST.test(text) || isProgram(text) || TECHNICAL_TERMS.has(text);

/** They are sought in the whole text at once, since few cells have them. */
export function formerEmployersIn({ text, spans }: RecognitionChunk, found: readonly PIIMatch[]): PIIMatch[] {
  const places = [FORMER, FOUNDER, OWNED].flatMap((form) => [...text.matchAll(form)]);
  return places.flatMap(({ 0: original, index: start }) => {
    const position = { start, end: start + original.length };
    const isOwned = text.startsWith('老板', position.end) && BEGINS_WITH_REGION.test(original);
    const isFirm = /^[A-Z]/i.test(original) ? !isNoFirm(original) : WELL_KNOWN_ORG_NAMES.has(original);
    const isKnown = !(isFirm || isOwned) || isListedAsNoName('org_name', original);
    if (isKnown || spanAround(spans, position)?.target !== 'value') return [];
    if (found.some((match) => spansOverlap(match.position, position))) return [];
    return [tableMatch('org_name', original, position)];
  });
}
