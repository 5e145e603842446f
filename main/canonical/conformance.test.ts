/*
 * Feeds small documents to the two conformance runners and compares the reports: whether they
 * passed, which checks failed and with what issues. Builders supply a sound document, and a case
 * overrides just the fields it is about, so that a failure can be traced to that one change.
 * Source documents are tried first against the schema, then against offset maps and anchors;
 * canonical ones add the position of units in the global text.
 */
import { describe, expect, it } from 'vitest';
import { runCanonicalDocumentConformance, runSourceDocumentConformance } from './conformance.ts';
import type { CanonicalDocument, CanonicalUnit, SourceDocument, SourceUnit } from './contracts.ts';

const PLACED = [{ pageId: 0, rect: { x: 0, y: 0, width: 9, height: 9 } }];

function unit(fields: Partial<SourceUnit> = {}): SourceUnit {
  return {
    unitId: 'u1',
    role: 'body',
    rawText: 'abcdefgh',
    normalizedText: 'abcdefgh',
    offsetMap: { identity: true },
    anchors: PLACED,
    ...fields,
  };
}

/**
 * The overrides are typed loosely so that a case can put in values the contract forbids, such as a
 * version of two parts.
 */
function source(units: SourceUnit[], fields: object = {}): SourceDocument {
  return {
    version: '1.0.0',
    format: 'pdf',
    units,
    provenance: {
      file: { name: 'a.pdf', hash: 'ABCDEF01' },
      producer: { adapterId: 'pdf', adapterVersion: '1.0.0' },
    },
    ...fields,
  };
}

/** Segments over [start, end) pairs, each as long in the raw text as in the normalised one. */
const segments = (...ranges: [number, number][]): SourceUnit['offsetMap'] => ({
  identity: false,
  segments: ranges.map(([start, end]) => ({
    normalizedStart: start,
    normalizedEnd: end,
    rawStart: start,
    rawEnd: end,
  })),
});

describe('a source document', () => {
  it('passes when it is sound, even without units', () => {
    expect(runSourceDocumentConformance(source([]))).toMatchObject({ passed: true, issues: [] });
    // The segments stand out of order but cover 0 to 8 without a gap, which is enough: their order
    // in the list is not a fault.
    const mapped = unit({ offsetMap: segments([4, 8], [0, 4]) });
    expect(runSourceDocumentConformance(source([mapped])).issues).toEqual([]);
  });

  // The pattern begins with the path of the faulty field; the path is empty when the fault
  // concerns the document as a whole, as with null or a repeated id.
  it.each<[string, unknown, RegExp]>([
    ['is no record', null, /^: /],
    ['has a version of two parts', source([], { version: '1.0' }), /^version: /],
    ['has an unknown role', source([unit({ role: 'header' as never })]), /^units\.0\.role: /],
    ['has a unit without anchors', source([unit({ anchors: [] })]), /^units\.0\.anchors: /],
    ['has an offset map without segments', source([unit({ offsetMap: segments() })]), /segments: /],
    [
      'has a box that is not finite',
      source([unit({ anchors: [{ pageId: 1, rect: { x: Number.NaN, y: 0, width: 1, height: 1 } }] })]),
      /rect\.x: /,
    ],
    ['repeats a unit id', source([unit(), unit()]), /^: unitId 在文档内必须唯一（稳定寻址前提）$/],
  ])('stops at the schema when it %s', (_fault, document, message) => {
    const report = runSourceDocumentConformance(document);
    expect(report.passed).toBe(false);
    // A single check in the report shows that the later ones were not run on a document whose
    // shape can't be relied on.
    expect(report.checks).toEqual([{ id: 'schema', passed: false }]);
    expect(report.issues.some((issue) => message.test(issue.message))).toBe(true);
    expect(report.issues.every((issue) => issue.code.startsWith('schema.'))).toBe(true);
  });

  // The normalised text has eight characters. The gap leaves out 3 and 4, the overlap has 2 in
  // both segments, and the last map ends at 6. In the first case the raw text has a trailing space
  // that a map claiming identity can't explain.
  it.each<[string, Partial<SourceUnit>, string]>([
    ['identity-escape', { rawText: 'abcdefgh ' }, '隐性改写'],
    ['gap', { offsetMap: segments([5, 8], [0, 3]) }, '[3, 5)'],
    ['overlap', { offsetMap: segments([0, 3], [2, 8]) }, '交叠'],
    ['coverage', { offsetMap: segments([0, 6]) }, '覆盖至 6，但 normalizedText 长度为 8'],
  ])('fails for the offset map fault "%s"', (code, fields, message) => {
    const { passed, issues } = runSourceDocumentConformance(source([unit(fields)]));
    expect(passed).toBe(false);
    // The array must match in length too, so each fault brings exactly one issue and doesn't set
    // off its neighbours.
    expect(issues).toMatchObject([{ code: `offsetmap.${code}`, unitId: 'u1' }]);
    expect(issues[0].message).toContain(message);
  });

  it('needs a document part beside a text span, and only warns of anchors of another format', () => {
    const flowing = unit({ anchors: [{ textSpan: { start: 4, end: 4 } }] });
    const spans = runSourceDocumentConformance(source([flowing], { format: 'docx' }));
    expect(spans.issues.map((issue) => issue.code)).toEqual(Array(2).fill('anchor.text-span.valid'));

    // A page without a box suits the schema but not a PDF. The check counts as failed while the
    // document still passes, since its only issue is a warning.
    const unplaced = runSourceDocumentConformance(source([unit({ anchors: [{ pageId: 1 }] })]));
    expect(unplaced).toMatchObject({ passed: true, issues: [{ severity: 'warning' }] });
    expect(unplaced.checks).toContainEqual({ id: 'anchor-format-affinity', passed: false });
  });
});

