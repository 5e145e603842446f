import { deflateRawSync } from 'node:zlib';
import type {
  CanonicalDocumentSidecar,
  CanonicalSidecarUnit,
  PackedUnits,
} from '#shared/pdf/canonical-sidecar.ts';
import { pageOfUnit } from '#shared/pdf/packed-units.ts';

/** Several times as fast as the others, for a tenth more. */
const LEVEL = 3;

/** As the page carries them. */
export function packUnits(document: CanonicalDocumentSidecar): CanonicalDocumentSidecar {
  // A stored one may be of any age.
  if (!document.units?.length) return document;
  const pages: CanonicalSidecarUnit[][] = [];
  for (const unit of document.units) {
    const page = pages.at(-1);
    if (page && pageOfUnit(page[0]) === pageOfUnit(unit)) page.push(unit);
    else pages.push([unit]);
  }
  return { ...document, units: [], packedUnits: pages.map(pack) };
}

function pack(units: CanonicalSidecarUnit[]): PackedUnits {
  const content = deflateRawSync(JSON.stringify(units), { level: LEVEL }).toString('base64');
  const holdsOcr = units.some(({ structure }) => structure?.ocr);
  return { pageNumber: pageOfUnit(units[0]), ...(holdsOcr && { holdsOcr }), content };
}
