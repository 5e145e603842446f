// Where a document has text that gets its originals back, in the order in which the masking reported it.
import { attribute, isElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { messageOf } from '#shared/errors.ts';
import { MaskingError } from '../masking-error.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { mainPartName, partsWithRole } from '../package/package-preparation.ts';
import { logWarning } from '../progress.ts';
import { deletionsIn, type Passage, paragraphsIn } from './passages.ts';

const NOTE_KINDS = { footnote: 'footnotes', endnote: 'endnotes', comment: 'comments' } as const;
type NoteKind = keyof typeof NOTE_KINDS;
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
  notes: (Story & { kind: NoteKind })[];
}

export function readStories(parts: PackageParts): DocumentStories {
  const [main] = partsWithRole(parts, 'main');
  if (!main || treeOf(main).root.tag !== 'w:document') {
    throw new MaskingError('MAIN_PART_MISSING', `DOCX 缺少主文档内容（${mainPartName(parts)}）。`);
  }
  const body = { part: main, passages: paragraphsIn(treeOf(main).root) };
  const headers = partsWithRole(parts, 'footer', 'header').flatMap(readHeader);
  const deletions = [body, ...headers].map(({ part }) => ({
    part,
    passages: deletionsIn(treeOf(part).root),
  }));
  const notes = (Object.keys(NOTE_KINDS) as NoteKind[]).flatMap((kind) =>
    partsWithRole(parts, NOTE_KINDS[kind]).map((part) => {
      const own = treeOf(part).root.children.filter(isElement).filter(isNoteWithText);
      return { kind, part, passages: own.flatMap((note) => [...paragraphsIn(note), ...deletionsIn(note)]) };
    }),
  );
  return { body, headers, deletions, notes };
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
