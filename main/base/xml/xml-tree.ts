import { localName, readXml, type XmlListener, type XmlOptions } from './xml-reader.ts';

/**
 * A light tree of one XML part. A word processor's parts hold hundreds of thousands of elements, and it refuses
 * files whose prefixes were renamed, so elements keep the names they were written with, and the program finds
 * them by `tag`: the usual prefix of the namespace and the local name ("w:p"), whatever prefix the file uses.
 * Elements of other namespaces have their local name as tag.
 */
export interface XmlElement {
  name: string;
  tag: string;
  attributes: Record<string, string>;
  children: XmlNode[];
  parent: XmlElement | null;
}

export type XmlNode = XmlElement | string;

export interface XmlDocument {
  root: XmlElement;
  /** Processing instructions before the root; some Office parts are recognised by them. */
  instructions: string;
  /** Those of all elements that the file had when it was read. */
  tags: ReadonlySet<string>;
}

/** Each namespace in the form of today's files and in that of the strict format. */
const USUAL_PREFIX: Record<string, string> = {
  'http://schemas.openxmlformats.org/wordprocessingml/2006/main': 'w',
  'http://purl.oclc.org/ooxml/wordprocessingml/main': 'w',
  'http://schemas.openxmlformats.org/officeDocument/2006/math': 'm',
  'http://purl.oclc.org/ooxml/officeDocument/math': 'm',
  'http://schemas.openxmlformats.org/drawingml/2006/main': 'a',
  'http://purl.oclc.org/ooxml/drawingml/main': 'a',
  'http://schemas.openxmlformats.org/drawingml/2006/chart': 'c',
  'http://purl.oclc.org/ooxml/drawingml/chart': 'c',
  'http://schemas.openxmlformats.org/spreadsheetml/2006/main': 's',
  'http://purl.oclc.org/ooxml/spreadsheetml/main': 's',
  'urn:schemas-microsoft-com:vml': 'v',
};

/** The prefixes in force for an element, with the tags that were already worked out under them. */
interface Scope {
  prefixes: Record<string, string>;
  tags: Map<string, string>;
  /** All tags of the document so far. */
  seen: Set<string>;
}

function tagOf(name: string, scope: Scope): string {
  let tag = scope.tags.get(name);
  if (tag === undefined) {
    const colon = name.indexOf(':');
    const usual = USUAL_PREFIX[scope.prefixes[name.slice(0, Math.max(0, colon))] ?? ''];
    tag = usual ? `${usual}:${name.slice(colon + 1)}` : name.slice(colon + 1);
    scope.tags.set(name, tag);
    scope.seen.add(tag);
  }
  return tag;
}

function scopeWithin(scope: Scope, attributes: Record<string, string>): Scope {
  let prefixes: Record<string, string> | undefined;
  for (const name in attributes) {
    if (!name.startsWith('xmlns')) continue;
    prefixes ??= { ...scope.prefixes };
    prefixes[name === 'xmlns' ? '' : name.slice('xmlns:'.length)] = attributes[name];
  }
  return prefixes ? { prefixes, tags: new Map(), seen: scope.seen } : scope;
}

export interface XmlTreeOptions extends XmlOptions {
  /** Hears of each element when it is whole, and may leave out what it doesn't need below it. */
  closed?(element: XmlElement): void;
}

/** Fails with an `XmlError`. */
export function parseXml(xml: string, options: XmlTreeOptions = {}): XmlDocument {
  const tree = treeListener(options);
  readXml(xml, tree, options);
  return tree.document();
}

/** Builds a tree of what it hears. */
export function treeListener({ closed }: Pick<XmlTreeOptions, 'closed'> = {}): Required<XmlListener> & {
  document(): XmlDocument;
} {
  const seen = new Set<string>();
  const scopes: Scope[] = [{ prefixes: {}, tags: new Map(), seen }];
  let root: XmlElement | undefined;
  let current: XmlElement | null = null;
  let instructions = '';
  return {
    // The reader has refused a file without a root.
    document: () => ({ root: root as XmlElement, instructions, tags: seen }),
    instruction(target, body) {
      if (!root) instructions += `<?${target} ${body}?>`;
    },
    open(name, attributes) {
      const scope = scopeWithin(scopes[scopes.length - 1], attributes);
      scopes.push(scope);
      const element: XmlElement = {
        name,
        tag: tagOf(name, scope),
        // The reader's own object takes several times the memory.
        attributes: { ...attributes },
        children: [],
        parent: current,
      };
      if (current) current.children.push(element);
      else root = element;
      current = element;
    },
    close() {
      scopes.pop();
      // A list that grew keeps room for many more, and most elements have a single child.
      if (current) {
        current.children = current.children.slice();
        closed?.(current);
      }
      current = current?.parent ?? null;
    },
    text(text) {
      if (!current || !text) return;
      const last = current.children.length - 1;
      if (typeof current.children[last] === 'string') current.children[last] += text;
      else current.children.push(text);
    },
  };
}

