// The library skips, without a word, text in many of the wrappers that Word allows. Detection reads that text, so
// the wrappers go before the library sees them.
import { isLinkOutside, wrapLinkFields } from './links.ts';
import { childNamed } from './nodes.ts';

const UNWRAPPED = [
  'hyperlink',
  'fldSimple',
  'customXml',
  'smartTag',
  'sdt',
  'sdtContent',
  'ins',
  'moveTo',
  'dir',
  'bdo',
];
/** With `vanish`, hidden text shows: it is in the file, and is exported. */
const REMOVED = ['sdtPr', 'sdtEndPr', 'moveFrom', 'fldChar', 'instrText', 'vanish', 'altChunk'];
const RENAMED: Readonly<Record<string, string>> = {
  cr: 'br',
  ptab: 'tab',
  object: 'pict',
  noBreakHyphen: 't',
};
const REWRITTEN = ['AlternateContent', 'ruby', 'footnoteReference', 'endnoteReference'];
const SELECTOR = [...UNWRAPPED, ...REMOVED, ...Object.keys(RENAMED), ...REWRITTEN].join();

export function simplifyXml(root: Element): void {
  wrapLinkFields(root);
  for (const element of root.querySelectorAll(SELECTOR)) {
    if (isLinkOutside(element)) continue;
    const name = element.localName;
    if (UNWRAPPED.includes(name)) replaceByAll(element, element.childNodes);
    else if (REMOVED.includes(name)) element.remove();
    else if (name in RENAMED) {
      const renamed = root.ownerDocument.createElementNS(element.namespaceURI, RENAMED[name]);
      renamed.append(...(name === 'noBreakHyphen' ? ['-'] : element.childNodes));
      element.replaceWith(renamed);
    } else if (name === 'AlternateContent') {
      // The older copy has the geometry that can be drawn here.
      const branch = [childNamed(element, 'Fallback'), childNamed(element, 'Choice')].find(
        (candidate) => candidate?.firstElementChild,
      );
      replaceByAll(element, branch?.childNodes ?? []);
    } else if (name === 'ruby') replaceByAll(element, element.querySelectorAll('rubyBase t'));
    // The library draws a raised run twice, and would list its note twice.
    else element.parentElement?.querySelector('vertAlign')?.remove();
  }
}

function replaceByAll(element: Element, nodes: Iterable<Node>): void {
  for (const node of [...nodes]) element.before(node);
  element.remove();
}
