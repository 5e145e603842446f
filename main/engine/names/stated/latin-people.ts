import { SpanIndex } from '#main/engine/text/span-index.ts';
import { isProgram, TECHNICAL_TERMS } from '#main/engine/validators/org-noise.ts';
import { PINYIN_SURNAME } from '#main/entities/people/pinyin.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { LEGAL_ENDING } from '../known/latin-short-forms.ts';
import { ENDS_LIKE_ORGANISATION } from '../known/places-of-firms.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from '../matches.ts';

/** What parents and office workers choose, without the names that are words, makes, programs or places as well */
const GIVEN_NAMES: ReadonlySet<string> = new Set(
  words(`
    Abby Abigail Aaron Adrian Agnes Alan Albert Alexander Alfred Alice Alicia Alison Allan Allen Alvin Amanda Amelia Amy Andrea Andrew Andy Angela Angelina Anita Anna
    Anne Annie Anthony Arnold Arthur Audrey Barbara Barry Becky Benjamin Benny Bernard Beth Betty Beverly Bob Bobby Brenda Brian Bruce Bryan Calvin Camilla Carl Carla Carmen Carol
    Caroline Carrie Catherine Cathy Cecilia Charlene Charles Charlie Cheryl Chloe Christina Christine Christopher Cindy Claire Clara Clarence Colin Connie Cynthia Daniel Danny
    Darren David Debbie Deborah Denise Dennis Derek Derrick Diana Diane Dominic Donald Donna Doris Dorothy Douglas Duncan Dylan Edgar Eddie Edith Edmund Edward Edwin Eileen
    Elaine Eleanor Elena Elizabeth Ellen Elsa Emily Emma Eric Erica Erik Ernest Ethan Eugene Evan Evelyn Fiona Frances Francis Frederick Gabriel Gary Gavin Geoffrey George
    Gerald Gilbert Gina Glenn Gordon Graham Gregory Hannah Harold Harry Harvey Heather Helen Helena Henry Herbert Hilary Howard Ingrid Irene Isaac Isabel Isabella Ivan Jackie
    Jacky Jacob James Jamie Jane Janet Janice Jason Jeff Jeffrey Jennifer Jenny Jeremy Jerome Jerry Jesse Jessica Jessie Jimmy Joan Joanna Joanne Joey Johnny Jonathan
    Joseph Joshua Joyce Judith Judy Julian Julie Juliet Justin Karen Kate Katherine Kathleen Kathy Katie Keith Kelly Kelvin Kenneth Kenny Kevin Kitty Kristin Lara Larry
    Laura Lauren Lawrence Leonard Leslie Lillian Linda Lindsay Lisa Louise Lucas Lucy Luke Lydia Lynn Maggie Malcolm Margaret Maria Marie Marilyn Marion Marjorie Martha Martin
    Marvin Mary Matthew Maureen Maurice Megan Melanie Melissa Melody Michael Michelle Mike Mindy Miranda Molly Monica Morris Nancy Naomi Natalie Nathan Neil Nelson Nicholas Nicole
    Nigel Nora Norman Olivia Oliver Owen Pamela Patricia Patrick Paula Pauline Peggy Peter Philip Phillip Phoebe Phyllis Rachel Ralph Raymond Rebecca Renee Rhonda Richard
    Ricky Rita Robert Roger Roland Ronald Rosemary Roy Russell Ruth Ryan Sally Samantha Samuel Sandra Sandy Sarah Scott Sean Selina Serena Sharon Shawn Sheila Sherry Shirley
    Sidney Simon Sophia Sophie Stephanie Stephen Steve Steven Stuart Susan Suzanne Sylvia Teresa Terry Theodore Theresa Thomas Tiffany Timothy Tina Todd Tommy Tony Tracy
    Alex Chris Greg Josh Lily Matt Nick Nina Tom Tim Sam Jim Joe Ben Ian Leo Ken Dan Trevor Valerie Vanessa Veronica Vicky Vincent Vivian Vivien Warren Wendy Wesley Wilfred William Winnie Yvonne Zoe
  `),
);