const TEXT_ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '\r': '&#13;' };
const ATTRIBUTE_ESCAPES: Record<string, string> = {
  ...TEXT_ESCAPES,
  '"': '&quot;',
  '\n': '&#10;',
  '\t': '&#9;',
};

export function serializeXml({ root, instructions }: Pick<XmlDocument, 'root' | 'instructions'>): Buffer {
  let out = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${instructions}`;
  const write = (element: XmlElement): void => {
    out += `<${element.name}`;
    for (const name in element.attributes) {
      const value = element.attributes[name];
      out += ` ${name}="${/[&<>"\r\n\t]/.test(value) ? value.replace(/[&<>"\r\n\t]/g, (c) => ATTRIBUTE_ESCAPES[c]) : value}"`;
    }
    if (element.children.length === 0) {
      out += '/>';
      return;
    }
    out += '>';
    for (const child of element.children) {
      if (typeof child !== 'string') write(child);
      else out += /[&<>\r]/.test(child) ? child.replace(/[&<>\r]/g, (c) => TEXT_ESCAPES[c]) : child;
    }
    out += `</${element.name}>`;
  };
  write(root);
  return Buffer.from(out);
}

/** The name, as written in the file, of the attribute with this local name. */
export function attributeName(element: XmlElement, local: string): string | undefined {
  if (element.attributes[local] !== undefined) return local;
  for (const name in element.attributes) if (localName(name) === local) return name;
  return undefined;
}

export function attribute(element: XmlElement, local: string): string | undefined {
  const name = attributeName(element, local);
  return name === undefined ? undefined : element.attributes[name];
}

/** An attribute that names a relationship ("r:id"); such attributes always carry a prefix. */
export function relationshipId(element: XmlElement, local = 'id'): string | undefined {
  for (const name in element.attributes) {
    if (name.endsWith(`:${local}`) && !name.startsWith('w:')) return element.attributes[name];
  }
  return undefined;
}

export function isElement(node: XmlNode): node is XmlElement {
  return typeof node !== 'string';
}

/** The first child that is written with this name, prefix included. */
export function childNamed(parent: XmlElement | undefined, name: string): XmlElement | undefined {
  return parent?.children.find((child): child is XmlElement => isElement(child) && child.name === name);
}

/** Visits an element and everything below it, in document order. */
export function visitElements(element: XmlElement, visit: (element: XmlElement) => void): void {
  visit(element);
  for (const child of element.children) if (typeof child !== 'string') visitElements(child, visit);
}

/**
 * The elements with a tag that passes, in document order. Most documents have none of the rare ones, and then nothing is
 * searched. Not for tags that are new to the document.
 */
export function elementsTagged({ root, tags }: XmlDocument, isMeant: (tag: string) => boolean): XmlElement[] {
  const meant = new Set([...tags].filter(isMeant));
  const found: XmlElement[] = [];
  if (meant.size > 0)
    visitElements(root, (element) => {
      if (meant.has(element.tag)) found.push(element);
    });
  return found;
}

/** Puts the given nodes (none: it is removed) in the place of an element. */
export function replaceElement(element: XmlElement, nodes: readonly XmlNode[] = []): void {
  const siblings = element.parent?.children;
  const index = siblings?.indexOf(element) ?? -1;
  if (!siblings || index < 0) return;
  siblings.splice(index, 1, ...nodes);
  for (const node of nodes) if (typeof node !== 'string') node.parent = element.parent;
  element.parent = null;
}

/** Answers whether there was any. */
export function removeElements(root: XmlElement, isOfKind: (element: XmlElement) => boolean): boolean {
  const found: XmlElement[] = [];
  visitElements(root, (element) => {
    if (isOfKind(element)) found.push(element);
  });
  for (const element of found) replaceElement(element);
  return found.length > 0;
}

/** A new child for an element, in the same namespace. */
export function newChild(parent: XmlElement, local: string, children: XmlNode[] = []): XmlElement {
  const withPrefix = (name: string): string => name.slice(0, name.indexOf(':') + 1) + local;
  return { name: withPrefix(parent.name), tag: withPrefix(parent.tag), attributes: {}, children, parent };
}
