// SmartArt and charts keep their text in parts of their own. A shareholding chart is nothing but names. WordArt
// and watermarks keep theirs in an attribute, and so do lists with the words that stand around their numbers.
import { localAttribute, localName, readXml, type XmlAttributes } from '#main/base/xml/xml-reader.ts';
import { DocxPackage } from './docx-package.ts';
import { type PartRole, readPartRoles } from './part-roles.ts';
import { normalizeDocxText } from './text-form.ts';

/** A paragraph of a shape, or one label of a chart. */
const UNITS = new Set(['p', 'v', 'pt']);
const TEXTS = new Set(['t', 'v', 'pt']);
/** The values that a chart draws. */
const NUMBERS = new Set(['numCache', 'numLit', 'numDim']);
const NUMBERING_PART = /^word\/numbering[^/]*\.xml$/i;
/** 第%1条, 附件%1 */
const USUAL_NUMBERING =
  /%\d|第|附[件录表]|[章节条款项编篇卷目部分图表例注]|Article|Section|Chapter|Part|Appendix|Exhibit|Schedule|Annex/gi;
const IS_TELLING = /[\p{L}\p{N}].*[\p{L}\p{N}]/u;

/** One line for each different text, since SmartArt stores every text twice: [图表] 甲公司 */
export function readDocxDrawingText(bytes: Uint8Array): string {
  const docx = new DocxPackage(bytes);
  const lines = new Set(drawnTexts(docx).map(({ text }) => `[图表] ${text}`));
  for (const name of docx.names.filter((name) => NUMBERING_PART.test(name)))
    for (const text of numberingTextsOf(docx.readXml(name) ?? '')) lines.add(`[编号] ${text}`);
  return [...lines].join('\n');
}

/** Watermarks: what is drawn in headers and footers, and nowhere else. */
export function readDocxWatermarks(bytes: Uint8Array): Set<string> {
  const drawn = drawnTexts(new DocxPackage(bytes));
  const isOnPages = ({ role }: DrawnText) => role === 'header' || role === 'footer';
  const others = new Set(drawn.filter((text) => !isOnPages(text)).map(({ text }) => text));
  return new Set(drawn.flatMap(({ text }) => (others.has(text) ? [] : text)));
}

interface DrawnText {
  text: string;
  role: PartRole;
}

function drawnTexts(docx: DocxPackage): DrawnText[] {
  return [...readPartRoles(docx)].flatMap(([name, role]) => {
    const xml = docx.readXml(name) ?? '';
    return (role === 'drawing' ? textsOf(xml) : wordArtOf(xml)).map((text) => ({ text, role }));
  });
}

export function countChartsWithNumbers(docx: DocxPackage): number {
  return [...readPartRoles(docx)].filter(
    ([name, role]) => role === 'drawing' && /[<:]num(?:Cache|Lit|Dim)\b/.test(docx.readXml(name) ?? ''),
  ).length;
}

function asLine(text: string): string {
  return normalizeDocxText(text.replace(/\s+/g, ' ')).trim();
}

function wordArtOf(xml: string): string[] {
  if (!xml.includes('textpath')) return [];
  const texts: string[] = [];
  const open = (tag: string, { string: text = '' }: XmlAttributes) => {
    if (localName(tag) === 'textpath') texts.push(asLine(text));
  };
  readXml(xml, { open }, { lenient: true });
  return texts.filter(Boolean);
}

/** 张三案证据%1 */
function numberingTextsOf(xml: string): string[] {
  const texts: string[] = [];
  const open = (tag: string, attributes: XmlAttributes) => {
    const text = localName(tag) === 'lvlText' ? (localAttribute(attributes, 'val') ?? '') : '';
    if (IS_TELLING.test(text.replace(USUAL_NUMBERING, ''))) texts.push(asLine(text.replace(/%\d/g, '')));
  };
  readXml(xml, { open }, { lenient: true });
  return texts;
}

function textsOf(xml: string): string[] {
  const texts: string[] = [];
  const elements: string[] = [];
  let text = '';
  let isInNumbers = false;
  readXml(
    xml,
    {
      open(tag) {
        const name = localName(tag);
        elements.push(name);
        if (NUMBERS.has(name)) isInNumbers = true;
        if (name === 'br') text += ' ';
      },
      text(piece) {
        if (!isInNumbers && TEXTS.has(elements[elements.length - 1])) text += piece;
      },
      close() {
        const name = elements.pop() ?? '';
        if (NUMBERS.has(name)) isInNumbers = false;
        if (!UNITS.has(name)) return;
        const line = asLine(text);
        if (line) texts.push(line);
        text = '';
      },
    },
    { lenient: true },
  );
  return texts;
}
