// What looks like one cell of a table may hold a name and the label of the next field: 李青禾 and 开票日期. The text has found
// the name by itself, so that the two together only hide the label.
import type { OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';

const NAMES: readonly string[] = ['name_cn', 'org_name'];
const LONGEST_LABEL = 4;
/** The rest of a firm's name rather than a label */
const REST_OF_NAME =
  /有限|公司|集团|中心|学院|大学|医院|[分支商]行|(?:商贸|贸易|科技|实业|食品|餐饮|超市|工作室|[局厂店部所])$/;

export function withoutJoinedCells(matches: readonly PIIMatch[], lines: readonly OcrTextLine[]): PIIMatch[] {
  const names = [...new Set(matches.filter(({ type }) => NAMES.includes(type)).map(nameOf))].filter(
    (name) => name.length > 1,
  );
  const isJoined = (match: PIIMatch) => {
    if (!match.meta.visualTable || !NAMES.includes(match.type) || isForcedFinding(match)) return false;
    const name = nameOf(match);
    // 青禾有限公司 and 公司税号: no firm is one twice.
    if (/有限(?:责任)?公司公司$/.test(name) && names.includes(name.slice(0, -2))) return true;
    if (lines.some(({ text }) => withoutSpace(text).includes(name))) return false;
    const parts = names.filter((part) => part !== name && name.includes(part));
    if (parts.length === 0) return false;
    const rest = parts
      .sort((a, b) => b.length - a.length)
      .reduce((left, part) => left.replace(part, ''), name)
      .replace(/[^\p{L}]/gu, '');
    // One character more may be that of a given name.
    const isOfPerson = match.type === 'name_cn' && rest.length === 1;
    return rest.length <= LONGEST_LABEL && !isOfPerson && !REST_OF_NAME.test(rest);
  };
  return matches.filter((match) => !isJoined(match));
}

const nameOf = ({ original }: PIIMatch): string => withoutSpace(original);
