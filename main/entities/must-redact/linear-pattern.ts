// Address patterns are long chains of optional pieces that all accept the same characters. The engine's own
// regular expressions try every way to share a text out among such pieces, which takes minutes on an
// unlucky page. This matcher reads the same notation and finds the same matches, but remembers the places
// where a piece has already failed, so that its time grows with the length of the text and no faster.
import { doAtOnce, type LongWork } from '#shared/long-work.ts';

type Syntax =
  | { kind: 'unit'; source: string }
  | { kind: 'assertion'; source: string }
  | { kind: 'sequence'; parts: Syntax[] }
  | { kind: 'choice'; options: Syntax[] }
  | { kind: 'repeat'; part: Syntax; min: number; max: number; greedy: boolean }
  | { kind: 'group'; name: string; part: Syntax };

const QUANTIFIER = /(?:([?*+])|\{(\d+)(,?)(\d*)\})(\??)/y;
const GROUP_NAME = /\(\?<([A-Za-z]\w*)>/y;

/** Reads units, character classes, groups, lookaround and quantifiers; anything else is taken literally. */
class Reader {
  private at = 0;
  private readonly source: string;

  constructor(source: string) {
    this.source = source;
  }

  readChoice(): Syntax {
    const options = [this.readSequence()];
    while (this.source[this.at] === '|') {
      this.at++;
      options.push(this.readSequence());
    }
    return options.length === 1 ? options[0] : { kind: 'choice', options };
  }

  private readSequence(): Syntax {
    const parts: Syntax[] = [];
    while (this.at < this.source.length && this.source[this.at] !== '|' && this.source[this.at] !== ')') {
      parts.push(this.readQuantified());
    }
    return parts.length === 1 ? parts[0] : { kind: 'sequence', parts };
  }

  private readQuantified(): Syntax {
    const part = this.readPart();
    QUANTIFIER.lastIndex = this.at;
    const quantifier = QUANTIFIER.exec(this.source);
    if (!quantifier) return part;
    this.at = QUANTIFIER.lastIndex;
    const [, sign, low, comma, high, lazy] = quantifier;
    const min = sign ? (sign === '+' ? 1 : 0) : Number(low);
    const max = sign ? (sign === '?' ? 1 : Infinity) : comma ? (high ? Number(high) : Infinity) : min;
    return { kind: 'repeat', part, min, max, greedy: !lazy };
  }

  private readPart(): Syntax {
    const start = this.at;
    if (this.source[start] === '(') return this.readGroup();
    if (this.source[start] === '[') this.skipClass();
    else this.at += this.source[start] === '\\' ? this.escapeLength(start) : 1;
    return { kind: 'unit', source: this.source.slice(start, this.at) };
  }

  private readGroup(): Syntax {
    const start = this.at;
    GROUP_NAME.lastIndex = start;
    const name = GROUP_NAME.exec(this.source)?.[1];
    if (name || this.source.startsWith('(?:', start)) {
      this.at = name ? GROUP_NAME.lastIndex : start + 3;
      const part = this.readChoice();
      this.at++;
      return name ? { kind: 'group', name, part } : part;
    }
    // A condition on one place depends on nothing but that place: the engine's own expression tests it.
    for (let depth = 0; this.at < this.source.length; ) {
      const unit = this.source[this.at];
      if (unit === '[') {
        this.skipClass();
        continue;
      }
      this.at += unit === '\\' ? 2 : 1;
      if (unit === '(') depth++;
      if (unit === ')' && --depth === 0) break;
    }
    return { kind: 'assertion', source: this.source.slice(start, this.at) };
  }

  private skipClass(): void {
    while (this.source[this.at] !== ']') this.at += this.source[this.at] === '\\' ? 2 : 1;
    this.at++;
  }

  private escapeLength(start: number): number {
    return this.source[start + 1] === 'u' ? 6 : 2;
  }
}

/** Stands behind each unit that is asked for. */
const UNIT_END = 0x0a;

const UNKNOWN = 0;
const ACCEPTED = 1;
const REFUSED = 2;

/** Which UTF-16 units a character class accepts, asked once for each unit. */
class UnitTest {
  /** Made when it is first asked: every thread loads hundreds of these classes, and most threads use none. */
  private verdicts: Uint8Array | undefined;
  private readonly pattern: RegExp;

  constructor(source: string) {
    this.pattern = new RegExp(`^${source}\\n$`);
  }

  accepts(unit: number): boolean {
    this.verdicts ??= new Uint8Array(0x10000);
    const verdict = this.verdicts[unit];
    if (verdict !== UNKNOWN) return verdict === ACCEPTED;
    // A text of one unit would be made at every look-up, since the engine moves that call out of the loops around it.
    const accepted = this.pattern.test(String.fromCharCode(unit, UNIT_END));
    this.verdicts[unit] = accepted ? ACCEPTED : REFUSED;
    return accepted;
  }
}

const unitTests = new Map<string, UnitTest>();

function unitTest(source: string): UnitTest {
  let test = unitTests.get(source);
  if (!test) unitTests.set(source, (test = new UnitTest(source)));
  return test;
}

type Step =
  | { op: 'unit'; test: UnitTest }
  | { op: 'assertion'; pattern: RegExp }
  /** The ways to go on, best first. `id` numbers the steps whose failures are remembered. */
  | { op: 'split'; targets: number[]; id: number; targetsOfUnit: Map<number, number[]> }
  | { op: 'jump'; target: number }
  | { op: 'save'; slot: number }
  | { op: 'match' };

class Program {
  readonly steps: Step[] = [];
  readonly groups: string[] = [];
  splitCount = 0;

  constructor(source: string) {
    this.emit(new Reader(source).readChoice());
    this.steps.push({ op: 'match' });
  }

  private emit(syntax: Syntax): void {
    switch (syntax.kind) {
      case 'unit':
        this.steps.push({ op: 'unit', test: unitTest(syntax.source) });
        break;
      case 'assertion':
        this.steps.push({ op: 'assertion', pattern: new RegExp(syntax.source, 'y') });
        break;
      case 'sequence':
        for (const part of syntax.parts) this.emit(part);
        break;
      case 'choice':
        this.emitChoice(syntax.options);
        break;
      case 'repeat':
        this.emitRepeat(syntax.part, syntax.min, syntax.max, syntax.greedy);
        break;
      case 'group': {
        const slot = this.groups.push(syntax.name) * 2 - 2;
        this.steps.push({ op: 'save', slot });
        this.emit(syntax.part);
        this.steps.push({ op: 'save', slot: slot + 1 });
      }
    }
  }

  private split(targets: number[]): number[] {
    this.steps.push({ op: 'split', targets, id: this.splitCount++, targetsOfUnit: new Map() });
    return targets;
  }

  private emitChoice(options: Syntax[]): void {
    const targets = this.split([]);
    const jumps: { op: 'jump'; target: number }[] = [];
    for (const option of options) {
      targets.push(this.steps.length);
      this.emit(option);
      const jump = { op: 'jump' as const, target: 0 };
      jumps.push(jump);
      this.steps.push(jump);
    }
    for (const jump of jumps) jump.target = this.steps.length;
  }

  private emitRepeat(part: Syntax, min: number, max: number, greedy: boolean): void {
    for (let count = 0; count < min; count++) this.emit(part);
    const splits: number[][] = [];
    if (max === Infinity) {
      const loop = this.steps.length;
      splits.push(this.split([this.steps.length + 1]));
      this.emit(part);
      this.steps.push({ op: 'jump', target: loop });
    } else {
      for (let count = min; count < max; count++) {
        splits.push(this.split([this.steps.length + 1]));
        this.emit(part);
      }
    }
    for (const targets of splits) {
      if (greedy) targets.push(this.steps.length);
      else targets.unshift(this.steps.length);
    }
  }
}

/** Up to here, trying each way is quicker than looking up which ones fit. */
const FEW_TARGETS = 4;

const BLOCK_BITS = 9;
const BLOCK_SIZE = 1 << BLOCK_BITS;

/** For each place of the text, the splits that have been tried there. */
class Memory {
  private readonly blocks = new Map<number, Int32Array>();
  private readonly spare: Int32Array[] = [];
  private readonly wordsPerPlace: number;
  private firstBlock = 0;

  constructor(splitCount: number) {
    this.wordsPerPlace = (splitCount + 31) >>> 5;
  }

  /** Marks a split as tried; false when it was so before. */
  mark(place: number, id: number): boolean {
    const number = place >>> BLOCK_BITS;
    let block = this.blocks.get(number);
    if (!block) {
      block = this.spare.pop()?.fill(0) ?? new Int32Array(this.wordsPerPlace * BLOCK_SIZE);
      this.blocks.set(number, block);
    }
    const word = (place & (BLOCK_SIZE - 1)) * this.wordsPerPlace + (id >>> 5);
    const bit = 1 << (id & 31);
    if (block[word] & bit) return false;
    block[word] |= bit;
    return true;
  }

  clearPlace(place: number): void {
    const first = (place & (BLOCK_SIZE - 1)) * this.wordsPerPlace;
    this.blocks.get(place >>> BLOCK_BITS)?.fill(0, first, first + this.wordsPerPlace);
  }

  /** The search never returns to places before this one. */
  forgetBefore(place: number): void {
    for (const number = place >>> BLOCK_BITS; this.firstBlock < number; this.firstBlock++) {
      const block = this.blocks.get(this.firstBlock);
      if (!block) continue;
      this.blocks.delete(this.firstBlock);
      this.spare.push(block);
    }
  }
}

export interface LinearMatch {
  text: string;
  start: number;
  end: number;
  /** The parts that named groups took; a group that took no part is absent. */
  groups: Partial<Record<string, string>>;
}

export interface LinearPatternOptions {
  /** A text that stands in every match, at most `reach` characters behind its start. Saves the search elsewhere. */
  landmark: RegExp;
  reach: number;
}

export class LinearPattern {
  readonly source: string;
  private readonly program: Program;
  private readonly landmark: RegExp;
  private readonly reach: number;
  /** Where each group starts and ends, as far as known. */
  private readonly slots: number[];
  /**
   * Pairs of a step and a place to go on from, or of a slot (as its complement) and its former value. It keeps its
   * size from one run to the next: there is a run for nearly every character.
   */
  private readonly pending: number[] = [];

  constructor(source: string, { landmark, reach }: LinearPatternOptions) {
    this.source = source;
    this.program = new Program(source);
    this.slots = new Array(this.program.groups.length * 2).fill(-1);
    this.landmark = new RegExp(landmark.source, 'g');
    this.reach = reach;
  }

  /** The matches from left to right, as the engine's own expression would find them. */
  matchAll(text: string): LinearMatch[] {
    return doAtOnce(this.matchWork(text));
  }

  *matchWork(text: string): LongWork<LinearMatch[]> {
    const memory = new Memory(this.program.splitCount);
    const found: LinearMatch[] = [];
    let landmarkAt = -1;
    let nextStop = 0;
    for (let start = 0; start < text.length; start++) {
      if (start >= nextStop) {
        nextStop = start + BLOCK_SIZE;
        yield;
      }
      if (landmarkAt < start) {
        this.landmark.lastIndex = start;
        landmarkAt = this.landmark.exec(text)?.index ?? -1;
        if (landmarkAt < 0) break;
      }
      start = Math.max(start, landmarkAt - this.reach);
      memory.forgetBefore(start);
      const match = this.run(text, start, memory);
      if (!match) continue;
      found.push(match);
      // What led to the match was tried at its end as well, but it did not fail there.
      memory.clearPlace(match.end);
      start = match.end - 1;
    }
    return found;
  }

  private run(text: string, start: number, memory: Memory): LinearMatch | undefined {
    const { steps, groups } = this.program;
    const { slots, pending } = this;
    slots.fill(-1);
    pending[0] = 0;
    pending[1] = start;
    let height = 2;
    while (height > 0) {
      let place = pending[--height];
      let at = pending[--height];
      if (at < 0) {
        slots[~at] = place;
        continue;
      }
      walk: for (;;) {
        const step = steps[at];
        switch (step.op) {
          case 'unit':
            if (place >= text.length || !step.test.accepts(text.charCodeAt(place))) break walk;
            place++;
            at++;
            break;
          case 'split': {
            if (!memory.mark(place, step.id)) break walk;
            const unit = place < text.length ? text.charCodeAt(place) : -1;
            const targets = step.targets.length > FEW_TARGETS ? this.openTargets(step, unit) : step.targets;
            let best = -1;
            for (let index = targets.length - 1; index >= 0; index--) {
              if (!this.isOpen(targets[index], unit)) continue;
              if (best >= 0) {
                pending[height++] = best;
                pending[height++] = place;
              }
              best = targets[index];
            }
            if (best < 0) break walk;
            at = best;
            break;
          }
          case 'jump':
            at = step.target;
            break;
          case 'save':
            pending[height++] = ~step.slot;
            pending[height++] = slots[step.slot];
            slots[step.slot] = place;
            at++;
            break;
          case 'assertion':
            step.pattern.lastIndex = place;
            if (!step.pattern.test(text)) break walk;
            at++;
            break;
          case 'match':
            if (place === start) break walk;
            return {
              text: text.slice(start, place),
              start,
              end: place,
              groups: groupTexts(text, groups, slots),
            };
        }
      }
    }
    return undefined;
  }

  private isOpen(target: number, unit: number): boolean {
    const step = this.program.steps[target];
    return step.op !== 'unit' || (unit >= 0 && step.test.accepts(unit));
  }

  /** The ways whose first character fits, remembered by character: for a list of words that is nearly none. */
  private openTargets(split: Step & { op: 'split' }, unit: number): number[] {
    return split.targetsOfUnit.get(unit) ?? this.findOpenTargets(split, unit);
  }

  // Apart from the look-up, which would otherwise set up the closure's variables at every character.
  private findOpenTargets(split: Step & { op: 'split' }, unit: number): number[] {
    const open = split.targets.filter((target) => this.isOpen(target, unit));
    split.targetsOfUnit.set(unit, open);
    return open;
  }
}

function groupTexts(text: string, names: string[], slots: number[]): Partial<Record<string, string>> {
  const texts: Partial<Record<string, string>> = {};
  names.forEach((name, index) => {
    const start = slots[index * 2];
    if (start >= 0) texts[name] = text.slice(start, slots[index * 2 + 1]);
  });
  return texts;
}
