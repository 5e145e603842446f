// Reads the written file for the confirmed findings. It shares no walk and no search with the masking program, so
// that a place which that program overlooks isn't overlooked here for the same reason.
import { localName, readXml } from '#main/base/xml/xml-reader.ts';
import type { DocxPlace, UnmaskedFinding } from '#shared/docx/masking-run.ts';
import { countPatternOccurrences } from '#shared/literal-finder.ts';
import { DocxPackage } from '../reading/docx-package.ts';
import { foldedText } from '../reading/folded-text.ts';
import { type PartRole, readPartRoles } from '../reading/part-roles.ts';

/** One occurrence that the user confirmed. */
export interface ConfirmedFinding {
  type: string;
  text: string;
  replacement: string;
  region?: string;
}

const PLACE_OF_ROLE: Record<PartRole, DocxPlace> = {
  main: 'body',
  header: 'header_footer',
  footer: 'header_footer',
  footnotes: 'footnote',
  endnotes: 'endnote',
  comments: 'comment',
  drawing: 'drawing',
};
const SHOWN_PLACES = [...new Set(Object.values(PLACE_OF_ROLE))];
const TEXT_PART = /\.(?:xml|rels|vml|svg)$/i;
/** Stands between texts that don't belong together; no finding holds it. */
const APART = '\uffff';
/** What no page shows, though it stands among the text. */
const UNSHOWN = new Set(['Fallback', 'del', 'moveFrom', 'rt']);
/** Measures and ids are full of short numbers and words. */
const SHORT_ASCII = /^[\0-\x7f]{0,10}$/;
const FONT_PART = /(?:fontTable|theme\d*)\.xml$/i;

/** The title ACME LIMITED tells who Acme Limited is. */
const comparedForm = (text: string) => foldedText(text).toLowerCase();

/** How often the copy may still show one text. */
export interface TextAllowance {
  type: string;
  text: string;
  folded: string;
  /** Only those in which it was confirmed. */
  places: { place: DocxPlace; count: number; acrossParagraphs: boolean }[];
}

/**
 * The user may keep some occurrences of a text and confirm others. So a text may still stand in a place as often as
 * it stood there without being confirmed. The original tells this alone, while its copy is still being written.
 */
export function readAllowances(input: Uint8Array, findings: readonly ConfirmedFinding[]): TextAllowance[] {
  const groups = groupByText(findings);
  const texts = [...groups.keys()];
  const before = countByPlace(input, texts);
  const inReplacements = countInReplacements(findings, texts);

  return [...groups].map(([folded, group]) => {
    const { type, text } = group[0];
    const places = SHOWN_PLACES.flatMap((place) => {
      const confirmed = group.filter(({ region }) => placeOf(region) === place).length;
      if (confirmed === 0) return [];
      // What no paragraph holds often enough runs over several of them.
      const acrossParagraphs = before(place, folded) < confirmed;
      const kept = Math.max(0, before(place, folded, acrossParagraphs) - confirmed);
      return [{ place, count: kept + (inReplacements.get(folded) ?? 0), acrossParagraphs }];
    });
    return { type, text, folded, places };
  });
}

/** Out of sight a text may stand only when it was kept in sight. */
export function findUnmaskedFindings(
  output: Uint8Array,
  allowances: readonly TextAllowance[],
): UnmaskedFinding[] {
  const after = countByPlace(
    output,
    allowances.map(({ folded }) => folded),
  );
  return allowances.flatMap(({ type, text, folded, places }): UnmaskedFinding[] => {
    const shown = places.map(({ place, count, acrossParagraphs }) => {
      return { type, text, place, count: after(place, folded, acrossParagraphs) - count };
    });
    const isInSight = SHOWN_PLACES.some((place) => after(place, folded) > 0);
    const isTelling = folded.length > 1 && !SHORT_ASCII.test(folded);
    const count = isInSight || !isTelling ? 0 : after('hidden', folded);
    return [...shown, { type, text, place: 'hidden' as const, count }].filter(({ count }) => count > 0);
  });
}

