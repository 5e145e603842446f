// Whether a place at which a finding's text stands is an occurrence of that finding, or a piece of something else.

import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import {
  CODE_LIKE_ENTITY_TYPES,
  isAmountOccurrence,
  isWholeCode,
  NAMES_PARTIES,
} from '#shared/entities/occurrence-boundaries.ts';

const TITLE_REACH = 500;
const BOILERPLATE = /示范文本|使用说明|表格格式|醒目位置|购物活动|服务窗口|邮政编码/;
const BOILERPLATE_REACH = 36;

/** A bracket that is never closed opens no title: it would hide every name in the rest of the document. */
function titleAround(text: string, start: number, end: number): string | undefined {
  const before = text.slice(Math.max(0, start - TITLE_REACH), start + 1);
  const opening = before.lastIndexOf('《');
  if (opening <= before.lastIndexOf('》')) return undefined;
  const titleStart = start + 2 - before.length + opening;
  const rest = text.slice(titleStart, titleStart + TITLE_REACH);
  const closing = rest.indexOf('》', end - titleStart);
  return closing < 0 ? undefined : rest.slice(0, closing).trim();
}

function isOrganisationOccurrence(text: string, start: number, end: number): boolean {
  const title = titleAround(text, start, end);
  if (title !== undefined && !NAMES_PARTIES.test(title)) return false;
  return !BOILERPLATE.test(text.slice(Math.max(0, start - BOILERPLATE_REACH), end + BOILERPLATE_REACH));
}

export function isValidTypedOccurrenceContext(
  text: string,
  start: number,
  end: number,
  type: string,
  entityText: string,
): boolean {
  const folded = normalizeEntityType(type);
  const span = { start, end };
  if (folded === 'contract_amount') return isAmountOccurrence(text, span, removeEntityTextSpaces(entityText));
  if (folded === 'org_name') return isOrganisationOccurrence(text, start, end);
  return !CODE_LIKE_ENTITY_TYPES.has(folded) || isWholeCode(text, span, folded);
}
