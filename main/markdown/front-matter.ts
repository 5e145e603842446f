import { loadYaml } from '#main/base/late-packages.ts';
import type { MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import type { Label } from './labels.ts';
import { type LocatedText, locateSourceValue, type SourceRange, wholeText } from './value-location.ts';

interface FrontMatterText {
  text: LocatedText;
  nodeType: 'yaml' | 'yamlKey' | 'yamlScalar' | 'yamlComment';
}

export interface FrontMatter {
  state: MarkdownSourceSidecar['frontmatter'];
  texts: FrontMatterText[];
  /** Of "&name" and "*name". */
  labels: Label[];
}

/** A phone, account or identity number stands there without quotes as often as not. */
const IDENTIFYING_NUMBER = /\d{7}/;
/** "# ", "!" */
const TEXT_MARK = /^[#!\s]+/;

/**
 * The texts of a front matter, keys, values and comments alike; all of it as one text when it isn't valid YAML.
 * With `shownOnly`, no comments, and of the numbers only long ones; with `omitsNumbers` not even those.
 */
export function readFrontMatter(
  source: string,
  yaml: string,
  range: SourceRange,
  { shownOnly, omitsNumbers }: { shownOnly?: boolean; omitsNumbers?: boolean } = {},
): FrontMatter {
  const { isScalar, parseDocument, visit } = loadYaml();
  const whole = locateSourceValue(source, yaml, range);
  // The position that the parser adds to its messages would quote the document.
  const document = parseDocument(yaml, { strict: false, prettyErrors: false });
  const errors = document.errors.map(({ message }) => message);
  if (errors.length > 0) {
    const texts: FrontMatterText[] = [{ text: whole, nodeType: 'yaml' }];
    return { state: { present: true, valid: false, errors }, texts, labels: [] };
  }
  const texts: FrontMatterText[] = [];
  visit(document, {
    Scalar(role, node) {
      if (!isScalar(node) || !node.range) return;
      const [start, end] = node.range;
      const place = { start: whole.sourceStart + start, end: whole.sourceStart + end };
      const text = typeof node.value === 'string' ? node.value : yaml.slice(start, end);
      const isRead = !omitsNumbers && (shownOnly ? IDENTIFYING_NUMBER : /\d/).test(text);
      if (text !== node.value && !isRead) return;
      texts.push({
        text: locateSourceValue(source, text, place),
        nodeType: role === 'key' ? 'yamlKey' : 'yamlScalar',
      });
    },
  });
  const { comments, labels } = readMarks(yaml, whole.sourceStart);
  if (!shownOnly && comments.length > 0) {
    texts.push(...comments.map((text): FrontMatterText => ({ text, nodeType: 'yamlComment' })));
    texts.sort((a, b) => a.text.sourceStart - b.text.sourceStart);
  }
  return { state: { present: true, valid: true, errors: [] }, texts, labels };
}

/** What stands beside the keys and values: comments, tags such as "!name", and the names of values. */
function readMarks(yaml: string, sourceStart: number): { comments: LocatedText[]; labels: Label[] } {
  const { CST, Lexer } = loadYaml();
  const comments: LocatedText[] = [];
  const labels: Label[] = [];
  let offset = 0;
  for (const token of new Lexer().lex(yaml)) {
    // The lexer's own signs stand for no text.
    if (!yaml.startsWith(token, offset)) continue;
    const end = sourceStart + offset + token.length;
    offset += token.length;
    const type = CST.tokenType(token);
    if (type === 'comment' || (type === 'tag' && !token.startsWith('!!'))) {
      const text = token.replace(TEXT_MARK, '');
      comments.push(wholeText(text, { start: end - text.length, end }, true));
    } else if (type === 'anchor' || type === 'alias') {
      const name = token.slice(1);
      labels.push({ name, key: `value:${name}`, start: end - name.length, end });
    }
  }
  return { comments, labels };
}
