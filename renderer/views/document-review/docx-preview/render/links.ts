// A link of the document becomes a piece of text that carries its address. The library's own would be followed by the
// browser at a click, and shown by it under the pointer.
import { isOutsideLink } from '#shared/outside-link.ts';
import { attributeOf, childNamed, DATA_KEY, type ParsedNode } from './nodes.ts';

export interface Relationship {
  id: string;
  target: string;
}

/** HYPERLINK "https://example.org/a" \l "part" */
const LINK_CODE = /^\s*HYPERLINK\s+"([^"]+)"(?:.*\\l\s+"([^"]+)")?/is;

/** Many programs write a link as a field. It gets the form that the others have, with the address in the place. */
export function wrapLinkFields(root: Element): void {
  for (const begin of root.querySelectorAll('fldChar[*|fldCharType="begin"]')) {
    const { code, shown } = readField(begin.parentElement!);
    const [, target, anchor = ''] = LINK_CODE.exec(code) ?? [];
    if (!target || shown.length === 0) continue;
    const link = root.ownerDocument.createElementNS(root.namespaceURI, 'hyperlink');
    link.setAttribute('target', target);
    link.setAttribute('anchor', anchor);
    shown[0].before(link);
    link.append(...shown);
  }
}

/** Its code, and the runs that show its result: none when it ends in another paragraph. */
function readField(firstRun: Element): { code: string; shown: Element[] } {
  const shown: Element[] = [];
  let code = '';
  let depth = 0;
  let isResult = false;
  for (let run: Element | null = firstRun; run; run = run.nextElementSibling) {
    const mark = attributeOf(childNamed(run, 'fldChar'), 'fldCharType');
    if (mark === 'begin') depth += 1;
    if (mark === 'end') depth -= 1;
    if (depth === 0) return { code, shown };
    if (isResult) shown.push(run);
    else code += run.textContent;
    if (mark === 'separate' && depth === 1) isResult = true;
  }
  return { code, shown: [] };
}

/** A jump within the document has no address, and stays plain text. */
export const isLinkOutside = (element: Element): boolean =>
  element.localName === 'hyperlink' && !!(attributeOf(element, 'id') || attributeOf(element, 'target'));

export function linkNode(element: Element, children: ParsedNode[]): ParsedNode {
  const [docxLink, target, anchor] = ['id', 'target', 'anchor'].map((name) => attributeOf(element, name));
  return { type: 'run', cssStyle: { [DATA_KEY]: { docxLink, target, anchor } }, children };
}

/** Puts the address in the place of the relationship, which only the part that holds the link knows. */
export function nameLinkTargets(node: ParsedNode | undefined, relationships: readonly Relationship[]): void {
  const data = node?.cssStyle?.[DATA_KEY] as Record<string, string | undefined> | undefined;
  if (node && data && 'docxLink' in data) {
    const target = data.target ?? relationships.find(({ id }) => id === data.docxLink)?.target ?? '';
    const address = data.anchor ? `${target}#${data.anchor}` : target;
    node.cssStyle = isOutsideLink(address) ? { [DATA_KEY]: { docxLink: new URL(address).href } } : {};
  }
  for (const child of node?.children ?? []) nameLinkTargets(child, relationships);
}
