/** 董某, 董明 and 老董 begin with somebody's surname. */
const COMMON_SINGLE_SURNAMES =
  '赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许何吕施张孔曹严华金魏陶姜戚谢邹喻柏水窦章云苏潘葛奚范彭郎' +
  '鲁韦昌马苗凤花方俞任袁柳唐罗薛伍余米贝姚孟顾霍郝高夏蔡田胡凌熊白邵江史雷伏龙酆鲍费廉岑贺倪汤滕殷' +
  '毕邬安常乐于时傅皮卞齐康元卜平黄和穆萧尹刘徐宋郭林梁邓叶程丁卢崔龚戴汪阎陆杜阮蓝闵席季麻强贾路娄' +
  '危石牛饶关向古易慎戈廖庾终暨居衡步都耿满弘匡国文寇广禄阙东沃利蔚越夔隆师巩厍聂晁勾敖融冷訾辛阚那' +
  '简空毋沙乜养鞠须丰巢蒯相查后荆红游竺权逯盖益桓公荣曲敬辰楼梅申欣佘闻里肖於别阳麦卓邝邰邸虢苟续练' +
  '宦郁缪仝植谌涂蔺覃翟姬邢隋栾慕迟鄢隗郇郜芮邴汲邗亓支柯昝管莫经房裘干解应宗宣贲单杭洪包诸左吉钮嵇' +
  '滑裴翁羊惠甄麴家封羿储靳糜松井段富巫乌焦巴弓牧山谷车侯宓蓬全郗班仰秋仲伊宫宁仇暴甘钭厉戎祖武符景' +
  '詹束幸司韶黎蓟薄印宿怀蒲从鄂索咸籍赖屠蒙池乔阴胥能苍双莘党谭贡劳逄扶堵冉宰郦雍郤璩桂濮寿通边扈燕' +
  '冀郏浦尚农温庄晏柴瞿充连茹习艾鱼容殳曾操琚郅闪苑雒逢亢茆代帅菅芈啜董钟邱毛万颜樊祁庞纪屈项祝童刁' +
  '骆虞荀桑欧臧茅谈禹湛闫付佟牟冼丛辜岳尉栗缑佴谯笪庹綦芦禚锺睢眭郯邾舒';
/** 明远 is a given name far more often than somebody of the surname 明. */
const RARE_SINGLE_SURNAMES =
  '狄明计成盛仉督晋楚法汝钦况有琴商伯赏墨哈年爱言福兰揭卿矫洛展官占战原初慈门智呼降檀尧俎淡泮苌撒' +
  '宛鹿鲜税蹇补母旷昂漆冶秘庆英盘招区翦奉银粟佐铁么剧巨岐兀南达买拜锁海玉赛妥脱喇虎洒忽丹仵俸凃剡伦' +
  '佀禤冮尕镇钊昭源泉渠晓阿随刀岩依萨犹种普沐木竹贠隽衣青雪嬴姒奎贯腾杞戢勒侴但字同茶起望粘弋赫磨郄' +
  '郐呙镡淦揣妫信产朴疏冒衷忻寸昃闾迮撖晃郈腊';
export const COMPOUND_SURNAMES: readonly string[] =
  `欧阳 司马 上官 诸葛 东方 皇甫 尉迟 公孙 慕容 令狐 宇文 长孙 鲜于 闾丘 司徒 司空 夏侯 南宫 万俟 闻人
  赫连 公羊 澹台 公冶 宗政 濮阳 淳于 单于 太叔 申屠 仲孙 轩辕 钟离 司寇 仉督 子车 颛孙 端木 巫马 公西
  漆雕 乐正 壤驷 公良 拓跋 夹谷 宰父 谷梁 段干 百里 东郭 南门 呼延 羊舌 左丘 东门 西门 亓官 独孤 太史
  完颜 梁丘 相里`.split(/\s+/);

const COMMON_SURNAMES = new Set([...COMMON_SINGLE_SURNAMES, ...COMPOUND_SURNAMES]);
const SURNAMES = new Set([...COMMON_SURNAMES, ...RARE_SINGLE_SURNAMES]);
const ORDER_OF_SURNAME = new Map([...SURNAMES].map((surname, index) => [surname, index]));

/** How courts write a name that they have masked already: 张某, 张某某, 张某某某, 张某1, and 某某 without a surname. */
export type MaskedNameForm = 'F1' | 'F2' | 'F3' | 'F4' | 'F5';

const FORM_OF_GIVEN_NAME: readonly (readonly [RegExp, MaskedNameForm])[] = [
  [/^某$/, 'F1'],
  [/^某某$/, 'F2'],
  [/^某某某$/, 'F3'],
  [/^某[\d０-９]$/, 'F4'],
];

/** The surname with which a text begins, if only with that. */
export const surnameAtStart = (text: string, surnames: ReadonlySet<string> = SURNAMES): string | undefined =>
  [text.slice(0, 2), text.charAt(0)].find((start) => surnames.has(start));

export function surnameOf(name: string): string | null {
  return name.length < 2 ? null : (surnameAtStart(name) ?? null);
}

/** Other texts come after all surnames; an empty one has no place. */
export function surnameOrder(surname: string): number | null {
  if (!surname) return null;
  return ORDER_OF_SURNAME.get(surname) ?? ORDER_OF_SURNAME.size + (surname.codePointAt(0) ?? 0);
}

/** Whether it reads like a whole name: 安宁, but neither 知礼 nor 明远. */
export function beginsWithCommonSurname(text: string): boolean {
  return text.length > 1 && surnameAtStart(text, COMMON_SURNAMES) !== undefined;
}

/** Null for a real name. */
export function maskedNameForm(name: string): MaskedNameForm | null {
  if (name === '某某' || name === '某某某') return 'F5';
  const surname = surnameOf(name);
  if (!surname) return null;
  return FORM_OF_GIVEN_NAME.find(([shape]) => shape.test(name.slice(surname.length)))?.[1] ?? null;
}

/** The 1 of 张某1 and of 张某１; null for any other name. */
export function numberedMaskDigit(name: string): string | null {
  return maskedNameForm(name) === 'F4' ? name.slice(-1).normalize('NFKC') : null;
}
