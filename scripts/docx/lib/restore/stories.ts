// Where a document has text that gets its originals back, in the order in which the masking reported it.
import { attribute, isElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { messageOf } from '#shared/errors.ts';
import { MaskingError } from '../masking-error.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { mainPartName, partsWithRole } from '../package/package-preparation.ts';
import { logWarning } from '../progress.ts';
import { joinCutTokens } from './cut-tokens.ts';
import { type Passage, passagesIn } from './passages.ts';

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

export function readStories(parts: PackageParts, tokens: readonly string[]): DocumentStories {
  const rootOf = (part: PackagePart): XmlElement => {
    const { root } = treeOf(part);
    if (joinCutTokens(root, tokens)) part.isTreeChanged = true;
    return root;
  };
  const [main] = partsWithRole(parts, 'main');
  if (!main || treeOf(main).root.tag !== 'w:document') {
    throw new MaskingError('MAIN_PART_MISSING', `DOCX 缺少主文档内容（${mainPartName(parts)}）。`);
  }
  const body = { part: main, passages: passagesIn(rootOf(main)).texts };
  const headers = partsWithRole(parts, 'footer', 'header').flatMap((part) => readHeader(part, rootOf));
  const deletions = [body, ...headers].map(({ part }) => ({
    part,
    passages: passagesIn(treeOf(part).root).deletions,
  }));
  const notes = (Object.keys(NOTE_KINDS) as NoteKind[]).flatMap((kind) =>
    partsWithRole(parts, NOTE_KINDS[kind]).map((part) => {
      const own = rootOf(part).children.filter(isElement).filter(isNoteWithText);
      let count = 0;
      const passages = own.flatMap((note) => {
        const { texts, deletions: deleted } = passagesIn(note, count);
        count += texts.length;
        return [...texts, ...deleted];
      });
      return { kind, part, passages };
    }),
  );
  return { body, headers, deletions, notes };
}

/** A damaged header doesn't cost the user the rest of the document. */
function readHeader(part: PackagePart, rootOf: (part: PackagePart) => XmlElement): Story[] {
  try {
    return [{ part, passages: passagesIn(rootOf(part)).texts }];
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
