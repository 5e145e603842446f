// SmartArt, charts, watermarks and the workbooks behind charts hold tokens too. They repeat their texts, so their
// places are no part of the count that the queues of originals go by.
import { tokenSpellings } from '#main/entities/pseudonym-spelling.ts';
import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { messageOf } from '#shared/errors.ts';
import { createLookup, type LiteralLookup } from '../literals/literal-lookup.ts';
import { sortEntities } from '../literals/masking-entities.ts';
import { MaskingError } from '../masking-error.ts';
import { openPackage, type PackagePart, type PackageParts, packPackage } from '../package/package-parts.ts';
import { logWarning } from '../progress.ts';
import { asName, type PlaceFilter, replaceInXmlPart } from '../text/xml-texts.ts';
import { removeLiveContent, type StillPackage } from './live-content.ts';
import { NOT_IN_XML } from './passages.ts';

/** A shorter token, or one without a letter, would hit something in every other label. */
const IS_TELLING = /^(?=.*\p{L}).{2,}$/su;
const IN_BRACKETS = /【[^【】<>]{1,60}】/g;
const EMBEDDED_PACKAGE = Buffer.from('PK\x03\x04', 'latin1');
const MAX_NESTING = 3;

/** Answers the number of tokens that gave way to their originals. `stories` had a pass of their own. */
export async function restoreFurtherText(
  parts: PackageParts,
  still: StillPackage,
  fallback: ReadonlyMap<string, string>,
  stories: ReadonlySet<PackagePart>,
): Promise<number> {
  const tokens = [...fallback, ...convertedTokens(parts, fallback)].filter(([token]) =>
    IS_TELLING.test(token),
  );
  const entities = tokens.flatMap(([token, original]): DocxMaskEntity[] => {
    const pseudonym = original.replace(NOT_IN_XML, '');
    // A bookmark or a style has no brackets in its name.
    return [...new Set([token, asName(token)])].map((text) => ({ text, pseudonym }));
  });
  return restoreParts(parts, still, createLookup(sortEntities(entities)), stories, 0);
}

/** 【機構001】 for 【机构001】, as the parts have it. */
function convertedTokens(parts: PackageParts, fallback: ReadonlyMap<string, string>): [string, string][] {
  const { tokenAt } = tokenSpellings(fallback.keys());
  const xml = [...parts.values()]
    .filter(({ name }) => /\.xml$/i.test(name))
    .map(({ data }) => data.toString());
  const written = new Set(xml.flatMap((text) => text.match(IN_BRACKETS) ?? []));
  return [...written].flatMap((text): [string, string][] => {
    const token = fallback.has(text) ? undefined : tokenAt(text, { start: 0, end: text.length });
    return token ? [[text, fallback.get(token)!]] : [];
  });
}

async function restoreParts(
  parts: PackageParts,
  { isOutlet, outletParts }: StillPackage,
  lookup: LiteralLookup,
  stories: ReadonlySet<PackagePart>,
  depth: number,
): Promise<number> {
  let count = 0;
  // Deletions apart from each other would make a token that never stood there.
  const isSpared: PlaceFilter = (element, attribute) =>
    isOutlet(element, attribute) || (attribute === undefined && element.tag === 'w:delText');
  for (const part of parts.values()) {
    try {
      if (part.name === '[Content_Types].xml') continue;
      if (/\.xml$/i.test(part.name)) {
        const isStory = stories.has(part);
        if (!outletParts.has(part))
          count += replaceInXmlPart(part, lookup, isStory, isStory ? isSpared : isOutlet);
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
