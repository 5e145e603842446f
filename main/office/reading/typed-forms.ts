// Detection reads "华砺(上海)有限公司" where the document says "华砺（上海）有限公司". A restore has to write the latter.
import { localName, readXml } from '#main/base/xml/xml-reader.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { DocxPackage } from './docx-package.ts';
import { foldedCodeAt, foldedText } from './folded-text.ts';
import { readPartRoles } from './part-roles.ts';

/** Detection leaves their width alone, and another place may have the other one: 附件3。5万元 is no 3.5万元. */
const KEPT = /[，。；,.;]/;

/** Each text with the characters of its first place in the document, and its own blanks. Only those that differ. */
export function findTypedForms(bytes: Uint8Array, texts: readonly string[]): Map<string, string> {
  const whole = readTypedText(new DocxPackage(bytes));
  const typed = withoutIgnored(whole);
  const places = findPatternMatches(foldedText(whole), [...new Set(texts.map(foldedText))].filter(Boolean));
  const forms = new Map<string, string>();
  for (const text of texts) {
    let next = places.get(foldedText(text))?.[0]?.start;
    if (next === undefined) continue;
    let form = '';
    for (let index = 0; index < text.length; index++) {
      const mark = foldedCodeAt(text, index) ? typed[next++] : text[index];
      form += KEPT.test(mark) ? text[index] : mark;
    }
    if (form !== text) forms.set(text, form);
  }
  return forms;
}

/** What is left has the offsets of the folded text. */
function withoutIgnored(text: string): string {
  let kept = '';
  for (let index = 0; index < text.length; index++) if (foldedCodeAt(text, index)) kept += text[index];
  return kept;
}

function readTypedText(docx: DocxPackage): string {
  let typed = '';
  let isInText = false;
  for (const name of readPartRoles(docx).keys()) {
    readXml(
      docx.readXml(name) ?? '',
      {
        open(tag) {
          isInText = localName(tag) === 't';
        },
        close() {
          isInText = false;
        },
        text(text) {
          if (isInText) typed += text;
        },
      },
      { lenient: true },
    );
  }
  return typed;
}
