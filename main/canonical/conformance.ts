// Decides whether a source or canonical document can be trusted: its form first, then what no schema says,
// above all that every offset leads where it claims to.
import {
  type CanonicalDocument,
  CanonicalDocumentSchema,
  type DocumentFormat,
  type SourceDocument,
  SourceDocumentSchema,
  type SourceUnit,
} from './contracts.ts';
import type { RecordSchema } from './record-schema.ts';

/**
 * An issue of severity error fails the report, while a warning is listed and leaves it passed.
 * Faults of the schema carry no unitId, since they are found before the units are walked.
 */
interface ConformanceIssue {
  severity: 'error' | 'warning';
  code: string;
  message: string;
  unitId?: string;
}

/**
 * passed follows from the issues alone: a check recorded as false does not fail the report by
 * itself. After a schema failure, checks holds just the entry schema.
 */
export interface ConformanceReport {
  passed: boolean;
  issues: ConformanceIssue[];
  checks: { id: string; passed: boolean }[];
}

/**
 * Shared by the codes of the geometry faults and the lookup that sums them up. The canonical run
 * spells out offsetmap.coverage in full; without this same prefix its error would leave the
 * offsetmap-geometry check true.
 */
const OFFSET_MAP_ISSUES = 'offsetmap.';

class ReportBuilder {
  readonly issues: ConformanceIssue[] = [];
  private readonly checks: ConformanceReport['checks'] = [];

  check(id: string, passed: boolean): void {
    this.checks.push({ id, passed });
  }

  error(code: string, message: string, unitId: string): void {
    this.issues.push({ severity: 'error', code, message, unitId });
  }

  /**
   * Compares by prefix, so one check can answer for a family of codes, and it counts warnings too.
   * Ask it after the loop over the units, or faults of later units are missed.
   */
  hasNone(codePrefix: string): boolean {
    return !this.issues.some((issue) => issue.code.startsWith(codePrefix));
  }

  finish(): ConformanceReport {
    return {
      passed: this.issues.every((issue) => issue.severity !== 'error'),
      issues: this.issues,
      checks: this.checks,
    };
  }
}

/**
 * Gives undefined after a schema fault, and both runs then stop at once, because the later steps
 * read fields whose presence the schema has to establish first.
 */
function parse<T>(schema: RecordSchema<T>, document: unknown, report: ReportBuilder): T | undefined {
  const result = schema.safeParse(document);
  report.check('schema', result.success);
  if (result.success) return result.data;
  for (const { code, path, message } of result.issues) {
    report.issues.push({
      severity: 'error',
      code: `schema.${code}`,
      message: `${path.join('.')}: ${message}`,
    });
  }
  return undefined;
}

/**
 * For paged formats the first anchor alone decides, for xlsx one cellRef among all anchors is
 * enough, and docx and md pass with whatever they have.
 */
function anchorMatchesFormat(format: DocumentFormat, unit: Pick<SourceUnit, 'anchors'>): boolean {
  const [first] = unit.anchors;
  switch (format) {
    case 'pdf':
    case 'image':
      // Compared with undefined, so page 0 counts as a page. An empty charBoxes list does not
      // count as geometry.
      return first?.pageId !== undefined && (first.rect !== undefined || Boolean(first.charBoxes?.length));
    case 'xlsx':
      return unit.anchors.some((anchor) => anchor.cellRef);
    default:
      return true;
  }
}

/**
 * Takes the first textSpan it meets but looks through all anchors for what must or must not
 * accompany it. The faults add up, so one unit can report several.
 */
function checkTextSpan(unit: SourceUnit, report: ReportBuilder): void {
  const span = unit.anchors.find((anchor) => anchor.textSpan)?.textSpan;
  if (!span) return;
  const fail = (message: string): void => report.error('anchor.text-span.valid', message, unit.unitId);
  if (unit.anchors.some((anchor) => anchor.pageId !== undefined || anchor.rect)) {
    fail('textSpan 不得与 pageId/rect 并存（流式与分页互斥）');
  }
  if (span.end <= span.start) fail(`textSpan.end (${span.end}) 必须 > start (${span.start})`);
  if (!unit.anchors.some((anchor) => anchor.structureRef)) {
    fail('textSpan 锚点必须伴随 structureRef（doc-part 词表标注）');
  }
}

