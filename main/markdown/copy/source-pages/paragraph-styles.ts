// What the paragraph styles of a Word file say about headings and lists.
import { attribute, parseXml, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { childOf, nearest, settingOf } from './word-elements.ts';

export interface ListPlace {
  /** "0" takes a paragraph out of the list of its style. */
  numberingId: string;
  level: number;
}

interface ParagraphStyle {
  headingLevel?: number;
  isTitle?: boolean;
  list?: ListPlace;
}

/** Takes the id that a paragraph refers to, which the file may not define. */
export type ParagraphStyles = (id: string | undefined) => ParagraphStyle;

/** "Heading1", "heading 1" */
const HEADING = /^heading ?([1-6])$/i;
const MOST_ANCESTORS = 20;

/** The user's own styles are based on the built-in ones, and take over what they don't change. */
export function readParagraphStyles(stylesXml: string | undefined): ParagraphStyles {
  const elements = new Map<string, XmlElement>();
  for (const style of stylesXml ? nearest(parseXml(stylesXml).root, 'w:style') : []) {
    elements.set(attribute(style, 'styleId') ?? '', style);
  }
  const known = new Map<string, ParagraphStyle>();
  const read = (id: string, depth = 0): ParagraphStyle => {
    const element = elements.get(id);
    const base = settingOf(element, 'w:basedOn');
    const inherited = base !== undefined && depth < MOST_ANCESTORS ? read(base, depth + 1) : {};
    const list = listPlaceOf(childOf(element, 'w:pPr'));
    return { ...inherited, ...headingOf(id, settingOf(element, 'w:name')), ...(list && { list }) };
  };
  return (id = '') => {
    const style = known.get(id) ?? read(id);
    known.set(id, style);
    return style;
  };
}

/** In Chinese files the id is a bare number, but the name of a built-in style is English everywhere. */
function headingOf(id: string, name = id): ParagraphStyle {
  const level = HEADING.exec(id)?.[1] ?? HEADING.exec(name)?.[1];
  if (level) return { headingLevel: Number(level) };
  return /^title$/i.test(name) || /^title$/i.test(id) ? { isTitle: true } : {};
}

/** <w:numPr><w:ilvl w:val="1"/><w:numId w:val="3"/></w:numPr> */
export function listPlaceOf(paragraphProperties: XmlElement | undefined): ListPlace | undefined {
  const numbering = childOf(paragraphProperties, 'w:numPr');
  const numberingId = settingOf(numbering, 'w:numId');
  return numberingId === undefined
    ? undefined
    : { numberingId, level: Number(settingOf(numbering, 'w:ilvl')) || 0 };
}
