import { SaxesParser } from 'saxes';

export interface DocxElement {
  /** With its prefix: w:tbl */
  name: string;
  attributes: Readonly<Record<string, string>>;
  children: DocxElement[];
  /** Word never mixes text with elements, so beside children there is only the white space of pretty printing. */
  text: string;
}

function parse(xml: string): DocxElement {
  const root: DocxElement = { name: '', attributes: {}, children: [], text: '' };
  const open = [root];
  const addText = (text: string) => {
    open.at(-1)!.text += text;
  };
  const parser = new SaxesParser({ xmlns: false, position: false });
  parser.on('opentag', ({ name, attributes }) => {
    const element = { name, attributes, children: [], text: '' };
    open.at(-1)!.children.push(element);
    open.push(element);
  });
  parser.on('closetag', () => {
    open.pop();
  });
  parser.on('text', addText);
  parser.on('cdata', addText);
  parser.write(xml).close();
  return root;
}

export const docxXmlParser = { parse } as const;

export function childNamed(parent: DocxElement | undefined, name: string): DocxElement | undefined {
  return parent?.children.find((child) => child.name === name);
}

/** The text below an element in document order, without the elements that `skips` names. */
export function textBelow(element: DocxElement, skips?: string): string {
  if (element.children.length === 0) return element.text;
  let text = '';
  for (const child of element.children) if (child.name !== skips) text += textBelow(child, skips);
  return text;
}
