// Where a document has text that gets its originals back, in the order in which the masking reported it.
import { attribute, isElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { messageOf } from '#shared/errors.ts';
import { MaskingError } from '../masking-error.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { mainPartName } from '../package/package-preparation.ts';
import { readRelationships, relationshipPartName, targetPartName } from '../package/relationships.ts';
import { logWarning } from '../progress.ts';
import { deletionsIn, type Passage, paragraphsIn } from './passages.ts';

const NOTE_KINDS = ['footnote', 'endnote', 'comment'] as const;
const SEPARATORS = ['separator', 'continuationseparator'];

export interface Story {
  part: PackagePart;
  passages: Passage[];
}

export interface DocumentStories {
  body: Story;
  headers: Story[];
  /** Of the body, the headers and the footers. */
  deletions: Story[];
  notes: (Story & { kind: (typeof NOTE_KINDS)[number] })[];
}

export function readStories(parts: PackageParts): DocumentStories {
  // Some editors save the main part as "document2.xml".
  const main = relatedParts(parts, '', ['officeDocument'])[0] ?? parts.get(mainPartName(parts));
  if (!main || treeOf(main).root.tag !== 'w:document') {
    throw new MaskingError('MAIN_PART_MISSING', `DOCX 缺少主文档内容（${mainPartName(parts)}）。`);
  }
  const body = { part: main, passages: paragraphsIn(treeOf(main).root) };
  const headers = relatedParts(parts, main.name, ['header', 'footer']).flatMap(readHeader);
  const deletions = [body, ...headers].map(({ part }) => ({
    part,
    passages: deletionsIn(treeOf(part).root),
  }));
  const notes = NOTE_KINDS.flatMap((kind) => {
    const part = parts.get(`word/${kind}s.xml`);
    if (!part) return [];
    const own = treeOf(part).root.children.filter(isElement).filter(isNoteWithText);
    return { kind, part, passages: own.flatMap((note) => [...paragraphsIn(note), ...deletionsIn(note)]) };
  });
  return { body, headers, deletions, notes };
}

/** Each once, by name. */
function relatedParts(parts: PackageParts, owner: string, types: readonly string[]): PackagePart[] {
  const holder = relationshipPartName(owner);
  const names = readRelationships(parts.get(holder))
    .filter(({ type, isExternal }) => types.includes(type) && !isExternal)
    .map(({ target }) => targetPartName(parts, holder, target));
  return [...new Set(names)].sort().flatMap((name) => parts.get(name) ?? []);
}

/** A damaged header doesn't cost the user the rest of the document. */
function readHeader(part: PackagePart): Story[] {
  try {
    return [{ part, passages: paragraphsIn(treeOf(part).root) }];
  } catch (error) {
    logWarning(`页眉页脚还原失败(${part.name}): ${messageOf(error)}`);
    return [];
  }
}

function isNoteWithText(note: XmlElement): boolean {
  const type = attribute(note, 'type')?.toLowerCase() ?? '';
  return !SEPARATORS.includes(type) && !(Number(attribute(note, 'id')) < 0);
}

export function countElements(stories: readonly Story[], tag: string): number {
  let count = 0;
  for (const { part } of stories) {
    visitElements(treeOf(part).root, (element) => {
      if (element.tag === tag) count += 1;
    });
  }
  return count;
}
