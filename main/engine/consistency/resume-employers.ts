// 高级测试工程师 NordHaven 砺远 above 2018.07 - 2021.03: who stands behind a post and beside its dates is the employer, and the name
// model knows few of them without their legal form.

import type { TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { isProperName } from '../named-by-text/named-organisations.ts';
import { BEGINS_WITH_REGION } from '../named-by-text/org-name-start.ts';
import { isProgram, TECHNICAL_TERMS } from '../validators/org-noise.ts';
import { SUBJECT } from './latin-parts.ts';

const MONTH = '(?:19|20)\\d\\d\\s?[.年/-]\\s?\\d{1,2}月?';
const PERIOD = `${MONTH}\\s?[-–—~～至到]+\\s?(?:${MONTH}|至今|今|现在)`;
const IS_PERIOD = new RegExp(`^\\s{0,20}${PERIOD}`);
const POST = new RegExp(
  `^[ \\t]{0,20}(?:${PERIOD}[ \\t]+)?[^\\n，。；：:]{0,20}(?:工程师|专家|经理|总监|主管|设计师|架构师|专员)[ \\t]+(?=(?<behind>[^\\n，。；：:、]{2,40})(?:\\n|$))`,
  'gm',
);
const NAME =
  /(?<![\w+#.])[A-Z][A-Za-z]{2,20}(?![\w+#.])|(?<![\u4e00-\u9fa5])[\u4e00-\u9fa5]{2,12}(?![\u4e00-\u9fa5])/g;
const OF_FIRM = /(?:软件|科技|电子|信息|网络|通[信讯]|智能|股份|集团|制造|汽车|医疗|生物|传媒)$/;
/** 销售经理 消费电子, 开发工程师 SaaS平台: in what he works; 长城汽车 is a firm. */
const FIELD =
  /^(?:(?:车载|消费|工业|汽车|移动|应用|系统|企业|行业|嵌入式|新能源|电动|医疗|数字|智能|无线|卫星|互联网|办公|教育|电力)+(?:软件|科技|电子|信息|网络|通[信讯]|智能|制造|汽车|医疗|传媒)|[SPI]aaS|DevOps|A?IoT|FreeRTOS|PyQt|MyBatisPlus)$/;
/** 产品经理 Product Manager, 测试工程师 全职 研发部, 项目经理 一级建造师 */
const OF_POST =
  /^(?:Senior|Junior|Product|Project|Sales|Software|Hardware|Test|Data|Web|Mobile|Manager|Engineer|Developer|Director|Specialist|Designer|Architect|Intern|Team|Leader?|Full|Part|Time|Remote)$|^(?:[全兼]职|实习|远程|正式|外[包派]|借调|派[驻遣]|[在离]职)|(?:[部组岗室区]|方向|行业|项目|[建造]{2}师|工程师|职称)$/i;
const IS_REGION = new RegExp(`^(?:${REGION_NAMES.join('|')})[省市]?$`);

export function employersInResume(text: string): TextSpan[] {
  return [...text.matchAll(POST)].flatMap(({ 0: post, index, groups }) => {
    const start = index + post.length;
    const behind = groups!.behind!;
    const hasDates =
      IS_PERIOD.test(post) || IS_PERIOD.test(text.slice(start + behind.length, start + behind.length + 40));
    const names = [...behind.matchAll(NAME)];
    // 开发工程师 Java Spring
    if (!hasDates || names.some(({ 0: name }) => isProgram(name))) return [];
    // 算法工程师 图像处理 ResNet: behind his field stands no firm, but behind a town may be one.
    const employers = names.filter(({ 0: name }) => !IS_REGION.test(name));
    const others = employers.findIndex(({ 0: name }) => !isEmployer(name));
    return employers
      .slice(0, others < 0 ? undefined : others)
      .map(({ 0: name, index: at }) => ({ start: start + at, end: start + at + name.length }));
  });
}

function isEmployer(name: string): boolean {
  if (OF_POST.test(name) || FIELD.test(name)) return false;
  // NordHaven, ORBI, but neither Backend nor PMP
  if (/^[A-Z]/.test(name)) return /.[A-Z]/.test(name) && !SUBJECT.test(name) && !TECHNICAL_TERMS.has(name);
  return OF_FIRM.test(name) ? name.length > 3 : isProperName(name) && !BEGINS_WITH_REGION.test(name);
}
