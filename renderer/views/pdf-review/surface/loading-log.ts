// How the loading of PDF files went, for callers outside the application that look for a fault. Nothing protects what a
// browser stores, so a line holds nothing of the document: no name, no size, no number of pages.

const STORAGE_KEY = 'PDF_REVIEW_LOGS';
const MOST_LINES = 100;

export function logPdfLoading(message: string): void {
  const line = `${new Date().toISOString()}: ${message.replaceAll(/\s*\n\s*/g, ' ')}`;
  try {
    const lines = localStorage.getItem(STORAGE_KEY)?.split('\n') ?? [];
    localStorage.setItem(STORAGE_KEY, [...lines, line].slice(-MOST_LINES).join('\n'));
  } catch {
    // The review needs no log.
  }
}
