/** A text in compatibility form without any white space: what two readings of one place are compared by. */
export function compactText(text: string): string {
  return text.normalize('NFKC').replace(/\s+/g, '');
}
