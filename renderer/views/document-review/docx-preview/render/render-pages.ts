// The one place that knows `docx-preview`. It draws a file into elements that are not yet part of the page.
import type * as DocxPreview from 'docx-preview';
import { strToU8, zipSync } from 'fflate';
import { placeOfAnchor } from '../pictures/floating.ts';
import { isFontOfApplication, keepTextLook } from './document-styles.ts';
import { parseLegacyVmlNode } from './legacy-vml.ts';
import { linkNode, nameLinkTargets, type Relationship } from './links.ts';
import {
  box,
  type Crop,
  childNamed,
  DATA_KEY,
  FLOWS_ON,
  type ParsedNode,
  pictureSpace,
  type SectionProperties,
  type Style,
} from './nodes.ts';
import { chineseFontHeight, lineGrid, paragraphLines } from './paragraph-lines.ts';
import { simplifyXml } from './plain-xml.ts';
import { inheritHeaders, inheritStyles, type NamedStyle, nameDefaultStyles } from './style-inheritance.ts';
import { withPlainSymbols } from './symbol-fonts.ts';

export type DocxLibrary = Pick<typeof DocxPreview, 'parseAsync' | 'renderDocument' | 'defaultOptions'>;

export interface DrawnPages {
  /** Reaches only what stands beside it in its parent. */
  style: HTMLStyleElement;
  /** Holds a `section` for each page. */
  wrapper: HTMLElement;
}

// What the library has no published types for. Its version is pinned, and the tests of the surface use all of it.
interface Parser {
  parseDocumentFile(element: Element): Body;
  parseBodyElements(element: Element): ParsedNode[];
  parseParagraph(element: Element): ParsedNode;
  parseHyperlink(element: Element): ParsedNode;
  parseStylesFile(element: Element): NamedStyle[];
  parseDefaultProperties(element: Element, style?: Style | null, ...more: unknown[]): Style;
  parseVmlPicture(element: Element): ParsedNode;
  parseDrawingWrapper(element: Element): ParsedNode;
  parseGraphic(element: Element): ParsedNode | null;
  parsePicture(element: Element): ParsedNode & { srcRect?: Crop; rotation?: number };
}
interface Body extends ParsedNode {
  props: SectionProperties;
}
interface Part {
  path: string;
  rels: Relationship[] | null;
  rootElement?: ParsedNode;
  notes?: (ParsedNode & { id: string })[];
}
interface Package {
  get(path: string): { async(type: string): Promise<unknown> } | undefined;
  load(path: string, type?: string): Promise<unknown>;
}
interface ParsedDocument {
  _package: Package;
  _parser: Parser;
  parts: Part[];
  documentPart: Part & { body: Body };
  stylesPart?: { styles: NamedStyle[] };
  footnotesPart?: Part;
  endnotesPart?: Part;
  getPathById(part: Part, id: string): string | null;
  loadDocumentImage(id: string, part?: Part | null): Promise<string | null>;
  blobToURL(blob: Blob | null, path?: string): string | null;
}
interface DocumentClass {
  load(bytes: Uint8Array | ArrayBuffer, parser: Parser, options: object): Promise<ParsedDocument>;
}

/** Tells the library a picture's address that asks nothing of any server. */
const NO_PICTURE = 'data:,';
const NOTE_PICTURE = /^(footnote|endnote):(.*)$/;

