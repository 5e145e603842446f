// What the words around a place say about a word that is somebody's name as well: 由方向签收 means a person, 发展方向 doesn't.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { wordsOf } from '../dictionary.ts';
import { MANNERS } from './non-person-name-words.ts';

/**
 * "open": a person may stand there as well as the word. "compound": it follows another word and mostly belongs to it, as in
 * 公司章程, but 可是江山 looks the same.
 */
export type Meaning = 'person' | 'word' | 'open' | 'compound';

const HAN = /[\u4e00-\u9fa5]/;
const REACH = 10;

/** What only people do, also where the word in front may tell how something is done. */
const PLAIN_ACTS =
  '[辩诉供]称|表示(?![法为成])|回[复答忆]|汇报|反映|陈述|供述|承认|否认|告诉|作证|[到出]庭|[到在]场|签[字名收]|盖章|经手|垫付|保管|复核|道歉|报警|去世';

/** What only a person does, says or owns. Behind a name, hardly ever behind the same word. */
const DOES = new RegExp(
  `^(?:[都也均又就曾已才还再便]|马上|立[刻即]|当[场即]|随[后即]|后来|突然|已经|一直|事先|主动|反而|亲自|临时|终于){0,2}(?:${[
    PLAIN_ACTS,
    '[\\u4e00-\\u9fa5]{1,2}[了过着](?![解渡目手])',
    '[没不未][有能会再肯愿想信认同让接说去来给付还签到]|不知[道情]|擅自|私自|自愿|故意|不慎|不在[场家]?|没在|不是故意',
    '[自声宣]称|称(?![号职谓呼重])|说(?![明法服辞])|问(?!题)|答(?![案辩])|讲(?!座)|表态|回[应话电来去家]|反问|反驳|解释|介绍(?!信)|主张|认[为识出可]|觉得|提[出议]|建议|要求|请求|同意|拒[绝不]|答应|承诺|保证(?![金人书期])|抱怨|质问|追问|强调',
    '签(?![约证])|盖了|经办|接手|代[签收办付为](?![人费])|管(?![理道辖])|负责(?!人)|主持(?!人)|记录(?![人员])|整理|汇总|参[加与]|出[席庭示具面]|照[办做]|弃权|旁听|缺席|请假|迟到',
    '打(?![印折包款])|骂|推(?![广荐迟进])|拉(?!链)|抢|砸|踢|抓|追|拦|劝|拿|搬|抬|扶|守|陪(?!护)|骑|驾[驶车]|开(?:车|门|着|走)|坐|站(?!点)|躺|跑|走(?!势)|赶[到往来去]|到(?![期位达底])|来(?![源自历])|去(?![年除向])|进[来去屋门]|离[开职家婚]|出[来去门差]',
    '买(?![卖方受家])|卖(?![方点家])|借[给走了过钱款]|还[给了钱款清]|乘坐|指认|每[天日]|头部|身[体份]|欠|付(?![款息费方])|付了|垫|转[给账交走了]|收(?:下|到|取|走|了|钱|款)|交(?:给|来|了|出|代|接)|送|给(?!予)|拨打|报案|投诉|举报|起诉|上诉|批评|警告',
    '让(?![步利])|叫|找(?!零)|请(?![示求假])|派|催|约(?![定束])|带(?:着|来|去|走|领|他|她|我|人)|通知|联系(?!人|方)|安排|委托|雇',
    '是[我你他她](?:们|的|[哥弟姐妹爸妈叔舅姨])|[想愿肯敢](?!法|意见)|很(?:生气|清楚|不满)|生气|发火|哭|喝|吃|住(?![宅所房])|受[伤雇聘]|怀孕|住院|死亡|入职|辞职|退休|上班|下班|醉酒',
    '[他她](?!们)|本人|一家|两口子|夫妇|夫妻|等[两二三四五六七八九十几\\d]*人|[二两三四]人',
    '看[到见着]|听[到见说]|发现|在(?=[^\\u4e00-\\u9fa5]|旁边|外面)',
    '名下|手[里中上]|那[里儿边](?!面)|家(?![庭具电属长用])|处(?=[^\\u4e00-\\u9fa5]|[拿取借买领])|身上|车上|[父母妻]亲|[妻儿女]子|[丈姐妹]夫|女儿|老[婆公]|媳妇|[哥弟姐妹]{1,2}(?![们])',
    '先生|女士|小姐|同志|老师|律师|经理|主任|师傅|医生|[总哥姐叔姨](?=[说问来让叫的，。、]|$)',
  ].join('|')})`,
);
/** 方向的电话, but neither 方向的正确性 nor 方向的图纸 */
const OWNS =
  /^(?:的|之)(?:(?:亲)?[父母妻夫子女儿爸妈哥弟姐妹叔舅姨孩]|丈夫|老[婆公板]|媳妇|家|电话|手机|微信(?!群)|账[户号]|帐[户号]|银行(?!家)|身份证|签[名字]|证言|陈述|说法|车|房|店|钱|工资|同意|名[字下义]|手[里中上]|身|头|脸|左|右|邮箱|代理|仓库|欠条|借条)/;

