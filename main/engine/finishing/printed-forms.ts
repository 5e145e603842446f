// What the form of a licence, a list or a receipt says on every copy, and the name model takes for a firm. Recognition
// misreads small print, so that it is known by most of its characters.
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';

/** The public register, whose name and address stand at the foot of every licence. */
const REGISTER = '国家企业信用信息公示系统';
const READ_OF_REGISTER = 7;
const READ_OF_FINDING = 0.6;

/** 类型一人有限责任公司: what kind of company it is, with the label or its second half */
const KIND_OF_COMPANY =
  /^(?:名?(?:类.{0,4})?型[:：]?|(?:经?济|企?业|公?司|单?位|主?体|组?成)(?:性质|类型|形式)[:：]?)?(?:其他|一人|私营|内资|外资|国有独资|股份制|股份合作制|中外合资|[\u4e00-\u9fa5]{0,2}法人独资)?(?:有限责任公司|(?:股份)?有限公司|个人独资企业|个体工商户|个体户|(?:个人|家庭)经营|(?:有限|普通|特殊普通)合伙(?:企业)?)(?:分公司)?(?:[（(][^（）()]{2,30}[）)]?)?$/;

/** What a licence says below the field of its business */
const TERMS = '依法须经批准的项目经相关部门批准后方可开展经营活动凭营业执照依法自主开展经营活动';
const SHORTEST_TERMS = 8;
const READ_OF_TERMS = 0.85;
/** 2015-01-06至2035-01-05 */
const PERIOD = /^\d{4}[-年./]\d{1,2}[-月./]\d{1,2}日?至/;
/** 微信扫码支付 over a payment, 其他支付 on the receipt of a hospital */
const KIND_OF_PAYMENT = /^(?:微信|支付宝|其他|个人|现金|订单|扫码|刷卡)[\u4e00-\u9fa5]{0,4}支付$/;

/** 中国铁路祝您旅途愉快 on every ticket; 青禾客运 in front of it is a firm. */
const GREETING = /^(?:中国铁路)?.{0,2}(?:祝您|旅途愉快|欢迎(?:您|光临|乘坐)|谢谢惠顾)/;
/** What a receipt says of the hospital beside its name */
const KIND_OF_HOSPITAL = /^(?:(?:综合|专科|公立|民营|[一二三]级[甲乙丙]?等?)(?:综合|专科)?医院)$/;

/** 小⟦计总⟧计: 小计 and 总计, read in one line and cut in the middle */
const TOTAL = /^[小总合共计]{1,4}$/;
/** 全称 over the payer, whose first half may be misread; 张称 is somebody. */
const HALF_OF_LABEL = /^[全金仝企今令余会合仓]称$/;
const FORM_OF_BANK = /开户行|开户银行/;
/** A piece of the stamp of 国家知识产权局, whose characters stand in a circle; elsewhere it may be 权局长. */
const isPieceOfStamp = (name: string, text: string, { start, end }: TextSpan): boolean =>
  /^产?权局$/.test(name) &&
  /\n\s*$/.test(text.slice(Math.max(0, start - 3), start)) &&
  /^\s*\n/.test(text.slice(end, end + 3)) &&
  text.includes('国家知识产权局');

/** 青州市出租汽车专用发票, also with the authority in the seal below: the title of a receipt. 青禾发票服务 is a firm. */
const TITLE_OF_RECEIPT =
  /^.{0,16}(?:专用|普通|通用|定额|电子|机打|统一)(?:发票|收据|票据|车票)(?:国家税务.{0,4}|.{2,4}税务局)?$/;

/** 交款人统一社会⟧信用代码: who is meant stands behind the label. */
const HALF_OF_CREDIT_CODE = /^(?:[\u4e00-\u9fa5]{2}[人方]|单位|企业|机构)?统一社会(?:信用)?$/;
const REST_OF_CREDIT_CODE = /^(?:信用)?代码/;

/** 所在学校（University）, and the National University Students of a contest; but not the one behind Norva */
const KIND_OF_BODY = /^(?:University|College|School|Hospital|Company)$/i;
const OF_NOBODY = /(?:^|[^A-Za-z])$/;
const OF_ALL_STUDENTS = /National⟦⟧Student/i;

/** oeooeoeeooeo: the ornament around a certificate */
const LETTERS = /^[A-Za-z]{12,}$/;
const FEWEST_LETTERS = 5;

/** PC PC PC: the column of the units */
const REPEATED_WORD = /^(.{1,4}?)\1{3,}$/;

