import { isScalar, parseDocument, visit } from 'yaml';
import type { MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import { type LocatedText, locateSourceValue, type SourceRange } from './value-location.ts';

export interface FrontMatter {
  state: MarkdownSourceSidecar['frontmatter'];
  nodeType: 'yaml' | 'yamlScalar';
  texts: LocatedText[];
}

/** A phone, account or identity number stands there without quotes as often as not. */
const IDENTIFYING_NUMBER = /\d{7}/;

/** The texts of a front matter, keys and values alike; all of it as one text when it isn't valid YAML. */
export function readFrontMatter(source: string, yaml: string, range: SourceRange): FrontMatter {
  const whole = locateSourceValue(source, yaml, range);
  // The position that the parser adds to its messages would quote the document.
  const document = parseDocument(yaml, { strict: false, prettyErrors: false });
  const errors = document.errors.map(({ message }) => message);
  if (errors.length > 0) {
    return { state: { present: true, valid: false, errors }, nodeType: 'yaml', texts: [whole] };
  }
  const texts: LocatedText[] = [];
  visit(document, {
    Scalar(_key, node) {
      if (!isScalar(node) || !node.range) return;
      const [start, end] = node.range;
      const place = { start: whole.sourceStart + start, end: whole.sourceStart + end };
      const text = typeof node.value === 'string' ? node.value : yaml.slice(start, end);
      if (text !== node.value && !IDENTIFYING_NUMBER.test(text)) return;
      texts.push(locateSourceValue(source, text, place));
    },
  });
  return { state: { present: true, valid: true, errors: [] }, nodeType: 'yamlScalar', texts };
}
