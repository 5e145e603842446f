import { decodeXML } from 'entities/decode';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { elementPattern } from './element-stream.ts';
import { textElement } from './xml-escape.ts';

const PHONETICS = elementPattern('rPh');
const TEXTS = elementPattern('t');

/** How a cell is pronounced is on no sheet, unless a setting asks for it, and in no review. */
export const withoutPhonetics = (xml: string): string =>
  xml.includes('rPh') ? xml.replace(PHONETICS, '') : xml;

/**
 * A replacement takes the format of the run in which its span begins; the rest of the span leaves the later runs.
 * Phonetic runs spell the text out, so only a restore keeps them.
 */
export function replaceRichRuns(xml: string, spans: readonly TableEntity[], keepPhonetics: boolean): string {
  const sorted = [...spans].sort((a, b) => a.start - b.start);
  const phonetics = keepPhonetics ? (xml.match(PHONETICS) ?? []).join('') : '';
  let offset = 0;
  const runs = xml.replace(PHONETICS, '').replace(TEXTS, (_whole, _prefix, _attributes, content = '') => {
    const text = decodeXML(content);
    let out = '';
    let done = 0;
    for (const { start, end, replacement } of sorted) {
      if (end <= offset || start >= offset + text.length) continue;
      if (start >= offset) out += text.slice(done, start - offset) + replacement;
      done = end - offset;
    }
    offset += text.length;
    return textElement(out + text.slice(done));
  });
  // Before the phonetic properties, which come last.
  return runs.replace(/<phoneticPr|$/, (next) => phonetics + next);
}
