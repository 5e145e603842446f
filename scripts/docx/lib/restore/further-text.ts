// SmartArt, charts, watermarks and the workbooks behind charts hold tokens too. They repeat their texts, so their
// places are no part of the count that the queues of originals go by.
import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { messageOf } from '#shared/errors.ts';
import { createLookup, type LiteralLookup } from '../literals/literal-lookup.ts';
import { sortEntities } from '../literals/masking-entities.ts';
import { MaskingError } from '../masking-error.ts';
import { openPackage, type PackagePart, type PackageParts, packPackage } from '../package/package-parts.ts';
import { logWarning } from '../progress.ts';
import { asName, replaceInXmlPart } from '../text/xml-texts.ts';
import { removeLiveContent, type StillPackage } from './live-content.ts';
import { NOT_IN_XML } from './passages.ts';

/** A shorter token, or one without a letter, would hit something in every other label. */
const IS_TELLING = /^(?=.*\p{L}).{2,}$/su;
const EMBEDDED_PACKAGE = Buffer.from('PK\x03\x04', 'latin1');
const MAX_NESTING = 3;

/** Answers the number of tokens that gave way to their originals. `stories` had a pass of their own. */
export async function restoreFurtherText(
  parts: PackageParts,
  still: StillPackage,
  fallback: ReadonlyMap<string, string>,
  stories: ReadonlySet<PackagePart>,
): Promise<number> {
  const tokens = [...fallback].filter(([token]) => IS_TELLING.test(token));
  const entities = tokens.flatMap(([token, original]): DocxMaskEntity[] => {
    const pseudonym = original.replace(NOT_IN_XML, '');
    // A bookmark or a style has no brackets in its name.
    return [...new Set([token, asName(token)])].map((text) => ({ text, pseudonym }));
  });
  return restoreParts(parts, still, createLookup(sortEntities(entities)), stories, 0);
}

async function restoreParts(
  parts: PackageParts,
  { isOutlet, outletParts }: StillPackage,
  lookup: LiteralLookup,
  stories: ReadonlySet<PackagePart>,
  depth: number,
): Promise<number> {
  let count = 0;
  for (const part of parts.values()) {
    try {
      if (part.name === '[Content_Types].xml') continue;
      if (/\.xml$/i.test(part.name)) {
        if (!outletParts.has(part)) count += replaceInXmlPart(part, lookup, stories.has(part), isOutlet);
      } else if (depth < MAX_NESTING && part.data.subarray(0, 4).equals(EMBEDDED_PACKAGE)) {
        const inner = openPackage(part.data);
        const still = removeLiveContent(inner);
        const restored = await restoreParts(inner, still, lookup, new Set(), depth + 1);
        if (restored > 0) part.data = await packPackage(inner);
        count += restored;
      }
    } catch (error) {
      // A damaged side part doesn't cost the user the document.
      if (!(error instanceof MaskingError)) throw error;
      logWarning(`${part.name} was left as it is: ${messageOf(error)}`);
    }
  }
  return count;
}
