const SINGLE_SURNAMES: readonly string[] = [
  ...('赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许何吕施张孔曹严华金魏陶姜戚谢邹喻柏水窦章云苏潘葛奚范彭郎' +
    '鲁韦昌马苗凤花方俞任袁柳唐罗薛伍余米贝姚孟顾霍郝高夏蔡田胡凌熊白邵江史雷伏龙酆鲍费廉岑贺倪汤滕殷' +
    '毕邬安常乐于时傅皮卞齐康元卜平黄和穆萧尹刘徐宋郭林梁邓叶程丁卢崔龚戴汪阎陆杜阮蓝闵席季麻强贾路娄' +
    '危石牛饶关向古易慎戈廖庾终暨居衡步都耿满弘匡国文寇广禄阙东殴沃利蔚越夔隆师巩厍聂晁勾敖融冷訾辛阚' +
    '那简空毋沙乜养鞠须丰巢蒯相查后荆红游竺权逯盖益桓公荣曲敬辰楼梅申欣佘闻里肖於别阳麦卓邝邰邸虢苟续' +
    '练宦郁缪仝植谌涂蔺覃翟姬邢隋栾慕迟鄢隗郇郜芮邴汲邗亓支柯昝管莫经房裘干解应宗宣贲单杭洪包诸左吉钮' +
    '嵇滑裴翁羊惠甄麴家封羿储靳糜松井段富巫乌焦巴弓牧山谷车侯宓蓬全郗班仰秋仲伊宫宁仇暴甘钭厉戎祖武符' +
    '景詹束幸司韶黎蓟薄印宿怀蒲从鄂索咸籍赖屠蒙池乔阴胥能苍双莘党谭贡劳逄扶堵冉宰郦雍郤璩桂濮寿通边扈' +
    '燕冀郏浦尚农温庄晏柴瞿充连茹习艾鱼容殳曾操琚郅闪苑雒逢亢茆代帅菅芈啜'),
];
const DOUBLE_SURNAMES: readonly string[] =
  `欧阳 司马 上官 诸葛 东方 皇甫 尉迟 公孙 慕容 令狐 宇文 长孙 鲜于 闾丘 司徒 司空 夏侯 南宫 万俟 闻人
  赫连 公羊 澹台 公冶 宗政 濮阳 淳于 单于 太叔 申屠 仲孙 轩辕 钟离 司寇 仉督 子车 颛孙 端木 巫马 公西
  漆雕 乐正 壤驷 公良 拓跋 夹谷 宰父 谷梁 段干 百里 东郭 南门 呼延 羊舌 微生 左丘 东门 西门 亓官`.split(
    /\s+/,
  );

const SURNAMES = new Set([...SINGLE_SURNAMES, ...DOUBLE_SURNAMES]);

/** How courts write a name that they have masked already: 张某, 张某某, 张某某某, 张某1, and 某某 without a surname. */
export type MaskedNameForm = 'F1' | 'F2' | 'F3' | 'F4' | 'F5';

const FORM_OF_GIVEN_NAME: readonly (readonly [RegExp, MaskedNameForm])[] = [
  [/^某$/, 'F1'],
  [/^某某$/, 'F2'],
  [/^某某某$/, 'F3'],
  [/^某[\d０-９]$/, 'F4'],
];

function isKnownSurname(text: string): boolean {
  return SURNAMES.has(text);
}

export function surnameOf(name: string): string | null {
  if (name.length < 2) return null;
  return [name.slice(0, 2), name[0]].find(isKnownSurname) ?? null;
}

/** Null for a real name. */
export function maskedNameForm(name: string): MaskedNameForm | null {
  if (name === '某某' || name === '某某某') return 'F5';
  const surname = surnameOf(name);
  if (!surname) return null;
  return FORM_OF_GIVEN_NAME.find(([shape]) => shape.test(name.slice(surname.length)))?.[1] ?? null;
}
