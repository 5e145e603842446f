// The official forms of the courts ask what kind of organisation a party is: 有限责任公司□ 股份有限公司☑ 基金会□
import { words } from '../word-matching.ts';

const KINDS = words(`
  有限责任公司 股份有限公司 有限公司 上市公司 其他企业法人 事业单位 社会团体 基金会 社会服务机构 机关法人
  农村集体经济组织法人 城镇农村的合作经济组织法人 基层群众性自治组织法人 个人独资企业 合伙企业
  不具有法人资格的专业服务机构 国有 控股 参股 民营
`);
const KINDS_AT_START = new RegExp(`^(?:${KINDS.join('|')})+`);
const ANY_KIND = new RegExp(KINDS.join('|'), 'g');
/** Recognition takes an empty box for the character 口. */
const BOXES = /[□☐☑☒■▢√✓✔口囗ロ回]/g;

/** Whether a finding holds such kinds alone, the last of them cut off perhaps, and with them no name. */
export function isTickList(text: string): boolean {
  const listed = text.replace(/[\s()（）:：]/g, '');
  const bare = listed.replace(BOXES, '');
  const kinds = KINDS_AT_START.exec(bare)?.[0] ?? '';
  const rest = bare.slice(kinds.length);
  const hasSeveral = bare !== listed || (kinds.match(ANY_KIND)?.length ?? 0) > 1;
  return hasSeveral && KINDS.some((kind) => kind.startsWith(rest));
}
