import type { Nodes, Root } from 'mdast';
import { fromMarkdown } from 'mdast-util-from-markdown';
import { frontmatterFromMarkdown } from 'mdast-util-frontmatter';
import { gfmFromMarkdown } from 'mdast-util-gfm';
import { frontmatter } from 'micromark-extension-frontmatter';
import { gfm } from 'micromark-extension-gfm';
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

const BYTE_ORDER_MARK = '\uFEFF';
const SECTION_LENGTH = 10_000;
/** An empty line above text that can't go on with a list or a front matter. */
const SECTION_END = /\n[ \t]*\r?\n(?=[\p{L}#>|\u3000-\u303F\uFF01-\uFF5E]|\[(?!\^)|\*\*)/gu;
/** "[1]:", "[^注]:" */
const DEFINED_NAME = /^\[((?:[^[\]\\]|\\.){1,999})\]:/s;
const BRACKETS = /\[((?:[^[\]\\]|\\.){1,999})\]/gs;

export function parseSyntaxTree(source: string, sectionLength = SECTION_LENGTH): Root {
  const sections = readSections(source, sectionLength);
  if (sections.length > 1) resolveNames(sections);
  return { type: 'root', children: sections.flatMap(placeChildren) };
}

function parse(text: string): Root {
  // The parser drops one leading mark and counts its offsets without it. The file's own is gone by now: a further
  // one is text.
  return fromMarkdown(BYTE_ORDER_MARK + text, {
    extensions: [gfm(), frontmatter(['yaml'])],
    mdastExtensions: [gfmFromMarkdown(), frontmatterFromMarkdown(['yaml'])],
  });
}

function readSections(source: string, sectionLength: number): Section[] {
  const sections: Section[] = [];
  let line = 1;
  for (let offset = 0; offset < source.length || offset === 0; ) {
    // A front matter may hold empty lines.
    const least = offset === 0 && source.startsWith('---') ? source.indexOf('\n---', 3) : 0;
    for (let length = Math.max(sectionLength, least); ; length *= 2) {
      SECTION_END.lastIndex = offset + length;
      const end = SECTION_END.exec(source) ? SECTION_END.lastIndex : source.length;
      const text = source.slice(offset, end);
      const below = end === source.length ? '' : source[end] === '>' ? '> end' : 'end';
      const tree = parse(text + below);
      const next = tree.children.at(-1)?.position?.start;
      if (below && next?.offset !== text.length) continue;
      sections.push({ text, tree, offset, line, above: '', below });
      if (!below) return sections;
      line += next!.line - 1;
      offset = end;
      break;
    }
  }
  return sections;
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
    section.tree = parse(section.above + section.text + section.below);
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
  const open: Nodes[] = [...own];
  for (let node = open.pop(); node; node = open.pop()) {
    for (const point of node.position ? [node.position.start, node.position.end] : []) {
      point.offset! += offset - above.length;
      point.line += line - 1 - linesAbove;
    }
    if ('children' in node) open.push(...node.children);
  }
  return own;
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
