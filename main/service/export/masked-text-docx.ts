import { withoutSpace } from '#shared/without-space.ts';

const TITLE_WORDS = /公司|人民法院|通知|告知|声明|报告|申请书|起诉状/;
const MAX_TITLE_LENGTH = 24;

const FONT = 'Microsoft YaHei';
// In half points, the others in twentieths of a point
const FONT_SIZE = 24;
const SPACE_AFTER = 200;
const ONE_AND_A_HALF_LINES = 360;
const FIRST_LINE_INDENT = 480;

export function isTitle(paragraph: string): boolean {
  const compact = withoutSpace(paragraph);
  return compact.length > 0 && compact.length <= MAX_TITLE_LENGTH && TITLE_WORDS.test(compact);
}

/** A plain document from a masked text, whose paragraphs are parted by empty lines. */
export async function generateDesensitizedDocx(text: string): Promise<Uint8Array> {
  const { AlignmentType, Document, Packer, Paragraph, TextRun } = await import('docx');
  const paragraphs = text.split('\n\n').flatMap((part) => part.trim() || []);
  const children = paragraphs.map((paragraph, index) => {
    const title = index === 0 && isTitle(paragraph);
    return new Paragraph({
      children: paragraph
        .split('\n')
        .map(
          (text, line) => new TextRun({ text, break: line && 1, font: FONT, size: FONT_SIZE, bold: title }),
        ),
      spacing: { after: SPACE_AFTER, line: ONE_AND_A_HALF_LINES },
      ...(title ? { alignment: AlignmentType.CENTER } : { indent: { firstLine: FIRST_LINE_INDENT } }),
    });
  });
  return Packer.toBuffer(new Document({ sections: [{ properties: {}, children }] }));
}
