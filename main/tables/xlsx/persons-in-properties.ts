import { localName } from '#main/base/xml/xml-reader.ts';
import type { PackageEdit } from './package-edit.ts';
import { children } from './package-parts.ts';

/** docProps/core.xml, docProps/app.xml, package/services/metadata/core-properties/1f0c.psmdcp */
const PROPERTIES_PART = /^docProps\/(?:core|app)\.xml$|\.psmdcp$/i;
const PERSONS = new Set(['creator', 'lastModifiedBy', 'Manager', 'Company']);

/** Mostly login names, which no cell holds and so nobody has reviewed. */
export async function clearPersonsInProperties(edit: PackageEdit): Promise<void> {
  for (const name of [...edit.entries.keys()].filter((entry) => PROPERTIES_PART.test(entry))) {
    for (const element of children(await edit.edit(name)))
      if (PERSONS.has(localName(element.name))) element.children = [];
  }
}