/** Appends the first fault of the unit's offset map, if it has one. */
function checkOffsetMapGeometry(unit: SourceUnit, issues: ConformanceIssue[]): void {
  const fail = (kind: string, message: string): void => {
    issues.push({ severity: 'error', code: OFFSET_MAP_ISSUES + kind, message, unitId: unit.unitId });
  };
  const { offsetMap, normalizedText, rawText } = unit;
  if (offsetMap.identity) {
    // An identity map is not read for segments, so equal texts are the whole proof that offsets
    // carry over unchanged.
    if (normalizedText !== rawText) {
      fail(
        'identity-escape',
        'normalizedText 与 rawText 不一致，但 offsetMap 标记为 identity（决议 1 禁止的隐性改写）',
      );
    }
    return;
  }
  // The end of what the segments cover so far. With [0, 2) and [3, 5) it stands at 2 when the
  // second segment starts at 3, which reports the gap [2, 3).
  let covered = 0;
  // Sorted in a copy: the order in the document does not matter here, and the document stays as it
  // came.
  const segments = [...offsetMap.segments].sort((a, b) => a.normalizedStart - b.normalizedStart);
  for (const { normalizedStart, normalizedEnd } of segments) {
    if (normalizedStart > covered) {
      fail('gap', `offsetMap 存在未覆盖区间 [${covered}, ${normalizedStart})，归一化文本将无法回链`);
      return;
    }
    if (normalizedStart < covered) {
      fail('overlap', 'offsetMap 分段交叠，回链将产生歧义');
      return;
    }
    // A segment whose end is not past its start would leave covered where it is or move it back,
    // and the comparisons for the next segment would mean nothing.
    if (normalizedEnd <= normalizedStart) {
      fail('empty-segment', 'offsetMap 存在空分段');
      return;
    }
    covered = normalizedEnd;
  }
  if (covered !== normalizedText.length) {
    fail('coverage', `offsetMap 覆盖至 ${covered}，但 normalizedText 长度为 ${normalizedText.length}`);
  }
}

export function runSourceDocumentConformance(value: unknown): ConformanceReport {
  const report = new ReportBuilder();
  const document: SourceDocument | undefined = parse(SourceDocumentSchema, value, report);
  if (!document) return report.finish();
  // Holds by the time this is reached: the schema carries the sharesUnitId rule.
  report.check('unit-id-unique', true);
  for (const unit of document.units) {
    if (!anchorMatchesFormat(document.format, unit)) {
      // A warning, so the document can pass while the check anchor-format-affinity is false.
      report.issues.push({
        severity: 'warning',
        code: 'anchor.format-mismatch',
        message: `锚点形态与 format=${document.format} 的常规预期不符（PDF/图片应有页几何，xlsx 应有 cellRef）`,
        unitId: unit.unitId,
      });
    }
    checkTextSpan(unit, report);
    checkOffsetMapGeometry(unit, report.issues);
  }
  // The schema asks for at least one anchor in each unit, so there is nothing left to test.
  report.check('anchor-guarantee', true);
  report.check('anchor-format-affinity', report.hasNone('anchor.format-mismatch'));
  report.check('anchor-text-span-valid', report.hasNone('anchor.text-span.valid'));
  report.check('offsetmap-geometry', report.hasNone(OFFSET_MAP_ISSUES));
  return report.finish();
}

export function runCanonicalDocumentConformance(value: unknown): ConformanceReport {
  const report = new ReportBuilder();
  const document: CanonicalDocument | undefined = parse(CanonicalDocumentSchema, value, report);
  if (!document) return report.finish();
  if (document.structureProjection) {
    report.check('structure-projection.version', document.structureProjection.schemaVersion !== '');
  }
  report.check('unit-id-unique', true);

  let monotone = true;
  let previousEnd = 0;
  for (const { unitId, text, globalStart, globalEnd, offsetMap } of document.units) {
    // The end is exclusive: in a global text of ab, a line break and cd, the unit cd has the range
    // [3, 5).
    if (document.globalText.slice(globalStart, globalEnd) !== text) {
      report.error(
        'global-offset.mismatch',
        `单元 [${globalStart}, ${globalEnd}) 未在 globalText 中精确命中（锚点命中率 100% 硬指标）`,
        unitId,
      );
    }
    // Units may touch, and text between them is allowed; a start before the previous end is an
    // overlap.
    if (globalStart < previousEnd) {
      monotone = false;
      report.error('global-offset.overlap', '单元全局区间交叠', unitId);
    }
    previousEnd = globalEnd;
    if (offsetMap.identity) continue;

    let covered = 0;
    // Unlike in the source run, the segments are taken in the order they stand in, so an unsorted
    // list clears monotone.
    for (const segment of offsetMap.segments) {
      if (segment.normalizedStart < covered) {
        monotone = false;
        break;
      }
      covered = segment.normalizedEnd;
    }
    if (covered !== text.length) {
      monotone = false;
      report.error(
        'offsetmap.coverage',
        `offsetMap 覆盖至 ${covered}，但归一化文本长度为 ${text.length}`,
        unitId,
      );
    }
  }
  report.check('anchor-hit-rate-100', report.hasNone('global-offset.mismatch'));
  report.check('global-offset-monotone', monotone);
  report.check('offsetmap-geometry', report.hasNone(OFFSET_MAP_ISSUES));
  return report.finish();
}
