import { open, rename, rm } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { temporaryBeside } from '#main/base/atomic-file.ts';
import { relationshipId, replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { codeOf } from '#shared/errors.ts';
import { explainFileError } from '../masking-error.ts';
import { logWarning } from '../progress.ts';
import { type PackageParts, packPackage, treeOf } from './package-parts.ts';
import { mainPartName } from './package-preparation.ts';
import {
  isRelationshipPart,
  readRelationships,
  relationshipPartName,
  removeRelationships,
  targetPartName,
} from './relationships.ts';

/** Writes the package. Parts that no pass changed come out byte for byte as they came in. */
export async function saveDocxPreservingParts(parts: PackageParts, outputPath: string): Promise<void> {
  dropDanglingStories(parts);
  await writeWhole(outputPath, await packPackage(parts));
}

/** A reference to a header or footer that the package doesn't hold makes the next opening of the file fail. */
export function dropDanglingStories(parts: PackageParts): number {
  let count = 0;
  for (const holder of [...parts.values()]) {
    if (!isRelationshipPart(holder.name)) continue;
    const dangling = readRelationships(holder).filter(
      ({ type, target, isExternal }) =>
        (type === 'header' || type === 'footer') &&
        !isExternal &&
        !parts.has(targetPartName(parts, holder.name, target)),
    );
    if (dangling.length === 0) continue;
    const ids = dangling.map(({ id }) => id);
    logWarning(
      `dropping ${ids.length} dangling header/footer relationship(s) from ${holder.name}: ${ids.join(', ')}`,
    );
    removeRelationships(holder, dangling);
    if (holder.name === relationshipPartName(mainPartName(parts))) dropStoryReferences(parts, new Set(ids));
    count += ids.length;
  }
  return count;
}

function dropStoryReferences(parts: PackageParts, ids: ReadonlySet<string>): void {
  const main = parts.get(mainPartName(parts));
  if (!main) return;
  const references: XmlElement[] = [];
  visitElements(treeOf(main).root, (element) => {
    const isReference = element.tag === 'w:headerReference' || element.tag === 'w:footerReference';
    if (isReference && ids.has(relationshipId(element) ?? '')) references.push(element);
  });
  for (const reference of references) replaceElement(reference);
  main.isTreeChanged = true;
}

const RENAME_TRIES = 4;

/** The file appears under its name only when it is complete and on the disk. */
async function writeWhole(path: string, data: Buffer): Promise<void> {
  const temporary = temporaryBeside(path);
  try {
    const file = await open(temporary, 'wx');
    try {
      await file.writeFile(data);
      await file.sync();
    } finally {
      await file.close();
    }
    for (let attempt = 1; ; attempt++) {
      try {
        await rename(temporary, path);
        return;
      } catch (error) {
        // Virus scanners hold a fresh file for a moment.
        const isBusy = ['EBUSY', 'EPERM', 'EACCES'].includes(codeOf(error) ?? '');
        if (!isBusy || attempt === RENAME_TRIES) throw error;
        await wait(attempt * 100);
      }
    }
  } catch (error) {
    await rm(temporary, { force: true });
    throw explainFileError(error, path);
  }
}
