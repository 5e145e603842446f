// 一台电脑 in an advertisement, 海州到云港 among expenses and 大楼管委会 beside a parcel: the engine takes for a name what only
// says what something is. Each of these forms tells that by itself, whatever column it stands in.
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { isInCapitals } from '#main/entities/fields/field-values.ts';
import { isDepartment } from '#main/entities/organisations/departments.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { NAME_FIELDS, NOTHING } from './header-fields.ts';
import type { RecognitionChunk } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { WEEKDAY } from './words-beside-names.ts';

/** Of 两部手机 and 替您一次; but 三只青蛙 and 一条龙 are called so. */
const COUNTED_OR_ADDRESSED =
  /^(?:第?[一二两三四五六七八九十几数每半][台部件次套辆箱]|[帮替给为让跟][你您我他她它])(?!\p{Script=Han}*[店铺坊馆]$)/u;
/** 西餐厅, 实验室: every firm has one. */
const ROOM =
  /^(?:[中西快]餐厅?|(?:实验|会议|办公|教研|阅览|休息|接待|值班|档案|更衣|化验|活动)室|宴会厅|[厨客机]房|前台|食堂|宿舍|车间)$/;
/** Who takes in the parcels of a house */
const CARETAKERS =
  /^(?:(?:本|该)?大[楼厦]|小区|社区|楼下|公寓)(?:管委会*|管理(?:处|室|员|中心|委员会)|物业|保安|警卫|门卫|守卫)[室处员亭]?$/;
/** The "(西餐厅) - " of "(西餐厅) - 青禾人家" */
const KIND_BEFORE = /^\s*[（(](\p{Script=Han}{1,5}[厅类型级])[）)]\s*[-—–]\s*(?=\S)/u;
/** KELMORE POWER INC, but not POWER BANK */
const FIRM_IN_CAPITALS =
  /[ .,](?:INC|LTD|LIMITED|LLC|CORP|CORPORATION|CO|GMBH|LOGISTICS|TRADING|SHIPPING|INDUSTRIES|HOLDINGS|UNIVERSITY|HOSPITAL)\.?$/;
const UNIT = /^(?:kwh|kva|kw|kg|km|ml|pcs)$/i;
/** How a shipment is let go, and what is paid for its fuel */
const OF_SHIPMENTS = /^(?:surrendered(?: B\/?L)?|baf(?: ?& ?caf(?: pp)?)?)$/i;
/** What no dictionary has and the engine takes for coined names: steel, and what is paid along the way of a shipment */
const OF_TRADE = /^(?:[槽角扁圆方带]钢|[圆方焊]管|盘[螺条]|[头尾二]程|[港码]杂|舱单|加拼|拼箱|[并放]单)$/;
/** ABAQUS behind 基于 is a program, and 滑模 wherever it stands a way to steer. */
const TOOL =
  /^(?:abaqus|ansys|matlab(?: gui)?|simulink|comsol|labview|solidworks|opencv|tensorflow|pytorch|arduino|uwb|foc|lstm|cnn|fpga|stm32|benders)$/i;
