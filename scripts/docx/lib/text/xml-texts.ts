// Replaces texts wherever the XML of a package holds something that people read: in paragraphs, labels, attributes and
// link targets, whatever the part is for. What steers the layout stays as it is.

import { localName } from '#main/base/xml/xml-reader.ts';
import { attribute, attributeName, replaceElement, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { findHits, type HitFilter, type LiteralLookup, replaceHits } from '../literals/literal-lookup.ts';
import { type PackagePart, treeOf } from '../package/package-parts.ts';
import { decodeTarget, readRelationships } from '../package/relationships.ts';
import { keepSpaces } from './story-text.ts';
import { replaceInTextNodes } from './text-nodes.ts';

/** Elements whose text belongs together, however many pieces it is in. */
const PARAGRAPHS = new Set(['w:p', 'a:p', 's:si', 's:is', 's:text', 'text']);

/** Text that the passes over the stories have dealt with. */
const STORY_TEXT = new Set(['w:t', 'm:t']);

/** Elements that hold text for people. */
const TEXTS = new Set([
  ...['w:t', 'w:delText', 'm:t', 'a:t', 's:t', 's:author', 'c:v', 's:v', 'text'],
  ...['s:oddHeader', 's:oddFooter', 's:evenHeader', 's:evenFooter', 's:firstHeader', 's:firstFooter'],
  // Document properties.
  ...[
    'title',
    'subject',
    'creator',
    'keywords',
    'description',
    'lastModifiedBy',
    'category',
    'contentStatus',
  ],
  ...['identifier', 'Manager', 'Company', 'Template', 'HyperlinkBase', 'lpstr', 'lpwstr', 'bstr'],
  // The labels of the newer kinds of chart.
  ...['pt', 'v'],
  // Vector pictures.
  ...['tspan', 'desc'],
]);

/** Elements with names and formulas: what is written there has to be fit for a name. */
const FORMULAS = new Set(['w:instrText', 'w:delInstrText', 'c:f', 's:f', 's:definedName']);

/** Attributes that hold text for people, on whatever element. */
const TEXT_ATTRIBUTES = new Set([
  ...['descr', 'title', 'alt', 'tooltip', 'string'],
  ...['author', 'initials', 'userId', 'email', 'displayName'],
]);

/** Further ones that do so on some elements; "name" stands for a name that other places refer to. */
const ATTRIBUTES_OF = new Map<string, Record<string, 'text' | 'name'>>([
  ['docPr', { name: 'text' }],
  ['cNvPr', { name: 'text' }],
  ['property', { name: 'text' }],
  ['ocxPr', { value: 'text' }],
  ['s:sheet', { name: 'name' }],
  ['s:definedName', { name: 'name' }],
  ['s:tableColumn', { name: 'text' }],
  ['s:s', { v: 'text' }],
  ['w:bookmarkStart', { name: 'name' }],
  ['w:hyperlink', { anchor: 'name' }],
  ['w:fldSimple', { instr: 'name' }],
  ['w:name', { val: 'name' }],
  ['w:docVar', { name: 'text', val: 'text' }],
  ...[
    ...['alias', 'tag', 'tblCaption', 'tblDescription', 'helpText', 'statusText', 'default', 'listEntry'],
    ...['lvlText', 'query', 'connectString', 'mailSubject'],
  ].map((tag): [string, { val: 'text' }] => [`w:${tag}`, { val: 'text' }]),
]);

/** Elements that name a font: what is installed on every machine is no secret, and the page would look different. */
const FONTS = new Set([
  'w:rFonts',
  'w:font',
  'w:altName',
  'a:latin',
  'a:ea',
  'a:cs',
  'a:sym',
  'a:font',
  'a:buFont',
]);

/** The name of a kind of data. A document about such files may quote it. */
const FIXED_ATTRIBUTE = /^(?:xmlns|.*\buri$)/;

/** Numbers and words in ASCII up to this length come up by chance in measures and ids. */
const LONGEST_CHANCE = 10;

/** Names that Word makes up for headings and references; digits in them mean nothing. */
const AUTOMATIC_NAME = /_(?:Toc|Ref|Hlk|Hlt)\d{0,20}$/;

/** Fit for places that allow no punctuation. */
export function asName(replacement: string): string {
  return replacement.replace(/[^\p{L}\p{N}_]/gu, '_');
}

/** Says of an element's own text, or of one of its attributes, whether it stays as it is. */
export type PlaceFilter = (element: XmlElement, attribute?: string) => boolean;

/** Answers the number of replacements. The plain text of a story is left to the passes over the stories. */
export function replaceInXmlPart(
  part: PackagePart,
  lookup: LiteralLookup,
  isStory: boolean,
  isSpared: PlaceFilter = () => false,
): number {
  const isFreeData = /^customxml\/(?!itemprops)/i.test(part.name);
  const cleaner = new XmlCleaner(lookup, isStory, isFreeData, isSpared);
  cleaner.clean(treeOf(part).root);
  if (cleaner.count > 0) part.isTreeChanged = true;
  return cleaner.count;
}

/** Link targets, and the paths of templates and linked files, which often hold a user's name. */
export function replaceInTargets(part: PackagePart, lookup: LiteralLookup): number {
  let count = 0;
  for (const { element, target, isExternal } of readRelationships(part)) {
    if (!isExternal) continue;
    const readable = decodeTarget(target);
    const hits = findHits(lookup, readable);
    if (hits.length === 0) continue;
    element.attributes[attributeName(element, 'Target')!] = encodeURI(replaceHits(lookup, readable, hits));
    part.isTreeChanged = true;
    count += hits.length;
  }
  return count;
}

/** The texts of one paragraph, apart by kind: a field code is no part of the sentence around it. */
type TextGroup = Record<'text' | 'formula', XmlElement[]>;

class XmlCleaner {
  /** The replacements so far. */
  count = 0;
  readonly #lookup: LiteralLookup;
  readonly #isStory: boolean;
  /** In data of an unknown kind every text and every attribute may be meant for people. */
  readonly #isFreeData: boolean;
  readonly #isSpared: PlaceFilter;

  constructor(lookup: LiteralLookup, isStory: boolean, isFreeData: boolean, isSpared: PlaceFilter) {
    this.#lookup = lookup;
    this.#isStory = isStory;
    this.#isFreeData = isFreeData;
    this.#isSpared = isSpared;
  }

  clean(element: XmlElement, around?: TextGroup): void {
    const group: TextGroup | undefined = PARAGRAPHS.has(element.tag) ? { text: [], formula: [] } : around;
    this.#cleanAttributes(element);
    const isSpared = this.#isSpared(element);
    const kind = isSpared ? null : this.#kindOf(element);
    if (!kind && !isSpared) this.#cleanUnknownText(element);
    if (kind && element.children.some((child) => typeof child !== 'string')) this.#cleanMixedText(element);
    else if (kind && !group) this.#replace([element], kind);
    else if (kind) group?.[kind].push(element);
    for (const child of [...element.children]) if (typeof child !== 'string') this.clean(child, group);
    if (!group || group === around) return;
    this.#replace(group.text, 'text');
    this.#replace(group.formula, 'formula');
  }

  #kindOf({ tag, children }: XmlElement): 'text' | 'formula' | null {
    if (children.length === 0 || (this.#isStory && STORY_TEXT.has(tag))) return null;
    if (FORMULAS.has(tag)) return 'formula';
    return TEXTS.has(tag) || this.#isFreeData ? 'text' : null;
  }

  /** Text between elements; in most files it is nothing but indentation. */
  #cleanMixedText(element: XmlElement, accepts?: HitFilter): void {
    element.children.forEach((child, index) => {
      const hits = typeof child === 'string' ? findHits(this.#lookup, child, accepts) : [];
      if (hits.length === 0) return;
      element.children[index] = replaceHits(this.#lookup, String(child), hits);
      this.count += hits.length;
    });
  }

  /** An element that isn't known here may hold text for people, or a measure. */
  #cleanUnknownText(element: XmlElement): void {
    if (this.#isStory && STORY_TEXT.has(element.tag)) return;
    this.#cleanMixedText(element, isNoChance);
  }

  #replace(nodes: readonly XmlElement[], kind: 'text' | 'formula'): void {
    if (nodes.length === 1 && this.#replaceNumber(nodes[0])) return;
    const hits =
      kind === 'text'
        ? replaceInTextNodes(nodes, this.#lookup)
        : replaceInTextNodes(nodes, this.#lookup, {
            accepts: outsideNames(joinedTextOf(nodes)),
            adapt: asName,
          });
    if (hits.length === 0) return;
    this.count += hits.length;
    for (const node of nodes) if (/^[wms]:/.test(node.tag)) keepSpaces(node);
  }

  /** Numbers of charts and sheets: only a whole one can be a finding, and its place holds nothing but numbers. */
  #replaceNumber(node: XmlElement): boolean {
    const isChartNumber = node.tag === 'c:v' && /^c:num/.test(node.parent?.parent?.tag ?? '');
    const isCellNumber = node.tag === 's:v' && !/^(?:str|d|e)$/.test(attribute(node.parent!, 't') ?? 'n');
    if (!isChartNumber && !isCellNumber) return false;
    // A cell of the type "s" holds the number of a text that stands elsewhere.
    if (isCellNumber && attribute(node.parent!, 't') === 's') return true;
    const number = joinedTextOf([node]);
    const [hit] = findHits(this.#lookup, number);
    if (hit?.start !== 0 || hit.end !== number.length) return true;
    if (isChartNumber) replaceElement(node.parent!);
    else {
      node.children = [replaceHits(this.#lookup, number, [hit])];
      node.parent!.attributes.t = 'str';
    }
    this.count += 1;
    return true;
  }

  #cleanAttributes(element: XmlElement): void {
    const special = ATTRIBUTES_OF.get(element.tag);
    for (const name in element.attributes) {
      if (this.#isSpared(element, name)) continue;
      const local = localName(name);
      if (special?.[local] === 'name') this.#cleanAttribute(element, name, asName);
      else if (special?.[local] || TEXT_ATTRIBUTES.has(local)) this.#cleanAttribute(element, name);
      else if (FIXED_ATTRIBUTE.test(name) || FONTS.has(element.tag)) continue;
      else if (this.#isFreeData) this.#cleanAttribute(element, name);
      // Other attributes steer the layout. A person's text in one, such as the name of a style, has to fit there.
      else if (isText(element.attributes[name])) this.#cleanAttribute(element, name, asName);
      else if (element.attributes[name].length > LONGEST_CHANCE)
        this.#cleanAttribute(element, name, asName, isNoChance);
    }
  }

  #cleanAttribute(
    element: XmlElement,
    name: string,
    adapt = (text: string): string => text,
    accepts = adapt === asName ? outsideNames(element.attributes[name]) : undefined,
  ): void {
    const value = element.attributes[name];
    const hits = findHits(this.#lookup, value, accepts);
    if (hits.length === 0) return;
    element.attributes[name] = replaceHits(this.#lookup, value, hits, adapt);
    this.count += hits.length;
    // They would still tell who wrote a comment.
    const initials = localName(name) === 'author' && attributeName(element, 'initials');
    if (initials) element.attributes[initials] = '';
  }
}

function isText(value: string): boolean {
  return /[^\0-\x7f]/.test(value);
}

const isNoChance: HitFilter = ({ normalized }) => isText(normalized) || normalized.length > LONGEST_CHANCE;

function outsideNames(text: string): HitFilter {
  return (_, start) => !AUTOMATIC_NAME.test(text.slice(Math.max(0, start - 30), start));
}

function joinedTextOf(nodes: readonly XmlElement[]): string {
  return nodes.map((node) => node.children.join('')).join('');
}
