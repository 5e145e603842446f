import { decodeXml } from '#main/base/xml/xml-reader.ts';
import { type MemoryZip, openZip } from '#main/base/zip/memory-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { readPartRoles } from '#main/office/reading/part-roles.ts';
import { doAtOnce, type LongWork } from '#shared/long-work.ts';

// A tag ends before the next "<": so a text full of them is still read in one go, whoever wrote it.
/** "<w:tab/>" and "<w:tab w:val=…/>", but not "<w:tabs>". */
const TAB = /<w:tab(?:\s[^<>]*)?\/?>/g;
const TAG = /<[^<>]*>/g;
/** Far more text than a document has, and less than would keep the application busy. */
const MAX_TEXT_BYTES = 128 * 1024 ** 2;
/** The lists that say what each part is for are read in one go. */
const MAX_LIST_BYTES = 1024 ** 2;
/** Of a part, before others can have their turn. */
const STRETCH_LENGTH = 1024 ** 2;

/** The text of a Word file, headers and notes included, in the order of the archive. Only for finding words in it. */
export function extractDocxText(bytes: Uint8Array): string {
  return doAtOnce(readDocxText(bytes));
}

/** For a file from outside, which can hold text enough for seconds. */
export function* readDocxText(bytes: Uint8Array): LongWork<string> {
  const zip = openZip(bytes);
  const parts = textPartsOf(zip);
  if (parts.reduce((total, { size }) => total + size, 0) > MAX_TEXT_BYTES)
    throw new ZipError('ZIP_TOO_LARGE');
  const texts: string[] = [];
  for (const entry of parts) {
    let text = '';
    for (const stretch of stretchesOf(decodeXml(zip.read(entry)))) {
      text += textOfXml(stretch);
      yield;
    }
    texts.push(text);
  }
  return texts.join('\n');
}

function textPartsOf(zip: MemoryZip): ZipEntry[] {
  const roles = readPartRoles({
    names: [...zip.entries.keys()],
    readXml(name) {
      const entry = zip.entries.get(name);
      return entry && entry.size <= MAX_LIST_BYTES ? decodeXml(zip.read(entry)) : undefined;
    },
  });
  // Charts and diagrams hold numbers and formulas between their words.
  return [...zip.entries.values()].filter(({ name }) => (roles.get(name) ?? 'drawing') !== 'drawing');
}

/** Each but the first begins with a tag, so that none is cut. */
function* stretchesOf(xml: string): Generator<string> {
  for (let start = 0; start < xml.length; ) {
    const next = xml.indexOf('<', start + STRETCH_LENGTH);
    const end = next < 0 ? xml.length : next;
    yield xml.slice(start, end);
    start = end;
  }
}

function textOfXml(xml: string): string {
  return xml
    .replace(TAB, '\t')
    .replaceAll('</w:p>', '\n')
    .replace(TAG, '')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&quot;', '"')
    .replaceAll('&apos;', "'")
    .replaceAll('&amp;', '&');
}
