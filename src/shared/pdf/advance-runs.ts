// Where the characters of a line stand, short enough to be sent and stored with it: most neighbours are alike.
import { boundsOfPoints } from '../geometry/box-math.ts';
import { glyphBoxes, type LocatableBlock } from './span-location.ts';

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

  const [across, down] = block.sourceDirection ?? [1, 0];
  const isOnItsSide = Math.abs(down) > Math.abs(across);
  const [place, side] = isOnItsSide ? (['y', 'height'] as const) : (['x', 'width'] as const);
  const runsBack = (isOnItsSide ? down : across) < 0;
  const starts = boxes.map(({ bbox }) => {
    const box = boundsOfPoints(bbox);
    return runsBack ? block[place] + block[side] - box[place] - box[side] : box[place] - block[place];
  });

  const runs: AdvanceRun[] = [];
  let drawn = 0;
  let passed = 0;
  for (const character of characters) {
    // A gap goes to the character before it.
    const end = isDrawn(character) ? Math.max(passed, starts[++drawn] ?? block[side]) : passed;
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
