import { DocxCompatibilityError } from './docx-error.ts';
import { DocxPackage } from './docx-package.ts';
import { resolveMainPartPath } from './part-roles.ts';
import { readStory, type StoryParagraph } from './story.ts';

/** <w:altChunk r:id="rId5"/> stands for a whole file, which the word processor takes in when it opens the document. */
const IMPORTED_FILE = /<(?:\w{1,20}:)?altChunk[\s/>]/;

/** False also for what is no document: whoever reads it says so. */
export function hasImportedFile(bytes: Uint8Array): boolean {
  try {
    const docx = new DocxPackage(bytes);
    return IMPORTED_FILE.test(docx.readXml(resolveMainPartPath(docx)) ?? '');
  } catch {
    return false;
  }
}

/** One task reads the body of its document for the text, the text boxes and the tables. */
const readBodies = new WeakMap<Uint8Array, StoryParagraph[]>();

export function readMainStory(bytes: Uint8Array): StoryParagraph[] {
  const known = readBodies.get(bytes);
  if (known) return known;
  const docx = new DocxPackage(bytes);
  const xml = docx.readXml(resolveMainPartPath(docx));
  if (xml && IMPORTED_FILE.test(xml)) {
    throw new DocxCompatibilityError(
      'INVALID_PACKAGE',
      '该 DOCX 嵌有尚未并入正文的外部内容，无法完整检查。请用 Word 或 WPS 打开并另存为新的 .docx 后再导入。',
    );
  }
  const paragraphs = xml === undefined ? [] : readStory(xml, { strict: true });
  readBodies.set(bytes, paragraphs);
  return paragraphs;
}
