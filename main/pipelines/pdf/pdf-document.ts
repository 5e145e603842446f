/** What can be asked of an open document without drawing it. */
export interface OpenPdfDocument {
  numPages: number;
  getPermissions(): Promise<number[] | null>;
}

interface PdfLibrary {
  getDocument(source: { data: Uint8Array; wasmUrl?: string; verbosity?: number }): {
    promise: Promise<OpenPdfDocument>;
    destroy(): Promise<void>;
  };
}

export interface PdfOpener {
  loadPdfLibrary(): Promise<PdfLibrary>;
  /** The folder of the library's image decoders. */
  getPdfDecoderFolder(): string | undefined;
}

const ERRORS_ONLY = 0;

/** Opens a PDF in this process for one question that needs no drawing, and closes it again. */
export async function askPdf<T>(
  { loadPdfLibrary, getPdfDecoderFolder }: PdfOpener,
  bytes: Uint8Array,
  question: (document: OpenPdfDocument) => T | Promise<T>,
): Promise<T> {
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
