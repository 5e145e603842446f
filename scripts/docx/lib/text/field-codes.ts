import { attributeName, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';

/** Rewrites the instructions of all fields below an element. Answers whether any was changed. */
export function rewriteFieldCodes(root: XmlElement, rewrite: (code: string) => string): boolean {
  let isChanged = false;
  // The code of one field may be spread over many runs.
  const codes: XmlElement[][] = [[]];
  visitElements(root, (element) => {
    if (element.tag === 'w:fldChar') codes.push([]);
    else if (element.tag === 'w:instrText') codes[codes.length - 1].push(element);
    const name = element.tag === 'w:fldSimple' && attributeName(element, 'instr');
    if (!name) return;
    const written = rewrite(element.attributes[name]);
    if (written !== element.attributes[name]) isChanged = true;
    element.attributes[name] = written;
  });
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
