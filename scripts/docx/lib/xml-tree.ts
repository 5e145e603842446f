import { SaxesParser } from 'saxes';
import { MaskingError } from './masking-error.ts';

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

// Deeper than any document, and shallow enough for the recursive walks below.
const MAX_DEPTH = 1500;

/** The prefixes in force for an element, with the tags that were already worked out under them. */
interface Scope {
  prefixes: Record<string, string>;
  tags: Map<string, string>;
}

function tagOf(name: string, scope: Scope): string {
  let tag = scope.tags.get(name);
  if (tag === undefined) {
    const colon = name.indexOf(':');
    const usual = USUAL_PREFIX[scope.prefixes[name.slice(0, Math.max(0, colon))] ?? ''];
    tag = usual ? `${usual}:${name.slice(colon + 1)}` : name.slice(colon + 1);
    scope.tags.set(name, tag);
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
  return prefixes ? { prefixes, tags: new Map() } : scope;
}

function decodeXml(data: Uint8Array): string {
  const head = Buffer.from(data.buffer, data.byteOffset, Math.min(200, data.length)).toString('latin1');
  if (head.startsWith('\xff\xfe')) return new TextDecoder('utf-16le').decode(data);
  if (head.startsWith('\xfe\xff')) return new TextDecoder('utf-16be').decode(data);
  const declared = /^(?:\xef\xbb\xbf)?<\?xml[^>]{0,100}encoding=["']([\w-]{1,20})["']/.exec(head);
  return new TextDecoder(declared?.[1] ?? 'utf-8').decode(data);
}

export function parseXml(data: Uint8Array, partName: string): XmlDocument {
  const parser = new SaxesParser({ xmlns: false });
  const scopes: Scope[] = [{ prefixes: {}, tags: new Map() }];
  let root: XmlElement | undefined;
  let current: XmlElement | null = null;
  let instructions = '';

  parser.on('doctype', () => {
    // Office never writes a document type; one that is there is meant to pull in or blow up other content.
    throw new MaskingError('XML_UNSAFE', `文档包含不安全的外部实体或类型声明，已拒绝处理: ${partName}`);
  });
  parser.on('error', (error) => {
    throw new MaskingError('XML_DAMAGED', `文档内容已损坏，无法读取 ${partName}: ${error.message}`);
  });
  parser.on('processinginstruction', ({ target, body }) => {
    if (!root) instructions += `<?${target} ${body}?>`;
  });
  parser.on('opentag', ({ name, attributes }) => {
    if (scopes.length > MAX_DEPTH) throw new MaskingError('XML_UNSAFE', `文档结构嵌套过深: ${partName}`);
    const scope = scopeWithin(scopes[scopes.length - 1], attributes);
    scopes.push(scope);
    const element: XmlElement = { name, tag: tagOf(name, scope), attributes, children: [], parent: current };
    if (current) current.children.push(element);
    else root = element;
    current = element;
  });
  parser.on('closetag', () => {
    scopes.pop();
    current = current?.parent ?? null;
  });
  const addText = (text: string): void => {
    if (!current || !text) return;
    const last = current.children.length - 1;
    if (typeof current.children[last] === 'string') current.children[last] += text;
    else current.children.push(text);
  };
  parser.on('text', addText);
  parser.on('cdata', addText);

  parser.write(decodeXml(data)).close();
  if (!root) throw new MaskingError('XML_DAMAGED', `文档内容已损坏，无法读取 ${partName}`);
  return { root, instructions };
}

const TEXT_ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '\r': '&#13;' };
const ATTRIBUTE_ESCAPES: Record<string, string> = {
  ...TEXT_ESCAPES,
  '"': '&quot;',
  '\n': '&#10;',
  '\t': '&#9;',
};

export function serializeXml({ root, instructions }: XmlDocument): Buffer {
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

export function localName(name: string): string {
  return name.slice(name.indexOf(':') + 1);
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

/** Visits an element and everything below it, in document order. */
export function visitElements(element: XmlElement, visit: (element: XmlElement) => void): void {
  visit(element);
  for (const child of element.children) if (typeof child !== 'string') visitElements(child, visit);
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

/** A new child for an element, in the same namespace. */
export function newChild(parent: XmlElement, local: string, children: XmlNode[] = []): XmlElement {
  const withPrefix = (name: string): string => name.slice(0, name.indexOf(':') + 1) + local;
  return { name: withPrefix(parent.name), tag: withPrefix(parent.tag), attributes: {}, children, parent };
}
