import { AI_COLLAB_EXCHANGE_MAX_BYTES } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';

/**
 * Several masked documents as one Markdown text, refused as soon as it grows too large. One that was not handed over has
 * no text, and keeps its number: the user knows his documents by their order.
 */
export async function combineDocuments(
  texts: AsyncIterable<string | undefined>,
  refusal: string,
): Promise<Buffer> {
  const sections: Buffer[] = [];
  let size = 0;
  let number = 0;
  for await (const text of texts) {
    number += 1;
    if (text === undefined) continue;
    const separator = sections.length > 0 ? '\n\n---\n\n' : '';
    const section = Buffer.from(`${separator}## 文档 ${number}\n\n${text}`);
    size += section.length;
    if (size > AI_COLLAB_EXCHANGE_MAX_BYTES) throw new AiCollabError('COMBINED_TOO_LARGE', refusal);
    sections.push(section);
  }
  return Buffer.concat(sections);
}

/** Stands for a document that could only be handed over as a picture. */
export function attachmentNotice(artifactId: string): string {
  return `本文件 Markdown 未能交付，请完整审查 attachments 中的假名附件 ${artifactId}。`;
}