const USES = /(?:基于|采用|利用|结合)[“"]?$/;
const METHOD = /^(?:滑模|贝叶斯(?:优化)?|钙钛矿|碳达峰|碳中和|[四六八多]旋翼)$/;
const isTechnique = (name: string, before: string): boolean =>
  METHOD.test(name) || (TOOL.test(name) && USES.test(before));
/** 清扫费; but 青禾费 is what was paid to 青禾. */
const CHARGE = /^\p{Script=Han}{2}费$/u;
/** 海州到云港, but not 青禾到家 */
const ROUTE = /^\p{Script=Han}{2,4}到(?![家店位货付府户])\p{Script=Han}{2,4}$/u;
const OF_WIRING = /^[明暗][水电线管]$/;
/** 海州至云岭, 海州-云岭往返; but 海州-青禾 may be a firm there. */
const JOURNEY =
  /^\s*(\p{Script=Han}{2,4}?)市?(?:至|[—–~-]+(?=.+(?:往返|来回|单程)))(\p{Script=Han}{2,4}?)市?(?:往返|来回|单程)?\s*$/u;

const OF_JOURNEY = ['餐饮', '住宿', '旅游', '门票', '车票', '机票', '打车', '车费'];
const ENDS_WITH_JOURNEY = new RegExp(`^(\\p{Script=Han}{2,4})(?:${OF_JOURNEY.join('|')})$`, 'u');
const JOURNEY_BEHIND = new RegExp(`^(?:${OF_JOURNEY.join('|')}|到(?![家店位货付府户]))`);
const FEWEST_OF_JOURNEY = 2;
/** 青禾餐饮 and 青禾旅游 may be two firms of one group. */
const OF_FIRMS = ['餐饮', '住宿', '旅游'];

/** 登记小区: what a form asks for; 幸福小区 is called so. */
const KIND_OF_ESTATE =
  /^(?:普查|调查|登记|统计|抽样|所[在属]|居住|管理|试点|示范|封闭式?|老旧|本|该|各|新建|周边|附近)小区$/;
/** 西高速路口旁800 of 西高速路口旁800米 */
const ANY_EXIT = /^[东南西北]{0,2}高速(?:公路)?(?:路?口|出入?口|收费站)?(?:旁边?|附近|边|约)?\d*$/u;
const ANY_TOWN = /^(?:市区|郊区|城区|县城|市内|市郊|农村|乡下|本[市地]|外[市地省])$/;
/** 2-9 星期二(5-6): in which weeks and when a lecture is held */
const LESSONS = new RegExp(`^[\\d\\s,，-]+周?\\s*${WEEKDAY}`, 'u');
/** 销售部 and 销售部样品库 */
const DEPARTMENT_AND_ROOM = /^(.{2,6}?部)(\p{Script=Han}{0,3}[房室库])?$/u;

const LEAVE = /^(?:[公事病年休调产婚丧孕护]|陪产|探亲|哺乳|育儿|工伤)假$/;
const FORM_OF_ADDRESS = /^(?:先生|女士|小姐|太太|夫人)$/;
/** 桃子, 杏子; but 英子 and 虎子 are how friends call somebody. */
const THING = /^(?![英虎妮玲娟强军丽霞芳兰柱狗])\p{Script=Han}子$/u;
/** 王小满 and 陈惊蛰 make no calendar. */
const SOLAR_TERMS =
  /(?<!\p{Script=Han})(?:立春|雨水|惊蛰|春分|清明|谷雨|立夏|小满|芒种|夏至|小暑|大暑|立秋|处暑|白露|秋分|寒露|霜降|立冬|小雪|大雪|冬至|小寒|大寒)(?!\p{Script=Han})/gu;
/** Somebody may be called 谷雨, but no calendar has it alone. */
const FEWEST_TERMS = 4;
const COLOUR = /^\p{Script=Han}{3,5}$/u;
const COLOURS = '金银灰白黑红蓝绿黄橙紫粉青棕褐';
/** 张力红 is somebody, 芥末黄 is none. */
const COLOUR_OF_NAMES = /[金银白红青蓝紫]$/;

/** 八核, 八核 2.4GHz, 双摄: what a telephone has. */
const FEATURE = /^(?:英?寸\s?)?[单双四六八十][核摄](?:$|\s|处理器|智能)|^(?:官网|全网通|搭载)$/u;
/** Of 20th Central Committee and Alternate Members of … */
const WORD_OF_OFFICES =
  /^(?:of|the|and|for|Central|General|National|Provincial|Municipal|Standing|Leading|Alternate|Overall|Members?|Committees?|Commissions?|Bureaus?|Offices?|Departments?|Supervision|Inspection|Review|Reform|Affairs)(?:\s&)?$/i;

/** 拉砖 of 拉砖3车 */
const LOADS = /^[拉运装卸]/;
const LOADS_BEHIND = /^\s?\d+\s?[车趟]/;

const HAN_BEHIND = /^\p{Script=Han}/u;

/** Asks for the findings of one chunk. */
export function commonPhraseTest({ text }: RecognitionChunk) {
  const places = new Map<string, boolean>();
  /** 海州住宿 | 海州门票: somebody has been there; 海州餐饮 alone may be a firm. */
  const isJourneyTo = (place: string): boolean => {
    let known = places.get(place);
    if (known === undefined) {
      const told = OF_JOURNEY.filter((word) => text.includes(place + word));
      const isVisited = told.length >= FEWEST_OF_JOURNEY && told.some((word) => !OF_FIRMS.includes(word));
      known = REGIONS.has(place) || /..岛$/.test(place) || isVisited;
      places.set(place, known);
    }
    return known;
  };
  let hasCalendar: boolean | undefined;
  const isInCalendar = () => (hasCalendar ??= new Set(text.match(SOLAR_TERMS)).size >= FEWEST_TERMS);

  const isNoFirm = (name: string, span: RecognitionSpan, before: string, behind: string): boolean => {
    const plain = toSimplified(name);
    if (ROOM.test(plain) || CARETAKERS.test(plain) || UNIT.test(name) || OF_SHIPMENTS.test(name)) return true;
    if (before.length + name.length < kindBefore(span.value)) return true;
    // The 浙江台 of 浙江台州
    if (REGIONS.has(name.slice(0, -1)) && REGIONS.has(name.slice(-1) + behind.charAt(0))) return true;
    if (NAME_FIELDS.includes(span.field) || hasOrgSuffix(name)) return false;
    const [, place] = ENDS_WITH_JOURNEY.exec(name) ?? [];
    return (
      isPhrase(name) ||
      OF_TRADE.test(name) ||
      FEATURE.test(name) ||
      WORD_OF_OFFICES.test(name) ||
      (CHARGE.test(name) && isDictionaryWord(name.slice(0, -1))) ||
      ROUTE.test(name) ||
      isOfWiring(name) ||
      isEndOfJourney(name, span.value) ||
      (place !== undefined && isJourneyTo(place)) ||
      (JOURNEY_BEHIND.test(behind) && isJourneyTo(name))
    );
  };

  /** 明电 beside 暗电: how a wire is laid */
  const isOfWiring = (name: string): boolean =>
    OF_WIRING.test(name) && ['明', '暗'].every((way) => text.includes(way + name.slice(1)));

  const isNobody = (name: string, span: RecognitionSpan, behind: string): boolean => {
    if (LEAVE.test(name) || FORM_OF_ADDRESS.test(name)) return true;
    if (LOADS.test(name) && LOADS_BEHIND.test(behind)) return true;
    if (NAME_FIELDS.includes(span.field) || HAN_BEHIND.test(behind)) return false;
    if (name === span.value.trim() && name.match(SOLAR_TERMS)?.[0] === name && isInCalendar()) return true;
    if (!isDictionaryWord(name)) return span.field === NOTHING && isColour(name);
    return THING.test(name) && matchSurname(name, 'full') === undefined;
  };

  const isNowhere = (name: string): boolean => {
    if (KIND_OF_ESTATE.test(name) || ANY_TOWN.test(name) || LESSONS.test(name) || ANY_EXIT.test(name))
      return true;
    const [, department] = DEPARTMENT_AND_ROOM.exec(name) ?? [];
    return isDepartment(department ?? `${name}部`);
  };

  return (span: RecognitionSpan, { type, original, position }: PIIMatch): boolean => {
    const name = original.trim();
    const before = span.value.slice(0, position.start - span.start);
    const behind = span.value.slice(position.end - span.start);
    // BALL BEARING under 品名 goes by ship, but 海禾重工 made the pumps there.
    if (type !== 'address' && span.heading === '品名' && isInCapitals(name) && !FIRM_IN_CAPITALS.test(name))
      return true;
    if (type !== 'address' && !NAME_FIELDS.includes(span.field) && isTechnique(name, before)) return true;
    if (type === 'org_name') return isNoFirm(name, span, before, behind);
    if (type === 'name_cn') return isNobody(name, span, behind);
    return type === 'address' && isNowhere(name);
  };
}

function isEndOfJourney(name: string, cell: string): boolean {
  const ends = JOURNEY.exec(cell)?.slice(1) ?? [];
  return name.length < 4 && ends.includes(name) && ends.some((end) => REGIONS.has(end));
}

/** 两部手机; but in 两台青禾电脑 somebody is named. */
function isPhrase(name: string): boolean {
  const [start] = COUNTED_OR_ADDRESSED.exec(name) ?? [];
  return start !== undefined && wordsOf(name.slice(start.length)).every(({ word }) => word.length > 1);
}

/** How much of a cell says of what kind the firm is that it names. */
export function kindBefore(value: string): number {
  const [before, kind] = KIND_BEFORE.exec(value) ?? [];
  return before && wordsOf(kind).some(({ word }) => word.length > 1) ? before.length : 0;
}

/** 芥末黄 under 规格; but 李玉红 is somebody. */
function isColour(name: string): boolean {
  if (COLOUR_OF_NAMES.test(name) && matchSurname(name, 'full') !== undefined) return false;
  const [thing, colour] = COLOUR.test(name) ? wordsOf(name) : [];
  return (
    thing?.word.length > 1 &&
    colour !== undefined &&
    thing.word.length + 1 === name.length &&
    COLOURS.includes(colour.word)
  );
}
