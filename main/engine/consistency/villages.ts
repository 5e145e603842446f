// 绕行青屯村, 上青河村 beside 青河村: villages are called by words of the language, and without their town in front of them the name
// model passes over most of them.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { maskAddressByRegion } from '#shared/entities/type-masks.ts';
import { isInsideWord } from './road-words.ts';
import { withWholeFindings } from './whole-findings.ts';

const VILLAGE =
  '(?<name>(?:(?![我你他她它们自己这那个该本各每全某另同邻驻包进入到出的了是有在和与及等几所村些余])[\\u4e00-\\u9fa5]){2,4}村)$';
const ALONE = new RegExp(`^${VILLAGE}`);
/** 云岭镇青河村, but neither 乡镇扶贫村 nor 镇政府包村 */
const OF_TOWN = '[\\u4e00-\\u9fa5][镇乡](?<![乡城集古老同家][镇乡])(?![政长党干里亲土])';
const PLACED = new RegExp(
  `(?:位于|坐落于|视察|绕行|途[经径]|路过|前往|来到|回到|住在|搬到|嫁到|到达|走访|[东西南北]至|[起止始]于|${OF_TOWN})${VILLAGE}`,
);
/** 该项目为青河村城中村改造项目, 项目名称：青河村道路硬化工程 */
const REBUILT =
  /^(?:(?:城中村|旧村|棚户区|整村)(?:改造|搬迁|拆迁)|[\u4e00-\u9fa5]{0,12}(?:改造|建设|整治|硬化|修缮|维修|提升|采购|安装)(?:工程|项目))/;
const NAMED_PROJECT = new RegExp(`(?:[为系属是对]|(?:[，。；：、（(\\s]|^)(?![为系属是对]))${VILLAGE}`);
/** 走访美丽村庄, 安置村建设工程; but who lives in 美丽村 says where. */
const KIND_OF_VILLAGE = /^(?:安置|宜居|美丽|秀美)村$/;
const REACH = 9;
const PROJECT_REACH = 20;
/** 起于沙溪公路，止于, 东至沙溪路，南至: but neither 规划道路 nor 步行街, of which every town has one, and no 不止于一条路 */
const BOUNDARY =
  /(?:[东西南北]至|(?<!不)[起止始]于)(?!规划|现状|原有|既有|新建|拟建|在建|市政|城[市区镇]|[乡农]村|高速|环城|沿[江河湖海]|滨[江河湖海]|[国省县乡村]道|[一二三四]级公路|[主次]干路|(?:步行|商业|美食)街|(?:砂石|碎石|石板|沥青|混凝土|景观)路|[本该原现]|[一两几]条)(?<name>(?:(?![的和与及至于])[\u4e00-\u9fa5]){2,5}(?<!水泥|柏油|机耕|[公铁道马小])(?:公路|大道|[路街巷]))(?=[，,。；;、（(\s]|$)/g;
/** What kind of village is meant */
const ANY_VILLAGE = new RegExp(
  `(?:${words(`
    自然 行政 贫困 脱贫 传统古 示范 文明 附近 周边 隔壁 度假 移民 偏[远僻] 试点 重点 帮扶 扶贫 空心 城郊 城中 民俗 旅游 特色 生态 小康 淘宝 电商 传统 地球 奥运 中心 其他 相邻 全
    当地 部分 多个 先进 落后 富裕 明星 样板 联系 挂点 定点 农 乡 小[山渔]
  `).join('|')})村$`,
);
/** 村落, 村官, 村长家 */
const OTHER_WORD = /^[官长医容落寨镇]/;
/** 青河村民, 青河村委会 */
const NEXT_WORD = /村[民委]/;
const SIDES = [...'上下东西南北'];
const CONFIDENCE = 0.88;

/** The villages that the text names behind a verb of place or their town. */
function placedVillages(text: string): string[] {
  return [...text.matchAll(/村/g)].flatMap(({ index }) => {
    if (OTHER_WORD.test(text.charAt(index + 1))) return [];
    const before = text.slice(Math.max(0, index - REACH), index + 1);
    const isRebuilt = REBUILT.test(text.slice(index + 1, index + PROJECT_REACH));
    const placed = PLACED.exec(before)?.groups?.name;
    const name = placed ?? (isRebuilt ? NAMED_PROJECT.exec(before)?.groups?.name : undefined);
    const isKind = !placed || text.charAt(index + 1) === '庄';
    return name && !(isKind && KIND_OF_VILLAGE.test(name)) ? name : [];
  });
}

/** Of two villages that share a name one is told by its side: 上青河村; but neither 以上青河村 nor 山东青河村 */
const hasSide = (text: string, start: number): boolean =>
  SIDES.includes(text.charAt(start - 1)) && !isDictionaryWord(text.slice(Math.max(0, start - 2), start));

/** 下青河 and 上青河, in a text that tells 上青河村 from 青河村 */
const partsOf = (names: readonly string[]): string[] =>
  names
    .filter((name) => SIDES.includes(name[0]) && names.includes(name.slice(1)))
    .flatMap((name) => SIDES.map((side) => side + name.slice(1, -1)));

export function withVillages(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const alone = matches.flatMap(({ type, original }) =>
    type === 'address' && ALONE.test(original) ? original : [],
  );
  const villages = [...alone, ...placedVillages(text)].filter((name) => !ANY_VILLAGE.test(name));
  const names = [
    ...new Set([...villages, ...[...text.matchAll(BOUNDARY)].map(({ groups }) => groups!.name!)]),
  ];
  if (names.length === 0) return [...matches];
  const found = [...findPatternMatches(text, [...names, ...partsOf(names)]).values()]
    .flat()
    .filter((place) => !isInsideWord(text, place))
    .map(({ start, end }): PIIMatch => {
      const position = {
        start: hasSide(text, start) ? start - 1 : start,
        end: NEXT_WORD.test(text.slice(end - 1, end + 1)) ? end - 1 : end,
      };
      const original = text.slice(position.start, position.end);
      const masked = maskAddressByRegion(original);
      const meta: PIIMatch['meta'] = { source: 'unlabeled_place' };
      return { type: 'address', original, masked, position, confidence: CONFIDENCE, meta };
    });
  const longestFirst = found.toSorted((a, b) => b.original.length - a.original.length);
  return withWholeFindings(matches, longestFirst);
}
