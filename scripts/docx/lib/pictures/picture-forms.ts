// Word keeps a grouped picture twice, each form with a part of its own. The review shows the one, other programs the other.
import { elementsTagged, visitElements } from '#main/base/xml/xml-tree.ts';
import { type PackageParts, treeOf } from '../package/package-parts.ts';
import { storyParts } from '../package/package-preparation.ts';
import { readRelationships, relationshipPartName, targetPartName } from '../package/relationships.ts';

type Records<Line> = ReadonlyMap<string, readonly Line[]>;

/** Adds what was drawn on one form of a picture to the records of the others. */
export function onEveryForm<Line>(
  parts: PackageParts,
  records: Records<Line>,
  isDrawn: (line: Line) => boolean,
): Records<Line> {
  const all = new Map(records);
  for (const story of storyParts(parts)) {
    const holder = relationshipPartName(story.name);
    const relationships = readRelationships(parts.get(holder));
    for (const alternatives of elementsTagged(treeOf(story), (tag) => tag === 'AlternateContent')) {
      const values = new Set<string>();
      visitElements(alternatives, ({ attributes }) => {
        for (const name in attributes) values.add(attributes[name]);
      });
      const held = relationships
        .filter(({ id }) => values.has(id))
        .flatMap(({ target }) => parts.get(targetPartName(parts, holder, target)) ?? []);
      for (const { name, data } of held) {
        const drawn = records.get(name)?.filter(isDrawn) ?? [];
        if (drawn.length === 0) continue;
        for (const form of held) {
          if (form.data.equals(data))
            all.set(form.name, [...new Set([...(all.get(form.name) ?? []), ...drawn])]);
        }
      }
    }
  }
  return all;
}
