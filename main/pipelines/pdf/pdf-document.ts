import { type OpenPdfDocument, pipelineService } from '../pipeline-services.ts';

const ERRORS_ONLY = 0;

/** Opens a PDF in this process for one question that needs no drawing, and closes it again. */
export async function askPdf<T>(
  bytes: Uint8Array,
  question: (document: OpenPdfDocument) => T | Promise<T>,
): Promise<T> {
  const { loadPdfLibrary, getPdfDecoderFolder } = pipelineService('pdf');
  const library = await loadPdfLibrary();
  // The library takes the bytes that it gets away from their owner.
  const data = new Uint8Array(bytes);
  const opening = library.getDocument({ data, wasmUrl: getPdfDecoderFolder(), verbosity: ERRORS_ONLY });
  try {
    return await question(await opening.promise);
  } finally {
    await opening.destroy();
  }
}
