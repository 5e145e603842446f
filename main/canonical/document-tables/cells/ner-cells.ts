// Person names, organisations and addresses that the name model finds in table cells.

import { chosenDetectionMode } from '#main/engine/detection-mode.ts';
import { NER_UNAVAILABLE_TEXT } from '#main/engine/ner/ner-direct.ts';
import { getSharedNerService } from '#main/engine/ner/ner-service.ts';
import type { NerClient, NerPrediction, NerSpan } from '#main/engine/ner/protocol.ts';
import { isListedAsNoName } from '#main/engine/validators/listed-words.ts';
import { isSureScore } from '#main/entities/matches/sure-finding.ts';
import { latinNameEnd } from '#main/entities/people/transliterated-names.ts';
import { endsWithAny, words } from '#main/entities/word-matching.ts';
import type { PIIMatch, PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import { tableGrids } from '../table-grid.ts';
import { isTableHeaderWord, type LabelReader } from '../table-labels.ts';
import { type TableCell, tableCellKey } from '../word/docx-tables.ts';
import { ownNameIn } from './cell-org-names.ts';
import { isPlausibleCellValueForType } from './cell-values.ts';
import {
  type AddressContext,
  type RowContext,
  readAddressContexts,
  readRowContexts,
} from './ner-row-contexts.ts';

/** What table detection takes from the model, and from nobody else. */
export const NER_CELL_TYPES: ReadonlySet<string> = new Set(['name_cn', 'org_name', 'address']);

const READERS = 2;

export interface NerCellOptions {
  /** Told after each reading of the model. For callers outside the application; what it throws ends the search. */
  onProgress?: (done: number, total: number) => void;
  /** Cells that need no reading of their own. */
  confirmedSemanticCellKeys?: ReadonlySet<string>;
}

/** Fails without a model, unless the rules were chosen in its place. */
export async function detectNerTableCellEntities(
  cells: readonly TableCell[],
  sourceKind: string,
  labels: LabelReader,
  { onProgress, confirmedSemanticCellKeys = new Set() }: NerCellOptions = {},
): Promise<PIIMatch[]> {
  const model = await getSharedNerService();
  if (!model) {
    if (chosenDetectionMode() === 'rules') return [];
    throw codedError('NER_UNAVAILABLE', NER_UNAVAILABLE_TEXT);
  }
  const matches = new Map<string, PIIMatch>();
  const add = (key: string, match: PIIMatch) => {
    if (!matches.has(key)) matches.set(key, match);
  };
  const grids = tableGrids(cells);
  const contexts = readRowContexts(grids, labels, confirmedSemanticCellKeys);
  for (const [index, reading] of (await readAll(model, contexts, onProgress)).entries()) {
    for (const entity of reading.entities) {
      const found = matchInRow(contexts[index], entity, reading.version, sourceKind);
      if (found) add(found.key, found.match);
    }
  }
  for (const context of readAddressContexts(grids, labels)) {
    const reading = await model.predict(context.text);
    for (const { key, match } of matchesOfAddress(context, reading, sourceKind)) add(key, match);
  }
  return [...matches.values()];
}

/** Two readers keep the model busy. The first failure stops both. */
async function readAll(
  model: NerClient,
  contexts: readonly RowContext[],
  onProgress: NerCellOptions['onProgress'],
): Promise<NerPrediction[]> {
  const readings: NerPrediction[] = [];
  let next = 0;
  let done = 0;
  const read = async () => {
    try {
      while (next < contexts.length) {
        const index = next++;
        readings[index] = await model.predict(contexts[index].text);
        onProgress?.(++done, contexts.length);
      }
    } catch (error) {
      next = contexts.length;
      throw error;
    }
  };
  await Promise.all(Array.from({ length: READERS }, read));
  return readings;
}

interface KeyedMatch {
  key: string;
  match: PIIMatch;
}

function matchInRow(
  context: RowContext,
  entity: NerSpan,
  version: string,
  sourceKind: string,
): KeyedMatch | undefined {
  const { type } = entity;
  const span = context.spans.find(
    ({ contextStart, contextEnd }) => contextStart <= entity.start && entity.end <= contextEnd,
  );
  if (!span || !NER_CELL_TYPES.has(type)) return undefined;
  const { cellText, contextStart } = span;
  const seen = { start: entity.start - contextStart, end: entity.end - contextStart };
  const own = type === 'org_name' && ownNameIn(cellText.slice(seen.start, seen.end));
  const whole = type === 'name_cn' ? { ...seen, end: latinNameEnd(cellText, seen) } : seen;
  const raw = own ? { start: seen.start + own.start, end: seen.start + own.end } : whole;
  const found = trimmedSpan(cellText, raw);
  const isSure = isSureScore(entity.score) && found.text.length > 1;
  const fixed = type === 'org_name' ? fixNerOrgSpanInCell(cellText, raw.start, raw.end) : found;
  const { start, end, text } = isSure && fixed.end < found.end ? found : fixed;
  if (!isSure && !isPlausibleCellValueForType(type, text)) return undefined;
  if (isTableHeaderWord(type, text) || isListedAsNoName(type, text)) return undefined;
  const { label, rowHeaderText, colHeaderText } = span;
  const match = cellMatch(span, context, { type, text, score: entity.score, version }, sourceKind, {
    cellTextStart: start,
    cellTextEnd: end,
    ...(label && { label }),
    ...(rowHeaderText && { rowHeaderText }),
    ...(colHeaderText && { colHeaderText }),
  });
  return { key: [tableCellKey(span), type, start, end, text].join(':'), match };
}

function matchesOfAddress(
  context: AddressContext,
  { entities, version }: NerPrediction,
  sourceKind: string,
): KeyedMatch[] {
  const [upper, lower] = context.parts;
  const address = entities.find(
    ({ type, start, end }) => type === 'address' && start <= upper!.contextStart && end >= lower!.contextEnd,
  );
  if (!address) return [];
  return context.parts.map(({ cell, text }, index) => ({
    key: [tableCellKey(cell), 'address', 'continuation', text].join(':'),
    match: cellMatch(cell, context, { type: 'address', text, score: address.score, version }, sourceKind, {
      continuationPart: index + 1,
      continuationParts: context.parts.length,
    }),
  }));
}

function cellMatch(
  { tableId, rowIndex, colIndex }: Pick<TableCell, 'tableId' | 'rowIndex' | 'colIndex'>,
  context: { contextId: string; text: string },
  found: { type: string; text: string; score: number; version: string },
  sourceKind: string,
  meta: PIIMatchMeta,
): PIIMatch {
  const { type, text, score, version } = found;
  return {
    type,
    original: text,
    position: { start: 0, end: 0 },
    confidence: score,
    meta: {
      source: `table_context_ner_${sourceKind}`,
      region: 'table',
      tableId,
      rowIndex,
      colIndex,
      ...meta,
      contextId: context.contextId,
      contextText: context.text,
      ner: { version, supported: true, type, score },
    },
  };
}

// ---- the bounds of organisations ----

const NER_ORG_SUFFIXES = words(`
  股份有限公司 有限责任公司 有限公司 公司 集团 银行 证券 交易所 委员会 事务所 研究院 基金 中心 协会
`);
/** 某某投资中心(有限合伙): the legal form of a partnership is part of its name. */
const PARTNERSHIP = '\\((?:有限|普通|特殊普通)合伙\\)';
const STARTS_WITH_PARTNERSHIP = new RegExp(`^${PARTNERSHIP}`);
const ENDS_WITH_PARTNERSHIP = new RegExp(`${PARTNERSHIP}$`);
const NAME_BEFORE_REMARK = new RegExp(
  `^(.*?(?:${NER_ORG_SUFFIXES.join('|')})(?:${PARTNERSHIP})?)(?!${PARTNERSHIP})[(“"'《〈【[]`, // 某某公司(以下
);
const SENTENCE_SIGN = /[，,。；;：:！？!?\n\r]/;
const ORG_REACH = 16;

interface CellSpan extends TextSpan {
  text: string;
}

function trimmedSpan(cellText: string, { start, end }: TextSpan): CellSpan {
  const from = Math.max(0, start);
  const raw = cellText.slice(from, end);
  const text = raw.trim();
  const lead = raw.length - raw.trimStart().length;
  return { start: from + lead, end: from + lead + text.length, text };
}

/** The model often takes in a remark behind a name, or stops before its legal form. */
export function fixNerOrgSpanInCell(cellText: string, start: number, end: number): CellSpan {
  const legalForm = STARTS_WITH_PARTNERSHIP.exec(cellText.slice(end))?.[0] ?? '';
  const found = trimmedSpan(cellText, { start, end: end + legalForm.length });
  const name = NAME_BEFORE_REMARK.exec(found.text)?.[1];
  if (name && isPlausibleCellValueForType('org_name', name)) {
    return { start: found.start, end: found.start + name.length, text: name };
  }
  const isWhole = endsWithAny(found.text, NER_ORG_SUFFIXES) || ENDS_WITH_PARTNERSHIP.test(found.text);
  if (!found.text || isWhole) return found;
  for (let reach = 1; reach <= ORG_REACH && found.end + reach <= cellText.length; reach++) {
    if (SENTENCE_SIGN.test(cellText[found.end + reach - 1])) break;
    const longer = trimmedSpan(cellText, { start: found.start, end: found.end + reach });
    if (endsWithAny(longer.text, NER_ORG_SUFFIXES) && isPlausibleCellValueForType('org_name', longer.text)) {
      return longer;
    }
  }
  return found;
}
