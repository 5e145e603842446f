// How a name that a rule has found becomes a finding.
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { textAround } from '../text/text-windows.ts';

/** The text shows where the name ends, or only the words around it do. */
export const CONFIDENCE = { bounded: 0.95, read: 0.87 };

const MODEL_SOURCES: ReadonlySet<FindingSource | undefined> = new Set(['ner_direct', 'general_ner_high']);

/** Whether the name model found it: it knows where names stand, but not always where they end. */
export function isModelMatch({ meta }: PIIMatch): boolean {
  return MODEL_SOURCES.has(meta?.source);
}

export function nameMatch(
  text: string,
  { start, end }: TextSpan,
  confidence: number,
  source: FindingSource,
  more?: Partial<PIIMatch['meta']>,
): PIIMatch {
  const original = text.slice(start, end);
  return {
    type: 'name_cn',
    original,
    position: { start, end },
    confidence,
    context: textAround(text, start, end, 20),
    meta: { source, ...more },
  };
}

/** Whom the text itself calls so: a list of words that are no names says nothing against him. */
export function asIntroduced(match: PIIMatch): PIIMatch {
  const { confidence, meta } = match;
  const ner = { ...meta.ner, introduced: true };
  return { ...match, confidence: Math.max(confidence, CONFIDENCE.read), meta: { ...meta, ner } };
}

export function orgMatch(
  text: string,
  { start, end }: TextSpan,
  confidence: number,
  meta: PIIMatch['meta'],
): PIIMatch {
  const original = text.slice(start, end);
  return {
    type: 'org_name',
    original,
    position: { start, end },
    confidence,
    context: textAround(text, start, end, 20),
    meta,
  };
}

/** For a short name of an organisation that the text names in full. */
export function shortFormOf(name: string): PIIMatch['meta'] {
  return { source: 'org_short_form', glossaryEvidence: { definedFullOrg: name, confirmedByNer: true } };
}

/** For one that the text itself defines: no list of words says anything against it. */
export function definedFormOf(name: string): PIIMatch['meta'] {
  return {
    source: 'org_short_form_definition',
    glossaryEvidence: { definedFullOrg: name, confirmedByDefinition: true, strictDefinition: true },
  };
}
