import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { useNameParts } from '#renderer/workbench/documents/name-parts.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import type { KnownName } from '#shared/entities/known-names.ts';
import { maskBesideOthers } from '#shared/entities/masked-text.ts';
import { createPartyFreeNames, type PartyFreeNames } from './party-free-names.ts';
import type { ConfirmedDocument } from './write-documents.ts';

/** Whoever is hidden in one document of a batch may give another its name, also one that stays behind. */
export function partyFreeNamesOf(
  confirmed: readonly ConfirmedDocument[],
  all: readonly BatchItem[],
  inPaths: readonly KnownName[] = [],
): PartyFreeNames {
  const isNamePart = useNameParts().inAll();
  const planned = new Set(confirmed.map(({ item }) => item));
  const unplaced = [
    ...confirmed.flatMap(({ plan }) => plan.unlocated),
    ...all.filter((item) => !planned.has(item)).flatMap(getItemEntities),
  ];
  const asFinding = ({ type, text }: KnownName) => ({
    type,
    original: text,
    masked: maskBesideOthers({ type, text }, isNamePart),
    meta: {},
  });
  return createPartyFreeNames(
    [...confirmed.flatMap(({ plan }) => plan.matches), ...unplaced.map(asFinding)],
    inPaths.map(asFinding),
  );
}