/** The addresses of pictures and fonts last until the signal aborts. */
export async function renderPages(
  library: DocxLibrary,
  bytes: Uint8Array | ArrayBuffer,
  signal: AbortSignal,
): Promise<DrawnPages> {
  const { defaultOptions } = library;
  // The library's own trimming takes everything up to the last "?>" of a file that has no line breaks.
  const options = {
    ...defaultOptions,
    trimXmlDeclaration: false,
    renderAltChunks: false,
    h: elementFactory(defaultOptions.h),
  };
  // The parser isn't exported; an empty package gives us one before it has read anything.
  const empty: ParsedDocument = await library.parseAsync(
    zipSync({ '_rels/.rels': strToU8('<Relationships/>') }),
    options,
  );
  Object.getPrototypeOf(empty._package).load = loadEntry;
  const parsed = await (empty.constructor as unknown as DocumentClass).load(
    bytes,
    extendParser(empty._parser),
    options,
  );
  signal.throwIfAborted();
  completeLook(parsed);
  nameStories(parsed);
  const pathOfUrl = servePictures(parsed, signal);
  const nodes = await library.renderDocument(parsed, options);
  signal.throwIfAborted();

  const wrapper = nodes[nodes.length - 1] as HTMLElement;
  wrapper.style.setProperty('--docx-font-height', `${chineseFontHeight(textFont(parsed))}`);
  for (const image of wrapper.querySelectorAll('img')) {
    const path = pathOfUrl.get(image.src);
    if (path) image.dataset.docxImagePath = path;
    image.draggable = false;
    image.alt = '';
  }
  return { wrapper, style: confinedStyle(nodes.filter((node) => node instanceof HTMLStyleElement)) };
}

/** The library's archive reader decodes text in script, which takes longer than unpacking it. */
async function loadEntry(this: Package, path: string, type = 'string'): Promise<unknown> {
  const entry = this.get(path);
  if (!entry) return null;
  if (type !== 'string' && type !== 'blob') return entry.async(type);
  const bytes = (await entry.async('uint8array')) as Uint8Array<ArrayBuffer>;
  return type === 'string' ? new TextDecoder().decode(bytes) : new Blob([asStored(bytes)]);
}

/** Where a JPEG or a PNG holds what the camera noted. It stands ahead of the pixels. */
const CAMERA_NOTES = /(?:Exif\0\0|eXIf)(?=II\*\0|MM\0\*)/g;
const HEAD_BYTES = 128 * 1024;

/**
 * By these notes the browser would turn a photo, and tell another size. Word processors and the export go by the stored
 * pixels, so the notes get a name that nobody knows.
 */
function asStored(picture: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const head = new TextDecoder('latin1').decode(picture.subarray(0, HEAD_BYTES));
  for (const { index } of head.matchAll(CAMERA_NOTES)) picture[index] = 'x'.charCodeAt(0);
  return picture;
}

function elementFactory(create: DocxPreview.Options['h']): DocxPreview.Options['h'] {
  return (description) => {
    if (typeof description === 'string' || description instanceof Node) return create(description);
    const { style, children, tagName } = description;
    const data =
      typeof style === 'object' && (style[DATA_KEY] as unknown as Record<string, string> | undefined);
    if (data) {
      const { [DATA_KEY]: _data, ...rest } = style;
      const isLink = 'docxLink' in data;
      const element = create({ tagName: isLink ? 'span' : 'div', style: rest, children }) as HTMLElement;
      if (isLink) Object.assign(element, { role: 'link', title: '按住 Ctrl 并单击可打开链接' });
      Object.assign(element.dataset, data);
      return element;
    }
    // The name of a bookmark would become a name in the page's global scope.
    const element = create('id' in description ? { ...description, id: undefined } : description);
    if (element instanceof HTMLElement && typeof style === 'object') {
      for (const [property, value] of Object.entries(style)) {
        if (property.startsWith('--')) element.style.setProperty(property, value);
      }
    }
    // Text of the document arrives as nodes. A string is the library's own: a note's number, a tab, a symbol.
    if (typeof children?.[0] === 'string' && element instanceof Element && tagName !== 'style') {
      element.setAttribute('data-docx-generated', '');
      if (element instanceof HTMLSpanElement)
        element.textContent = withPlainSymbols(children[0], element.style.fontFamily);
    }
    return element;
  };
}

