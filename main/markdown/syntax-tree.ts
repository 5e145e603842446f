import type { Nodes, Root } from 'mdast';
import { fromMarkdown } from 'mdast-util-from-markdown';
import { frontmatterFromMarkdown } from 'mdast-util-frontmatter';
import { gfmFromMarkdown } from 'mdast-util-gfm';
import { frontmatter } from 'micromark-extension-frontmatter';
import { gfm } from 'micromark-extension-gfm';
import { readSimpleBlock } from './simple-blocks.ts';
import type { SourceRange } from './value-location.ts';

/** A piece of a document that is read by itself: the parser's work grows with the square of what it is given. */
interface Section {
  text: string;
  tree: Root;
  /** Where its text begins in the document. */
  offset: number;
  line: number;
  /** Was read in front of its text. */
  above: string;
  /** Was read behind it, in place of what follows. Code or a comment that goes on swallows it. */
  below: string;
}

type SectionText = Omit<Section, 'offset' | 'line'>;

const BYTE_ORDER_MARK = '\uFEFF';
const MARKDOWN = { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] };
const WITH_FRONT_MATTER = {
  extensions: [gfm(), frontmatter(['yaml'])],
  mdastExtensions: [gfmFromMarkdown(), frontmatterFromMarkdown(['yaml'])],
};
/** Below a mere line at the start, the parser would look for its end, and then read lists as paragraphs. */
const FRONT_MATTER = /^---[ \t]*[\r\n](?:.*?[\r\n])??---[ \t]*(?:[\r\n]|$)/s;
const SECTION_LENGTH = 10_000;
/** An empty line above text that can't go on with a list or a front matter. */
const SECTION_END = /\n[ \t]*\r?\n(?=[\p{L}#>|\u3000-\u303F\uFF01-\uFF5E]|\[(?!\^)|\*\*)/gu;
const LINE_END = /\r\n?|\n/g;
/** "[1]:", "[^注]:" */
const DEFINED_NAME = /^\[((?:[^[\]\\]|\\.){1,999})\]:/s;
const BRACKETS = /\[((?:[^[\]\\]|\\.){1,999})\]/gs;

export function parseSyntaxTree(source: string, sectionLength = SECTION_LENGTH): Root {
  const sections = readSections(source, sectionLength);
  if (sections.length > 1) resolveNames(sections);
  return { type: 'root', children: sections.flatMap(placeChildren) };
}

/**
 * In one piece.
 * @param offset Where the text begins in its document.
 */
export function parseWhole(text: string, offset = 0): Root {
  const options = offset === 0 && FRONT_MATTER.test(text) ? WITH_FRONT_MATTER : MARKDOWN;
  // The parser drops one leading mark and counts its offsets without it. The file's own is gone by now: a further
  // one is text.
  return fromMarkdown(BYTE_ORDER_MARK + text, options);
}

function readSections(source: string, sectionLength: number): Section[] {
  const sections: Section[] = [];
  let offset = 0;
  let line = 1;
  do {
    const section = readSimpleSection(source, offset) ?? readSection(source, offset, sectionLength);
    sections.push({ ...section, offset, line });
    offset += section.text.length;
    line += section.text.match(LINE_END)?.length ?? 0;
  } while (offset < source.length);
  return sections;
}

/** With the empty line below it, behind which everything begins anew. */
function readSimpleSection(source: string, offset: number): SectionText | undefined {
  const block = readSimpleBlock(source, offset);
  if (!block) return undefined;
  const text = source.slice(offset, offset + block.position!.end.offset! + 2);
  return { text, tree: { type: 'root', children: [block] }, above: '', below: '' };
}

function readSection(source: string, offset: number, sectionLength: number): SectionText {
  // A front matter may hold empty lines.
  const least = offset === 0 && source.startsWith('---') ? source.indexOf('\n---', 3) : 0;
  for (let length = Math.max(0, least); ; length *= 2) {
    const end = sectionEnd(source, offset + length, offset + sectionLength);
    length = end - offset;
    const text = source.slice(offset, end);
    const below = end === source.length ? '' : source[end] === '>' ? '> end' : 'end';
    const tree = parseWhole(text + below, offset);
    const next = tree.children.at(-1)?.position?.start;
    if (!below || next?.offset === text.length) return { text, tree, above: '', below };
  }
}

/** A section that is long enough ends with the next empty line, and any before a simple block. */
function sectionEnd(source: string, from: number, enough: number): number {
  SECTION_END.lastIndex = from;
  while (SECTION_END.test(source)) {
    const end = SECTION_END.lastIndex;
    if (end >= enough || readSimpleBlock(source, end)) return end;
  }
  return source.length;
}

/** A name may be defined in one section and used in another. */
function resolveNames(sections: Section[]): void {
  const definitions = new Map<string, { section: Section; text: string }>();
  for (const section of sections) {
    const open: Nodes[] = [section.tree];
    for (let node = open.pop(); node; node = open.pop()) {
      if (node.type === 'definition' || node.type === 'footnoteDefinition') {
        const offset = sourceRangeOf(node)?.start ?? 0;
        const found = DEFINED_NAME.exec(section.text.slice(offset, offset + 1002));
        if (found) definitions.set(normalizeName(found[1]), { section, text: `${found[0]} x\n` });
      }
      if ('children' in node) open.push(...node.children);
    }
  }
  if (definitions.size === 0) return;
  for (const section of sections) {
    const missing = new Set<string>();
    for (const [, name] of section.text.matchAll(BRACKETS)) {
      const definition = definitions.get(normalizeName(name));
      if (definition && definition.section !== section) missing.add(definition.text);
    }
    if (missing.size === 0) continue;
    const names = `${[...missing].join('\n')}\n`;
    // Below the first section, which may begin with a front matter; above others, which may end within code.
    if (section.offset > 0) section.above = names;
    else section.below += `\n\n${names}`;
    section.tree = parseWhole(section.above + section.text + section.below, section.offset);
  }
}

function normalizeName(name: string): string {
  return name.trim().replace(/\s+/g, ' ').toLowerCase().toUpperCase();
}

function placeChildren({ text, tree, offset, line, above }: Section): Root['children'] {
  const own = tree.children.filter((node) => {
    const start = (sourceRangeOf(node)?.start ?? 0) - above.length;
    return start >= 0 && start < text.length;
  });
  if (offset === 0) return own;
  const linesAbove = above.split('\n').length - 1;
  movePositions(own, offset - above.length, line - 1 - linesAbove);
  return own;
}

/** To where the text that they were read from stands in its document. */
export function movePositions(nodes: readonly Nodes[], offset: number, lines: number): void {
  const open: Nodes[] = [...nodes];
  for (let node = open.pop(); node; node = open.pop()) {
    for (const point of node.position ? [node.position.start, node.position.end] : []) {
      point.offset! += offset;
      point.line += lines;
    }
    if ('children' in node) open.push(...node.children);
  }
}

export function sourceRangeOf({ position }: Nodes): SourceRange | undefined {
  const start = position?.start.offset;
  const end = position?.end.offset;
  return start === undefined || end === undefined || end < start ? undefined : { start, end };
}

export function plainTextOf(node: Nodes): string {
  if ('value' in node) return node.value;
  if ('alt' in node && node.alt) return node.alt;
  return 'children' in node ? node.children.map(plainTextOf).join('') : '';
}
