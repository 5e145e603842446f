// Ways through the elements of a Word file.
import { attribute, isElement, type XmlElement } from '#main/base/xml/xml-tree.ts';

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
