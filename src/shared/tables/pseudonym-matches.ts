import type { MaskedMatch } from '../entities/pii-match.ts';
import { PSEUDONYM_IDENTITY_POLICY } from '../workspace/pseudonyms.ts';
import { tableCellKey } from './cell-address.ts';
import { selectedExcelEntities, type TableEntity } from './table-entities.ts';

const ONLY_ASTERISKS = /^\*+$/;

/** What the reviewed plan and the pseudonym table are made of; page and back end must come to the same list. */
export function tablePseudonymMatches(entities: readonly TableEntity[]): MaskedMatch[] {
  return selectedExcelEntities(entities)
    .filter(({ target, action }) => target !== 'image' && action === 'pseudonym')
    .filter(({ replacement }) => !ONLY_ASTERISKS.test(replacement))
    .map(({ type, text, replacement, start, end, subjectId, sheetId, cellRef, target }) => ({
      type,
      original: text,
      masked: replacement,
      position: { start, end },
      confidence: 1,
      meta: {
        pseudonym: true,
        pseudonymToken: replacement,
        mixedAction: 'pseudonym',
        ...(subjectId && { subjectId }),
        identityPolicy: PSEUDONYM_IDENTITY_POLICY,
        sourceFile: `${tableCellKey(sheetId, cellRef)}:${target}`,
      },
    }));
}
