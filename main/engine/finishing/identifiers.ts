// OrderTotalInfo, "PageSize": 10, LarchDB: what a description of programs calls its data looks like the name of a foreign firm.

import type { TextSpan } from '#shared/entities/pii-match.ts';

const LATIN_WORD = /^[A-Za-z][A-Za-z\d]+$/;
/** Of OrderTotalInfo three; a firm may be called NordHaven, and a scan may join NordHavenTradingLtd. */
const WORD = /[A-Z]?[a-z\d]+|[A-Z]+(?![a-z])/g;
const FEWEST_WORDS = 3;
/** PageSize, beside which its type or its value has to stand; Kelvora⏎Date: is a firm above the next label. */
const FEWEST_AS_DATA = 2;
const KIND_OF_DATA =
  /(?:I[Dd]|Info|Name|Code|Count|Rate|List|Type|Amount|Points?|Config|Order|Controller|Date|Str|Url|URL|Number|Status|Time|Flag|Stats|Key|Value|Index|Item)$/;
const TYPE =
  '(?:String|[Ii]nt(?:eger)?|Decimal|Bool(?:ean)?|Date(?:Time)?|Double|Float|Long|List|Array|Object)(?![A-Za-z]|\\s?[:：\\d])';
/** "PageSize": 10, PageSize⏎String */
const DATA_BEHIND = new RegExp(`^(?:[”"]\\s*:(?!\\s*[\\u4e00-\\u9fa5])|\\[\\]|\\s+${TYPE})`);
/** List<PageInfo, Action.PageInfo, but not Corp.NordHaven */
const DATA_BEFORE = /[A-Za-z](?:&lt;|<)$|(?!Corp|Dept)[A-Za-z]{4}\.$/;
const REACH = 5;

/** LarchDB, LarchMQ, LarchFramework, LarchTool */
const PROGRAM = /[a-z](?:DB|SQL|MQ|JS|SDK|API|GUI|App|APP|[Tt]ool|[Ff]rame[Ww]ork|Server|Plugin)$/;
/** LarchTool装置, LarchApp开发小组: what a program is, and who makes it */
const KIND_BEHIND =
  /(?:装置|设备|工具|程序|软件|系统|平台|模块|插件|控件|框架|(?:开发|测试|研发|设计|运维|项目){0,2}小?组){1,2}$/;
/** Java Server Pages, also with its last word broken by a line end: what begins with a language of programmers */
const OF_LANGUAGE =
  /^(?:Java|JavaScript|Python|PHP|HTML|Windows|Android|Linux)(?:\s+[A-Z]\w*){1,3}(?:\s*\n\s*[a-z]{1,9})?$/;
const FIRM_ENDING =
  /(?:Ltd|Limited|Inc|LLC|Corp(?:oration)?|Co|Company|Group|Foundation|Trading|Technolog(?:y|ies)|Bank|Hotel|University|Factory|Shop|Store|House)$/;
/** 图形数据库Larch, Larch框架, but not 与Larch签订, Larch框架协议 */
const PROGRAM_BEFORE = /(?:数据库|编程语言|中间件|插件|控件)[:：]? ?$/;
const PROGRAM_BEHIND = /^ ?(?:数据库|编程|语言|框架(?!协议|合同|合作)|中间件|插件|控件|节点|类库)/;

export function isIdentifier(text: string, { start, end }: TextSpan): boolean {
  const found = text.slice(start, end);
  if (OF_LANGUAGE.test(found)) return !FIRM_ENDING.test(found);
  const name = found.replace(KIND_BEHIND, '');
  if (!LATIN_WORD.test(name)) return false;
  const isProgram =
    PROGRAM.test(name) ||
    PROGRAM_BEFORE.test(text.slice(Math.max(0, start - 8), start)) ||
    PROGRAM_BEHIND.test(text.slice(end, end + 8));
  if (isProgram) return true;
  const count = name.match(WORD)!.length;
  if (count < FEWEST_AS_DATA) return false;
  return (
    (KIND_OF_DATA.test(name) && count >= FEWEST_WORDS) ||
    DATA_BEHIND.test(text.slice(end, end + 16)) ||
    DATA_BEFORE.test(text.slice(Math.max(0, start - REACH), start))
  );
}