describe('a canonical document', () => {
  // Units get their ids from their position, u0, u1 and so on, and cover the first six of the
  // eight global characters unless told otherwise.
  function canonical(...units: Partial<CanonicalUnit>[]): CanonicalDocument {
    return {
      version: '1.0.0',
      format: 'pdf',
      globalText: 'abcdefgh',
      units: units.map((fields, index) => ({
        unitId: `u${index}`,
        role: 'body',
        text: 'abcdef',
        offsetMap: { identity: true },
        globalStart: 0,
        globalEnd: 6,
        anchors: PLACED,
        ...fields,
      })),
      provenance: { ...source([]).provenance, normalization: { specVersion: '1.0.0' } },
    };
  }
  const failedChecks = (document: CanonicalDocument): string[] =>
    runCanonicalDocumentConformance(document)
      .checks.filter((check) => !check.passed)
      .map((check) => check.id);

  // Ends are exclusive, so a unit starting at 6 touches one that ends there, while a start of 5
  // overlaps it. That second unit still matches its slice "fgh", which keeps the hit rate whole.
  // Moved to 1 to 7, the slice is "bcdefg" instead of "abcdef", and only the hit rate fails.
  it.each<[string, Partial<CanonicalUnit>[], string[]]>([
    ['touch', [{}, { text: 'gh', globalStart: 6, globalEnd: 8 }], []],
    ['overlap', [{}, { text: 'fgh', globalStart: 5, globalEnd: 8 }], ['global-offset-monotone']],
    ['miss the text', [{ globalStart: 1, globalEnd: 7 }], ['anchor-hit-rate-100']],
    [
      'have crossing segments',
      [{ offsetMap: segments([0, 4], [2, 6]) }],
      ['global-offset-monotone', 'offsetmap-geometry'],
    ],
  ])('is judged by its units when they %s', (_case, units, failed) => {
    // Compares the whole list of failed checks in report order, so an extra failure is noticed as
    // well as a lacking one.
    expect(failedChecks(canonical(...units))).toEqual(failed);
  });

  it('needs the version of its normalisation', () => {
    const document = canonical({});
    // The provenance of a source document has no normalization part; put in place of the canonical
    // one, it takes away just that.
    const provenance = source([]).provenance;
    expect(runCanonicalDocumentConformance({ ...document, provenance }).passed).toBe(false);
  });
});
