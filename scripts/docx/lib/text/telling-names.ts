// Styles and bookmarks are called after what they are for, 付款条款, or after somebody: perhaps an earlier client, whom no
// finding covers.
import { shortFormsOfFirm } from '#main/engine/names/known/firm-short-names.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { createLookup, findHits, type LiteralLookup } from '../literals/literal-lookup.ts';
import { searchText, sortEntities } from '../literals/masking-entities.ts';

export type TellingTest = (name: string) => boolean;

/**
 * Only words of documents: 大地, 明珠 and 希望 are in any dictionary, and firms are called so. No single character, which may
 * be a surname.
 */
const USUAL_WORDS = new RegExp(
  [
    '合同|协议|条款|章节|正文|标题|附件|附录|附表|目录|封面|页眉|页脚|页码|表格|内容|文本|文档|文件|说明|备注|清单|密级',
    '编号|序号|名称|姓名|地址|电话|账号|日期|时间|金额|[总单]价|价款|费用|数量|期限|付款|支付|交付|验收|签字|签名|签署|[签盖公印]章',
    '定义|违约|责任|保密|争议|解决|生效|终止|解除|证据|原告|被告|申请人|[甲乙丙丁双各]方|[发收来行]文|[主抄报]送',
    '第[\\d一二三四五六七八九十]+[条款章节项页号]|(?<=附[件录表])[一二三四五六七八九十]+',
    // Of the styles that word processors make by themselves: 批注框文本 字符, 列出段落1, 普通(网站)
    '字[符元体]|段落|列[出表]|批注框?|[脚尾]注|副标题|[纯宏]文本|结构图|样式|引用|明显|强调|颜色|主题|称呼|结束语|电子邮件|信息',
    '文字|普通|网站|网格|无间隔|默认|修订|提及|未处理|项目符号|缩进|图表|表头|[一二三四五六七八九]级',
  ].join('|'),
  'g',
);
/** Of a contract or a person: 13812, 138-1234-5678 */
const NUMBER = /\d{5}|(?<!\d)\d{3}[-. ]\d{4}/;
const USUAL_LATIN =
  /^(?:article|char|section|clause|chapter|part|party|buyer|seller|contract|agreement|annex|appendix|attachment|exhibit|schedule|table|figure|payment|price|amount|total|date|signature|title|name|address|number|no|document|page|text|start|end|list|item|terms?|definitions?|content|summary|notice|report|invoice)*[a-z]?$/i;

/** Whether a name tells of one of the entities, or of anybody else. */
export function tellingTest(entities: readonly DocxMaskEntity[]): TellingTest {
  let lookup: LiteralLookup | undefined;
  return (name) => {
    lookup ??= createLookup(sortEntities(entities.flatMap(formsOf)));
    const text = name.normalize('NFKC');
    return findHits(lookup, text).length > 0 || !isUsual(text);
  };
}

/** A style is seldom called after the full name of a firm. */
function formsOf(entity: DocxMaskEntity): DocxMaskEntity[] {
  const name = searchText(entity);
  const forms = entity.type === 'org_name' ? shortFormsOfFirm(name) : [];
  if (entity.type === 'name_cn') forms.push(name.slice(matchSurname(name, 'full')?.length ?? 0));
  return [name, ...forms].filter((text) => [...text].length >= 2).map((text) => ({ text }));
}

function isUsual(text: string): boolean {
  const rest = text.replace(USUAL_WORDS, ' ').match(/\p{L}+/gu) ?? [];
  return !NUMBER.test(text) && rest.every((word) => USUAL_LATIN.test(word));
}
