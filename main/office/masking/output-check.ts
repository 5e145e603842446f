/*
 * Compares a Word package before and after masking and answers with the first loss that the
 * options don't excuse. The tests run from the coarse to the fine: an empty output, the parts
 * without which no document opens, the parts that carry layout and notes, embedded files and
 * pictures, and at last the number of tables, sections and text boxes in the body. An exception on
 * the way, such as from a damaged package, becomes a failed check too, so a caller has just one
 * kind of answer to handle.
 */
import { basename } from 'node:path/posix';
import { localName, readXml } from '#main/base/xml/xml-reader.ts';
import { messageOf } from '#shared/errors.ts';
import { DocxPackage } from '../reading/docx-package.ts';
import { type PartRole, readPartRoles, resolveMainPartPath } from '../reading/part-roles.ts';

export interface PreservedOutputOptions {
  stripHeaders?: boolean;
  stripImages?: boolean;
  /**
   * Just 'remove' excuses a lost comments part; 'keep' and 'anonymize' are tested alike.
   */
  commentMode: 'keep' | 'remove' | 'anonymize';
}

export interface PreservedOutputCheck {
  ok: boolean;
  error?: string;
}

const OUTPUT = '输出 Word 文档（.docx）';
const REQUIRED_PARTS = ['[Content_Types].xml', '_rels/.rels'];

/** What carries the layout; no masking has a reason to lose any of it. */
const LAYOUT_PARTS = [
  /^word\/(?:styles|numbering|settings|fontTable)\.xml$/,
  /^(?:word\/(?:theme|drawings)|customXml)\//,
];
/** Files that may bear the name of a person, and another one afterwards. */
const EMBEDDED_FILE = /^word\/embeddings\//;
const MEDIA_FILE = /^word\/media\//;

const COUNTED_ELEMENTS = ['w:tbl', 'w:sectPr', 'w:txbxContent'];

/** Tests that a masked copy still has the parts and structures of its original. */
export function validatePreservedDocxOutput(
  input: Uint8Array,
  output: Uint8Array,
  options: PreservedOutputOptions,
): PreservedOutputCheck {
  try {
    const error = findLoss(input, output, options);
    return error ? { ok: false, error } : { ok: true };
  } catch (error) {
    const reason = messageOf(error);
    return { ok: false, error: `${OUTPUT} 结构校验失败: ${reason}` };
  }
}

function findLoss(
  input: Uint8Array,
  output: Uint8Array,
  options: PreservedOutputOptions,
): string | undefined {
  if (output.length === 0) return `${OUTPUT} 不存在或文件过小`;
  const before = new DocxPackage(input);
  const after = new DocxPackage(output);
  const present = new Set(partNames(after));

  // The name comes from the original, so the output has to keep its main part under the same path.
  const mainPart = resolveMainPartPath(before);
  const missing = [...REQUIRED_PARTS, mainPart].find((name) => !present.has(name));
  if (missing) return `${OUTPUT} 缺少必要部件: ${missing}`;

  // The list never holds undefined; its type admits it so that the role of a part without one can
  // be looked up in it.
  const lasting: readonly (PartRole | undefined)[] = [
    ...(['footnotes', 'endnotes'] as const),
    ...(options.stripHeaders ? [] : (['header', 'footer'] as const)),
    ...(options.commentMode === 'remove' ? [] : (['comments'] as const)),
  ];
  const roles = readPartRoles(before);
  const names = partNames(before);
  const relationships = names.filter((name) => name.endsWith('.rels')).map((name) => before.readXml(name));
  // What the package doesn't lead to shows nowhere, and goes.
  const isUsed = (name: string) => relationships.some((xml) => xml?.includes(basename(name)));
  const isKept = (name: string) =>
    lasting.includes(roles.get(name)) || (LAYOUT_PARTS.some((pattern) => pattern.test(name)) && isUsed(name));
  // Parts with a role or layout are compared by name, embedded files and media by number, since
  // those may be renamed.
  const lost =
    names.find((name) => isKept(name) && !present.has(name)) ??
    findLostFile(EMBEDDED_FILE, names, present) ??
    (options.stripImages ? undefined : findLostFile(MEDIA_FILE, names, present));
  if (lost) return `${OUTPUT} 丢失原有版式部件: ${lost}`;

  const bodyBefore = before.readXml(mainPart) ?? '';
  const bodyAfter = after.readXml(mainPart) ?? '';
  for (const element of COUNTED_ELEMENTS) {
    // A picture takes the text boxes along that are grouped with it.
    if (element === 'w:txbxContent' && options.stripImages) continue;
    // Counting tags is cheap and includes what tracked changes remove, so the original is parsed
    // just when the output has fewer. With 3 tables before, one of them deleted by a tracked
    // change, 2 afterwards pass and 1 is reported as 2 -> 1.
    const has = countStartTags(bodyAfter, element);
    if (has >= countStartTags(bodyBefore, element)) continue;
    const had = countLasting(bodyBefore, localName(element));
    if (has < had) return `${OUTPUT} 的 ${element} 结构数量减少 (${had} -> ${has})`;
  }
  return undefined;
}

function findLostFile(
  kind: RegExp,
  before: readonly string[],
  present: ReadonlySet<string>,
): string | undefined {
  const files = before.filter((name) => kind.test(name));
  const left = [...present].filter((name) => kind.test(name)).length;
  // Two files that both got new names still count as two, and nothing is lost. When the number
  // fell, the first old name that is gone stands for the loss.
  return left < files.length ? files.find((name) => !present.has(name)) : undefined;
}

function partNames(docx: DocxPackage): string[] {
  return docx.entries.map(({ name }) => name).filter((name) => !name.endsWith('/'));
}

function countStartTags(xml: string, element: string): number {
  // The lookahead keeps w:tbl from also matching w:tblPr or w:tblGrid.
  return xml.match(new RegExp(`<${element}(?=\\s|/?>)`, 'g'))?.length ?? 0;
}

/**
 * Local names: deleted text, the old place of moved text, and records of former properties such as
 * rPrChange.
 */
const REMOVED = /^(?:del|moveFrom|.*Change)$/;

/** Counts the elements that are still there once the tracked changes are accepted. */
function countLasting(xml: string, wanted: string): number {
  const elements: string[] = [];
  /** For each open table and row, the count before it and whether anything of it lasts. */
  const open: { countBefore: number; lasts: boolean }[] = [];
  let count = 0;
  let removedDepth = 0;
  readXml(xml, {
    open(tag) {
      const name = localName(tag);
      const parent = elements[elements.length - 1];
      elements.push(name);
      // The count is noted before the element itself is added below, so that going back to it also
      // drops the table. A row lasts until it is found deleted, a table lasts once one of its rows
      // does.
      if (name === 'tbl' || name === 'tr') open.push({ countBefore: count, lasts: name === 'tr' });
      // A deleted row is marked by an empty del within its trPr, not by an element around the row.
      if (name === 'del' && parent === 'trPr') open[open.length - 1].lasts = false;
      if (REMOVED.test(name)) removedDepth += 1;
      if (name === wanted && removedDepth === 0) count += 1;
    },
    close(tag) {
      const name = localName(tag);
      elements.pop();
      if (REMOVED.test(name)) removedDepth -= 1;
      if (name !== 'tbl' && name !== 'tr') return;
      const { countBefore, lasts } = open.pop()!;
      // Drops whatever was counted inside, nested tables included. A table whose single row is
      // deleted goes from 0 to 1 and back to 0.
      if (!lasts) count = countBefore;
      else if (name === 'tr') open[open.length - 1].lasts = true;
    },
  });
  return count;
}
