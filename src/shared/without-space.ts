export function withoutSpace(text: string): string {
  return text.replace(/\s+/g, '');
}