function extendParser(parser: Parser): Parser {
  const base: Parser = Object.getPrototypeOf(parser);
  const simplified = new WeakSet<Document>();
  const simplifyOnce = ({ ownerDocument }: Element) => {
    if (!simplified.has(ownerDocument)) simplifyXml(ownerDocument.documentElement);
    simplified.add(ownerDocument);
  };
  parser.parseDocumentFile = (element) => {
    const body = base.parseDocumentFile.call(parser, element);
    const section = childNamed(childNamed(element, 'body')!, 'sectPr');
    return { ...body, cssStyle: { ...body.cssStyle, ...lineGrid(section) } };
  };
  parser.parseDefaultProperties = (element, ...more) => {
    const style = base.parseDefaultProperties.call(parser, element, ...more);
    if (element.localName !== 'pPr') return style;
    delete style['line-height'];
    return Object.assign(style, paragraphLines(element));
  };
  parser.parseBodyElements = (element) => {
    simplifyOnce(element);
    return base.parseBodyElements.call(parser, element);
  };
  parser.parseStylesFile = (element) => {
    simplifyOnce(element);
    return inheritStyles(base.parseStylesFile.call(parser, element));
  };
  parser.parseHyperlink = (element) => linkNode(element, parser.parseParagraph(element).children!);
  parser.parseVmlPicture = (element) => ({
    type: 'smartTag',
    children: [...element.children].flatMap((shape) => parseLegacyVmlNode(shape, parser.parseBodyElements)),
  });
  parser.parsePicture = (element) => {
    const { src = '', srcRect = [0, 0, 0, 0], rotation, cssStyle } = base.parsePicture.call(parser, element);
    const { width = '100%', height = '100%' } = cssStyle as Style;
    const style = { display: 'inline-block', position: 'relative', overflow: 'clip', width, height };
    const transform = rotation ? `rotate(${rotation}deg)` : '';
    return box({ docxPicture: 'true' }, { ...style, transform }, [pictureSpace(src, srcRect)]);
  };
  parser.parseDrawingWrapper = (element) => {
    const drawing = base.parseDrawingWrapper.call(parser, element);
    // A floating drawing gets no room of its own, which text needs to be read.
    if (element.querySelector('txbxContent')) return { ...drawing, cssStyle: {} };
    if (!childNamed(element, 'wrapNone')) return drawing;
    return { ...drawing, cssStyle: { ...drawing.cssStyle, [DATA_KEY]: placeOfAnchor(element) } };
  };
  // A shape or a group without an older copy: its pictures and its text, one after the other.
  parser.parseGraphic = (element) => ({
    type: 'smartTag',
    children: [...element.querySelectorAll('pic, txbxContent')]
      .filter((content) => content.parentElement!.closest('txbxContent') === element.closest('txbxContent'))
      .map((content) =>
        content.localName === 'pic'
          ? parser.parsePicture(content)
          : box({ docxTextBox: 'alone' }, {}, parser.parseBodyElements(content)),
      ),
  });
  return parser;
}

/** Names what Word takes for granted. */
function completeLook({
  documentPart: { body },
  parts,
  footnotesPart,
  endnotesPart,
  stylesPart,
}: ParsedDocument) {
  const notes = [footnotesPart, endnotesPart].flatMap((part) => part?.notes ?? []);
  for (const root of [body, ...parts.map(({ rootElement }) => rootElement), ...notes]) {
    nameDefaultStyles(root, stylesPart?.styles ?? []);
  }
  const sections = body.children!.map(({ sectionProps }) => sectionProps).filter((section) => !!section);
  inheritHeaders([...sections, body.props]);

  let section = body.props;
  for (const [index, { sectionProps }] of [...body.children!.entries()].reverse()) {
    const next = body.children![index + 1];
    if (sectionProps && section.type === 'continuous' && next)
      next.cssStyle = { ...next.cssStyle, [FLOWS_ON]: '1' };
    section = sectionProps ?? section;
  }
}

