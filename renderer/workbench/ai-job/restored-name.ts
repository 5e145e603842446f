// What a document is called when it comes back from an assistant. The file stays on this computer, so its name may say
// whom it is about.

import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { baseNameOf } from '../documents/document-names.ts';

/** "待审查合同_修订稿.docx": what every result is called to which the assistant gave no name. */
const UNNAMED = /^待审查合同(_修订稿\.\w+)$/;
/** A file name has room for 255 bytes, and the restore appends to it. */
const LONGEST_STEM = 60;

export function withDocumentName(job: AiCollabJobView, documentName: string | undefined): AiCollabJobView {
  const { pendingRestore } = job;
  const [, ending] = UNNAMED.exec(pendingRestore?.suggestedName ?? '') ?? [];
  if (!pendingRestore || !ending || !documentName) return job;
  const stem = [...baseNameOf(documentName)].slice(0, LONGEST_STEM).join('');
  return { ...job, pendingRestore: { ...pendingRestore, suggestedName: `${stem}${ending}` } };
}
