// Documents of the kinds that users bring, written for these tests. What must be hidden is marked
// in the text itself as {{type:text}}, so that a document reads like the real thing beside its expectations.
// {{may:text}} marks what may be hidden as well as left, such as the court that a judgment comes from.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

export interface ExpectedFinding {
  type: string;
  text: string;
  start: number;
  end: number;
}

export interface MarkedDocument {
  name: string;
  text: string;
  expected: ExpectedFinding[];
  tolerated: ExpectedFinding[];
}

// {{name_cn:张三}}
const MARK = /\{\{([a-z_]+):([^{}]+)\}\}/g;

export function readMarked(name: string, marked: string): MarkedDocument {
  const marks: ExpectedFinding[] = [];
  let text = '';
  let from = 0;
  for (const mark of marked.matchAll(MARK)) {
    text += marked.slice(from, mark.index);
    marks.push({ type: mark[1], text: mark[2], start: text.length, end: text.length + mark[2].length });
    text += mark[2];
    from = mark.index + mark[0].length;
  }
  return {
    name,
    text: text + marked.slice(from),
    expected: marks.filter(({ type }) => type !== 'may'),
    tolerated: marks.filter(({ type }) => type === 'may'),
  };
}

export function loadDocuments(): MarkedDocument[] {
  const folder = join(process.cwd(), 'tests', 'documents');
  return readdirSync(folder)
    .filter((file) => file.endsWith('.txt'))
    .map((file) => readMarked(file.replace(/\.txt$/, ''), readFileSync(join(folder, file), 'utf8')));
}
