// The numbers that a word processor writes before its paragraphs: "第三条", "2.1", "（四）". The file holds only how to
// count.
import { attribute, parseXml, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { writeNumber } from './number-forms.ts';
import type { ListPlace } from './paragraph-styles.ts';
import { childOf, nearest, settingOf } from './word-elements.ts';

interface Level {
  /** "bullet", "decimal", "chineseCounting" */
  format?: string;
  /** "第%1条", "%1.%2" */
  pattern: string;
  /**
   * Also shown for a level that a deeper label names before it has been counted.
   */
  start: number;
  /** Counts on after each level that is not above this one. */
  restartsBelow: number;
  /**
   * Set by the mere presence of the element. Then "%1.%2" is written "2.1" even if the first level
   * counts in Chinese.
   */
  isAllDecimal: boolean;
}

interface Numbering {
  /** Numberings of the same definition count on together. */
  definitionId: string;
  levels: ReadonlyMap<number, Level>;
  /** Where this numbering begins anew. */
  starts: ReadonlyMap<number, number>;
}

type ListLabel = { isBullet: true } | { isBullet: false; text: string };

/** Asked once for every paragraph of a list, in document order. */
export type ListLabeller = (place: ListPlace) => ListLabel | undefined;

/**
 * The labeller holds the running counts, so each document needs its own. A skipped or repeated
 * call shifts the numbers that follow.
 */
export function listLabeller(numberingXml: string | undefined): ListLabeller {
  const numberings = numberingXml
    ? readNumberings(parseXml(numberingXml).root)
    : new Map<string, Numbering>();
  // Kept by definition and not by numbering, so that two numberings of one definition share a
  // count.
  const countsOf = new Map<string, number[]>();
  const begun = new Set<string>();
  return ({ numberingId, level }) => {
    const numbering = numberings.get(numberingId);
    const own = numbering?.levels.get(level);
    if (!numbering || !own) return undefined;
    // Returned before anything is counted: a bullet neither moves its own level on nor resets
    // deeper ones.
    if (own.format === 'bullet') return { isBullet: true };

    const { definitionId, levels, starts } = numbering;
    const counts = countsOf.get(definitionId) ?? [];
    countsOf.set(definitionId, counts);
    const place = `${numberingId}:${level}`;
    // A new start holds only for the first paragraph of this numbering and level; after that the
    // count goes on from it.
    const newStart = begun.has(place) ? undefined : starts.get(level);
    begun.add(place);
    counts[level] = newStart ?? (counts[level] === undefined ? own.start : counts[level] + 1);
    // By default a level restarts after any level above it. With 1 for level 2, only level 0
    // resets it, and with 0 nothing does. Deleting the count lets the next paragraph take the
    // start value.
    for (const [deeper, { restartsBelow }] of levels) {
      if (deeper > level && level < restartsBelow) delete counts[deeper];
    }
    // Pattern numbers begin at 1 and levels at 0, so %1 reads level 0. With counts 2 and 1,
    // "%1.%2" gives "2.1".
    const text = own.pattern.replace(/%(\d)/g, (_, number: string) => {
      const index = Number(number) - 1;
      const count = counts[index] ?? levels.get(index)?.start ?? 1;
      return writeNumber(count, own.isAllDecimal ? undefined : levels.get(index)?.format);
    });
    return { isBullet: false, text: own.format === 'none' ? '' : text.trim() };
  };
}

function readNumberings(root: XmlElement): Map<string, Numbering> {
  const definitions = new Map(
    nearest(root, 'w:abstractNum').map((element) => [
      attribute(element, 'abstractNumId'),
      readLevels(element),
    ]),
  );
  return new Map(
    nearest(root, 'w:num').map((element) => {
      const definitionId = settingOf(element, 'w:abstractNumId') ?? '';
      const overrides = nearest(element, 'w:lvlOverride');
      const starts = overrides.flatMap((override): [number, number][] => {
        const start = settingOf(override, 'w:startOverride');
        return start === undefined ? [] : [[levelNumber(override), Number(start)]];
      });
      // In a Map the later entry wins, so a level written in the numbering itself replaces that of
      // the definition as a whole, not setting by setting.
      const levels = new Map([...(definitions.get(definitionId) ?? []), ...readLevels(element)]);
      return [attribute(element, 'numId') ?? '', { definitionId, levels, starts: new Map(starts) }];
    }),
  );
}

function readLevels(element: XmlElement): Map<number, Level> {
  return new Map(
    nearest(element, 'w:lvl').map((level) => {
      const number = levelNumber(level);
      return [
        number,
        {
          format: settingOf(level, 'w:numFmt'),
          pattern: settingOf(level, 'w:lvlText') ?? '',
          start: Number(settingOf(level, 'w:start') ?? 1),
          restartsBelow: Number(settingOf(level, 'w:lvlRestart') ?? number),
          isAllDecimal: childOf(level, 'w:isLgl') !== undefined,
        },
      ];
    }),
  );
}

function levelNumber(element: XmlElement): number {
  // A missing or unreadable level becomes 0, the topmost.
  return Number(attribute(element, 'ilvl')) || 0;
}
