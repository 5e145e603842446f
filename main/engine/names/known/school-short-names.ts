// 青师大, 农大附中, XMU: a text that names a school in full goes on with a short form that everybody knows. The name model sees few of
// them, since they are made of the first characters of common words.

import { placesOf } from '#main/engine/text/span-index.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { orgPropagationContext } from '#main/entities/organisations/org-surface-tiers.ts';
import { isWholeWord } from '#main/entities/people/word-names.ts';
import { cutsLatinWord, words } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { orgMatch, shortFormOf } from '../matches.ts';

/** What a school teaches, and the character that stands for it */
const KINDS: Readonly<Record<string, string>> = Object.fromEntries(
  words(`
    师范:师 农业:农 农林:农林 林业:林 工业:工 工程:工 理工:理工 科技:科 科学技术:科 财经:财 医科:医 交通:交 民族:民 海洋:海 海事:海事
    外国语:外 政法:政法 职业技术:职 美术:美 音乐:音 石油:石油 邮电:邮 中医药:中医 电子科技:电子科
  `).map((entry) => entry.split(':')),
);
const SCHOOL = new RegExp(
  `^(?:中国人民解放军)?(?<place>[\\u4e00-\\u9fa5]{2,4}?)(?<kind>${Object.keys(KINDS).join('|')})?(?<form>大学|学院)(?![\\u4e00-\\u9fa5]*(?:公司|医院))`,
);
/** Of those that are called by no rule */
const KNOWN_AS: ReadonlyMap<string, readonly string[]> = new Map(
  `
    北京 北大 PKU;清华 清华;复旦 复旦 FDU;同济 同济;南开 南开;浙江 浙大 ZJU;武汉 武大 WHU;四川 川大 SCU;厦门 厦大 XMU;南京 南大 NJU
    山东 山大 SDU;吉林 吉大 JLU;苏州 苏大;郑州 郑大 ZZU;兰州 兰大 LZU;中山 SYSU;中国人民 RUC;集美 集大 JMU;上海交通 SJTU;西安交通 XJTU
    中国科学技术 USTC;中国科技 USTC;华中科技 HUST;华南理工 SCUT;武汉理工 WUT WHUT;大连理工 DUT DLUT;西北工业 西工大 NPU NWPU
    哈尔滨工业 HIT;哈尔滨工程 哈工程 HEU HRBEU;北京航空航天 北航 BUAA;北京师范 BNU;华东师范 ECNU;电子科技 UESTC;国防科技 NUDT
  `
    .trim()
    .split(/[;\n]/)
    .map(words)
    .map(([name, ...forms]) => [name, forms]),
);

/** 青禾县第一中学, 海西省青州市第三小学, 青州第二高级中学 */
const NUMBERED =
  /^(?:[\u4e00-\u9fa5]{2,4}省)?(?:[\u4e00-\u9fa5]{2,3}市(?=.{2,3}[市县区]第))?(?<place>[\u4e00-\u9fa5]{2,3}?)(?<region>[市县区旗])?第(?<number>[一二三四五六七八九十]{1,3})(?<high>高级)?(?<form>[中小])学$/;

/** 市一⟦中午⟧, 县一⟦中年⟧妇女, 青州一⟦小时⟧, but 青禾一中心理老师 */
const CUT_BY_NUMBERED = /中⟧(?:[午途型]|年(?!级)|队(?!员)|心(?!理))|小⟧(?:[时区伙店型]|队(?!员)|组(?!织))/;

/** 农大附中, 农大职院 */
const PART_BEHIND = /^(?:职院|附属?[中小]学?)/;
/** 青师1队, 青师附中: two characters alone may be anybody's, unless the school stands on the same line. */
const TELLS_SCHOOL = /^(?:\d{1,2}队|附属?[中小]|校友|校区|校园|课堂|师生|教[授师]|毕业|本科|研究生)/;
/** 海大学, 民大会, 医大夫 */
const OTHER_WORD = /^[学会夫幅型小气众量楼家户部赛道街姐哥妈爸爷叔额约]|^讯飞/;
const CONFIDENCE = 0.88;
const REACH = 8;
const LINE_REACH = 40;

