// Where a name begins and ends of which the name model reports a span. It marks the bare surname of 王总 and 小裘, and may stop within a
// word in Latin letters.

import { stripTitleBrackets } from '#main/engine/validators/org-noise.ts';
import { BARE_ORG_WORDS } from '#main/entities/organisations/org-fragment-tests.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { latinNameEnd } from '#main/entities/people/transliterated-names.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { ROLES, TITLES } from '../roles.ts';

/** Blanks, and the first word of 和anny: before letters it is no surname. */
const LEAD = /^\s*(?:[和与及后](?=[A-Za-z]))?/;
const EDGE_MARKS = /[，,、；;：:。”"’」』]$/;

/** Without blanks, title brackets and marks at its ends. */
function withoutEdges(text: string, { start, end }: TextSpan): TextSpan {
  const raw = text.slice(start, end);
  const from = start + (LEAD.exec(raw)?.[0].length ?? 0);
  const { text: name, leadCut } = stripTitleBrackets(raw.replace(LEAD, '').trimEnd().replace(EDGE_MARKS, ''));
  // 阿芝服装店） of （以下简称阿芝服装店）, but 青禾合伙（有限合伙） is whole.
  const opens = /^[（(](?!.*[）)])/s.test(name) ? 1 : 0;
  const closes = /^[^（(]*[）)]$/.test(name) ? 1 : 0;
  return { start: from + leadCut + opens, end: from + leadCut + name.length - closes };
}

const FAMILIAR_PREFIX = /[老小大阿]$/;
const LONGEST_TITLE = 8;
const FORM_OF_ADDRESS = new RegExp(
  `^(?:副?(?:${TITLES.join('|')}|[科处部园店组班行站局所厂队村院校]长|护士|会计)|总[监工裁]|[总董伯叔姨姐哥嫂婶]|大[哥姐叔爷妈娘嫂]|` +
    `[奶爷]{2}|[工师队局所老母父某氏](?![\\u4e00-\\u9fa5]{2}[厂店])|律(?!所))`,
);

/** 刘姐, 王医生, 申屠总, 小裘, 证人佘: one character alone could neither be masked nor looked for. */
function withTitle(text: string, { start, end }: TextSpan): TextSpan {
  const title = FORM_OF_ADDRESS.exec(text.slice(end, end + LONGEST_TITLE))?.[0];
  if (title) return { start, end: end + title.length };
  const before = text.slice(Math.max(0, start - LONGEST_TITLE), start);
  const role = ROLES.find((word) => before.endsWith(word)) ?? FAMILIAR_PREFIX.exec(before)?.[0];
  return { start: start - (role?.length ?? 0), end };
}

const LATIN_END = /[A-Za-z]{1,24}$/;
const LATIN_START = /^[A-Za-z]{1,24}/;

/** Al Noor Hardware, of which the model sees no more than Al Noor H */
function withWholeWords(text: string, { start, end }: TextSpan): TextSpan {
  const found = text.slice(start, end);
  const lead = LATIN_START.test(found)
    ? LATIN_END.exec(text.slice(Math.max(0, start - 24), start))?.[0]
    : undefined;
  const rest = LATIN_END.test(found) ? LATIN_START.exec(text.slice(end, end + 24))?.[0] : undefined;
  return { start: start - (lead?.length ?? 0), end: end + (rest?.length ?? 0) };
}

/** Of 中　華　民　國　113　年, with which judgments from Taiwan end */
const PART_OF_DATE = /^[中华民国]{1,4}$/;

/** Whether a text can be a name at all: neither [转账] in a chat nor {{r in a template, neither --- nor 公司 alone */
export function namesSomething(text: string): boolean {
  const name = withoutSpace(text);
  return (
    name.length > 1 &&
    /[\u4e00-\u9fa5A-Za-z]/.test(name) &&
    !/[[\]{}]|^(.)\1{2,}$/.test(name) &&
    !BARE_ORG_WORDS.has(name) &&
    !(name !== text && PART_OF_DATE.test(name))
  );
}

/** Before an entry of a list; not •, which stands in foreign names too. */
const BEFORE_ENTRY = /\s*\n\s*[●◆■▪➢★✓\uf000-\uf0ff]\s*/;

/** 星澜 above ●公司自动化平台. Where both sides name somebody, neither may be lost. */
function withinEntry(text: string, { start, end }: TextSpan): TextSpan {
  const found = text.slice(start, end);
  const gap = BEFORE_ENTRY.exec(found);
  if (!gap) return { start, end };
  const sides = [
    { start, end: start + gap.index },
    { start: start + gap.index + gap[0].length, end },
  ];
  const named = sides.filter((side) => namesSomething(text.slice(side.start, side.end)));
  return named.length === 1 ? named[0] : { start, end };
}

const isSurname = (name: string): boolean => name.length === 1 || matchSurname(name, 'full') === name;

/** Nothing for a span that holds no name. */
export function boundsInText(text: string, type: string, span: TextSpan): TextSpan | undefined {
  const bare = withoutEdges(text, withinEntry(text, span));
  const whole = withWholeWords(
    text,
    type === 'name_cn' && isSurname(text.slice(bare.start, bare.end)) ? withTitle(text, bare) : bare,
  );
  const end = type === 'name_cn' ? Math.max(whole.end, latinNameEnd(text, whole)) : whole.end;
  return namesSomething(text.slice(whole.start, end)) ? { start: whole.start, end } : undefined;
}

/** 原告（反诉被告）：郑重; 保证人：康健、祝贺; 经办人是安全 */
const PERSON_LABEL = new RegExp(
  `(?:${ROLES.join('|')}|[甲乙丙丁]方|[出承]租方|[转受]让方|代表|经办|签字)(?:[（(][^（）()\\n]{1,20}[）)])?` +
    '(?:[为系是叫]|[：:][ \\u3000]*(?:[\\u4e00-\\u9fa5·]{2,8}[、，, \\u3000]{1,2}){0,3})$',
);
const LONGEST_LABEL = 48;
/** 毕业先生, 章程，男 */
const PERSON_BEHIND = /^(?:先生|女士|小姐|同志|[，,（(][男女](?![\u4e00-\u9fa5]))/;

/** Whether the words around a name say that it is somebody's, even if it is a word as well. */
export function isIntroducedAsPerson(text: string, { start, end }: TextSpan): boolean {
  return (
    PERSON_LABEL.test(text.slice(Math.max(0, start - LONGEST_LABEL), start)) ||
    PERSON_BEHIND.test(text.slice(end, end + 3))
  );
}
