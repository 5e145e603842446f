import { attributeName, elementsTagged, type XmlDocument, type XmlElement } from '#main/base/xml/xml-tree.ts';

const FIELD_TAGS = new Set(['w:fldChar', 'w:instrText', 'w:fldSimple']);

/** Rewrites the instructions of all fields. Answers whether any was changed. */
export function rewriteFieldCodes(tree: XmlDocument, rewrite: (code: string) => string): boolean {
  let isChanged = false;
  // The code of one field may be spread over many runs.
  const codes: XmlElement[][] = [[]];
  for (const element of elementsTagged(tree, (tag) => FIELD_TAGS.has(tag))) {
    if (element.tag === 'w:fldChar') codes.push([]);
    else if (element.tag === 'w:instrText') codes[codes.length - 1].push(element);
    const name = element.tag === 'w:fldSimple' && attributeName(element, 'instr');
    if (!name) continue;
    const written = rewrite(element.attributes[name]);
    if (written !== element.attributes[name]) isChanged = true;
    element.attributes[name] = written;
  }
  for (const nodes of codes) {
    const code = nodes.map(({ children }) => children.join('')).join('');
    const written = rewrite(code);
    if (written === code) continue;
    for (const node of nodes) node.children = [];
    nodes[0].children = [written];
    nodes[0].attributes['xml:space'] = 'preserve';
    isChanged = true;
  }
  return isChanged;
}
