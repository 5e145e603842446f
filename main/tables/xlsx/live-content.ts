// What a program loads or starts by itself when it opens a workbook, and what only serves to fetch data anew. It tells
// the other side who reads the copy and when, or carries an attack on, so it leaves every export. What it showed stays.
import { localName } from '#main/base/xml/xml-reader.ts';
import { isElement, replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { children, type PartRelationship } from './package-parts.ts';

/** For the user, who may miss them. */
export const REMOVED = {
  picture: '链接的图片',
  object: '链接的对象',
  file: '指向本机文件的链接',
  address: '链接网址中的姓名或号码（链接改为指向网站首页）',
  workbook: '与其他工作簿或程序的链接',
  connection: '外部数据连接',
  pivot: '数据透视表和切片器（显示的数值已保留）',
  addIn: '加载项',
  macro: '宏',
  control: 'ActiveX 控件',
  view: '个人视图',
  scenario: '方案管理器中的方案',
  filter: '筛选条件中已不再显示的内容（隐藏的行仍然隐藏）',
  name: '含已脱敏内容、没有公式使用的定义名称',
  choices: '含已脱敏内容且过长的单元格下拉选项',
  endOfTab: '替换后过长的工作表名称的末尾',
  endOfHeader: '替换后过长的页眉页脚的末尾',
  endOfWords: '替换后过长的提示或艺术字的末尾',
  formula: '会联网、启动程序或读取其他文件的公式（已保存的结果已保留）',
};

/** By the last segment of the relationship that leads to a part. The first that fits. */
const LIVE_PARTS: [RegExp, string][] = [
  [/^externalLink$/i, REMOVED.workbook],
  [
    /^(?:connections|queryTable|xmlMaps|tableSingleCells|powerPivotData|volatileDependencies|python)$/i,
    REMOVED.connection,
  ],
  [/^(?:pivot(?:Table|Cache\w+)|slicer(?:Cache)?|timeline(?:Cache)?)$/i, REMOVED.pivot],
  [/^(?:webextension\w*|extensibility|userCustomization|attachedToolbars)$/i, REMOVED.addIn],
  // WPS has macros of its own, also in a workbook that may have none.
  [/^(?:vbaProject|jdeExtension)$/i, REMOVED.macro],
  // It is a program of its own; a button or a list of the office program has a relationship of another kind.
  [/^control$/i, REMOVED.control],
  [/^namedSheetViews?$/i, REMOVED.view],
];
/** https://a.example/, mailto:, #名单!A1 */
const KEPT_LINK = /^\s*(?:(?:https?|ftps?|mailto|tel|sms|callto):|#)/i;

/** What the user is told of a relationship that leaves. */
export function liveNameOf({ external, target, type }: PartRelationship): string | undefined {
  const kind = type.slice(type.lastIndexOf('/') + 1);
  if (!external) return LIVE_PARTS.find(([pattern]) => pattern.test(kind))?.[1];
  // A file of the author's opens for nobody else, and its folder and name may say what no cell does.
  if (kind === 'hyperlink') return KEPT_LINK.test(target) ? undefined : REMOVED.file;
  return kind === 'image' ? REMOVED.picture : REMOVED.object;
}

const RELATIONSHIP = /:(?:id|link|embed|relid|pict|href)$/;
/** They stay without what they named: an empty frame, a page without its printer. */
const FRAME = /^(?:blip|imagedata|fill|stroke|pageSetup)$/;
const LINK_OF_SHAPE = /^hlink/;
const LINK = /^(?:hyperlink$|hlink)/;
const ANCHOR = /^(?:twoCell|oneCell|absolute)Anchor$/;
/** An empty list is taken for damage. */
const LIST = /(?:s|List|Lst)$|^(?:ext|Choice|Fallback|AlternateContent|conditionalFormatting)$/;

/** By their id, whether only a link may still name them: a program would fetch the page of a link for a picture. */
export type BarredRelationships = ReadonlyMap<string, { isForLinks: boolean }>;

export function dropUsersOf(root: XmlElement, ids: BarredRelationships): void {
  if (ids.size === 0) return;
  const users: XmlElement[] = [];
  visitElements(root, (element) => {
    for (const [name, value] of Object.entries(element.attributes)) {
      const barred = RELATIONSHIP.test(name) ? ids.get(value) : undefined;
      if (!barred || (barred.isForLinks && LINK.test(localName(element.name)))) continue;
      if (FRAME.test(localName(element.name))) delete element.attributes[name];
      else users.push(element);
    }
  });
  users.forEach(removeWhole);
}

/** With its place on the sheet, and with every list that held nothing else. */
export function removeWhole(element: XmlElement): void {
  const isLink = LINK_OF_SHAPE.test(localName(element.name));
  let removed = (!isLink && closest(element, ANCHOR)) || element;
  while (removed.parent?.parent && LIST.test(localName(removed.parent.name)) && !hasOthers(removed)) {
    removed = removed.parent;
  }
  delete removed.parent?.attributes.count;
  replaceElement(removed);
}

function hasOthers(element: XmlElement): boolean {
  return children(element.parent ?? undefined).some(
    (other) => other !== element && localName(other.name) !== 'sqref',
  );
}

function closest(element: XmlElement, pattern: RegExp): XmlElement | undefined {
  for (let one: XmlElement | null = element; one; one = one.parent)
    if (pattern.test(localName(one.name))) return one;
  return undefined;
}

/** A rule for cells, which makes no sense without its formula. */
const RULE = /^(?:dataValidation|cfRule|sparklineGroup)$/;
export const FORMULA = /^(?:f|formula\d?|definedName|calculatedColumnFormula|totalsRowFormula|Fmla\w+)$/;
/** Of shapes and form controls. */
export const FORMULA_ATTRIBUTE = /^(?:textlink|macro|fmla\w+|linkedCell|listFillRange|cellRange)$/i;
/** A slicer is drawn under its name, not under a relationship. */
const DRAWN_FILTER = /^(?:slicer|timeslicer)$/;
/** What belongs to data sources and pivot tables, to publishing on the web, and to recognised words. */
const LIVE_ELEMENT = /^(?:dataModel|pivotSource|webPublish(?:ing|Items|Objects)|smartTags)$/;

/** `isAsked`: nothing computes it before somebody opens a list or uses a name. */
export type IsLive = (formula: string, isAsked?: boolean) => boolean;
const ASKED = /^(?:dataValidation|definedName)$/;

/** Of any part but the rows of a sheet. */
export function dropLiveElements(root: XmlElement, isLive: IsLive): void {
  const gone: XmlElement[] = [];
  visitElements(root, (element) => {
    const local = localName(element.name);
    const { attributes } = element;
    for (const [name, value] of Object.entries(attributes))
      if (value && FORMULA_ATTRIBUTE.test(localName(name)) && isLive(value)) delete attributes[name];
    const isLinkedObject = local === 'oleObject' && attributes.link !== undefined;
    if (local === 'oleObject') delete attributes.autoLoad;
    if (isLinkedObject || LIVE_ELEMENT.test(local) || (DRAWN_FILTER.test(local) && closest(element, ANCHOR)))
      gone.push(element);
    if (!FORMULA.test(local)) return;
    const formula = element.children.filter((node) => !isElement(node)).join('');
    if (!isLive(formula, closest(element, ASKED) !== undefined)) return;
    const rule = closest(element, RULE);
    if (rule) gone.push(rule);
    // So an office program itself writes what it can't find any more. A name or a diagram may not be without it.
    else if (local === 'f' || local === 'definedName') element.children = ['#REF!'];
    else {
      delete element.parent?.attributes.totalsRowFunction;
      gone.push(element);
    }
  });
  gone.forEach(removeWhole);
}
