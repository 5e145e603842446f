// Ways through the elements of a Word file.
import { attribute, isElement, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { clamp } from '#shared/numbers.ts';

export function childOf(element: XmlElement | undefined, tag: string): XmlElement | undefined {
  return element?.children.find((child): child is XmlElement => isElement(child) && child.tag === tag);
}

/** <w:gridSpan w:val="2"/> */
export function settingOf(element: XmlElement | undefined, tag: string): string | undefined {
  const child = childOf(element, tag);
  return child && attribute(child, 'val');
}

/** The first elements of these names on every way down, whatever wraps them. */
export function nearest(element: XmlElement, ...tags: string[]): XmlElement[] {
  return element.children
    .filter(isElement)
    .flatMap((child) => (tags.includes(child.tag) ? [child] : nearest(child, ...tags)));
}

const MOST_COLUMNS = 63;

/** A row may begin further right than its table. */
export function columnsBefore(row: XmlElement): number {
  const count = Number(settingOf(childOf(row, 'w:trPr'), 'w:gridBefore')) || 0;
  return clamp(Math.trunc(count), 0, MOST_COLUMNS);
}
