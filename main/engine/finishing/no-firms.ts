// 共享雨伞, “同舟奔远方”为主题, 12支山乡支教团: common words that the name model takes for a firm. Their kind or their place shows that
// they name none.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { words } from '#main/entities/word-matching.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { showsOrganisation } from '../named-by-text/doubtful-organisations.ts';
import { isCommonBody } from './common-bodies.ts';
import { isContestEntry, isTeam } from './contest-entries.ts';
import { isDescribedFirm } from './described-firms.ts';
import { isEntryOfList } from './entries-of-lists.ts';
import { isIdentifier } from './identifiers.ts';
import { PARTY_BEFORE } from './shown-firms.ts';
import { isThingNoFirm } from './things.ts';

const KINDS: readonly RegExp[] = [
  /^\p{Script=Han}{2,3}[省市](?![建投交农煤旅院])\p{Script=Han}$/u, // 海州省世 of 海州省世界公园, but neither 海州省投 nor 海州省院
  /^共享(?!集团|科技|装备|实业|传媒|资本)\p{Script=Han}{2,3}(?:公司|企业|平台)?$/u, // 共享雨伞公司, but not 共享科技
  /^(?:[A-Z]{2,4}|软科)?(?:世界|全球|全国|国家|[英法德]国|海外|国外)大学$/, // QS世界大学 of QS世界大学排名, 英国大学
  /^(?:[全中]国|国家级?|[\u4e00-\u9fa5]{2,3}[省市]级?)[\u4e00-\u9fa5]{0,6}(?:设计|美术|技能|烹饪)大师$/, // 海州省工艺美术大师
  /^.{0,10}(?:工程师|经理|主管|专员|助理|总监|会计|实习生)\p{Script=Han}{2,4}[部科处]$/u, // 软件工程师信息部: two columns
  /^(?:兴趣|趣味|爱好者?)(?:协会|社团|小组)$/, // 趣味协会
  /^(?:业余|大学生)?(?:无线电|摄影|书法|围棋|象棋|桥牌|[篮足排网棒台]球|羽毛球|乒乓球|轮滑|武术|太极拳|跆拳道|瑜伽|街舞|舞蹈|合唱|吉他|话剧|相声|辩论|天文|登山|骑行|游泳|田径|集邮)$/, // 业余无线电 of 青禾大学业余无线电协会, but 现代摄影 is a studio
  /^\p{Script=Han}{1,6}(?:信|函|书|表|单|合同|协议|通知)中$/u, // 感谢信中 of 感谢信中附有
  /^[A-Z]?赛[项道]$|^[\u4e00-\u9fa5]{0,4}赛区$/, // B赛项, 华中赛区
  /^(?:弱?阳性|阴性|未检出)(?:[^\u4e00-\u9fa5]|$)/, // 阴性（-） FQ-PCR of a medical report
  /^.{0,4}开户银?行$/, // 购方开户银行
  /^法规规定/, // 法律⏎法规规定 on a licence
  /^[听唱点]歌$/,
  /^[A-Z]{0,3}-?\d{1,3}小组$/, // K07小组 of a course
  /^(?!.*(?:公司|事务所|银行)).*(?:当地|(?:^|项目|户籍|户口|单位|住所|注册)所在地|(?:^|[方人])指定|^全体|或其他)/, // 甲方指定维修厂, 安装当地供电所
  /^(?:姓名或名称|(?:单位|公司|企业|申请人|公众号)名称|培养层次?)$/, // the label of an empty field
  /^[○〇](?:\d|.?$)/, // ○7附加 of a numbered form, but not ①青禾商贸有限公司
  /^预计|(?:增长|销售|下载|访问|点击|用户|工作|使用)量$/, // 预计下载量
  /^(?!.*公司)(?:.*[干学]一行|[A-Z] ?(?:[和与] ?(?:[A-Z]|$)|是))/, // 干一行爱一行, A 和 B, but not K和记奶茶
  /^(?:计算机|电子|光电|信息|材料|环境|食品|生物|能源|纺织|海洋|空间|智能|软件|数据|交通|安全)科学与(?:技术|工程)$/, // on a transcript
  /^.{2,6}(?:经济|法|哲|社会|政治|语言|统计|会计)学$/, // 微观经济学
  /^(?!.*(?:Ltd|Limited|Inc|LLC|Co\b))(?:Spring ?(?:Boot|Cloud|Data|MVC|Security|Framework)|(?:Apache|Docker|Visual Studio|Node(?:JS|\.js)) ?[A-Z])/, // Spring Cloud Gateway, but not Spring Valley Ltd
  /^(?:iOS|Android|Java|Web|PHP|Python|UI|IT|HR)? ?(?:高级|资深|开发|测试|[前后]端|运维|产品|项目|软件|技术|算法|市场|销售|运营|人事){1,4}(?:工程师|主管|专员|总监|架构师|经理|实习生)$/, // iOS 开发主管
  /^(?:工民建|土建|房建|市政|建筑|结构|机电|机械|电气|给?排水|暖通|水利|水电|公路|路桥|道路|桥梁|造价|测绘|园林|岩土|通信|消防|装饰|化工|环保){1,3}[中高助]工$/, // 市政中工, whose grade is 中级工程师
  /^(?:影视|电视|电影|话剧|舞台|特约|群众|专业|专职|兼职|高级|中级|初级|首席|助理|实习|西点|中点|[中西法]式){0,2}(?:演员|歌手|导演|编剧|记者|主播|主持人|营业员|收银员|服务员|(?:裱花|面点|糕点|烘焙|咖啡|调酒|美容|美发|理发|美甲|化妆|造型|按摩|推拿|摄影|设计|营养|茶艺|药剂|厨)师)$/, // 电视演员, 西式糕点师
  /^(?!.{2}(?:[超夜早花菜门书城集鱼]市))\p{Script=Han}{2,3}[省市]$/u, // 海州省, but not 青禾超市
  /^\d+个?.{0,4}(?:以内|以上|以下|左右)$/, // 20个字以内
  /^[A-Za-z][A-Za-z ]+ (?:Community|Professional|Enterprise|Ultimate|Standard) Edition$/,
  /^(?:POS|ATM|CT)\s?机$/i,
  /^(?:.{2,8}[省市区县])?(?:本级)?(?:财政|自筹|专项|配套){1,3}性?资金$/, // 青州市财政资金
  /^(?:团体|个人|定期|终身|两全|分红|意外|普通|养老|健康|补充){1,4}(?:寿险|人寿|财险|产险)$/, // 个人终身寿险
  /^(?:[全中]国[大共]|全[国省市校])$/, // 全国大 of 全国大学英语考试
  /^(?:校园|学生|网络?|小额|信用|抵押|房|车){1,2}贷$|^[酒醉]驾$/, // 校园贷
  /^(?:查找)?(?:零售|专卖|体验|直营)店$|订单号$|^北京时间$|^一封信$/, // 零售店, 青禾订单号
  /^(?:发证|颁证|登记|审批|签发|颁发|核发|批准|主管|办证)(?:机关|机构|部门|单位)$|^.证机.$/, // a heading on certificates, also misread
  /^(?:违法|犯)?(?:非吸|集诈|帮信|掩隐|拒执)(?:犯?罪名?|证据|案件?)?$/, // what lawyers call 非法吸收公众存款罪
  /^(?:尊敬|敬爱|亲爱)的?$|^[诚急]聘$/, // 敬爱的 above a letter, 诚聘 of an advertisement
  /^(?:新冠|(?:新型冠状|[甲乙]型|禽|季节性)(?=.))(?:病毒|感染|肺炎|流感|肝炎|疫情)*$/, // 新冠肺炎
  /^[奏齐高演合唱升]{1,2}唱?(?:国歌|国旗|校歌|队歌|团歌|会歌|军歌)$/, // 奏唱国歌
  /^(?:国家级?|省级?)?(?:杰出青年|青年人才|杰青|优青|长江学者|(?:博士|硕士|研究)生导师)$/, // 博士生导师 behind a speaker
  /^(?:IEEE|ACM|IET)(?:高级|终身|学生|杰出)(?:会员|会士)?$/, // IEEE高级 of IEEE高级会员
  /^上[述迷诉]$/, // 上述, also as recognition reads it
  /^(?:安卓|鸿蒙|塞班)(?:系统|平台|应用|手机|端|版)?$/, // 安卓开发
  /^(?:AWARD|HONOU?R|CERTIFICATE|DIPLOMA|WINNER|CHAMPION|CONGRATULATIONS)S?$/,
  /^(?:(?:豪华|精美|精致|精心|中等|中高档|简单|简易|普通|高档|全套|全屋|婚房|自住){1,2}|[精简豪硬软])装[修潢]?$/, // 豪华装修 of a flat
  /^(?:南北(?:通透|朝向)|坐[东南西北]朝[东南西北]|拎包入住)$/, // 南北通透
  /^[如若]?(?:公租|廉租|保障性住|周转)房$|^(?:步进|伺服|异步|三相|直流|交流){1,2}电机$/, // 如公租房, 步进电机
  /^(?:中?央企业?|国企|民企|外企|私企)$/, // 央企 under 企业性质
  /[\d十百千]强(?:企业|公司)?(?:榜首|榜单|排行榜|名单)$/, // 百强榜首
  /欢迎[您你]|欢迎光临/, // English欢迎您 of a page
  /^中小微$|^奔向?小康$/, // 中小微 of 中小微企业, 脱贫奔小康
  /^(?:企业|公司|品牌)?官网(?:建设|开发|设计|维护|首页)?$/, // 企业官网
  /^负责(?:活动|会员|用户|个人|客服|消息|订单|任务|商品|营销|内容|数据|积分|帮助|支付|设置|培训|运营|管理)+中心$/, // 负责个人中心 of a programmer
  /^(?=.*(?:神经|卷积|残差|生成对抗|前馈|注意力))(?:人工|深度|图|多层|双向|全连接|时空|张量|循环|递归|神经|卷积|残差|生成|对抗|前馈|注意力){1,4}网络$/, // 卷积神经网络, but 张量网络 may be a firm
  /^(?:(?:Word|Sentence|Average|Token|Text|Graph|Node) Embeddings?|(?:Cluster(?:ing)?|Cross[- ]Entropy|Triplet|Contrastive|Focal|Hinge) Loss|Silhouette (?:Coefficient|Score)|Bloom Filter)$/, // of models
  /^交通$|^(?:铁|木|布)艺$|^[国京津冀沪苏浙皖闽赣鲁豫鄂湘粤桂渝川]械(?:注准?)?$/, // 交通 of 交通拥堵, 铁艺 of 铁艺栏杆, 粤械 of 粤械注准20312140123
  /^(?:原|果|蜂蜜|玫瑰|桂花|茉莉|海苔|黑糖|[白黄蜜水]?桃|[甜血鲜]?橙|橘子?|柠檬|西?柚子?|葡萄|苹果|香蕉|芒果|菠萝|荔枝|西瓜|哈密瓜|椰子?|[草蓝]莓|[酸乌话杨]梅|山楂|红枣|巧克力|香草|抹茶|咖啡|焦糖|海盐|奶油|芝士|番茄|黄瓜|烧烤|五香|麻辣|香辣)味(?:汽水|饮料|酸?奶茶?|牛奶|薯片|饼干|瓜子|糖果?|果冻|冰淇淋|雪糕|面包|蛋糕|豆干|巧克力|苏打水|气泡水|果汁)$/, // 桃味汽水, but 百味蛋糕 is a shop
  /^(?!.*(?:公司|集团)).{2,}(?:实务|概论|导论|通论|概要|赏析)$/, // 外联实务 of a course
  /^[一二两三四五六1-6](?:居室?|[室房](?:[一二两三1-3]厅)?(?:[一二两三1-3]卫)?)$|^[长短整合日月]租$/, // 一居 and 长租 of flats
  /^(?:Top|前) ?\d{1,3}(?:大|强)?(?:公司|企业|客户|供应商|品牌|高校)$/i, // Top1公司, but not TOP1男装
  /^[无未](?:变[动化更]|调整|异[常动]|波动|增减)$|^非必[做填选修答看读考]?$/, // 无变动 in a report, 非必做
  /^[蓝绿黄黑白]牌车(?:辆|公司|企业|[营资]|营业|资格)?$/, // 绿牌车 of 申领绿牌车资格
  /^(?:合谋|共谋|同谋|密谋|串通)$|^(?:China )?(?:Judge?ments )?Online$/, // 合谋制造假象, and the head of the pages of courts
  /^多源(?:异构)?$|^众包(?:平台|模式|任务|数据)?$|^股东(?:注资|出资|增资|投入)$|^返乡(?:创业|就业)$/, // 多源 of 多源图像, 投资方：股东注资
  /^[特现兹]向(?:学院|学校|公司|单位|贵[院校司])$/, // 特向学校 of 特向学校申请
  /^新品(?:上[线市架]|首发|推荐)$|^e?SIM卡$|^(?:Harmony|Color|Origin|Magic|iPad|mac)OS(?: ?\d{1,2})?$/i, // of telephones
];

