// Word processors pass over what other programs note in elements and attributes of their own, and keep it.

import { localName } from '#main/base/xml/xml-reader.ts';
import { isElement, replaceElement, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { type PackagePart, treeOf } from '../package/package-parts.ts';

/** Of the office programs, and of the standards that their files build on. */
const OF_OFFICE = new RegExp(
  `^(?:https?://(?:${[
    String.raw`schemas\.(?:openxmlformats|microsoft|libreoffice)\.(?:org|com)|openoffice\.org`,
    String.raw`purl\.(?:oclc\.)?org|www\.w3\.org|(?:[\w-]+\.)*wps\.cn`,
  ].join('|')})/|urn:schemas-microsoft-com:)[\\w/.:#-]*$`,
  'i',
);
const DECLARATIONS = /\sxmlns(?::[^\s=]+)?\s*=\s*(?:"([^"]*)"|'([^']*)')/g;
const NEUTRAL = 'urn:removed';

/** Without building a tree: most parts have none. */
export function mayHoldForeignMarkup({ data }: PackagePart): boolean {
  const xml = data.toString('latin1');
  // UTF-16
  if (/^(?:\xff\xfe|\xfe\xff)/.test(xml)) return true;
  for (const [, double, single] of xml.matchAll(DECLARATIONS)) if (!isOfOffice(double ?? single)) return true;
  return false;
}

/** Answers whether there was any. */
export function removeForeignMarkup(part: PackagePart): boolean {
  // Also the address of a namespace may tell something.
  part.isTreeChanged = true;
  return cleanElement(treeOf(part).root, {});
}

function isOfOffice(namespace = ''): boolean {
  return namespace === '' || OF_OFFICE.test(namespace);
}

/** `around` has the prefixes in force, and whether each is a foreign one. */
function cleanElement(element: XmlElement, around: Readonly<Record<string, boolean>>): boolean {
  const { attributes } = element;
  let foreign = around;
  let isChanged = false;
  for (const name of Object.keys(attributes)) {
    if (!/^xmlns(?::|$)/.test(name)) continue;
    const isForeign = !isOfOffice(attributes[name]);
    foreign = { ...foreign, [name.slice('xmlns:'.length)]: isForeign };
    // Other attributes name the prefix, as one that may be passed over.
    if (isForeign) attributes[name] = NEUTRAL;
  }
  const isForeign = (name: string): boolean =>
    foreign[name.slice(0, Math.max(0, name.indexOf(':')))] ?? false;
  const isForeignElement = isForeign(element.name);
  for (const name of Object.keys(attributes)) {
    if (/^xmlns(?::|$)/.test(name) || !(name.includes(':') ? isForeign(name) : isForeignElement)) continue;
    delete attributes[name];
    isChanged = true;
  }
  for (const child of element.children.filter(isElement)) if (cleanElement(child, foreign)) isChanged = true;
  if (!isForeignElement) return isChanged;
  // What it stands around may be shown, and so may a part that it refers to.
  element.children = element.children.filter(isElement);
  const { parent } = element;
  const isEmpty = Object.keys(attributes).every((name) => /^xmlns(?::|$)/.test(name));
  if (!isEmpty || element.children.length > 0 || !parent) return true;
  // An extension may not be empty.
  const isExtension = localName(parent.name) === 'ext' && parent.children.filter(isElement).length === 1;
  replaceElement(isExtension ? parent : element);
  return true;
}
