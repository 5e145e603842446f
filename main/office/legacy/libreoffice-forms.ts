// LibreOffice keeps a document in a model of its own, so that more of it comes back in another form than from Word.
// What it would change of the text is fixed before it gets the file; what it changes of the form isn't compared.
import {
  attributeOf,
  type DocxParts,
  MAIN_PART,
  openDocxParts,
  openingTags,
  relationshipsOf,
  replaceElements,
  TAG_REST,
} from './docx-parts.ts';
import { type DocxRoundTripSnapshot, fieldAwareDocxText, snapshotOf } from './round-trip.ts';

/** Fields that it fills anew from the file's name and properties, or from other places of the text. */
const REFILLED_FIELD =
  /^\s*(?:FILENAME|TEMPLATE|TITLE|SUBJECT|KEYWORDS|COMMENTS|AUTHOR|LASTSAVEDBY|DOCPROPERTY|DOCVARIABLE|INFO|USERNAME|USERINITIALS|USERADDRESS|CREATEDATE|SAVEDATE|PRINTDATE|EDITTIME|REVNUM|NUMWORDS|NUMCHARS|MERGEFIELD|REF|PAGEREF|NOTEREF|STYLEREF|SEQ|INCLUDETEXT|LINK|DDE|DDEAUTO)\b/i;
/** Soft and non-breaking hyphens, which come back as elements that hold no text. */
const SPECIAL_HYPHEN = /[\u00ad\u2010]/g;
const FIELD_MARK = new RegExp(
  `</?w:fldSimple${TAG_REST}|<w:fldChar${TAG_REST}(?:</w:fldChar>)?|<w:instrText${TAG_REST}([^<]*)</w:instrText>`,
  'g',
);
/** <w:titlePg/>, but not <w:titlePg w:val="false"/> */
const OFF = ['0', 'false', 'off'];

/** The document with the fields that would be filled anew as plain text: what was reviewed is what goes out. */
export async function withFixedFields(docx: Uint8Array): Promise<Uint8Array> {
  const parts = openDocxParts(docx);
  const changed = new Map<string, string>();
  for (const name of parts.stories) {
    const xml = parts.text(name);
    const fixed = fixFields(xml);
    if (fixed !== xml) changed.set(name, fixed);
  }
  return changed.size > 0 ? parts.repack(changed) : docx;
}

function fixFields(xml: string): string {
  const open: { instruction: string; marks: number[]; isNested: boolean; isInResult: boolean }[] = [];
  const dropped = new Set<number>();
  for (const { 0: mark, 1: instruction, index } of xml.matchAll(FIELD_MARK)) {
    const type = attributeOf(mark, 'w:fldCharType');
    const isSimple = mark.startsWith('<w:fldSimple');
    if (type === 'begin' || isSimple) {
      // A field within an instruction is one with it, and neither can become text alone.
      const outer = open.at(-1);
      const isNested = outer !== undefined && !outer.isInResult;
      if (isNested) outer.isNested = true;
      open.push({
        instruction: attributeOf(mark, 'w:instr') ?? '',
        marks: [],
        isNested,
        isInResult: isSimple,
      });
    }
    const field = open.at(-1);
    if (!field) continue;
    field.marks.push(index);
    field.instruction += instruction ?? '';
    if (type === 'separate') field.isInResult = true;
    if (type === 'end' || mark.startsWith('</') || (isSimple && mark.endsWith('/>'))) {
      open.pop();
      if (!field.isNested && REFILLED_FIELD.test(field.instruction))
        for (const at of field.marks) dropped.add(at);
    }
  }
  return xml.replace(FIELD_MARK, (mark, _instruction, index: number) => (dropped.has(index) ? '' : mark));
}

/** Every visible character and structure counts here too, but once, and a text box wherever it is anchored. */
export function libreOfficeSnapshot(docx: Uint8Array): DocxRoundTripSnapshot {
  const parts = openDocxParts(docx);
  const shown = shownHeadersAndFooters(parts);
  const stories = new Map<string, string>();
  const seen = new Set<string>();
  for (const name of parts.stories) {
    const kind = /header|footer/i.exec(name)?.[0];
    if (kind && !shown.has(name)) continue;
    const xml = withoutCopies(parts.text(name));
    if (kind) {
      // It repeats a header for every section and kind of page, or joins those that are alike.
      const content = kind + JSON.stringify(snapshotOf(new Map([[MAIN_PART, xml]]), textWithBoxesLast));
      if (seen.has(content)) continue;
      seen.add(content);
    }
    stories.set(name, xml);
  }
  return snapshotOf(stories, textWithBoxesLast);
}

/** Without the older copy of each shape, and without the empty text box that a shape gains or loses. */
function withoutCopies(xml: string): string {
  const once = replaceElements(xml, 'mc:Fallback', () => '');
  return replaceElements(once, 'w:txbxContent', (box) =>
    fieldAwareDocxText(box) || /<(?:a:blip|v:imagedata|w:tbl|w:fldChar)\b/.test(box) ? box : '',
  );
}

function textWithBoxesLast(xml: string): string {
  const boxes: string[] = [];
  const rest = replaceElements(xml, 'w:txbxContent', (box) => {
    boxes.push(fieldAwareDocxText(box));
    return '';
  });
  return (fieldAwareDocxText(rest) + boxes.sort().join('')).replace(SPECIAL_HYPHEN, '');
}

/** Those of first and even pages are kept only while they are switched on. */
function shownHeadersAndFooters(parts: DocxParts): Set<string> {
  const isOn = (xml: string, name: string) =>
    openingTags(xml, name).some((tag) => !OFF.includes(attributeOf(tag, 'w:val') ?? ''));
  const targets = new Map(
    relationshipsOf(parts, MAIN_PART).map((tag) => [attributeOf(tag, 'Id'), attributeOf(tag, 'Target')]),
  );
  const hasEvenPages = isOn(parts.text('word/settings.xml'), 'w:evenAndOddHeaders');
  const shown = new Set<string>();
  // A section without a reference of its own goes on with that of the section before.
  const current = new Map<string, { type?: string; target?: string }>();
  replaceElements(parts.text(MAIN_PART), 'w:sectPr', (section) => {
    for (const name of ['w:headerReference', 'w:footerReference']) {
      for (const tag of openingTags(section, name)) {
        const type = attributeOf(tag, 'w:type');
        current.set(name + type, { type, target: targets.get(attributeOf(tag, 'r:id')) });
      }
    }
    for (const { type, target } of current.values()) {
      const isShown = type === 'first' ? isOn(section, 'w:titlePg') : type !== 'even' || hasEvenPages;
      if (isShown && target) shown.add(`word/${target.split('/').at(-1)}`);
    }
    return '';
  });
  return shown;
}
