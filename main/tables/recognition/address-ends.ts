// 苕溪路12号翠湖人家: behind the number of the house the engine no longer knows that it reads an address. Under its heading
// the rest of the cell belongs to it.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { columnOf, type RecognitionChunk, spanAround } from './recognition-chunks.ts';

/** 翠湖人家3栋, but not 联系电话 */
const REST = /^(?!\s*(?:电话|手机|联系|邮编|收[件货]))[\p{Script=Han}A-Z\d#-]{1,16}\s*$/iu;

/** 苕溪路12号101室；16号202室, 苕溪路12号、14号楼, 苕溪镇3-12地块: another house behind the one at which the engine stops */
const MORE_HOUSES = new RegExp(
  `^(?:-\\d{1,4}(?:[号弄幢栋楼室]|单元|地块)|` +
    `\\s*[；;、，,及和]\\s*\\d{1,5}(?:[号弄幢栋楼室层]|单元)(?:[^\\s：:；;（）()]{0,30}(?:[号弄幢栋楼室层元]|地块))?(?=\\s*(?:$|[（(；;]))|` +
    `(?:、\\d{1,4}(?:号楼|[幢栋]))+)`,
  'u',
);

/** Of 青州省云州市苕溪区 the engine may leave the last characters, and of a self-governed region its last one. */
const CUT_REGION = /[省市州]\p{Script=Han}{1,3}(?<![省市州区县旗盟镇乡])$/u;
const REST_OF_REGION =
  /^\p{Script=Han}{0,2}(?:(?<![超夜早菜门花])市|(?<![社小园景校市])区|县|自治[区州县旗])(?![域场属直])/u;
const SELF_GOVERNED = /自治$/;

/** Of 青州省云州市苕溪区苕南线, a road between villages; but not a 生产线 there */
const REGION = /[区县旗镇乡]$/;
const COUNTRY_ROAD = /^(?!生产|流水|高压|输电|地铁)\p{Script=Han}{2,4}线(?=\s*$|\d|[旁边侧])/u;

function regionBehind(address: string, rest: string): number {
  if (REGION.test(address) && COUNTRY_ROAD.test(rest)) return COUNTRY_ROAD.exec(rest)?.[0].length ?? 0;
  if (SELF_GOVERNED.test(address)) return /^[区州县旗]/.test(rest) ? 1 : 0;
  return CUT_REGION.test(address) ? (REST_OF_REGION.exec(rest)?.[0].length ?? 0) : 0;
}

/** " 云舟路39号湖畔小区2-4C", "，市立医院三楼": where the parcel goes, behind the blank or comma at which the engine stops */
const GOES_ON =
  /^[\s，,、]{0,2}(?!(?:电话|手机|联系|邮编|收[件货]|[周请勿不送放]))(?=[^，,。；;：:]*(?:[路街道巷弄号栋幢楼室层区园店院厦城场村组苑座馆行厅吧]|单元|\d))[\p{Script=Han}A-Z\d#，,、-]{3,60}\s*$/iu;
const FEWEST_ADDRESSES = 4;
const SHARE = 0.8;

/** Without a heading nearly each of their cells begins with an address, if perhaps behind its province. */
function columnsOfAddresses({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): ReadonlySet<string> {
  const found = new Set(
    findings.flatMap(({ type, position }) => (type === 'address' ? (spanAround(spans, position) ?? []) : [])),
  );
  const columns = groupBy([...found], ({ cellRef }) => columnOf(cellRef));
  const sure = [...columns].filter(([, cells]) => cells.length >= FEWEST_ADDRESSES);
  if (sure.length === 0) return new Set();
  const filled = groupBy(
    spans.filter(({ target, isHeading }) => target === 'value' && !isHeading),
    ({ cellRef }) => columnOf(cellRef),
  );
  return new Set(
    sure.flatMap(([column, cells]) =>
      cells.length >= SHARE * (filled.get(column)?.length ?? 0) ? column : [],
    ),
  );
}

export function withAddressEnds(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const { text, spans } = chunk;
  const columns = columnsOfAddresses(chunk, findings);
  const starts = new Set(findings.map(({ position }) => position.start));
  return findings.map((match) => {
    if (match.type !== 'address') return match;
    const { start, end } = match.position;
    const span = spanAround(spans, match.position);
    const rest = text.slice(end, span?.end ?? end);
    const more = MORE_HOUSES.exec(rest)?.[0].length ?? regionBehind(match.original, rest);
    if (more > 0)
      return { ...match, original: text.slice(start, end + more), position: { start, end: end + more } };
    const isOfColumn = span !== undefined && columns.has(columnOf(span.cellRef));
    const isUnderHeading = span?.field === '联系地址' && span.isUnderHeader;
    const isRest = (isOfColumn || isUnderHeading) && (GOES_ON.test(rest) || REST.test(rest));
    if (!span || !isRest) return match;
    // 苕溪路12号王小明 names somebody.
    for (let at = end; at < span.end; at++) if (starts.has(at)) return match;
    return { ...match, original: text.slice(start, span.end), position: { start, end: span.end } };
  });
}