interface ShortName {
  school: string;
  /** Only where the words around it speak of the school. */
  isVague: boolean;
}

/** 青禾一中 and 县一中, 青州二高 */
function numberedNamesOf(school: string): string[] {
  const { place, region, number, high, form } = NUMBERED.exec(school)?.groups ?? {};
  if (!place) return [];
  return [place, ...(region ? [region] : [])].flatMap((head) => [
    `${head}${number}${form}`,
    ...(high ? [`${head}${number}高`] : []),
  ]);
}

function shortNamesOf(school: string): [form: string, isVague: boolean][] {
  const numbered = numberedNamesOf(school);
  if (numbered.length > 0) return numbered.map((form) => [form, false]);
  const { place, kind, form } = SCHOOL.exec(school)?.groups ?? {};
  if (!place) return [];
  const known = (KNOWN_AS.get(place + (kind ?? '')) ?? []).map((form): [string, boolean] => [form, false]);
  // 青大 of 青岗大学
  if (!kind) return known.length > 0 || form === '学院' ? known : [[`${place.charAt(0)}大`, true]];
  const short = KINDS[kind];
  const first = place.charAt(0);
  const whole = [`${place}${short}大`, `${first}${short}大`, ...(short.length === 1 ? [`${short}大`] : [])];
  return [
    ...known,
    ...whole.map((form): [string, boolean] => [form, false]),
    [first + short, short.length === 1],
  ];
}

/** 农大 in 农大三人组 behind a blank as well, where the dictionary knows 大三 */
function isWhole(text: string, place: TextSpan): boolean {
  if (cutsLatinWord(text, place)) return false;
  if (CUT_BY_NUMBERED.test(`${text.charAt(place.end - 1)}⟧${text.slice(place.end, place.end + 2)}`))
    return false;
  const startsRun = !/[\u4e00-\u9fa5]/.test(text.charAt(place.start - 1));
  return (
    !OTHER_WORD.test(text.slice(place.end, place.end + REACH)) && (startsRun || isWholeWord(text, place))
  );
}

function lineAround(text: string, { start, end }: TextSpan): string {
  const before = text
    .slice(Math.max(0, start - LINE_REACH), start)
    .split('\n')
    .at(-1)!;
  return before + text.slice(start, end + LINE_REACH).split('\n', 1)[0];
}

/** The places at which the text calls a school that it names in full by its short form. */
export function findSchoolShortNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const known = new Map<string, ShortName>();
  const schools = new Set(matches.flatMap(({ type, original }) => (type === 'org_name' ? original : [])));
  // 上海 of 上海海洋大学, 中医 of 中国医科大学
  for (const school of schools)
    for (const [form, isVague] of shortNamesOf(school))
      if (!isVague || !(known.has(form) || REGIONS.has(form) || isDictionaryWord(form)))
        known.set(form, { school, isVague });
  if (known.size === 0) return [];
  const taken = placesOf(matches);
  const isMeantHere = orgPropagationContext(text);
  const longestFirst = [...known.keys()].sort((a, b) => b.length - a.length);
  const places = findPatternMatches(text, longestFirst);
  return longestFirst.flatMap((form) => {
    const { school, isVague } = known.get(form)!;
    return places.get(form)!.flatMap((place) => {
      const behind = text.slice(place.end, place.end + REACH);
      if (taken.overlaps(place) || !isMeantHere(place.start, place.end) || !isWhole(text, place)) return [];
      if (isVague && !TELLS_SCHOOL.test(behind) && !lineAround(text, place).includes(school)) return [];
      const span = { start: place.start, end: place.end + (PART_BEHIND.exec(behind)?.[0].length ?? 0) };
      taken.add(span, span);
      return orgMatch(text, span, CONFIDENCE, shortFormOf(school));
    });
  });
}
