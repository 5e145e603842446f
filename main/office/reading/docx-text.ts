import { localName, readXml, type XmlListener } from '#main/base/xml/xml-reader.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { DocxCompatibilityError } from './docx-error.ts';
import { DocxPackage } from './docx-package.ts';
import { readMainStory } from './main-part.ts';
import { resolveMainPartPath } from './part-roles.ts';
import { probeDocxPackage } from './probe.ts';
import { joinParagraphs, readStory } from './story.ts';

export interface DocxTextResult {
  /** Paragraphs with a blank line between them. */
  text: string;
  usedCompatibilityFallback: boolean;
  mainDocumentPath?: string;
  /** Why the text isn't the one of the usual reader. */
  extractorError?: string;
}

export async function extractDocxText(bytes: Uint8Array): Promise<DocxTextResult> {
  probeDocxPackage(bytes);
  let extractorError = 'DOCX 正文提取结果为空';
  try {
    const text = readMainStory(bytes)
      .map((paragraph) => paragraph.text)
      .filter((paragraph) => paragraph.trim() !== '')
      .join('\n\n');
    if (text !== '') return { text, usedCompatibilityFallback: false };
  } catch (error) {
    // What it says is for the user; another reader would find no more.
    if (error instanceof DocxCompatibilityError) throw error;
    if (codeOf(error) === 'XML_TOO_DEEP') {
      const message = '该文档的表格或其他结构嵌套过深，无法读取。请用 Word 简化后再导入。';
      throw new DocxCompatibilityError('INVALID_PACKAGE', message, { cause: error });
    }
    extractorError = messageOf(error);
  }
  try {
    return { ...readDocxCompatibilityText(bytes), usedCompatibilityFallback: true, extractorError };
  } catch (error) {
    if (error instanceof DocxCompatibilityError) throw error;
    throw new Error(
      'DOCX 文字读取失败。文件可能已损坏、加密，或使用了不兼容的文档结构。' +
        `兼容读取原因：${messageOf(error)}原始原因：${extractorError}`,
      { cause: error },
    );
  }
}

/** Takes every text below the body, whatever the elements around it, for documents of unusual structure. */
export function readDocxCompatibilityText(bytes: Uint8Array): { text: string; mainDocumentPath: string } {
  const docx = new DocxPackage(bytes);
  const mainDocumentPath = resolveMainPartPath(docx);
  const xml = docx.readXml(mainDocumentPath);
  if (xml === undefined) {
    throw new DocxCompatibilityError('MAIN_PART_MISSING', `DOCX 缺少主文档内容（${mainDocumentPath}）。`);
  }
  const flat = flattenBody(xml);
  if (flat === undefined) {
    throw new DocxCompatibilityError('BODY_MISSING', 'DOCX 主文档中不存在可识别的正文结构。');
  }
  const text = tidyLines(flat);
  if (text === '') {
    const message = 'DOCX 正文为空，或正文使用了当前版本无法读取的特殊结构。';
    throw new DocxCompatibilityError('TEXT_EMPTY', message);
  }
  return { text, mainDocumentPath };
}

const MARK_AT_START: ReadonlyMap<string, string> = new Map([
  ['tab', '\t'],
  ['br', '\n'],
  ['cr', '\n'],
]);
const MARK_AT_END: ReadonlyMap<string, string> = new Map([
  ['tc', '\t'],
  ['tr', '\n'],
  ['p', '\n'],
]);

function flattenBody(xml: string): string | undefined {
  const elements: string[] = [];
  let text = '';
  let body: 'before' | 'inside' | 'after' = 'before';
  let bodyDepth = 0;
  const add = (piece: string | undefined) => {
    if (piece && body === 'inside') text += piece;
  };
  const listener: XmlListener = {
    open(tag) {
      const name = localName(tag);
      if (name === 'body' && body === 'before') {
        body = 'inside';
        bodyDepth = elements.length;
      }
      // The tab stops of a paragraph's format bear the name of the character.
      if (elements[elements.length - 1] !== 'tabs') add(MARK_AT_START.get(name));
      elements.push(name);
    },
    close(tag) {
      elements.pop();
      add(MARK_AT_END.get(localName(tag)));
      if (body === 'inside' && elements.length === bodyDepth) body = 'after';
    },
    text: add,
  };
  try {
    readXml(xml, listener);
  } catch (error) {
    if (codeOf(error) === 'XML_DOCTYPE') {
      throw new DocxCompatibilityError(
        'INVALID_PACKAGE',
        'DOCX 主文档带有外部实体声明，为安全起见未读取。请用 Word 打开并另存为新的 .docx 后再导入。',
      );
    }
    throw new DocxCompatibilityError('INVALID_PACKAGE', 'DOCX 主文档 XML 已损坏，无法读取。');
  }
  return body === 'before' ? undefined : text;
}

function tidyLines(text: string): string {
  return text
    .split('\n')
    .map(withoutTrailingBlanks)
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function withoutTrailingBlanks(line: string): string {
  let end = line.length;
  while (end > 0 && (line[end - 1] === ' ' || line[end - 1] === '\t')) end--;
  return line.slice(0, end);
}

/** The text of an XML fragment; a blank stands between its paragraphs. For callers outside the application. */
export function extractDocxRunText(xml: string): string {
  return joinParagraphs(readStory(xml));
}
