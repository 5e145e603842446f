const ESCAPES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
  '\r': '&#13;',
};
const NEEDS_ESCAPE = /[&<>"'\x00-\x08\x0b-\x1f\ufffe\uffff]/g;

/** Characters that XML can't hold get the spreadsheet's own escape, _x0001_. */
export function xmlEscape(text: string): string {
  return text.replace(
    NEEDS_ESCAPE,
    (found) => ESCAPES[found] ?? `_x${found.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}_`,
  );
}

export function textElement(text: string): string {
  return `<t xml:space="preserve">${xmlEscape(text)}</t>`;
}
