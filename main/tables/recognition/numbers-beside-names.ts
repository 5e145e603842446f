// 登记号码 | 姓名 | 时间, as an attendance machine gives them out: where the same name always comes with the same code, and no
// two names share one, the code leads to somebody, whatever stands over it.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { columnOf, type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

/** So many rows show what a column holds. */
const SAMPLE_ROWS = 500;
const FEWEST_CODES = 3;
const SHORTEST_CODE = 4;
/** Without a heading, and with each name in one row only, it takes more of them. */
const FEWEST_DIFFERENT = 5;
/** Two people may be called alike, and a number may be mistyped. */
const SHARE_OF_MISTAKES = 0.05;
const NAMES_OF_ROW = 3;

/** 7, 1003, 004512, A0231, HX-1207 */
const CODE = /^\s*[A-Z]{0,4}-?\d{1,12}\s*$/i;
const FIELDS: readonly (string | undefined)[] = [undefined, '证照编号', '联系电话', '无'];
/** 登记号码, 考勤号, AC-No.; but not 总分 */
const OF_NUMBERS = /(?:号码?|编[号码]|代码|I\.?D|No\.?|Number|Code)\s*$/i;
/** By which a machine, a gate or a judge knows somebody */
const OF_PERSON = /^(?:考勤|登记|人员|门禁|工牌|胸牌|指纹|参赛|选手|队员|AC-?)(?:编[号码]|号码?|ID|No\.?)$/i;
const BARE = /^\s*(?:编号|号码?|编码|代码|ID|No\.?|Number|Code)\s*$/i;
/** What a person has, gets or signs comes again with the name as well. */
const OF_THINGS =
  /[单票案批柜桌座床位房室栋楼铺层班组队场道排车箱货款图页行期次]号|合同|协议|订单|发票|凭证|流水|交易|商品|产品|物料|设备|资产|项目|考场|宿舍|寝室|部门|科室|机构|学院|专业|课程|教室|邮政|行政区|机器|设备|终端|序/;

/** One column of codes beside one column of names. */
class Pairs {
  readonly names = new Map<string, string>();
  readonly #codes = new Map<string, string>();
  #again = 0;
  #others = 0;