/** The same for a plain text that takes the place of the document: there everything stands in the body. */
export function findUnmaskedInText(
  input: string,
  output: string,
  findings: readonly ConfirmedFinding[],
): UnmaskedFinding[] {
  const groups = groupByText(findings.filter(({ region }) => placeOf(region)));
  const texts = [...groups.keys()];
  const [before, after] = [input, output].map((text) => countPatternOccurrences(comparedForm(text), texts));
  const inReplacements = countInReplacements(findings, texts);
  return [...groups].flatMap(([folded, group]): UnmaskedFinding[] => {
    const kept = Math.max(0, (before.get(folded) ?? 0) - group.length);
    const count = (after.get(folded) ?? 0) - kept - (inReplacements.get(folded) ?? 0);
    return count > 0 ? [{ type: group[0].type, text: group[0].text, place: 'body', count }] : [];
  });
}

/** 001 in 【姓名001】 is no remainder of a finding 001. */
function countInReplacements(findings: readonly ConfirmedFinding[], texts: readonly string[]) {
  const written = findings.map(({ replacement }) => comparedForm(replacement)).join(APART);
  return countPatternOccurrences(written, texts);
}

function groupByText(findings: readonly ConfirmedFinding[]): Map<string, ConfirmedFinding[]> {
  const groups = new Map<string, ConfirmedFinding[]>();
  for (const finding of findings) {
    const folded = comparedForm(finding.text);
    const group = groups.get(folded);
    if (group) group.push(finding);
    else if (folded) groups.set(folded, [finding]);
  }
  return groups;
}

/** Tables and text boxes count with the body, so that a finding which names the wrong one of them shows. */
function placeOf(region: string | undefined): DocxPlace | undefined {
  if (region === 'image_ocr') return undefined;
  if (region === 'header' || region === 'footer') return 'header_footer';
  return SHOWN_PLACES.find((place) => place === region) ?? 'body';
}

function countByPlace(
  bytes: Uint8Array,
  texts: readonly string[],
): (place: DocxPlace, text: string, acrossParagraphs?: boolean) => number {
  const docx = new DocxPackage(bytes);
  const roles = readPartRoles(docx);
  const pieces = new Map<DocxPlace, string[]>(
    [...SHOWN_PLACES, 'hidden' as const].map((place) => [place, []]),
  );
  for (const name of docx.names) {
    const role = roles.get(name);
    if (!role && (!TEXT_PART.test(name) || FONT_PART.test(name))) continue;
    const { shown, hidden } = readTexts(docx.readXml(name) ?? '');
    pieces.get(role ? PLACE_OF_ROLE[role] : 'hidden')?.push(shown);
    pieces.get('hidden')?.push(hidden, name);
  }
  const counts = new Map<string, ReadonlyMap<string, number>>();
  return (place, text, acrossParagraphs = false) => {
    const key = `${place} ${acrossParagraphs}`;
    if (!counts.has(key)) {
      const parts = (pieces.get(place) ?? []).map((part) =>
        acrossParagraphs ? part.replaceAll(APART, '') : part,
      );
      counts.set(key, countPatternOccurrences(comparedForm(parts.join(APART)), texts));
    }
    return counts.get(key)?.get(text) ?? 0;
  };
}

function readTexts(xml: string): { shown: string; hidden: string } {
  const texts = { shown: '', hidden: '' };
  const values = new Set<string>();
  const elements: string[] = [];
  let unshownDepth = 0;
  readXml(
    xml,
    {
      open(tag, attributes) {
        const name = localName(tag);
        elements.push(name);
        if (UNSHOWN.has(name)) unshownDepth++;
        if (name === 'noBreakHyphen') texts[unshownDepth > 0 ? 'hidden' : 'shown'] += '-';
        if (name === 'rFonts') return;
        for (const key in attributes) if (!key.startsWith('xmlns')) values.add(attributes[key]);
      },
      close() {
        const name = elements.pop() ?? '';
        if (UNSHOWN.has(name)) unshownDepth--;
        if (name === 'p' || name === 'v') texts.shown += APART;
        if (name === 'p') texts.hidden += APART;
      },
      text(text) {
        const name = elements[elements.length - 1];
        if (name === 't' || name === 'v') texts[unshownDepth > 0 ? 'hidden' : 'shown'] += text;
        else if (name === 'instrText' || name === 'delText') texts.hidden += text;
        else values.add(text);
      },
    },
    { lenient: true },
  );
  return { shown: texts.shown, hidden: [texts.hidden, ...[...values].map(withoutEscapes)].join(APART) };
}

/** The target of a link writes 张 as %E5%BC%A0. */
function withoutEscapes(value: string): string {
  return value.replace(/(?:%[\da-f]{2})+/gi, (escapes) =>
    Buffer.from(escapes.replaceAll('%', ''), 'hex').toString(),
  );
}