/** 新兴产业, 一流的设备 */
const PRAISE = /^(?:一流|新兴|前沿|先进|高新|尖端|高端)(?:科技|技术|产业|企业|设备)?$/;
/** 兰岛 of 兰岛项目, but not 青岛 */
const ISLAND = /^\p{Script=Han}{1,2}(?<!青|秦皇)岛$/u;
/** 在青州市公司上班; alone in a cell it is whom a list names, and 青禾超市公司 is a firm. */
const ANY_OF_TOWN = /^[\u4e00-\u9fa5]{2,4}(?<![超城门菜花书夜早鱼集都股])[省市县]公司$/;
/** 收货人联系 of 收货人联系电话 */
const CUT_LABEL = /^(?:人|电话|方式|地址)/;

/** Voice Training, and Speaking of a test of English, unless the text says what it has signed or sold */
const COURSE = /^(?:(?:[A-Z][a-z]+ ){1,3}(?:Training|Workshop|Seminar|Course|Lecture)s?|Listening|Speaking)$/;

const REACH = 40;
/** “同舟奔远方、逐梦行”为主题 */
const OPENS_THEME = /[“"「][^”"」。\n]{0,30}$/;
const CLOSES_THEME = /^[^“”"「」。\n]{0,30}[”"」]为(?:活动)?(?:主题|题|口号)/;
/** 青岗发明、青岗设计等创新方向 */
const LISTED_BEFORE = /、$|围绕$/;
const LIST_OF_THEMES = /^[^。；\n]{0,30}等[\u4e00-\u9fa5]{0,4}(?:方向|主题|理念|口号|环节)/;
/** 12支山乡支教团 */
const COUNTED = /[一二两三四五六七八九十\d]支$/;