/** 2回单）蓝（: who gets which copy of a form, which stands upright in its margin */
const COPIES = /^\d[^（(]*[）)].*[（(]$/;

const FORMS = [
  COPIES,
  KIND_OF_COMPANY,
  KIND_OF_HOSPITAL,
  KIND_OF_PAYMENT,
  PERIOD,
  REPEATED_WORD,
  GREETING,
  TITLE_OF_RECEIPT,
];

/** The golden heading of a licence, which recognition reads in pieces: 华女 营业⟧执, ⟦宫业执照 */
const HEADING = '营业执照';
const READ_OF_HEADING = 3;
const LONGEST_HEADING = 6;
/** But not 营口华业⟧执照 */
const PART_OF_HEADING = /营业|业执|执照/;
/** But not 中行营业⟧按照约定 */
const REST_OF_HEADING = /^(?:执.?|[^按依参遵对])?照/;
/** Design License of ⟦Pressure Vessels⟧ */
const NAMES_LICENCE = /\b(?:Licen[cs]e|Permit) (?:of|for) $/i;
/** But a firm in Business License of Nordhaven Services */
const LICENSED =
  /^(?:(?:Special|Pressure|Equipment|Vessels?|Piping|Pipelines?|Boilers?|Elevators?|Production|Operation|Services)\s?)+$/i;

/** How many characters of `text` follow one another in `print`, whatever stands between them. */
function commonCharacters(text: string, print: string): number {
  let row = new Array<number>(print.length + 1).fill(0);
  for (const character of text) {
    if (!print.includes(character)) continue;
    const next = [0];
    for (let at = 0; at < print.length; at++)
      next.push(character === print[at] ? row[at] + 1 : Math.max(row[at + 1], next[at]));
    row = next;
  }
  return row[print.length];
}

function isHeading(name: string, behind: string): boolean {
  // 青禾营业部⟧按照约定 is a firm.
  if (name.length > LONGEST_HEADING || /[店厂行司部厅所处点室馆]$/.test(name)) return false;
  const read = commonCharacters(name, HEADING);
  if (read >= READ_OF_HEADING) return true;
  // The rest of the heading follows the finding at once.
  const whole = name + behind.slice(0, HEADING.length - read);
  return (
    PART_OF_HEADING.test(name) &&
    REST_OF_HEADING.test(behind) &&
    commonCharacters(whole, HEADING) >= READ_OF_HEADING
  );
}

function isRegister(name: string, behind: string): boolean {
  // 国信 above the register is a firm.
  if (name.length > REGISTER.length + 2 || /^.家企/.test(behind)) return false;
  const read = (name + behind).slice(0, REGISTER.length + 1);
  return (
    commonCharacters(name, REGISTER) >= READ_OF_FINDING * name.length &&
    commonCharacters(read, REGISTER) >= READ_OF_REGISTER
  );
}

function isOrnament(name: string): boolean {
  return LETTERS.test(name) && new Set(name.toLowerCase()).size < FEWEST_LETTERS;
}

function isKindOfBody(name: string, before: string, behind: string): boolean {
  if (!KIND_OF_BODY.test(name)) return false;
  return (
    (OF_NOBODY.test(before) && !/^[A-Za-z]/.test(behind)) || OF_ALL_STUDENTS.test(`${before}⟦⟧${behind}`)
  );
}

export function isPrintedForm(match: PIIMatch, text: string): boolean {
  const { type, original, position } = match;
  if (isForcedFinding(match)) return false;
  const name = withoutSpace(original);
  if (type === 'name_cn') {
    const isCut = TOTAL.test(text.charAt(position.start - 1)) || TOTAL.test(text.charAt(position.end));
    if (isPieceOfStamp(name, text, position)) return true;
    return (isCut && TOTAL.test(name)) || (HALF_OF_LABEL.test(name) && FORM_OF_BANK.test(text));
  }
  if (type !== 'org_name') return false;
  const { start, end } = position;
  const around = (from: number, to: number) => withoutSpace(text.slice(Math.max(0, from), to));
  return (
    FORMS.some((form) => form.test(name)) ||
    isOrnament(name) ||
    isKindOfBody(name, around(start - 20, start), around(end, end + 20)) ||
    (HALF_OF_CREDIT_CODE.test(name) && REST_OF_CREDIT_CODE.test(around(end, end + 8))) ||
    isHeading(name, withoutSpace(text.slice(end, end + HEADING.length))) ||
    (NAMES_LICENCE.test(text.slice(Math.max(0, start - 12), start)) && LICENSED.test(name)) ||
    (name.length >= SHORTEST_TERMS && commonCharacters(name, TERMS) >= READ_OF_TERMS * name.length) ||
    isRegister(name, withoutSpace(text.slice(end, end + 2 * REGISTER.length)))
  );
}
