// A name may go on in the next line, but not in the label with which that line begins: 李青禾⏎账号 is no name of three
// characters.
import { opensLicenceField } from '#main/canonical/line-joints.ts';
import type { OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import { fieldOfLabel } from '#main/entities/fields/labelled-fields.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const NAMES_AND_PLACES: readonly string[] = ['name_cn', 'org_name', 'address'];
/** 账号, 开票人：, 社会信用代码（身份证号码）： */
const LABEL = /^\s*(?<label>\p{Script=Han}{2,8})\s*(?:[（(][^（）()]{2,12}[）)])?(?:[:：]|$)/u;

/** 院（系）： */
const DEPARTMENT = /^\s*院\s?[（(]系[）)]\s?[:：]/;

/** 共2页第1页 at the edge of a list */
const PAGE_COUNT = /^\s*[共第]\s?\d{1,3}\s?页.{0,8}$/;

/** How many characters of the line belong to its label. */
function labelLength(text: string): number {
  if (PAGE_COUNT.test(text)) return text.length;
  const department = DEPARTMENT.exec(text);
  if (department) return department[0].length;
  const label = LABEL.exec(text)?.groups?.label;
  if (!label) return 0;
  const field = fieldOfLabel(label);
  // 管理局 is the end of a name as often as it is a label.
  const isLabel = opensLicenceField(label) || (field !== undefined && field !== '机构名称' && field !== '无');
  return isLabel ? text.indexOf(label) + label.length : 0;
}

/** The positions of the matches are in the text of the lines. */
export function withoutNextLabels(matches: readonly PIIMatch[], lines: readonly OcrTextLine[]): PIIMatch[] {
  return matches.map((match) => {
    const { type, position } = match;
    const { start, end } = position;
    if (!NAMES_AND_PLACES.includes(type) || isForcedFinding(match)) return match;
    const next = lines.find(({ charOffsets: [from, to] }) => start < from && from < end && end <= to);
    const above = next && lines[next.lineIndex - 1];
    if (!next || !above || end - next.charOffsets[0] > labelLength(next.text)) return match;
    const last = above.charOffsets[1];
    if (last <= start) return match;
    const original = above.text.slice(Math.max(0, start - above.charOffsets[0]));
    if (start < above.charOffsets[0] || !match.original.startsWith(original)) return match;
    return { ...match, original, position: { start, end: last } };
  });
}
