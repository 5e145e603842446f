// Whoever worked on the document may have put in a picture from his server with a pseudonym in its address: with the name
// restored there, opening the file would send it out. No export holds anything that is fetched or started when a file
// is opened, so what is there came from others, and goes. Links that a reader clicks on stay, but get no names.

import { localName } from '#main/base/xml/xml-reader.ts';
import { relationshipId, removeElements, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { tellingFormulaTest } from '#main/tables/formulas/live-formulas.ts';
import { MaskingError } from '../masking-error.ts';
import { removeOutsideContent } from '../package/outside-content.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { partsWithRole } from '../package/package-preparation.ts';
import {
  isRelationshipPart,
  readRelationships,
  removeRelatedParts,
  targetPartName,
} from '../package/relationships.ts';
import { settleLiveFields } from '../text/fields.ts';
import type { PlaceFilter } from '../text/xml-texts.ts';

/** Pictures made of text, and files that a word processor takes into the document when it opens it. */
const TAKEN_IN = /^(?:image|aFChunk)$/i;
const ADDRESS_ATTRIBUTE = /^(?:src|althref|href|docLocation)$/;
const ADDRESS = /^\s*(?:https?|ftps?|file|mailto|data|javascript):|[\\/]{2}/i;

export interface StillPackage {
  hasRemoved: boolean;
  /** The places, and the parts, in which a name could leave. */
  isOutlet: PlaceFilter;
  outletParts: ReadonlySet<PackagePart>;
}

export function removeLiveContent(parts: PackageParts): StillPackage {
  let hasRemoved = removeOutsideContent(parts).length > 0;
  const linkCodes = new Set<XmlElement>();
  const roots = new Map<PackagePart, XmlElement>();
  const stories = new Set(
    partsWithRole(parts, 'main', 'header', 'footer', 'footnotes', 'endnotes', 'comments'),
  );
  for (const part of parts.values()) {
    const root = (stories.has(part) || /\.xml$/i.test(part.name)) && rootOf(part);
    if (!root) continue;
    roots.set(part, root);
    const fields = settleLiveFields(root);
    for (const element of fields.linkCodes) linkCodes.add(element);
    // It asks a database when the document is opened.
    const hasQuery = removeElements(root, ({ tag }) => tag === 'w:mailMerge');
    if (!fields.hasSettled && !hasQuery) continue;
    part.isTreeChanged = true;
    hasRemoved = true;
  }
  if (settleFormulas(roots)) {
    // It lists the cells with formulas.
    removeRelatedParts(parts, ({ type }) => type === 'calcChain');
    hasRemoved = true;
  }
  const isOutlet: PlaceFilter = (element, attribute) => {
    if (linkCodes.has(element)) return attribute !== undefined || element.tag === 'w:instrText';
    if (attribute === undefined) return element.tag === 'w:delInstrText';
    const local = localName(attribute);
    if (element.tag === 'w:hyperlink' && local === 'anchor') return relationshipId(element) !== undefined;
    return ADDRESS_ATTRIBUTE.test(local) || ADDRESS.test(element.attributes[attribute]);
  };
  return { hasRemoved, isOutlet, outletParts: partsTakenIn(parts) };
}

/** A damaged side part doesn't cost the user the document. */
function rootOf(part: PackagePart): XmlElement | undefined {
  try {
    return treeOf(part).root;
  } catch (error) {
    if (error instanceof MaskingError) return undefined;
    throw error;
  }
}

function partsTakenIn(parts: PackageParts): Set<PackagePart> {
  const taken = new Set<PackagePart>();
  for (const holder of parts.values()) {
    if (!isRelationshipPart(holder.name)) continue;
    for (const { type, target } of readRelationships(holder)) {
      const part = TAKEN_IN.test(type) && parts.get(targetPartName(parts, holder.name, target));
      if (part) taken.add(part);
    }
  }
  return taken;
}

/** Of an embedded workbook. The cells keep their saved results. */
function settleFormulas(roots: ReadonlyMap<PackagePart, XmlElement>): boolean {
  const found: { part: PackagePart; element: XmlElement; text: string }[] = [];
  for (const [part, root] of roots) {
    visitElements(root, (element) => {
      if (!/^s:(?:f|formula|definedName)$/.test(element.tag)) return;
      found.push({ part, element, text: element.children.join('') });
    });
  }
  const isName = ({ element }: { element: XmlElement }) => element.tag === 's:definedName';
  const isTelling = tellingFormulaTest(
    found
      .filter(isName)
      .map(({ element, text: formula }) => ({ name: element.attributes.name ?? '', formula })),
    true,
  );
  const live = found.filter(({ text }) => isTelling(text));
  const groupOf = ({ part, element }: (typeof found)[number]) =>
    element.attributes.t === 'shared' ? `${part.name} ${element.attributes.si}` : undefined;
  const groups = new Set(live.map(groupOf));
  groups.delete(undefined);
  const gone = new Set([...live, ...found.filter((formula) => groups.has(groupOf(formula)))]);
  for (const formula of gone) {
    if (isName(formula)) formula.element.children = ['#REF!'];
    formula.part.isTreeChanged = true;
  }
  const cells = new Set([...gone].filter((formula) => !isName(formula)).map(({ element }) => element));
  for (const { parent } of [...cells])
    if (parent) parent.children = parent.children.filter((child) => !cells.has(child as XmlElement));
  return gone.size > 0;
}