/** 高兴地说, 安全性, 成功率; but neither 江山性别 nor 江山感谢 */
const WORD_BEHIND =
  /^(?:地(?![址位块里])|性(?![别格情骚侵])|率(?![领先队众])|度(?!过)|感(?![谢到觉受激慨动])|化(?![名妆解])|类(?!似)|[型式级版期]|的是|[我你他她]们?[就便]|期间|以来|问题|方面)/;
/** 明白了，; but 送给明白了 */
const DONE_BEHIND = /^了(?=[^\u4e00-\u9fa5]|吗|吧)/;
/** 很高兴, 非常成功 */
const DEGREE =
  /(?:[很更最挺颇极蛮]|(?<!太)太|[要么]多|非常|十分|特别|比较|相当|过于|更加|有[点些]|不[太够大]|难以|无法|各个?|哪个|任何|某种|[这那]种|一[个种条])$/;
/** 简单说一下, 简单来说, 简单陈述。 */
const SAID_BEHIND =
  /^(?:来[说讲]|[说讲谈念读看问聊提](?:一|几|下)|(?:陈述|介绍|概括|描述|回答|补充|说明|解释|总结)(?:一下)?(?![\u4e00-\u9fa5]))/;
const RUSH_HOUR = /^[早晚]高峰$/;
/** 身体康健, 发展方向, 应当公正 */
const DESCRIBED =
  /(?:感[到觉]|[显变]得|保持|充满|身体|性格|经验|互相|相互|家庭|生活|心情|态度|工作|环境|社会|发展|蓝天|做好|应[当该]|能够|不能|可以|尽量)$/;
/** 觉得安全, 取得成功, 方向上有误, 程序遵照; but also 觉得江山有理, 取得江山同意, 江山上前, 江山按照约定付款 */
const MOSTLY_DESCRIBED = /(?:[觉取获]得|得到|[这那]个|要|必须|[按依]照|没有|并非|的)$/;
const MOSTLY_WORD_BEHIND = /^(?:[上下中内](?![^\u4e00-\u9fa5]|[个次周月礼午班车楼山来去])|[按依遵]照|遵守)/;
/** 未能成功, 不明白 */
const NEGATION = /(?:[不没未]|未[能获曾]|尚未|并不)$/;

/** Words behind which a sentence may go on with a person. */
const LEADS = new Set(
  '和与及跟同由让叫给被把将对向替为帮请找问陪是有在至而但因若如且或即经从比连等则系使令派催约劝骂推拉打送接带见告到归交欠用发'.split(
    '',
  ),
);

const ROLE =
  /(?:[员长师工主友属手兄嫂叔婶姨舅婿媳板警保客队组班户生医民名部科]|上司|[我对贵敌]方|[管专]家|[父母]亲|[妻儿孙嫂孩]子|小孩|[丈姐妹]夫|女儿|[哥弟姐妹]{1,2}|老[公婆乡伴]|爱人|[患伤死]者|主刀|保安|司机|法务|行政|同[事学伴]|邻居|房东|会计|出纳|经理|主任|总监|书记|律师|法官|护士|医生|教授|教练|先生|女士|中介|物业|财务|前台|人事|保洁|秘书|助理|顾问|代表|监理|董事|监事|原告|被告|第三人|[^\u4e00-\u9fa5他别本个]人|[理托请诉办手系证管责款租借保营护告害行揽运包卖受]人|[长次三养继生][子女])$/;
const TAKES_PERSON =
  /(?:[交转借还付发寄送卖租退递打汇留嫁教传提补赔]给|请示|汇报|归还|退还|转交|告诉|通知|联系|委托|陪[同着]|通过|介绍|顶替|代替|约谈|询问|批评|表扬|责怪|埋怨|怀疑|接待|照顾|看望|辞退|殴打|辱骂|威胁|欺骗|感谢|认识|抄送|报送|致电|联合|伙同|带领|要求|指使|授意|安排|指派|聘请|雇[佣请]|推[荐选举]|选举|投诉|举报|起诉|[着了过])$/;
