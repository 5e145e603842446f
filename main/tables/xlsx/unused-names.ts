// Excel makes a name of every cell of a column when asked to, and whole lists of people stand there although nothing uses
// them. What holds a masked text goes then; what a formula still needs stays, and is named to the user.
import { localName, readXmlStream } from '#main/base/xml/xml-reader.ts';
import { removeElements } from '#main/base/xml/xml-tree.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { TABLE_CANCELLED_TEXT } from '../table-limits.ts';
import type { StoredCell, TableSource } from '../table-source.ts';
import type { PackageEdit } from './package-edit.ts';
import { child, children, WORKBOOK_PART } from './package-parts.ts';

const FORMULA = /^(?:f|formula\d?|definedName|Fmla.*)$/;
const PART_WITH_FORMULAS = /^xl\/(?!(?:theme|_rels|sharedStrings|styles)\b).+\.(?:xml|vml)$/i;
/** Their names are their own. */
const NAMED = /^(?:definedName|sheet)$/;
/** The signs that a name may have. */
const WORDS = /[\p{L}\p{N}_.\\?]+/gu;
/** _xlnm.Print_Area */
const BUILT_IN = /^_xlnm\./i;

interface Search {
  isTelling(name: string): boolean;
  /** Whether a formula leaves as its value. */
  isFrozen(sheetId: string, cell: StoredCell): boolean;
  signal?: AbortSignal;
}

/** Answers whether any has gone. */
export async function removeUnusedNames(
  source: TableSource,
  edit: PackageEdit,
  { isTelling, isFrozen, signal }: Search,
): Promise<boolean> {
  const listOf = async () => child(await edit.edit(WORKBOOK_PART), 'definedNames');
  const names = children(await listOf(), 'definedName').map(({ attributes }) => attributes.name ?? '');
  // Formulas write them in any case.
  const unused = new Set(
    names.filter((name) => !BUILT_IN.test(name) && isTelling(name)).map((name) => name.toLowerCase()),
  );
  const note = (text: string) => {
    for (const word of text.toLowerCase().match(WORDS) ?? []) unused.delete(word);
  };
  if (unused.size > 0 && source.book.hasFormulas) {
    for (const { id } of source.book.sheets)
      for await (const { cells } of source.iterate(id, signal))
        for (const cell of cells) if (cell.formula && !isFrozen(id, cell)) note(cell.formula);
  }
  for (const part of edit.entries.keys()) {
    if (unused.size === 0) return false;
    throwIfAborted(signal, TABLE_CANCELLED_TEXT);
    if (PART_WITH_FORMULAS.test(part)) await readFormulas(edit.entryStream(part), note);
  }
  const list = await listOf();
  if (!list || unused.size === 0) return false;
  removeElements(list, ({ attributes }) => unused.has((attributes.name ?? '').toLowerCase()));
  // An empty list is taken for damage.
  if (children(list).length === 0) removeElements(await edit.edit(WORKBOOK_PART), (one) => one === list);
  return true;
}

/** Those beside the cells, and whatever attribute may lead to a name. */
async function readFormulas(part: AsyncIterable<Uint8Array>, note: (text: string) => void): Promise<void> {
  const open: string[] = [];
  let formula = '';
  const listener = {
    open(name: string, attributes: Record<string, string>) {
      const local = localName(name);
      open.push(local);
      for (const [key, value] of Object.entries(attributes))
        if (!(key === 'name' && NAMED.test(local))) note(value);
    },
    text(text: string) {
      if (FORMULA.test(open.at(-1) ?? '') && open.at(-2) !== 'c') formula += text;
    },
    close() {
      open.pop();
      if (formula) note(formula);
      formula = '';
    },
  };
  // Legacy drawings are often not well-formed.
  await readXmlStream(part, listener, { lenient: true, maxLength: Number.POSITIVE_INFINITY });
}
