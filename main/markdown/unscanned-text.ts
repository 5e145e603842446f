import type { Nodes, Yaml } from 'mdast';
import { loadYaml } from '#main/base/late-packages.ts';
import type { MarkdownParseResult } from './markdown-input-adapter.ts';
import { sourceRangeOf } from './syntax-tree.ts';

/** Names and titles. */
const HIDDEN_FIELDS = ['label', 'title'];
/** What follows the fence of a code block. */
const FENCE_FIELDS = ['lang', 'meta'];

/** What a document holds in places that detection doesn't read and the review doesn't show. */
export function collectUnscannedText(parsed: MarkdownParseResult): string {
  const { shownOnly } = parsed.options;
  const fields = shownOnly ? [...HIDDEN_FIELDS, ...FENCE_FIELDS] : HIDDEN_FIELDS;
  const parts: string[] = [];
  const open: Nodes[] = [parsed.tree];
  for (let node = open.pop(); node; node = open.pop()) {
    for (const field of fields) {
      const value = (node as unknown as Record<string, unknown>)[field];
      if (typeof value === 'string') parts.push(value);
    }
    if (node.type === 'yaml') parts.push(...betweenScalars(parsed, node));
    if (node.type === 'yaml' && shownOnly) parts.push(...commentsOf(node));
    if ('children' in node) for (const child of node.children) open.push(child);
  }
  return parts.join('\0');
}

/** Also those inside the stretch of a scalar, behind the sign that opens it: "甲: | # 乙". */
function commentsOf({ value }: Yaml): string[] {
  const { CST, Lexer } = loadYaml();
  return [...new Lexer().lex(value)].filter((token) => CST.tokenType(token) === 'comment');
}

/** Numbers, tags and names of a front matter. */
function betweenScalars({ source, sidecar }: MarkdownParseResult, node: Yaml): string[] {
  const range = sourceRangeOf(node);
  if (!range) return [];
  const parts: string[] = [];
  let cursor = range.start;
  for (const { kind, sourceStart, sourceEnd } of sidecar.regions) {
    if (kind !== 'frontmatter') break;
    parts.push(source.slice(cursor, sourceStart));
    cursor = Math.max(cursor, sourceEnd);
  }
  parts.push(source.slice(cursor, range.end));
  return parts;
}
