// A name that was masked on the page still stands in places that no page shows: the document's properties, the
// description of a picture, the target of a link, the data behind a chart. Nobody reviews those places, so every
// entity counts there, wherever it was found.

import { localName } from '#main/base/xml/xml-reader.ts';
import { attribute, attributeName, replaceElement, type XmlElement } from '#main/base/xml/xml-tree.ts';
import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { LiteralEraser } from '../literals/literal-eraser.ts';
import {
  createLookup,
  findHits,
  type HitFilter,
  type LiteralLookup,
  replaceHits,
} from '../literals/literal-lookup.ts';
import { searchText } from '../literals/masking-entities.ts';
import { MaskingError } from '../masking-error.ts';
import { cleanEmbeddedFile, isFontOrMedia, isPicture } from '../package/embedded-files.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { commentParts, storyParts } from '../package/package-preparation.ts';
import { renameTellingParts } from '../package/part-names.ts';
import {
  decodeTarget,
  isRelationshipPart,
  readRelationships,
  removePart,
  removeRelationships,
  targetPartName,
} from '../package/relationships.ts';
import { BLANK_PICTURE } from '../pictures/embedded-images.ts';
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

/** Names that Word makes up for headings and references; digits in them mean nothing. */
const AUTOMATIC_NAME = /_(?:Toc|Ref|Hlk|Hlt)\d{0,20}$/;

function asName(replacement: string): string {
  return replacement.replace(/[^\p{L}\p{N}_]/gu, '_');
}

/** The entities in the forms in which the different kinds of parts are searched. */
interface Search {
  lookup: LiteralLookup;
  /** Made for the first file that needs it. */
  eraser: () => LiteralEraser;
  /** Files that could not be searched and lost their content for it. */
  emptied: Set<PackagePart>;
}

/** Answers how many embedded files had to be emptied. */
export async function redactHiddenText(
  parts: PackageParts,
  entities: readonly DocxMaskEntity[],
): Promise<number> {
  // A single character would hit something in every other word.
  const texts = entities.filter((entity) => [...searchText(entity)].length >= 2);
  if (texts.length === 0) return 0;
  let eraser: LiteralEraser | undefined;
  const search: Search = {
    lookup: createLookup(texts),
    eraser: () => (eraser ??= new LiteralEraser(texts.map(searchText))),
    emptied: new Set(),
  };
  const stories = new Set([...storyParts(parts), ...commentParts(parts)]);
  await cleanPackage(parts, search, 0, stories);
  renameTellingParts(parts, search.lookup);
  return search.emptied.size;
}

/** A workbook in a document in a document is the end of it; more is a trap. */
const MAX_NESTING = 3;

/**
 * Cleans every part; of the stories of the document itself only what their own passes don't reach. Answers
 * whether anything was changed.
 */
async function cleanPackage(
  parts: PackageParts,
  search: Search,
  depth: number,
  stories: ReadonlySet<PackagePart> = new Set(),
): Promise<boolean> {
  if (depth > MAX_NESTING) throw new MaskingError('INVALID_PACKAGE', '嵌入文件层数过多');
  let isChanged = removeThumbnail(parts);
  for (const part of parts.values()) {
    const name = part.name.toLowerCase();
    if (name === '[content_types].xml' || name.endsWith('/')) continue;
    if (isRelationshipPart(name)) {
      if (cleanTargets(part, search.lookup)) isChanged = true;
    } else if (/\.(?:xml|vml|svg)$/.test(name)) {
      if (cleanXmlPart(part, search, stories.has(part))) isChanged = true;
    } else if (isPicture(name)) {
      // The pictures of the document had their own pass; those of embedded files nobody has looked at.
      if (depth === 0) continue;
      part.data = BLANK_PICTURE;
      search.emptied.add(part);
      isChanged = true;
    } else if (!isFontOrMedia(name)) {
      const cleaned = await cleanEmbeddedFile(
        part.name,
        part.data,
        search.eraser(),
        (inner) => cleanPackage(inner, search, depth + 1),
        () => search.emptied.add(part),
      );
      if (cleaned !== part.data) isChanged = true;
      part.data = cleaned;
    }
  }
  return isChanged;
}

