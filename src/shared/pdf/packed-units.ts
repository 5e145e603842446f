// The units of a PDF are nearly all that detection knows of it: 90 MB for 400 pages, which only an export reads whole.
// So the page carries them through the review packed, page by page, and opens no more of them than it needs.
import { inflateSync, strFromU8, strToU8 } from 'fflate';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit, PackedUnits } from './canonical-sidecar.ts';

export const pageOfUnit = ({ pageNumber, anchors }: CanonicalSidecarUnit) =>
  pageNumber ?? anchors?.[0]?.pageNumber;

const unpack = ({ content }: PackedUnits): CanonicalSidecarUnit[] =>
  JSON.parse(strFromU8(inflateSync(strToU8(atob(content), true))));

export function unitsOnPage(
  { units, packedUnits = [] }: CanonicalDocumentSidecar,
  wanted: number,
): CanonicalSidecarUnit[] {
  const packed = packedUnits.filter(({ pageNumber }) => pageNumber === wanted);
  return [...units.filter((unit) => pageOfUnit(unit) === wanted), ...packed.flatMap(unpack)];
}

/** At least those that were recognised in pictures. */
export const recognizedUnits = ({
  units,
  packedUnits = [],
}: CanonicalDocumentSidecar): CanonicalSidecarUnit[] => [
  ...units,
  ...packedUnits.filter(({ holdsOcr }) => holdsOcr).flatMap(unpack),
];

export function withAllUnits(document: CanonicalDocumentSidecar): CanonicalDocumentSidecar {
  const { packedUnits, ...rest } = document;
  return packedUnits ? { ...rest, units: packedUnits.flatMap(unpack) } : document;
}