const LEADS_ON =
  /(?:但是|因为|所以|如果|虽然|随后|后来|之后|以后|以前|之前|然后|当时|此时|这时|现在|目前|当[天日晚年场]|次[日年]|[昨今明前后][天晚年日]|上[次周午]|下[次周午]|晚上|早上|中午|凌晨|期间|同时|其中|其实|结果|可能|应该|应当|必须|只有|只要|除了|包括|以及|还有|就是|不是|都是|而且|并且|或者|一直|经常|已经|曾经|突然|至今|证明|证实|认定|认出|指认|得知|关于|根据|据|按照|针对|对于|[日月年号时分点后前]|[我你他她][们]?)$/;

function wordBefore(text: string, start: number): string {
  const before = /[\u4e00-\u9fa5]*$/.exec(text.slice(Math.max(0, start - REACH), start))![0];
  return wordsOf(before).at(-1)?.word ?? '';
}

/** 很高兴, 没有成功, 高兴地说: nobody is meant, however sure the name model is. */
export function isPlainWord(text: string, { start, end }: TextSpan): boolean {
  const before = text.slice(Math.max(0, start - REACH), start);
  const behind = text.slice(end, end + 8);
  if (DEGREE.test(before) || WORD_BEHIND.test(behind) || RUSH_HOUR.test(text.slice(start - 1, end)))
    return true;
  if (SAID_BEHIND.test(behind) && MANNERS.has(text.slice(start, end))) return true;
  if (DONE_BEHIND.test(behind) && !/[给找问叫是到]$/.test(before) && !TAKES_PERSON.test(before)) return true;
  if (OWNS.test(behind)) return false;
  return NEGATION.test(before) ? !/^[签盖在到]/.test(behind) : DESCRIBED.test(before) && !DOES.test(behind);
}

/** What the words on both sides of a place say of it. */
export function meaningAt(text: string, span: TextSpan): Meaning {
  if (isPlainWord(text, span)) return 'word';
  const before = text.slice(Math.max(0, span.start - REACH), span.start);
  const behind = text.slice(span.end, span.end + 8);
  if (DOES.test(behind) || OWNS.test(behind) || NEGATION.test(before)) return 'person';
  if (MOSTLY_DESCRIBED.test(before) || MOSTLY_WORD_BEHIND.test(behind)) return 'compound';
  if (!HAN.test(before.at(-1) ?? '')) return 'open';
  if (ROLE.test(before) || TAKES_PERSON.test(before)) return 'person';
  // 提供丛林、卓越的电话
  if (LEADS_ON.test(before) || behind.startsWith('、')) return 'open';
  // 有事先找江山, but not 寻找方向
  if (/[^寻查]找$/.test(before)) return 'open';
  const word = wordBefore(text, span.start);
  return word.length === 1 && LEADS.has(word) ? 'open' : 'compound';
}

/**
 * 水泥到场, 费用没有变化, 单据复核无误: what goods and papers do as well, or what is done with them; but not 西瓜签收了货 and
 * 西瓜没有付款
 */
const THINGS_TOO =
  /^(?:[也都均全又就曾已才还再]|已经|一直){0,3}(?:(?:没有|未能?)(?!付款|回[复答]|告诉|归还|还[款钱]|承认|同意)|[没不未][能会再同接来给付还签到]|[到在]场|(?:签[收字]|盖章|保管|复核|整理|记录)(?!了[\u4e00-\u9fa5])|汇[总报]|反映|经[手办]|提[出交]|出[示具]|交(?:给|来|了|出)|送|给|付|垫|转[给账交]|收[到取]|发现|在|每[天日]|来|到)/;

/** 水泥到场, 司机平安出车: the place looks like a person's, but a thing or the manner of an act stands there as well. */
export function isWeakSign(text: string, span: TextSpan): boolean {
  if (meaningAt(text, span) !== 'person') return false;
  const before = text.slice(Math.max(0, span.start - REACH), span.start);
  const behind = text.slice(span.end, span.end + 8);
  if (ROLE.test(before)) return MANNERS.has(text.slice(span.start, span.end)) && DOES.test(behind);
  return THINGS_TOO.test(behind) && !TAKES_PERSON.test(before);
}

/** 江山哭了, 江山的手机: what stands behind the word is true of a person alone. */
export function actsAt(text: string, { end }: TextSpan): boolean {
  const behind = text.slice(end, end + 8);
  return DOES.test(behind) || OWNS.test(behind);
}