/** The small picture of the first page was taken before anything was masked. */
function removeThumbnail(parts: PackageParts): boolean {
  const holder = parts.get('_rels/.rels');
  const relationships = readRelationships(holder).filter(({ type }) => type === 'thumbnail');
  if (holder) removeRelationships(holder, relationships);
  const names = [
    ...relationships.map(({ target }) => targetPartName(parts, '_rels/.rels', target)),
    ...[...parts.keys()].filter((name) => /^docprops\/thumbnail\./i.test(name)),
  ];
  for (const name of names) removePart(parts, name);
  return names.length > 0;
}

/** Link targets, and the paths of templates and linked files, which often hold a user's name. */
function cleanTargets(part: PackagePart, lookup: LiteralLookup): boolean {
  let isChanged = false;
  for (const { element, target, isExternal } of readRelationships(part)) {
    if (!isExternal) continue;
    const readable = decodeTarget(target);
    const hits = findHits(lookup, readable);
    if (hits.length === 0) continue;
    element.attributes[attributeName(element, 'Target')!] = encodeURI(replaceHits(lookup, readable, hits));
    part.isTreeChanged = true;
    isChanged = true;
  }
  return isChanged;
}

function cleanXmlPart(part: PackagePart, { lookup, eraser }: Search, isStory: boolean): boolean {
  const cleaner = new XmlCleaner(lookup, isStory, /^customxml\/(?!itemprops)/i.test(part.name));
  try {
    cleaner.clean(treeOf(part).root);
  } catch (error) {
    // Pictures and foreign data may be XML of a kind that isn't read here.
    if (!(error instanceof MaskingError)) throw error;
    const copy = Buffer.from(part.data);
    if (!eraser().erase(copy)) return false;
    part.data = copy;
    return true;
  }
  if (cleaner.isChanged) part.isTreeChanged = true;
  return cleaner.isChanged;
}

/** The texts of one paragraph, apart by kind: a field code is no part of the sentence around it. */
type TextGroup = Record<'text' | 'formula', XmlElement[]>;

class XmlCleaner {
  isChanged = false;
  readonly #lookup: LiteralLookup;
  readonly #isStory: boolean;
  /** In data of an unknown kind every text and every attribute may be meant for people. */
  readonly #isFreeData: boolean;

  constructor(lookup: LiteralLookup, isStory: boolean, isFreeData: boolean) {
    this.#lookup = lookup;
    this.#isStory = isStory;
    this.#isFreeData = isFreeData;
  }

  clean(element: XmlElement, around?: TextGroup): void {
    const group: TextGroup | undefined = PARAGRAPHS.has(element.tag) ? { text: [], formula: [] } : around;
    this.#cleanAttributes(element);
    const kind = this.#kindOf(element);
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
  #cleanMixedText(element: XmlElement): void {
    element.children.forEach((child, index) => {
      const hits = typeof child === 'string' ? findHits(this.#lookup, child) : [];
      if (hits.length === 0) return;
      element.children[index] = replaceHits(this.#lookup, String(child), hits);
      this.isChanged = true;
    });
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
    this.isChanged = true;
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
    this.isChanged = true;
    return true;
  }

  #cleanAttributes(element: XmlElement): void {
    const special = ATTRIBUTES_OF.get(element.tag);
    for (const name in element.attributes) {
      const local = localName(name);
      if (special?.[local] === 'name') this.#cleanAttribute(element, name, asName);
      else if (special?.[local] || TEXT_ATTRIBUTES.has(local)) this.#cleanAttribute(element, name);
      else if (name.startsWith('xmlns') || FONTS.has(element.tag)) continue;
      else if (this.#isFreeData) this.#cleanAttribute(element, name);
      // Other attributes steer the layout; a person's text in one, such as the name of a style, is not in ASCII.
      else if (/[^\0-\x7f]/.test(element.attributes[name])) this.#cleanAttribute(element, name, asName);
    }
  }

  #cleanAttribute(element: XmlElement, name: string, adapt = (text: string): string => text): void {
    const value = element.attributes[name];
    const hits = findHits(this.#lookup, value, adapt === asName ? outsideNames(value) : undefined);
    if (hits.length === 0) return;
    element.attributes[name] = replaceHits(this.#lookup, value, hits, adapt);
    this.isChanged = true;
  }
}

function outsideNames(text: string): HitFilter {
  return (_, start) => !AUTOMATIC_NAME.test(text.slice(Math.max(0, start - 30), start));
}

function joinedTextOf(nodes: readonly XmlElement[]): string {
  return nodes.map((node) => node.children.join('')).join('');
}
