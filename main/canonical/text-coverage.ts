// How much of an expected text a document holds, whatever its white space and dashes look like.

import { changeInPieces } from '#shared/in-pieces.ts';
import { clamp } from '#shared/numbers.ts';
import { withoutRadicals } from '#shared/pdf/radicals.ts';
import { UNSEEN } from '#shared/unseen.ts';

const MAX_PROBES = 32;
const PROBE_LENGTH = 64;
const DASHES = /[\u2010-\u2015\u2212\uFE58\uFE63\uFF0D]/g;
const BLANKS = new RegExp(`[\\s${UNSEEN}]+`, 'g');
const SEEN = new RegExp(`[^\\s${UNSEEN}]`);

function comparisonText(text: string): string {
  return changeInPieces(text, (piece) =>
    withoutRadicals(piece).normalize('NFKC').replace(DASHES, '-').replace(BLANKS, ''),
  );
}

export function textCoverage(documentText: string, unitTexts: string[], expectedText: string): number {
  // A text layer was reviewed as it stands.
  if (documentText === expectedText && unitTexts.length > 0 && SEEN.test(expectedText)) return 1;
  const expected = comparisonText(expectedText);
  const units = unitTexts.map(comparisonText).filter((text) => text !== '');
  if (expected === '') return units.length > 0 ? 0 : 1;
  if (unitTexts.length === 0) return 0;
  const probed = probeScore(comparisonText(documentText), expected);
  return probed === 1 ? 1 : Math.max(probed, orderScore(units, expected));
}

/** Looks for samples of the expected text in the document. */
function probeScore(document: string, expected: string): number {
  if (document === '') return 0;
  const length = Math.min(PROBE_LENGTH, expected.length);
  const count = clamp(Math.ceil(expected.length / length), 1, MAX_PROBES);
  let found = 0;
  for (let probe = 0; probe < count; probe++) {
    const start = count === 1 ? 0 : Math.floor(((expected.length - length) * probe) / (count - 1));
    if (document.includes(expected.slice(start, start + length))) found++;
  }
  return Math.min(1, document.length / expected.length) * (found / count);
}

/** Looks for the units in the expected text, one after another. */
function orderScore(units: string[], expected: string): number {
  const mayContain = phraseFilter(expected);
  let cursor = 0;
  let covered = 0;
  for (const unit of units) {
    const start = mayContain(unit) ? expected.indexOf(unit, cursor) : -1;
    if (start < 0) continue;
    covered += unit.length;
    cursor = start + unit.length;
  }
  return Math.min(1, covered / expected.length);
}

const PHRASE_LENGTH = 4;
const FILTER_BITS = 22;

/**
 * Tells at once that most missing texts are missing: each has a phrase that the whole text lacks. Without
 * it every line that was read differently would cost a search through the rest of the document.
 */
export function phraseFilter(text: string): (part: string) => boolean {
  const seen = new Uint8Array(1 << (FILTER_BITS - 3));
  const slot = (source: string, start: number): number => {
    let hash = 0;
    for (let index = start; index < start + PHRASE_LENGTH; index++) {
      hash = Math.imul(hash ^ source.charCodeAt(index), 0x9e3779b1);
    }
    return hash >>> (32 - FILTER_BITS);
  };
  for (let start = 0; start + PHRASE_LENGTH <= text.length; start++) {
    const bit = slot(text, start);
    seen[bit >> 3] |= 1 << (bit & 7);
  }
  return (part) => {
    for (let start = 0; start + PHRASE_LENGTH <= part.length; start++) {
      const bit = slot(part, start);
      if ((seen[bit >> 3] & (1 << (bit & 7))) === 0) return false;
    }
    return true;
  };
}
