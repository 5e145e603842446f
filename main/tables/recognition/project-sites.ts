// 恒远云顶项目 under 项目名称, with its address beside it: a site is called by its estate, which tells as much as the address does. Other
// cells of its row speak of it, too.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { isNamed } from './named-places.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const OF_PROJECTS = /^(?:项目|工程|工地|楼盘|标段)(?:名称?)?(?!\p{Script=Han})/u;
export const headsProjects = (heading = ''): boolean => OF_PROJECTS.test(heading.trim());
/** 五期 in 恒远江南五期项目, 主体工程, （一标段） */
const WHAT_IS_BUILT =
  /(?:\s|[（(][^（）()]*[）)]|第?[一二三四五六七八九十\d]+[期区]|(?:[一二三四五六七八九十\d]+、?)+(?:号?地块|标段?)|项目部?|主体|工程|施工|总承包|总图|(?:商[住业]|住宅|安置|建设|改扩?建|新建|迁建|扩建|开发|更新|地块|室外|安装)(?=项目|工程|$))+$/u;
const SITE = /^\p{Script=Han}{2,5}[·•.．・]?\p{Script=Han}{1,6}$/u;
/** 厂房及宿舍, 无人机, 农贸市场: what is built there has no name of its own. */
const COMMON = /[及与和的等某]|配套|设施|用房|厂房|基地|系统|平台|机场|道路|管网|市场$|[学医]院$|学校$/u;

/** 花溪治理, 云岭大桥, 第三跑道: everybody's */
const PUBLIC =
  /[江河湖溪涌渠岛洲桥线镇乡县]$|[公铁]路|高速|隧道|地铁|[车南北东西]站|车辆段|机场|跑道|公园$|动物园|博物馆|美术馆|画院|污水|管网|电站|治理|边防|红十字/u;
/** 科技楼 */
const KIND_OF_BUILDING = /[楼城港会馆场厂区]$/u;

function siteIn(value: string): string | undefined {
  const site = value.trim().replace(WHAT_IS_BUILT, '');
  return SITE.test(site) && !COMMON.test(site) && isNamed(site) ? site : undefined;
}

/** Whether a project is called by a name that leads to somebody: 青禾总部, 柳家村 */
export function isPrivateSite(value: string): boolean {
  const site = siteIn(value);
  return site !== undefined && !PUBLIC.test(site) && isNamed(site.replace(KIND_OF_BUILDING, ''));
}

/** What `findings` leave readable, at least in part. */
export function sitesInRows({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const projects = spans.filter(
    ({ target, isUnderHeader, heading }) => target === 'value' && isUnderHeader && headsProjects(heading),
  );
  if (projects.length === 0) return [];
  const withAddress = new Set(
    spans.flatMap(({ field, cellRef }) => (field === '联系地址' ? rowOf(cellRef) : [])),
  );
  const siteOfRow = new Map<string, string>();
  for (const span of projects) {
    const site = withAddress.has(rowOf(span.cellRef)) && siteIn(span.value);
    if (site) siteOfRow.set(rowOf(span.cellRef), site);
  }
  if (siteOfRow.size === 0) return [];
  const bySpan = groupBy(findings, ({ position }) => spanAround(spans, position));
  return spans.flatMap((span): PIIMatch[] => {
    const original = span.target === 'value' ? siteOfRow.get(rowOf(span.cellRef)) : undefined;
    const at = original ? span.value.indexOf(original) : -1;
    if (!original || at < 0) return [];
    const position = { start: span.start + at, end: span.start + at + original.length };
    const isCovered = (bySpan.get(span) ?? []).some(
      (match) => match.position.start <= position.start && position.end <= match.position.end,
    );
    return isCovered ? [] : [tableMatch('address', original, position)];
  });
}
