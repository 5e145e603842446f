// Where the characters of a line stand, short enough to be sent and stored with it: most neighbours are alike.
import { glyphBoxes, type LocatableBlock, stripOf } from './span-location.ts';

/** So many characters in a row, each of which moves on by so many points. */
export type AdvanceRun = [count: number, advance: number];

const isDrawn = (character: string) => character.trim() !== '';

/** Nothing when the places aren't known. */
export function advanceRunsOf(block: LocatableBlock): AdvanceRun[] | undefined {
  const { advances, assembledMembers } = block;
  if (!assembledMembers) {
    if (!advances) return undefined;
    if (!block.drawnText && advances.every((advance) => advance === advances[0]))
      return [[advances.length, advances[0]]];
  }
  const characters = [...block.text];
  const boxes = glyphBoxes(block).filter(({ char }) => isDrawn(char));
  if (boxes.length !== characters.filter(isDrawn).length) return undefined;

  const { direction, corner, length } = stripOf(block);
  const starts = boxes.map(
    ({ bbox: [[x, y]] }) => (x - corner[0]) * direction[0] + (y - corner[1]) * direction[1],
  );

  const runs: AdvanceRun[] = [];
  let drawn = 0;
  let passed = 0;
  for (const character of characters) {
    // A gap goes to the character before it.
    const end = isDrawn(character) ? Math.max(passed, starts[++drawn] ?? length) : passed;
    const advance = Math.round(100 * (end - passed)) / 100;
    passed = end;
    const last = runs.at(-1);
    if (last?.[1] === advance) last[0]++;
    else runs.push([1, advance]);
  }
  return runs;
}

export function advancesOfRuns(runs: readonly AdvanceRun[]): number[] {
  return runs.flatMap(([count, advance]) => Array<number>(count).fill(advance));
}
