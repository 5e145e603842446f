import { posix } from 'node:path';
import { parseXml, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { readDocx } from './docx-fixtures.ts';

const XML_PART = /\.(?:xml|rels|vml)$/i;
/** r:id, r:embed, o:relid */
const RELATIONSHIP = /:(?:id|embed|link|relid|pict)$/;

/** What an office program would offer to repair: links between parts that lead nowhere. */
export function packageFaults(bytes: Uint8Array): string[] {
  const { names, text } = readDocx(bytes);
  const faults: string[] = [];
  const elementsOf = (name: string): XmlElement[] => {
    const all: XmlElement[] = [];
    visitElements(parseXml(text(name)).root, (element) => all.push(element));
    return all;
  };
  const idsOf = (part: string): Set<string> => {
    const path = posix.join(posix.dirname(part), '_rels', `${posix.basename(part)}.rels`);
    const links = names.includes(path) ? elementsOf(path).slice(1) : [];
    for (const { attributes } of links) {
      const target = posix.join(
        '/',
        attributes.Target.startsWith('/') ? '' : posix.dirname(part),
        attributes.Target,
      );
      if (!/^external$/i.test(attributes.TargetMode) && !names.includes(target.slice(1)))
        faults.push(`${path} leads to ${target}`);
    }
    return new Set(links.map(({ attributes }) => attributes.Id));
  };
  idsOf('');
  for (const name of names.filter((one) => XML_PART.test(one) && !one.endsWith('.rels'))) {
    const ids = idsOf(name);
    for (const element of elementsOf(name)) {
      for (const [key, value] of Object.entries(element.attributes))
        if (RELATIONSHIP.test(key) && !ids.has(value))
          faults.push(`${name}: <${element.name} ${key}="${value}">`);
    }
  }
  const types = elementsOf('[Content_Types].xml').map(({ attributes }) => attributes);
  for (const { PartName } of types)
    if (PartName && !names.includes(PartName.slice(1))) faults.push(`no ${PartName}`);
  const isTyped = (name: string) =>
    types.some(({ PartName, Extension }) => PartName === `/${name}` || name.endsWith(`.${Extension}`));
  return [...faults, ...names.filter((name) => !isTyped(name)).map((name) => `${name} has no type`)];
}
