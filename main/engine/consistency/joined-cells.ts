// 西岸酒店 青禾区|云帆有限公司, 沈岚 男, 云帆 2024年3月5日 公司: the name model reads on into the next cell, column or line, since it sees no
// blanks. What is whole on both sides of one is two names, and what belongs to the words behind it is none.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { fieldNamed, isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isKindOfFirm } from '../finishing/no-firms.ts';
import { BEGINS_WITH_REGION, TRADES_ONLY } from '../named-by-text/org-name-start.ts';
import { isProgram } from '../validators/org-noise.ts';

/** The edge of a cell, and a date between blanks */
const EDGE = /\s*[|｜]\s*|\s+\d{3,4}年\d{1,2}月(?:\d{1,2}[日号]?)?(?=\s|$)\s*/g;
const GAP = /\s+/g;
/** What is left of a name where an edge has cut it, and the district in the column beside it */
const NO_NAME = /^(?:公司|集团|银行|学校|单位|[\u4e00-\u9fa5]{2,3}[省市区县])?$/;
/** Also 二, the prize that a school has won */
const DISTRICT_BEHIND =
  /(?<=[）)店司院校厂])\s+[\u4e00-\u9fa5]{1,3}[市区县]$|(?<=(?:大学|学院|学校)(?:[（(][^（()）]{1,6}[）)])?)\s+[特一二三]$/;

const IS_CUT = /(?:有限|责任|股份)$/;
const BRANCH = /(?:支行|分行|[分支]公司|分局|分院|分店|分校|分社|营业[部室]|大队|支队|派出所|分中心)$/;
const NAMES_ITSELF = /^\S{3,}(?:有限(?:责任)?公司|大学)/;

