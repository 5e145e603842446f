// 杭州岚舟贸易有限公司 stands under 供应商, and in a remark "岚舟还没开票": the middle of a firm's name is enough to know it by.
import { wordsOf } from '#main/entities/dictionary.ts';
import { WELL_KNOWN_ORG_NAMES } from '#main/entities/organisations/org-lists.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGION_NAMES, REGIONS } from '#shared/entities/region-names.ts';
import { GOODS } from './header-fields.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { KeysByText } from './seed-presence.ts';
import { tableMatch } from './table-match.ts';

const ENDS = '公司|集团|企业|商行|速运|快[递运]|速递|物流|货运|大?(?:酒[店楼家]|饭店|餐厅|宾馆|食府)';
const FIRM = new RegExp(`(?:${ENDS})$`);
const NO_PART_OF_CORE = new RegExp(`[（(][^（）()]*[）)]|(?:股份|有限|责任|${ENDS})+$`, 'g');
/** 凤仪酒店-东门店 */
const BRANCH = /[-－–—].{1,10}店$/;
const REGION_BEFORE = new RegExp(`^(?:(?:${REGION_NAMES.join('|')})[省市区县]?)+`);
const PLACE = /[省市区县乡镇村路街]$/;
const PLACE_BEHIND = /^[省市区县乡镇村路街]/;
const ONE_CHARACTER = /^\p{Script=Han}$/u;
const [SHORTEST, LONGEST] = [2, 3];
const REACH = 4;
const FEWEST_NAMES = 3;

/** 岚舟 of 杭州岚舟贸易有限公司: the dictionary takes only what somebody has coined apart into single characters. */
function coreOf(name: string): string | undefined {
  const firm = name.replace(BRANCH, '');
  if (!FIRM.test(firm)) return undefined;
  const stem = firm.replace(NO_PART_OF_CORE, '').replace(REGION_BEFORE, '');
  const parts = wordsOf(stem);
  const words = parts.findIndex(({ word }) => !ONE_CHARACTER.test(word));
  const core = words < 0 ? stem : stem.slice(0, parts[words].index);
  const isCoined = core.length >= SHORTEST && core.length <= LONGEST;
  return isCoined && !PLACE.test(core) && !REGIONS.has(core) ? core : undefined;
}

/** The names of goods keep their brand, which their buyers know. */
const isAsked = ({ target, isGoods, field }: RecognitionSpan) =>
  target === 'value' && !isGoods && field !== GOODS && field !== '产品名称';

/** Of 雾岚舟 it is a part only, behind a blank mostly what somebody does, and in 岚舟A7 a brand. */
const INSIDE_LINE = /[^\n，,。；;：:、（(]$/;
const MODEL_BEHIND = /^[A-Z]{0,3}[- ]?\d/i;
/** 岚舟, which no other text has by chance */
const isCoinedName = (name: string): boolean =>
  name.length >= SHORTEST &&
  name.length <= LONGEST &&
  !PLACE.test(name) &&
  !REGIONS.has(name) &&
  !WELL_KNOWN_ORG_NAMES.has(name) &&
  wordsOf(name).every(({ word }) => ONE_CHARACTER.test(word));

function* shortNamesIn({ sheetId, spans }: RecognitionChunk, findings: readonly PIIMatch[]) {
  for (const { type, original: name, position } of findings) {
    if (type !== 'org_name' || !isCoinedName(name)) continue;
    const span = spanAround(spans, position);
    if (!span) continue;
    const [start, end] = [position.start - span.start, position.end - span.start];
    const text = span.value;
    if (!INSIDE_LINE.test(text.slice(0, start)) && !MODEL_BEHIND.test(text.slice(end)))
      yield { name, cell: `${sheetId}:${span.cellRef}`, text };
  }
}

export class FirmCores {
  readonly #known = new Set<string>();
  readonly #cores = new Set<string>();
  /** Short names with the first cell of each. What stands in others as well, in other words, is no mistake. */
  readonly #seen = new Map<string, { cell: string; text: string; isReadAgain: boolean }>();
  readonly #keys = new KeysByText();
  /** Of firms at the beginning of cells: what they are called there. */
  readonly #beginnings = new Map<string, Set<string>>();

  learn(findings: readonly PIIMatch[]): void {
    for (const { type, original } of findings) {
      if (type !== 'org_name' || this.#known.has(original)) continue;
      this.#known.add(original);
      const core = coreOf(original.trim());
      if (core) this.#addCore(core);
    }
  }

  /** From what the engine itself has `read`, and from all that is known of the same cells. */
  learnShort(chunk: RecognitionChunk, read: readonly PIIMatch[], all: readonly PIIMatch[]): void {
    for (const { name, cell, text } of shortNamesIn(chunk, read)) {
      const seen = this.#seen.get(name) ?? { cell, text, isReadAgain: false };
      this.#seen.set(name, seen);
      seen.isReadAgain ||= seen.cell !== cell;
    }
    for (const { name, text } of shortNamesIn(chunk, all)) {
      const seen = this.#seen.get(name);
      if (seen?.isReadAgain && seen.text !== text) this.#addCore(name);
    }
  }

  /** 岚舟 of 岚舟, 岚舟青酿 and 岚舟禾曲 has made them all, also 岚舟陈酿. */
  makersIn({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const found = new Set<RecognitionSpan>();
    for (const { type, original, position } of findings) {
      const span = spanAround(spans, position);
      if (span?.start !== position.start) continue;
      found.add(span);
      if (type !== 'org_name') continue;
      const maker = original.slice(0, SHORTEST);
      this.#beginnings.set(maker, (this.#beginnings.get(maker) ?? new Set()).add(original));
    }
    return spans.flatMap((span) => {
      const maker = span.value.trimStart().slice(0, SHORTEST);
      const names = this.#beginnings.get(maker);
      const isMaker = names?.has(maker) && names.size >= FEWEST_NAMES && isCoinedName(maker);
      if (!isMaker || found.has(span) || span.target !== 'value') return [];
      const start = span.start + span.value.indexOf(maker);
      return tableMatch('org_name', maker, { start, end: start + maker.length });
    });
  }

  #addCore(core: string): void {
    if (this.#cores.has(core)) return;
    this.#cores.add(core);
    this.#keys.add(core, core);
  }

  /** Those that `findings` leave readable. */
  placesIn({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const present = this.#keys.presentIn(text);
    if (present.length === 0) return [];
    const taken = new Uint8Array(text.length);
    for (const { position } of findings) taken.fill(1, position.start, position.end);
    return present.flatMap((original) => {
      const places: PIIMatch[] = [];
      for (let start = text.indexOf(original); start >= 0; start = text.indexOf(original, start + 1)) {
        const position = { start, end: start + original.length };
        if (taken.subarray(start, position.end).includes(1)) continue;
        const span = spanAround(spans, position);
        if (!span || !isAsked(span) || PLACE_BEHIND.test(text.slice(position.end, span.end))) continue;
        if (isOfWords(text.slice(Math.max(span.start, start - REACH), position.end + REACH), original))
          continue;
        places.push(tableMatch('org_name', original, position));
      }
      return places;
    });
  }
}

/** 中通 in 其中通过: its characters belong to the words around it. */
function isOfWords(around: string, core: string): boolean {
  const from = around.indexOf(core);
  return wordsOf(around).some(
    ({ word, index }) => word.length > 1 && index < from + core.length && from < index + word.length,
  );
}