  add(code: string, name: string): void {
    const [nameBefore, codeBefore] = [this.names.get(code), this.#codes.get(name)];
    if (nameBefore === name && codeBefore === code) this.#again += 1;
    else if (nameBefore !== undefined || codeBefore !== undefined) this.#others += 1;
    if (nameBefore === undefined) this.names.set(code, name);
    if (codeBefore === undefined) this.#codes.set(name, code);
  }

  areOfPeople(heading: string): boolean {
    const codes = [...this.names.keys()];
    if (codes.length < FEWEST_CODES || OF_THINGS.test(heading)) return false;
    if (this.#others > SHARE_OF_MISTAKES * codes.length) return false;
    if (OF_PERSON.test(heading)) return true;
    const comeAgain = this.#again >= codes.length;
    const isBare = !heading || BARE.test(heading);
    if (comeAgain && !isBare && OF_NUMBERS.test(heading)) return true;
    if (isCount(codes) || !areCodes(codes)) return false;
    return comeAgain || (isBare && codes.length >= FEWEST_DIFFERENT);
  }
}

/** 001, 002, 003: the rows of a list */
const isCount = (codes: readonly string[]): boolean =>
  Number(codes[0]) <= 1 &&
  codes.filter((code, index) => Number(code) === Number(codes[0]) + index).length > codes.length / 2;

/** 004512 and 031207: no sum begins with a zero. */
const areCodes = (codes: readonly string[]): boolean =>
  codes[0].length >= SHORTEST_CODE &&
  codes.some((code) => /^0/.test(code)) &&
  codes.every((code) => code.length === codes[0].length);

interface Sheet {
  rows: Set<string>;
  /** By the columns of the code and the name. */
  pairs: Map<string, Map<string, Pairs>>;
  headings: Map<string, string>;
  /** Those of codes that lead to somebody, until further rows are read. */
  found?: ReadonlySet<string>;
}

/** They are told by what stands over them, and by what stands beside them. */
function columnsOfPeople({ pairs, headings }: Sheet): ReadonlySet<string> {
  const columns = [...pairs].filter(([column, beside]) => {
    const heading = headings.get(column) ?? '';
    return [...beside.values()].some((ofName) => ofName.areOfPeople(heading));
  });
  return new Set(columns.map(([column]) => column));
}

export class NumbersBesideNames {
  readonly #sheets = new Map<string, Sheet>();

  /** What the findings leave readable, as far as the chunks until here show. */
  missedIn({ sheetId, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const sheet: Sheet = this.#sheets.get(sheetId) ?? {
      rows: new Set(),
      pairs: new Map(),
      headings: new Map(),
    };
    this.#sheets.set(sheetId, sheet);
    if (sheet.rows.size < SAMPLE_ROWS) learn(sheet, spans, findings);
    sheet.found ??= columnsOfPeople(sheet);
    const columns = sheet.found;
    if (columns.size === 0) return [];
    const found = new Set(findings.map(({ position }) => spanAround(spans, position)));
    return spans.flatMap((span) => {
      if (!mayBeCode(span) || found.has(span) || !columns.has(columnOf(span.cellRef))) return [];
      const { value: original, start, end } = span;
      return [tableMatch('cert_no', original, { start, end })];
    });
  }
}

/** 47 | 47 under 姓名 and 考勤号码: whom the machine knows by his number only, unless `findings` have him already. */
export function numbersForNames({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const unnamed = spans.filter(
    ({ target, field, isUnderHeader, value }) =>
      target === 'value' && field === '姓名' && isUnderHeader && CODE.test(value),
  );
  if (unnamed.length === 0) return [];
  const keyOf = ({ cellRef, value }: RecognitionSpan) => `${rowOf(cellRef)}:${value.trim()}`;
  const masked = new Set(
    findings.flatMap(({ type, position }) => {
      const span = type === 'cert_no' && spanAround(spans, position);
      return span ? keyOf(span) : [];
    }),
  );
  return unnamed.flatMap((span) =>
    masked.has(keyOf(span)) ? [tableMatch('cert_no', span.value, { start: span.start, end: span.end })] : [],
  );
}

const mayBeCode = ({ target, field, value }: RecognitionSpan): boolean =>
  target === 'value' && FIELDS.includes(field) && CODE.test(value);

function learn(sheet: Sheet, spans: readonly RecognitionSpan[], findings: readonly PIIMatch[]): void {
  const named = new Set(
    findings.flatMap(({ type, original, position }) => {
      const span = type === 'name_cn' && spanAround(spans, position);
      return span && span.value.trim() === original.trim() ? [span] : [];
    }),
  );
  for (const [row, cells] of groupBy(spans, ({ cellRef }) => rowOf(cellRef))) {
    // The run comes by twice.
    if (sheet.rows.has(row) || sheet.rows.size >= SAMPLE_ROWS) continue;
    sheet.rows.add(row);
    sheet.found = undefined;
    const names = cells.filter((cell) => named.has(cell)).slice(0, NAMES_OF_ROW);
    for (const cell of cells) {
      const column = columnOf(cell.cellRef);
      if (!mayBeCode(cell)) {
        if (cell.target === 'value' && !sheet.pairs.has(column))
          sheet.headings.set(column, cell.value.trim());
        continue;
      }
      if (names.length === 0) continue;
      const beside = sheet.pairs.get(column) ?? new Map<string, Pairs>();
      sheet.pairs.set(column, beside);
      for (const name of names) {
        const key = columnOf(name.cellRef);
        const pairs = beside.get(key) ?? new Pairs();
        beside.set(key, pairs);
        pairs.add(cell.value.trim(), name.value.trim());
      }
    }
  }
}