function textFont({ stylesPart }: ParsedDocument): string {
  const text = stylesPart?.styles.find(({ isDefault, target }) => isDefault && target === 'p');
  return text?.styles.find(({ target }) => target === 'span')?.values['font-family'] ?? '';
}

/** Says on the drawn elements which header or note they belong to, and on links where they lead. */
function nameStories({ parts, documentPart, footnotesPart, endnotesPart }: ParsedDocument): void {
  nameLinkTargets(documentPart.body, documentPart.rels ?? []);
  for (const { rootElement: root, path, rels } of parts) {
    nameLinkTargets(root, rels ?? []);
    if (root) root.children = [box({ docxRegion: root.type, docxStory: path }, {}, root.children ?? [])];
  }
  for (const [region, part] of [
    ['footnote', footnotesPart],
    ['endnote', endnotesPart],
  ] as const) {
    // The library would look for a note's picture among the relationships of the body.
    const claimPictures = (node: ParsedNode) => {
      if (node.src) node.src = `${region}:${node.src}`;
      node.children?.forEach(claimPictures);
    };
    for (const note of part?.notes ?? []) {
      claimPictures(note);
      nameLinkTargets(note, part?.rels ?? []);
      note.children = [box({ docxRegion: region, docxStory: note.id }, {}, note.children ?? [])];
    }
  }
}

/** Loads each picture once, however many pages show it. Answers the package path of each address. */
function servePictures(parsed: ParsedDocument, signal: AbortSignal): Map<string, string> {
  const base: ParsedDocument = Object.getPrototypeOf(parsed);
  const pathOfUrl = new Map<string, string>();
  const loads = new Map<string, Promise<string | null>>();
  signal.addEventListener('abort', () => {
    for (const url of pathOfUrl.keys()) URL.revokeObjectURL(url);
  });
  parsed.blobToURL = (blob, path = '') => {
    const url = signal.aborted ? null : base.blobToURL.call(parsed, blob, path);
    if (url) pathOfUrl.set(url, path);
    return url;
  };
  parsed.loadDocumentImage = async (reference, shownIn) => {
    const [, region, id = reference] = NOTE_PICTURE.exec(reference) ?? [];
    const notes = region === 'footnote' ? parsed.footnotesPart : parsed.endnotesPart;
    const part = (region ? notes : shownIn) ?? parsed.documentPart;
    const path = part.rels && parsed.getPathById(part, id);
    if (!path) return NO_PICTURE;
    if (!loads.has(path)) loads.set(path, base.loadDocumentImage.call(parsed, id, part));
    return (await loads.get(path)) ?? NO_PICTURE;
  };
  return pathOfUrl;
}

/** Names of fonts and list labels enter the library's style sheets unescaped, so they could style the whole screen. */
function confinedStyle([ownStyle, ...documentStyles]: readonly HTMLStyleElement[]): HTMLStyleElement {
  const rulesOf = ({ textContent }: HTMLStyleElement): CSSRule[] => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(textContent ?? '');
    return [...sheet.cssRules];
  };
  const rules = documentStyles.flatMap(rulesOf);
  const styleRules = rules.filter((rule) => rule instanceof CSSStyleRule);
  for (const rule of styleRules) {
    keepTextLook(rule);
    const { content, fontFamily } = rule.style;
    if (content) rule.style.content = withPlainSymbols(content, fontFamily);
    // The style of some characters is stronger than that of their paragraph.
    rule.selectorText = rule.selectorText.replace(/(?<=^|, )span\.docx_/g, '.docx $&');
  }
  const style = document.createElement('style');
  style.textContent = [
    ...rules.filter((rule) => rule instanceof CSSFontFaceRule && !isFontOfApplication(rule)).map(textOf),
    '@scope {',
    ...[...rulesOf(ownStyle), ...styleRules].map(textOf),
    '}',
  ].join('\n');
  return style;
}

const textOf = ({ cssText }: CSSRule): string => cssText;
