// Every later screen relies on offsets, so they are tested on random documents: each unit's text is the
// slice of the document that its offsets name, and each map leads back to the character it came from.
import { describe, expect, it } from 'vitest';
import type { DocxStructuredInput } from '#shared/docx/structured-input.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { OffsetMap, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { runCanonicalDocumentConformance } from './conformance.ts';
import { ASSEMBLY_POLICIES, type SourceDocument, UNIT_ROLES } from './contracts.ts';
import { OcrTextDocument } from './ocr-canonical-text.ts';
import { mergeCanonicalDocumentsByPage } from './sidecar/canonical-merge.ts';
import { CanonicalDocumentBuilder } from './sidecar/sidecar-builder.ts';
import { normalizeSourceDocument } from './source-assembly.ts';
import { composeOffsetMaps, normalizeText, offsetMapFromSegments } from './text-normalisation.ts';

const SEEDS = Array.from({ length: 60 }, (_, seed) => seed + 1);
const WHITE_SPACE = [' ', '  ', '\t', '\u3000', '\n', '\r\n', '\u200b', '\ufeff', ' \n '];
const CHARACTERS = ['a', 'B', '7', '，', '中', '文', '公', '司', '有', '限', '𠀀', '😀', '\u00a0', 'ﬁ', '（'];

class Random {
  private state: number;

  constructor(seed: number) {
    this.state = seed * 0x9e3779b1;
  }

  below(limit: number): number {
    this.state = (Math.imul(this.state ^ (this.state >>> 15), 0x2c1b3c6d) + 0x6d2b79f5) | 0;
    return ((this.state ^ (this.state >>> 13)) >>> 0) % limit;
  }

  pick<T>(values: readonly T[]): T {
    return values[this.below(values.length)];
  }

  text(maxPieces: number): string {
    const pieces = Array.from({ length: this.below(maxPieces + 1) }, () =>
      this.pick(this.below(3) === 0 ? WHITE_SPACE : CHARACTERS),
    );
    return pieces.join('');
  }
}

const isBlank = (character: string): boolean => /\s/.test(character);

/** Each character leads to its like in the raw text, white space to white space, always forwards. */
function expectMapLeadsBack(text: string, map: OffsetMap, raw: string): void {
  const whole = { normalizedStart: 0, normalizedEnd: text.length, rawStart: 0, rawEnd: text.length };
  let covered = 0;
  let rawCovered = 0;
  for (const { normalizedStart, normalizedEnd, rawStart, rawEnd } of map.identity ? [whole] : map.segments) {
    expect(normalizedStart).toBe(covered);
    expect(rawStart).toBeGreaterThanOrEqual(rawCovered);
    expect(rawEnd - rawStart).toBe(normalizedEnd - normalizedStart);
    for (let step = 0; step < normalizedEnd - normalizedStart; step++) {
      const [character, source] = [text[normalizedStart + step], raw[rawStart + step]];
      if (character !== source) expect(isBlank(character) && isBlank(source)).toBe(true);
    }
    covered = normalizedEnd;
    rawCovered = rawEnd;
  }
  expect(covered).toBe(text.length);
}

function expectUnitsInPlace(document: CanonicalDocumentSidecar): void {
  for (const unit of document.units) {
    expect(document.text.slice(unit.globalStart, unit.globalEnd)).toBe(unit.text);
    for (const anchor of unit.anchors) {
      expect([anchor.start, anchor.end]).toEqual([unit.globalStart, unit.globalEnd]);
    }
  }
  if (!document.offsetMap) return;
  expect(document.offsetMap).toHaveLength(document.normalizedText?.length ?? -1);
  for (const [index, offset] of document.offsetMap.entries()) {
    expect(document.text[offset]).toBe(document.normalizedText?.[index]);
  }
}

function randomSource(random: Random): SourceDocument {
  const units = Array.from({ length: 1 + random.below(12) }, (_, index) => {
    const rawText = random.text(12);
    // An adapter may have normalised the text once already.
    const own = random.below(2) === 0 ? normalizeText(rawText) : undefined;
    const rect = { x: random.below(500), y: random.below(60), width: 1 + random.below(80), height: 12 };
    return {
      unitId: `u${index}`,
      role: random.pick(UNIT_ROLES),
      rawText,
      normalizedText: own?.text ?? rawText,
      offsetMap: own ? offsetMapFromSegments(own.text, own.segments) : ({ identity: true } as const),
      anchors: [random.below(4) === 0 ? {} : { pageId: random.below(3), rect }],
    };
  });
  return {
    version: '1.0.0',
    format: 'pdf',
    units,
    provenance: {
      file: { name: 'a.pdf', hash: '0'.repeat(64) },
      producer: { adapterId: 'test', adapterVersion: '1' },
    },
  };
}

const rectOf = (random: Random) => ({
  x: random.below(300),
  y: random.below(300),
  width: 5 + random.below(90),
  height: 10,
});

