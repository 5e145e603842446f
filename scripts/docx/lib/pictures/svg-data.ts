// A drawing as SVG is a small document of its own: it can fetch other files, run a script, and notes who saved it where.

import { localName } from '#main/base/xml/xml-reader.ts';
import { removeElements, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import type { HiddenDataKind } from '#shared/docx/masking-run.ts';
import { type PackagePart, treeOf } from '../package/package-parts.ts';

const NOTES = /^(?:metadata|title|desc|namedview)$/;
const FILE_NAMES = /^(?:docname|export-filename|absref)$/;
const WITHIN = /^\s*(?:#|data:)/i;
/** fill: url(http://far.example/a.svg#b), @import "http://far.example/a.css" */
const STYLE_SOURCE = /url\(\s*["']?([^)]*)\)|@import[^;]*/gi;

function withoutSources(style: string): string {
  // u\72l( is another way to write url(
  if (style.includes('\\') && /[a-z]{2}:|\/\//i.test(style)) return '';
  return style.replace(STYLE_SOURCE, (whole, target = '') => (WITHIN.test(target) ? whole : 'none'));
}

export function cleanSvg(part: PackagePart): HiddenDataKind[] {
  const removed = new Set<HiddenDataKind>();
  let root: XmlElement;
  try {
    root = treeOf(part).root;
  } catch {
    // Searched as it is, like any file of an unknown kind.
    return [];
  }
  if (removeElements(root, ({ tag }) => NOTES.test(tag))) removed.add('descriptions');
  if (removeElements(root, ({ tag }) => tag === 'script')) removed.add('live-content');
  visitElements(root, ({ tag, attributes, children }) => {
    for (const [name, value] of Object.entries(attributes)) {
      const local = localName(name);
      const isFetched = /^(?:href|src|srcset)$/.test(local) && tag !== 'a' && !WITHIN.test(value);
      const kept = isFetched || FILE_NAMES.test(local) ? '' : withoutSources(value);
      if (kept === value) continue;
      attributes[name] = kept;
      removed.add(FILE_NAMES.test(local) ? 'descriptions' : 'live-content');
    }
    if (tag !== 'style') return;
    children.forEach((child, index) => {
      if (typeof child !== 'string' || withoutSources(child) === child) return;
      children[index] = withoutSources(child);
      removed.add('live-content');
    });
  });
  return [...removed];
}