const WORD = '[A-Z][a-z]{1,15}';
const ALONE = '(?<![A-Za-z\\d@._/\\\\:=&#-])';
const ENDS = '(?![A-Za-z\\d@_/\\\\=(]|[.-][A-Za-z\\d]|: ?[/\\\\])';

/** Kelly, Kelly Zhou, Kelly zhou, Kevin J. Baker */
const PERHAPS_GIVEN = new RegExp(
  `${ALONE}(?<given>[A-Z][a-z]{1,10})(?<rest>(?: [A-Z]\\.)? ${WORD}| [a-z]{2,6})?${ENDS}`,
  'g',
);
/** Kelly Sales Manager, Peter Phone */
const BESIDE_NAME =
  /^ (?:Sales|Marketing|Purchasing|Project|General|Senior|Vice|Chief|Deputy|Managing|Manager|Director|Engineer|Designer|President|Assistant|Tel|Phone|Mobile|Fax|Email|Mail|Wechat|Whatsapp|Skype|Address|Date|Title|Position|Department|Signature|Company|From|To|And|The|Mr|Ms|Mrs)$/;
/** St. Mary Hospital, Gordon Road, Martin & Partners */
const NOBODY_BEHIND =
  /^(?:'s)?(?: [A-Z][a-z]+)? ?(?:&|(?:University|College|School|Hospital|Clinic|Church|Street|St|Road|Rd|Avenue|Ave|Lane|Drive|Park|Square|Plaza|Tower|Building|House|Hotel|Island|River|Airport|Bank|Prize|Award|Foundation|Institute|Partners|Brothers|Ltd|Limited|Inc|Corp|LLC|LLP|GmbH|Group|Company)\b)/;
const SAINT = /\b(?:St|Saint|San|Santa)\.? $/;

const LABEL = 'Buyer|Seller|Recipient|Consignee|Author|Signature|Attn|Attention|Contact(?: [Pp]erson)?';
const BY = '(?:Prepared|Signed|Approved|Checked|Reviewed|Written|Drafted) by';
const NAME = `(?<name>[A-Z][a-z]{1,15}(?: [A-Za-z][a-z]{1,15}){0,2})`;
const FULL_NAME = '[A-Z][a-z]{1,15}(?: [A-Z]\\.)?(?: [A-Z][a-z]{1,15}){1,2}';
const LINE_END = '[ \\t]*(?:\\r?\\n|$)';
const NEXT_LINE = '[ \\t]*(?:\\r?\\n[ \\t]*){1,2}';
const INTRODUCED = [
  // Mr patel, MRS BROWN; another rule finds the names that are written as they should be
  /(?<![A-Za-z])(?:Mr|Mrs|Miss|Ms|Dr)(?:\. ?| )(?<name>[a-z]{2,20})(?![A-Za-z\d@_/.-]\w)/dg,
  /(?<![A-Za-z])(?:MR|MRS|MISS|MS(?=\.)|DR)(?:\. ?| )(?<name>[A-Z]{2,20}(?: [A-Z]{2,20})?)(?![A-Za-z\d@_/.-]\w)/dg,
  // Buyer: Ravi patel, Recipient ⏎ Naseri
  new RegExp(
    `(?<![A-Za-z])(?:(?:${LABEL})[：:]\\s{0,4}|${BY}[：: ][ \\t]{0,4}|Recipient${NEXT_LINE})${NAME}(?=[ \\t]*[,，;；(（]|[ \\t]{2}|${LINE_END})`,
    'dg',
  ),
  // Dear Naseri, and Best regards, ⏎ Naseri
  new RegExp(`(?<![A-Za-z])(?:Dear|Hi|Hello) ${NAME}(?=[,，])`, 'dg'),
  new RegExp(`(?:[Rr]egards|[Ss]incerely|[Tt]hanks),?${NEXT_LINE}${NAME}(?=${LINE_END})`, 'dg'),
  // Naseri 13912345678, Naseri <n@aster.com>, Naseri (Sales Manager)
  new RegExp(
    `${ALONE}${NAME}(?=[ \\t]{0,4}(?:[：:]?[ \\t]?(?:\\+?86[ -]?)?1[3-9]\\d{9}(?!\\d)|<[\\w.-]+@)|(?:, ?| ?\\()(?:[A-Z][a-z]+ )?(?:Manager|Director|Engineer|President|Supervisor|CEO|CFO|CTO)\\b)`,
    'dg',
  ),
  // 和Naseri沟通, 联系 Naseri 确认; 和Redis对接 looks alike
  new RegExp(
    `(?:[和与跟同向找]|联系|通知|告知|询问|请教|陪同|会见|拜访|约见|感谢|客户) ?${NAME} ?(?=讨论|沟通|商[讨量定议]|确认|见面|会面|开会|聊|交流|了解|汇报|请教|反馈|约[定好了]|说(?!明)|的(?:支持|帮助|配合|协助))`,
    'dg',
  ),
  // 待 Naseri 确认; platforms look at things as well, but sign nothing
  new RegExp(`(?:待|等|由|请|经) ?${NAME} ?(?=确认|批准|签[字名]|过目|拍板)`, 'dg'),
  // 和客户naseri沟通, typed in haste
  /(?:[和与跟同向找]|联系)[\u4e00-\u9fa5]{0,4}?(?<name>[A-Za-z][a-z]{3,11}) ?(?=讨论|沟通|商[讨量]|确认|见面|会面|开会|交流|了解|汇报|请教)/dg,
  // CBO: Lyra Caldwell；, 负责人Ravi Menonath（
  new RegExp(
    `(?:(?<![A-Za-z])C[A-Z]O|[始办责]人|董事长|总经理|科学家)[：: ]{0,2}(?<name>${FULL_NAME})(?![A-Za-z\\d@_.-]| [A-Za-z])`,
    'dg',
  ),
  // Ivo Brandt创立, Lindon Garrow 与 Mira Vostok 联合创办; a firm 创立于 its year
  new RegExp(
    `${ALONE}(?<name>${FULL_NAME}) ?(?=(?:[与和、&] ?${FULL_NAME} ?)?(?:联合|共同)?创[立办建](?![于以时之后初]))`,
    'dg',
  ),
  new RegExp(`${ALONE}${NAME} ?(?=回复(?!率)|告诉|承诺|答应|签字|来电|说(?![明法])|反馈[他她说，,])`, 'dg'),
];
/** 申请者：Happy_Garden: by its underscore nothing but the name of an account */
const ACCOUNT_NAME =
  /(?<=(?:申请[者人]|姓名|昵称|网名|作者|投稿人|参赛者|报名人|联系人|[队组]长)[ \t]?[：:][ \t]{0,4})(?=[A-Za-z\d.-]{1,20}_[A-Za-z\d])[A-Za-z][\w.-]{2,30}(?![\w@])/g;

const LOG_IN = '[A-Za-z][a-z\\d_-]{2,15}';
/** Colleagues whom a text calls by their log-ins */
const WITH_TITLE = [
  // luwen、qiaoyu 两位老师
  new RegExp(
    `${ALONE}(?<names>${LOG_IN}(?: ?[、，,和与&] ?${LOG_IN}){1,9}) ?(?:[各两二三四五六七八九十几]|\\d{1,2})位(?:老师|同[事学]|领导|伙伴|朋友|先生|女士|师傅|学[长姐])`,
    'dg',
  ),
  // heyun老师：
  new RegExp(
    `^[ \\t\\u3000]{0,8}(?:尊敬的|亲爱的)?(?<names>${LOG_IN}) ?(?:老师|同[事学]|先生|女士|师傅|学[长姐])(?:[你您]?好)? ?[：:，,！!]`,
    'dgm',
  ),
];
const NO_LOG_IN =
  /^(?:hello|hey|dear|thanks|sorry|english|maths?|physics|chemistry|biology|history|music|art|dance|yoga|piano|guitar)$/i;

/** Dear Customer, Regards, ⏎ Sales Team, Tel 13912345678, 和Server沟通 */
const NO_NAME =
  /\b(?:Mr|Mrs|Ms|Miss|Dr|Sirs?|Madam|All|Everyone|Team|Customers?|Clients?|Colleagues?|Friends?|Partners?|Suppliers?|Guests?|Users?|Members?|Students?|Parents?|Applicants?|Candidates?|Editors?|Professors?|Reviewers?|Authors?|Valued|Leaders?|Managers?|Director|Engineer|Buyer|Seller|Party|Company|Name|Address|Signature|Stamp|Seal|Date|Tele?|Telefon|Telephone|Mob|Handphone|Phone|Mobile|Cell|Call|Hotline|Wechat|Whatsapp|Email|Mail|Fax|Bank|Department|Finance|Legal|Marketing|Purchasing|Board|Committee|Alipay|Office|Sales|Service|Support|Trading|Group|Limited|Factory|Store|Shop|University|School|Person|Contact|Information|Number|No|Title|Signed|Prepared|China|Shanghai|Beijing|Hong|Boss|Administrator|Server|Web|App|Data|Master|Slave|Host|Vend[eo]r|Agent|System|Google|Apple|Amazon|Facebook|Microsoft|Intel|Tesla|Gateway|Controller|the|and|or|of|is|in|on|to|you|world|unknown|anonymous|imaging|chest|pacs|who|has|was|for|with|will|shall|may|by|name|office|word|excel|sql|access|project|visio|dos|teams|windows|server|paint)\b/i;

const isNoLatinName = (name: string): boolean =>
  NO_NAME.test(name) ||
  ENDS_LIKE_ORGANISATION.test(name) ||
  LEGAL_ENDING.test(` ${name}`) ||
  name.split(' ').some((word) => isProgram(word) || TECHNICAL_TERMS.has(word));

/** Amy⟦刘⟧, Sandy ⟦ 郭⟧, Amy⟦刘⟧和, but not Amy和Tony */
function surnameBehind(text: string, end: number): number {
  const behind =
    /^ {0,2}([\u4e00-\u9fa5])(?![\u4e00-\u9fa5](?<![和与跟说的在也到给把是没不])|(?<=和) ?[A-Z])/.exec(
      text.slice(end, end + 4),
    );
  return behind && matchSurname(behind[1], 'full') ? behind[0].length : 0;
}

function* givenNamesIn(text: string): Generator<TextSpan> {
  for (const { index: start, 0: name, groups } of text.matchAll(PERHAPS_GIVEN)) {
    const { given, rest = '' } = groups!;
    if (!GIVEN_NAMES.has(given!)) continue;
    const isOther =
      NOBODY_BEHIND.test(text.slice(start + given!.length, start + name.length + 40)) ||
      SAINT.test(text.slice(Math.max(0, start - 7), start));
    const isSurname = /^ [a-z]/.test(rest) ? PINYIN_SURNAME.test(rest.trim()) : !BESIDE_NAME.test(rest);
    if (isOther) continue;
    const end = start + (isSurname ? name.length : given!.length);
    yield { start, end: end + surnameBehind(text, end) };
  }
}

export function findLatinPeople(text: string): PIIMatch[] {
  const spans = [...givenNamesIn(text)];
  for (const pattern of INTRODUCED)
    for (const { groups, indices } of text.matchAll(pattern)) {
      const [start, end] = indices!.groups!.name!;
      if (!isNoLatinName(groups!.name!)) spans.push({ start, end });
    }
  for (const { groups, indices } of WITH_TITLE.flatMap((pattern) => [...text.matchAll(pattern)]))
    for (const { 0: name, index } of groups!.names!.matchAll(/[\w-]+/g)) {
      const start = indices!.groups!.names![0] + index;
      if (!isNoLatinName(name) && !NO_LOG_IN.test(name)) spans.push({ start, end: start + name.length });
    }
  for (const { 0: name, index: start } of text.matchAll(ACCOUNT_NAME))
    spans.push({ start, end: start + name.length });
  const taken = new SpanIndex();
  return spans
    .sort((a, b) => b.end - b.start - (a.end - a.start))
    .flatMap((span) => {
      if (taken.overlaps(span)) return [];
      taken.add(span, span);
      return asIntroduced(nameMatch(text, span, CONFIDENCE.bounded, 'nickname'));
    });
}