/** “追光远行”暑期社会实践团 */
const NAMES_TRIP =
  /^(?![^”"」]*(?:赞助|支持|组织|主办|承办|开展|举办))[^，。；\n的与和]{0,10}[”"」]?[^，。；\n的与和]{0,4}(?:暑期|暑假|寒假)(?:社会)?实践/;
/** 获得校园之星的荣誉称号 */
const IS_PRIZE = /^[”"」]?的?(?:荣誉)?称号/;
/** 4202210000冷冻鸡翅 18000千克: the number of a customs tariff */
const TARIFF_NUMBER = /(?<!\d)\d{8}(?:\d{2})?$/;
const QUANTITY = /^\s*\d[\d.,]*\s?(?:千克|公斤|吨|[件个台套只双米升箱])/;

/** 青禾大⟧数据竞赛, 青禾大⟧赛: not the short form of a university, but 向海川大⟧数据付款 and 青州交大⟧创新大赛 speak of firms and schools. */
const CUT_IN_GREAT =
  /^..+(?<![交师科财工农林医民政理矿电])大⟧(?:数据.{0,6}赛|赛(?!区)|模型|奖赛|厦(?!门)|讲堂|舞台|礼堂|(?:创新|挑战|竞).{0,2}赛)|大数据⟧.{0,4}赛/;

/** C++程序设计大学⟧B组: whom a contest is for; but 青州大学⟧B组 */
const GROUP_OF_CONTEST =
  /(?:设计|开发|测试|编程|建模|技能|创新|竞赛|英语|数学|物理)大学⟧\s?[A-Z研本高]?(?:组(?![织成建委])|类(?!似))/;

/** *小家电*青禾剃须刀: the goods on an invoice, with their category between stars. A brand is neither seller nor buyer. */
const GOODS = /(?:^|\n)[ \t|]*\*(?![^*]{0,12}(?:方|人|单位|商|客户)\*)[\u4e00-\u9fa5、]{2,16}\*$/;

/** 为培养大学⟧生创新思维: students, and no school; but 青州大学⟧生物系 */
const CUT_IN_STUDENT =
  /^(?:为了?|全面|积极|之前){0,2}(?:培养|推进|提[高升]|激发|引导|鼓励|登录|服务|面向|增强)?(?:自?治区)?(?:第[一二三四五六七八九十\d]{1,3}届)?(?:当代|全国|中国|广大|在校|优秀|贫困){0,2}大学⟧\s?生(?![物命态])/;

/** 第七届全国结晶与⟦晶态测量大会⟧, 晶态测量研⟧讨会: half the name of an event */
const NATIONAL_EVENT = /第[一二三四五六七八九十\d]{1,3}届全国[\u4e00-\u9fa5\s]{0,12}$/;
const END_OF_EVENT =
  /^(?!.*(?:杯|公司|集团|大学|学[院校]|[学协商]会|中心|医院|研究[院所]).*⟧).{2,14}(?:(?:大会|研讨会|年会)⟧|研⟧讨会|⟧学术(?:会议|年会|研讨会|交流会))/;

/** 青州市劳动人⟧事争议仲裁, 市人⟧防办: of 青禾公司人⟧事部 half is better masked than nothing. */
const CUT_IN_STAFF =
  /^(?:[\u4e00-\u9fa5]{2,4}[省市县区州旗])?劳动人⟧事|^(?:..)?[省市县区]人⟧(?:防|社[局厅]|事[局厅考])/;

/** Pieces of 由初始的7.05元调整至, 共产党, 海洋声学会议, 卓越工程师, 大赛组委会, 衍生金融资产, 初始金额 and 苏建安C20210012345 */
const CUT_FROM_WORD =
  /^Top⟧ ?\d{1,3}(?:大|强)?(?:公司|企业|客户|供应商|品牌|高校)|^Type⟧-?C|^初始⟧的?\s?\d[\d.,]*[^。；\n]{0,6}(?:调整|变更|上调|下调|提高|降低|[增减][加少])|^共产⟧(?:党|主义)|^初始⟧\s?(?:[出放][借贷款]|[借贷]款|日期|时间|[金余限面]额|资[金本]|投资|密码|状态|化|[数价成值])|^衍生金融⟧(?:资产|负债|工具)|^卓越⟧(?:工程师|计划|绩效)|赛组⟧委|^国务院办⟧公[厅室]|^(?!.*(?:大学|学院|公司|[省市区县国])).{2,10}学会⟧议(?![事定决论案程价题员])|^.[建水交]安⟧[A-C][(（]?\d{4}/;

/** 共建⟦文明校园⟧: a slogan */
const SLOGAN =
  /(?:⟦(?:共[建创筑]|营造|构建)|(?:共[建创筑]|营造|构建)⟦)(?:清朗|(?:清朗|文明|和谐|平安|美丽|美好|绿色)的?(?:网络|空间|校园|社区|家园|环境|社会|城市|未来))$/;

/** 荣获“十佳海西设计院”, “青州市工程研究中心”等称号: a title, and not who gives or gets it */
const GIVES_TITLE = /(?:荣获|获评|评选的|(?:被|获)(?:评|授)为?)[“"「][\u4e00-\u9fa5]{0,4}$/;
/** 授予“青禾制药有限公司”、“砺岚集团”荣誉称号 names who gets it. */
const IS_BODY = /(?:公司|集团|医院|学校|大学|学院|[中小]学)$/;
const OPENS_TITLE = /[“"「][\u4e00-\u9fa5]{0,4}$/;
const ENDS_TITLE = /^[”"」](?:$|[^\u4e00-\u9fa5“"「]|等?(?:荣誉)?称号)/;
const IS_TITLE = /^[”"」](?:[、和及][“"「][^“”"「」。；\n]{2,20}[”"」]){0,4}(?:等(?:荣誉)?|荣誉)称号/;

/** 青岗创造、青岗设计 */
function sharesHead(before: string, name: string): boolean {
  const item = /([^、，。；\n]{3,8})、$/.exec(before)?.[1];
  return item?.startsWith(name.slice(0, 2)) === true;
}

export const isKindOfFirm = (name: string): boolean =>
  KINDS.some((kind) => kind.test(name)) ||
  isCommonBody(withoutSpace(name)) ||
  isDescribedFirm(name) ||
  isEntryOfList(name);

/** 国际酒店 of 青州国际酒店有限公司, 以下简称“装修公司”, 被告：服装加工厂 */
function isCalledSo(text: string, { original, position }: PIIMatch, isFirm: (name: string) => boolean) {
  if (!/^[\u4e00-\u9fa5]{4,8}(?<=公司|企业|学校|商城|[店厂场院所心])$/.test(original)) return false;
  return (
    isFirm(original) || PARTY_BEFORE.test(text.slice(Math.max(0, position.start - REACH), position.start))
  );
}

/** 为签订销售合同而支付, 为理财产品期末净值不足以支付: a clause of nothing but such words. 为青禾采购而支付 tells of 青禾. */
const CLAUSE = new RegExp(
  `^(?:[本贵我]?公司)?(?:为了?|因|由于)?(?:${words(`
    上述 前述 该等? 相关 理财 资管 产品 期[初末] 净值 份额 本金 收益 签订 履行 取得 购[买建置] 收购 采购 建造 租[入赁] 销售 发行 偿还 获得
    商品房 房屋 土地 设备 货物 商品 服务 存货 原材料 [固无][定形]资产 长期资产 股[权份票] 债[券务] 子公司 合同 协议 项目 业务 借款 贷款 员工 职工 的
  `).join('|')})+(?:而|不足以|所)支付$`,
);

/** 帮信 of 帮信罪, 新冠 of 新冠疫情, 众包 of 众包数据 and 长租 of 长租房, which firms are called as well */
const MAY_BE_FIRM = /^(?:帮信|新冠|合谋|同谋|多源|众包|[千兆]瓦|[长短整合日月]租)$/;

/** Behind 河南 in 河南省-海州市-云岭区; of 河南省⟦some firm⟧ half is better masked than nothing. */
const PROVINCE_BEHIND = /^省(?![\u4e00-\u9fa5])/;

/** `isFirm` tells whether the text shows elsewhere that a firm is called so. */
export function isNoFirm(match: PIIMatch, text: string, isFirm: (name: string) => boolean): boolean {
  const { original, position } = match;
  if (MAY_BE_FIRM.test(original) && isFirm(original)) return false;
  if (isKindOfFirm(original)) return !(isDescribedFirm(original) && isCalledSo(text, match, isFirm));
  if (CLAUSE.test(original)) return true;
  if (isThingNoFirm(match, text) && !isFirm(original)) return true;
  if (COURSE.test(original) || isTeam(original)) return !showsOrganisation(text, position);
  const before = text.slice(Math.max(0, position.start - REACH), position.start);
  const behind = text.slice(position.end, position.end + REACH);
  if (PROVINCE_BEHIND.test(behind) && REGIONS.has(original)) return true;
  const [followsWord, leadsToWord] = [/[\u4e00-\u9fa5]$/.test(before), /^[\u4e00-\u9fa5]/.test(behind)];
  if (ISLAND.test(original) || ANY_OF_TOWN.test(original))
    return (followsWord || leadsToWord) && !isFirm(original) && !showsOrganisation(text, position);
  if (
    [CUT_IN_GREAT, CUT_IN_STUDENT, CUT_IN_STAFF, GROUP_OF_CONTEST, CUT_FROM_WORD].some((cut) =>
      cut.test(`${original}⟧${behind}`),
    )
  )
    return true;
  if (
    !IS_BODY.test(original) &&
    ((GIVES_TITLE.test(before) && ENDS_TITLE.test(behind)) ||
      (OPENS_TITLE.test(before) && IS_TITLE.test(behind)))
  )
    return true;
  if (SLOGAN.test(`${before.slice(-2)}⟦${original}`)) return true;
  if (NATIONAL_EVENT.test(before) && END_OF_EVENT.test(`${original}⟧${behind}`)) return true;
  if (hasOrgSuffix(original)) return false;
  // 与新兴产业融合, but 供应商：先进科技
  const isOfSentence = !original.endsWith('科技') || (followsWord && leadsToWord);
  if (PRAISE.test(original) && !isFirm(original) && isOfSentence)
    return /[与和]$/.test(before) || !showsOrganisation(text, position);
  if (GOODS.test(before) && !isFirm(original)) return true;
  // 青师大破浪号 青州师范大学 一等奖
  const isShortForm = match.meta?.source === 'org_short_form';
  if (!isShortForm && isContestEntry(text, position) && !isFirm(original)) return true;
  if (isIdentifier(text, position) && !showsOrganisation(text, position)) return true;
  if (original.endsWith('联系') && CUT_LABEL.test(behind)) return true;
  if (LISTED_BEFORE.test(before) && LIST_OF_THEMES.test(behind) && sharesHead(before, original)) return true;
  if (isSureFinding(match)) return false;
  // 洋洋洒洒, 微⟦博热⟧评
  if (
    (/^(.)\1(.)\2$/.test(original) && isDictionaryWord(original)) ||
    (/(?<![小中])微$/.test(before) && /^[博信]/.test(original))
  )
    return true;
  return (
    COUNTED.test(before) ||
    IS_PRIZE.test(behind) ||
    (NAMES_TRIP.test(behind) && !/[部院系校]$|大学|学院/.test(original)) ||
    (TARIFF_NUMBER.test(before) && QUANTITY.test(behind)) ||
    (OPENS_THEME.test(before) && CLOSES_THEME.test(behind)) ||
    (LISTED_BEFORE.test(before) && LIST_OF_THEMES.test(behind))
  );
}
