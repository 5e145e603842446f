// A name that was masked on the page still stands in places that no page shows: the document's properties, the
// description of a picture, the target of a link, the data behind a chart. Nobody reviews those places, so every
// entity counts there, wherever it was found.

import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { LiteralEraser } from '../literals/literal-eraser.ts';
import { createLookup, type LiteralLookup } from '../literals/literal-lookup.ts';
import { searchText } from '../literals/masking-entities.ts';
import { MaskingError } from '../masking-error.ts';
import { cleanEmbeddedFile, isFontOrMedia, isPicture, withoutHiddenData } from '../package/embedded-files.ts';
import type { PackagePart, PackageParts } from '../package/package-parts.ts';
import { commentParts, storyParts } from '../package/package-preparation.ts';
import { renameTellingParts } from '../package/part-names.ts';
import {
  isRelationshipPart,
  readRelationships,
  removePart,
  removeRelationships,
  targetPartName,
} from '../package/relationships.ts';
import { fontTexts } from '../package/whole-font.ts';
import { BLANK_PICTURE } from '../pictures/embedded-images.ts';
import { replaceInTargets, replaceInXmlPart } from './xml-texts.ts';

/** The entities in the forms in which the different kinds of parts are searched. */
interface Search {
  lookup: LiteralLookup;
  /** Made for the first file that needs it. */
  eraser: () => LiteralEraser;
  /** Files that could not be searched and lost their content for it. */
  emptied: Set<PackagePart>;
}

/** Answers how many embedded files had to be emptied. */
export async function redactHiddenText(
  parts: PackageParts,
  entities: readonly DocxMaskEntity[],
): Promise<number> {
  // A single character would hit something in every other word.
  const texts = entities.filter((entity) => [...searchText(entity)].length >= 2);
  if (texts.length === 0) {
    removeThumbnail(parts);
    renameTellingParts(parts, createLookup([]));
    for (const part of parts.values()) part.data = await withoutHiddenData(part.data);
    return 0;
  }
  let eraser: LiteralEraser | undefined;
  const search: Search = {
    lookup: createLookup(texts),
    eraser: () => (eraser ??= new LiteralEraser(texts.map(searchText))),
    emptied: new Set(),
  };
  const stories = new Set([...storyParts(parts), ...commentParts(parts)]);
  await cleanPackage(parts, search, 0, stories);
  renameTellingParts(parts, search.lookup);
  return search.emptied.size;
}

/** A workbook in a document in a document is the end of it; more is a trap. */
const MAX_NESTING = 3;

/**
 * Cleans every part; of the stories of the document itself only what their own passes don't reach. Answers
 * whether anything was changed.
 */
async function cleanPackage(
  parts: PackageParts,
  search: Search,
  depth: number,
  stories: ReadonlySet<PackagePart> = new Set(),
): Promise<boolean> {
  if (depth > MAX_NESTING) throw new MaskingError('INVALID_PACKAGE', '嵌入文件层数过多');
  let isChanged = removeThumbnail(parts);
  for (const part of parts.values()) {
    const name = part.name.toLowerCase();
    if (name === '[content_types].xml' || name.endsWith('/')) continue;
    if (isRelationshipPart(name)) {
      if (replaceInTargets(part, search.lookup) > 0) isChanged = true;
    } else if (/\.(?:xml|vml|svg)$/.test(name)) {
      if (cleanXmlPart(part, search, stories.has(part))) isChanged = true;
    } else if (isPicture(part)) {
      // The pictures of the document had their own pass; those of embedded files nobody has looked at.
      if (depth === 0) continue;
      part.data = BLANK_PICTURE;
      search.emptied.add(part);
      isChanged = true;
    } else if (isFontOrMedia(name)) {
      const texts = fontTexts(part.data);
      if (texts && search.eraser().erase(texts)) isChanged = true;
    } else {
      const cleaned = await cleanEmbeddedFile(
        part.name,
        part.data,
        search.eraser(),
        (inner) => cleanPackage(inner, search, depth + 1),
        () => search.emptied.add(part),
      );
      if (cleaned !== part.data) isChanged = true;
      part.data = cleaned;
    }
  }
  return isChanged;
}

/** The small picture of the first page was taken before anything was masked. */
function removeThumbnail(parts: PackageParts): boolean {
  const holder = parts.get('_rels/.rels');
  const relationships = readRelationships(holder).filter(({ type }) => type === 'thumbnail');
  if (holder) removeRelationships(holder, relationships);
  const names = [
    ...relationships.map(({ target }) => targetPartName(parts, '_rels/.rels', target)),
    ...[...parts.keys()].filter((name) => /^docprops\/thumbnail\./i.test(name)),
  ];
  for (const name of names) removePart(parts, name);
  return names.length > 0;
}

function cleanXmlPart(part: PackagePart, { lookup, eraser }: Search, isStory: boolean): boolean {
  let count = 0;
  try {
    count = replaceInXmlPart(part, lookup, isStory);
  } catch (error) {
    // Pictures and foreign data may be XML of a kind that isn't read here.
    if (!(error instanceof MaskingError)) throw error;
    const copy = Buffer.from(part.data);
    if (!eraser().erase(copy)) return false;
    part.data = copy;
    return true;
  }
  // What a program noted between the elements is not in the tree.
  if (part.data.includes('<!--')) part.isTreeChanged = true;
  return count > 0;
}