const ENDS_AS_WHOLE = /(?:公司|大学|学院|学校|中学|医院|银行|集团|[）)])$/;
const LATIN_WORD = /^[A-Za-z][A-Za-z.+#]{0,11}$/;
const REACH = 8;

const ENDING = /(?:(?:股份)?有限(?:责任)?公司|大学|中心|[会社院局所厂店馆])[^\s]*$/;

const isWhole = (name: string): boolean => hasOrgSuffix(name) && !IS_CUT.test(name);
/** 云帆集团⏎物业管理有限公司 and 云帆银行⏎青州支行 are one name each. */
const goesOn = (name: string): boolean => BRANCH.test(name) || TRADES_ONLY.test(name.replace(ENDING, ''));
const beginsName = (name: string): boolean =>
  !goesOn(name) && (NAMES_ITSELF.test(name) || (BEGINS_WITH_REGION.test(name) && isWhole(name)));

/** 青州大学, 海宁科技大学（滨江）, but not 科技大学 behind 青州, and 软件学院 behind 青州大学 */
const SCHOOL = /^(?<own>[\u4e00-\u9fa5]{2,12})(?:大学|学院)(?:[（(][^（()）]{1,6}[）)])?$/;
const KIND_OF_SCHOOL =
  /^(?:人民|中文|开放|广播电视|外国?语|外贸|外经贸|对外|经济|经贸|财经|贸易|工商|政法|师范|理工|科学|科技|技术|职业|工业|工程|农业|林业|海洋|医科|医药|中医药|药科|交通|邮电|电子|信息|石油|矿业|地质|建筑|民族|体育|艺术|美术|音乐|传媒|电影|戏剧|航空|航天|第.){1,5}$/;
const SHORT_OF_PLACE =
  /^(?:中国|中华|国立|私立|省立|市立|公立|首都|[东西][北南]|华[东南西北中]|中南|.*[省市区县])$/;

/** 破浪 海宁大学, 究 海宁大学 behind 研: the column beside a school */
function isBesideSchool(first: string, rest: string): boolean {
  const own = SCHOOL.exec(rest)?.groups?.own;
  if (!own || KIND_OF_SCHOOL.test(own) || SHORT_OF_PLACE.test(first)) return false;
  // 西 安电子科技大学
  if ((BEGINS_WITH_REGION.exec(first + rest)?.[0].length ?? 0) >= first.length) return false;
  return BEGINS_WITH_REGION.test(own) || rest.includes('大学');
}

/** 青禾会⏎科学技术协会, two entries of a list; but 青州大学⏎软件学院 */
const areLines = (first: string, last: string): boolean =>
  /^[^（(].{4}/.test(last) &&
  !goesOn(last) &&
  !isKindOfFirm(last) &&
  [first, last].every((name) => /[会社院局所厂店馆学心]$/.test(name));

/** The places between the edges. */
function piecesBetween(text: string, { start, end }: TextSpan, edge: RegExp): TextSpan[] {
  const pieces: TextSpan[] = [];
  let from = start;
  for (const { index, 0: gap } of text.slice(start, end).matchAll(edge)) {
    pieces.push({ start: from, end: start + index });
    from = start + index + gap.length;
  }
  return [...pieces, { start: from, end }];
}

/** 云帆有限公司 web before 前端, 青州大学 院 before the next line 系 or （系）: the last word belongs to what stands behind it. */
function isOfNextWord(first: string, last: string, behind: string): boolean {
  if (!ENDS_AS_WHOLE.test(first)) return false;
  if (LATIN_WORD.test(last))
    return /^[\u4e00-\u9fa5]/.test(behind) && (/^[a-z]/.test(last) || isProgram(last));
  const next = withoutSpace(behind)
    .replace(/^[（(]/, '')
    .charAt(0);
  return /^[\u4e00-\u9fa5]$/.test(last) && isDictionaryWord(last + next);
}

/** 究 of 研究, 先锋 of 破晓先锋: the end of the cell beside it */
const isRestOfWords = (text: string, { start, end }: TextSpan): boolean =>
  /[\u4e00-\u9fa5]/.test(text.charAt(start - 1)) &&
  (end - start === 1 || isDictionaryWord(text.slice(start, end)));

function firmsIn(text: string, span: TextSpan): TextSpan[] {
  const pieces = piecesBetween(text, span, GAP);
  const names = [pieces[0]];
  for (const [at, piece] of pieces.entries()) {
    if (at === 0) continue;
    const last = names.at(-1)!;
    const rest = text.slice(piece.start, span.end);
    const first = text.slice(last.start, last.end);
    const isNextLine = text.slice(last.end, piece.start).includes('\n');
    const isSchool = !isNextLine && isBesideSchool(first, rest);
    if (isSchool && first.length === 1 && isRestOfWords(text, last)) names.pop();
    if (isSchool || (isWhole(first) && beginsName(rest)) || (isNextLine && areLines(first, rest)))
      names.push({ ...piece });
    else if (at < pieces.length - 1 || !isOfNextWord(first, rest, text.slice(span.end, span.end + REACH)))
      last.end = piece.end;
  }
  return names;
}

const isFullName = (name: string): boolean => {
  const surname = /^[\u4e00-\u9fa5]{2,4}$/.test(name) ? matchSurname(name, 'full') : undefined;
  return surname !== undefined && surname.length < name.length;
};

/** 郑远 ⟦沈岚 林舟⟧ 卓越: where blanks part the others, too. 沙马 阿依木 alone is one person. */
function isInList(text: string, { start, end }: TextSpan): boolean {
  const before = /([\u4e00-\u9fa5]{2,4})\s+$/.exec(text.slice(Math.max(0, start - REACH), start))?.[1];
  const behind = /^\s+([\u4e00-\u9fa5]{2,4})(?![\u4e00-\u9fa5])/.exec(text.slice(end, end + REACH))?.[1];
  return [before, behind].some((other) => other !== undefined && isFullName(other));
}

/** 沈岚 男, 沈岚⏎账 before 号, 沈岚 郑远 */
function peopleIn(text: string, span: TextSpan): TextSpan[] {
  const pieces = piecesBetween(text, span, GAP);
  if (pieces.length !== 2) return [span];
  const [first, last] = pieces.map(({ start, end }) => text.slice(start, end));
  const isNation = /民\s*族\s*[：:]?\s*$/.test(text.slice(Math.max(0, span.start - REACH), span.start));
  if (!isFullName(first) && !isNation) return [span];
  const label =
    last + (/^[\u4e00-\u9fa5]{0,4}(?=\s*[：:\n])/.exec(text.slice(span.end, span.end + REACH))?.[0] ?? '');
  // 沈岚 ⟦海⟧运费, but a line's end parts 沈岚⏎明 as well, and 确认 may follow.
  const isBesideColumn = !text.slice(pieces[0].end, pieces[1].start).includes('\n');
  const isOfNextColumn =
    isBesideColumn && last.length === 1 && isDictionaryWord(last + text.charAt(span.end));
  // In 沈岚 郑远律师 the second is no label.
  const isLabel =
    isListedLabel(label) || (!isFullName(last) && label !== last && fieldNamed(label) !== undefined);
  if (/^[男女]$/.test(last) || isLabel || isOfNextColumn) return isFullName(first) ? [pieces[0]] : [];
  return isFullName(last) && isInList(text, span) ? pieces : [span];
}

/** 08:45周五 青州市海宁路: the list of a driver's journeys names the city in a column of its own. */
const DAY_BEFORE = /\d{2}:\d{2}\s?周[一二三四五六日天]\s*$/;
const CITY = /^[\u4e00-\u9fa5]{2,4}市\s*(?=\S{2})/;

function withoutCity(text: string, { start, end }: TextSpan): TextSpan {
  if (!DAY_BEFORE.test(text.slice(Math.max(0, start - 12), start))) return { start, end };
  return { start: start + (CITY.exec(text.slice(start, end))?.[0].length ?? 0), end };
}

function organisationsIn(text: string, span: TextSpan): TextSpan[] {
  const cells = piecesBetween(text, span, EDGE);
  return cells
    .filter(({ start, end }) => cells.length === 1 || !NO_NAME.test(text.slice(start, end)))
    .flatMap((cell) => {
      const district = DISTRICT_BEHIND.exec(text.slice(cell.start, cell.end))?.[0].length ?? 0;
      return firmsIn(text, { start: cell.start, end: cell.end - district });
    });
}

function withoutEnd(text: string, { start, end }: TextSpan, tail: RegExp): TextSpan[] {
  return [{ start, end: end - (tail.exec(text.slice(start, end))?.[0].length ?? 0) }];
}

const DATE_BEHIND = /\s+\d{3,4}年\d{1,2}月(?:\d{1,2}[日号]?)?$/;
/** 31050226 Certif before icate: the label on the next line */
const LATIN_BEHIND = /\s+[A-Z][a-z]{2,}$/;

const CELLS: Readonly<Record<string, (text: string, span: TextSpan) => TextSpan[]>> = {
  name_cn: peopleIn,
  org_name: (text, span) => organisationsIn(text, withoutCity(text, span)),
  address: (text, span) => withoutEnd(text, withoutCity(text, span), DATE_BEHIND),
  cert_no: (text, span) =>
    /[a-z]/.test(text.charAt(span.end)) ? withoutEnd(text, span, LATIN_BEHIND) : [span],
};

/** Names that were found as one across the border of two cells, each by itself. */
export function withoutJoinedCells(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  return matches.flatMap((match) => {
    const { type, original, position, meta } = match;
    if (!Object.hasOwn(CELLS, type) || !/[\s|｜市]/.test(original)) return [match];
    // Its box in a picture would stay as it is.
    if (isForcedFinding(match) || meta?.visualTable || !text.startsWith(original, position.start))
      return [match];
    const cells = CELLS[type](text, position);
    if (cells.length === 1 && cells[0].start === position.start && cells[0].end === position.end)
      return [match];
    return cells.map((cell) => {
      const name = text.slice(cell.start, cell.end);
      return { ...match, original: name, masked: generateMaskedText(type, name), position: cell };
    });
  });
}
