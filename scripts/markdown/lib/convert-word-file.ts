import mammoth from 'mammoth';
import { htmlToMarkdown } from './html-to-markdown.ts';
import { LABEL_TAG } from './inline-text.ts';
import { LABEL_STYLE, plainWordFile } from './plain-word-file.ts';

export async function convertWordFile(docx: Uint8Array): Promise<string> {
  const buffer = await plainWordFile(docx);
  const { value } = await mammoth.convertToHtml(
    { buffer },
    { styleMap: [`r.${LABEL_STYLE} => ${LABEL_TAG}`, 'comment-reference => sup'] },
  );
  return htmlToMarkdown(value);
}