function ocrItem(random: Random) {
  const { x, y, width, height } = rectOf(random);
  const bbox: [number, number][] = [
    [x, y],
    [x + width, y],
    [x + width, y + height],
    [x, y + height],
  ];
  return { text: random.text(10), confidence: 0.9, bbox };
}

describe('offsets of the canonical document', () => {
  it.each(ASSEMBLY_POLICIES)('hold in documents assembled with %s', (assemblyPolicy) => {
    for (const seed of SEEDS) {
      const source = randomSource(new Random(seed));
      const document = normalizeSourceDocument(source, { assemblyPolicy });
      expect(runCanonicalDocumentConformance(document).issues).toEqual([]);
      for (const unit of document.units) {
        const raw = source.units.find(({ unitId }) => unitId === unit.unitId)?.rawText ?? '';
        expect(document.globalText.slice(unit.globalStart, unit.globalEnd)).toBe(unit.text);
        expectMapLeadsBack(unit.text, unit.offsetMap, raw);
      }
    }
  });

  it('hold in the text of recognised pages, line by line', () => {
    for (const seed of SEEDS) {
      const random = new Random(seed);
      const results = Array.from({ length: 3 }, () => ({
        success: random.below(4) > 0,
        texts: Array.from({ length: random.below(6) }, () => ocrItem(random)),
      }));
      const document = OcrTextDocument.fromOCR(results, 'file');
      for (const page of document.pages) {
        for (const line of page.lines) {
          // White space at the very end of a page is dropped.
          expect(page.fullText.slice(...line.charOffsets)).toBe(
            line.text.slice(0, Math.max(0, page.fullText.length - line.charOffsets[0])),
          );
          expect(page.normalizedText.slice(...line.normalizedCharOffsets)).toBe(line.normalizedText);
          expect(line.offsetMap.map((offset) => line.text[offset]).join('')).toBe(line.normalizedText);
        }
      }
    }
  });

  it('hold in the documents of every pipeline and after their pages are merged', () => {
    for (const seed of SEEDS) {
      const random = new Random(seed);
      const texts = Array.from({ length: 1 + random.below(8) }, () => random.text(8) || '空');
      const sidecar = {
        schemaVersion: 'docx-structured-input-0.1',
        units: texts.map((text, index) => ({
          unitId: `body-${index}`,
          sourceRegion: 'body',
          kind: 'paragraph',
          text,
          anchorStatus: 'ok',
          anchor: {},
        })),
        unsupportedRegions: [],
      } as unknown as DocxStructuredInput;
      expectUnitsInPlace(CanonicalDocumentBuilder.fromDocxStructuredInput({ fileName: 'a.docx', sidecar }));

      const lines = texts.map((text) => ({ text, confidence: 0.8, bbox: rectOf(random) }));
      const scanned = CanonicalDocumentBuilder.fromPdfOcrPages({
        fileName: 'a.pdf',
        fileType: 'scanned_pdf',
        pages: [2, 3].map((pageNumber) => ({ pageNumber, pageWidth: 500, pageHeight: 500, lines })),
      });
      expectUnitsInPlace(scanned);

      const pageTexts = [1, 2].map((pageNumber) => ({
        pageNumber,
        text: texts.join('\n'),
        rawText: texts.join('\n'),
        textBlocks: texts.map((text): PdfTextBlock => ({ text, pageNumber, ...rectOf(random) })),
        pageWidth: 500,
        pageHeight: 500,
      }));
      const native = CanonicalDocumentBuilder.fromPdfTextExtraction({
        fileName: 'a.pdf',
        fullText: pageTexts.map((page) => page.text).join('\n'),
        pageTexts,
      });
      expectUnitsInPlace(native);
      const merged = mergeCanonicalDocumentsByPage(native, scanned);
      expect(merged?.pages?.map((page) => page.pageNumber)).toEqual([1, 2, 3]);
      expectUnitsInPlace(merged as CanonicalDocumentSidecar);
    }
  });

  it('hold when one map is followed through another whose segments change length', () => {
    const outer: OffsetMap = {
      identity: false,
      segments: [
        { normalizedStart: 0, normalizedEnd: 3, rawStart: 1, rawEnd: 4 },
        { normalizedStart: 3, normalizedEnd: 5, rawStart: 6, rawEnd: 8 },
      ],
    };
    const inner: OffsetMap = {
      identity: false,
      segments: [
        { normalizedStart: 2, normalizedEnd: 8, rawStart: 10, rawEnd: 13 },
        { normalizedStart: 0, normalizedEnd: 2, rawStart: 0, rawEnd: 2 },
      ],
    };
    expect(composeOffsetMaps(outer, inner)).toEqual({
      identity: false,
      segments: [
        { normalizedStart: 0, normalizedEnd: 1, rawStart: 1, rawEnd: 2 },
        { normalizedStart: 1, normalizedEnd: 3, rawStart: 10, rawEnd: 11 },
        { normalizedStart: 3, normalizedEnd: 5, rawStart: 12, rawEnd: 13 },
      ],
    });
  });
});
