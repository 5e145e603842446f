// The parts of a DOCX package as text. They are searched, not parsed, so that a damaged part spoils nothing else and
// what isn't rewritten stays as it was.
import { decodeXml } from '#main/base/xml/xml-reader.ts';
import { packZip } from '#main/base/zip/zip-writer.ts';
import { openOfficeArchive } from '../reading/docx-package.ts';

export const MAIN_PART = 'word/document.xml';
const STORY_PART = /^word\/(?:document|header\d+|footer\d+|footnotes|endnotes|comments)\.xml$/i;
/** The rest of a tag after its name, as a piece of a pattern. A quoted value may hold ">". */
export const TAG_REST = `(?=[\\s/>])(?:[^<>"']|"[^"<]*"|'[^'<]*')*>`;
/** "&amp;", "&#x4e2d;", "&#20013;" */
const REFERENCE = /&(?:(lt|gt|quot|apos|amp)|#x([0-9a-fA-F]+)|#(\d+));/g;
const ENTITIES: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' };
/** <?xml version="1.0" encoding="UTF-16"?> */
const DECLARED_ENCODING = /^(<\?xml[^>]*encoding=["'])[\w-]+/;
/** Of every part, so that a file that is converted again gives the same package. */
const NO_TIME = new Date(1980, 0, 1);

export interface DocxParts {
  /** The names of the parts that hold text: body, headers, footers, notes and comments. */
  stories: string[];
  /** Empty for a part that isn't there. */
  text(name: string): string;
  /** The package with these parts in place of its own. */
  repack(changed: ReadonlyMap<string, string>): Promise<Buffer>;
}

export function openDocxParts(docx: Uint8Array): DocxParts {
  const { entries, read } = openOfficeArchive(docx);
  return {
    stories: [...entries.keys()].filter((name) => STORY_PART.test(name)),
    text(name) {
      const entry = entries.get(name);
      return entry ? decodeXml(read(entry)) : '';
    },
    repack: (changed) =>
      packZip(
        [...entries].map(([name, entry]) => ({
          name,
          data: changed.get(name)?.replace(DECLARED_ENCODING, '$1UTF-8') ?? read(entry),
          isCompressed: entry.isCompressed,
          modified: NO_TIME,
        })),
      ),
  };
}

export function isDocxPackage(bytes: Uint8Array): boolean {
  if (bytes[0] !== 0x50 || bytes[1] !== 0x4b) return false;
  try {
    const { entries } = openOfficeArchive(bytes);
    return entries.has('[Content_Types].xml') && entries.has(MAIN_PART);
  } catch {
    return false;
  }
}

export function relationshipsOf(parts: DocxParts, name: string): string[] {
  return openingTags(parts.text(name.replace(/[^/]+$/, '_rels/$&.rels')), 'Relationship');
}

export function openingTags(xml: string, name: string): string[] {
  return xml.match(new RegExp(`<${name}${TAG_REST}`, 'gi')) ?? [];
}

const attributePatterns = new Map<string, RegExp>();

export function attributeOf(tag: string, name: string): string | undefined {
  let pattern = attributePatterns.get(name);
  if (!pattern) {
    pattern = new RegExp(`\\s${name}=(?:"([^"]*)"|'([^']*)')`, 'i');
    attributePatterns.set(name, pattern);
  }
  const found = pattern.exec(tag);
  return found ? decodeReferences(found[1] ?? found[2]) : undefined;
}

export function decodeReferences(text: string): string {
  return text.replace(REFERENCE, (whole, entity?: string, hex?: string, decimal?: string) => {
    if (entity) return ENTITIES[entity];
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}

/** Replaces every outermost element of a name, with all that it holds. One that is never closed stays. */
export function replaceElements(xml: string, name: string, replace: (element: string) => string): string {
  const pieces: string[] = [];
  let done = 0;
  let start = 0;
  let depth = 0;
  for (const { 0: tag, index } of xml.matchAll(new RegExp(`</?${name}${TAG_REST}`, 'g'))) {
    if (tag.endsWith('/>')) continue;
    if (tag[1] !== '/') {
      if (depth++ === 0) start = index;
    } else if (depth > 0 && --depth === 0) {
      const end = index + tag.length;
      pieces.push(xml.slice(done, start), replace(xml.slice(start, end)));
      done = end;
    }
  }
  return pieces.join('') + xml.slice(done);
}
