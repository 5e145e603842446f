import { isObject, textOf } from '#shared/unknown-values.ts';

const READ_LINES = 11;
const MOST_FRAMES = 10;

/** Files of ours that take part in a collaboration. The built back end is one file, "entry.js". */
const PLACE =
  '(?:ai-?collab-?service|gateway-?client|protocol|register-?ai-?collab|tools|bridge|server|index|entry|dashboard-?view)' +
  '\\.(?:[cm]?[jt]s|vue):\\d{1,7}:\\d{1,7}';
const FRAME = new RegExp(`^${PLACE}$`, 'i');
/** "    at start (file:///opt/app/main/server.js:12:34)" */
const STACK_LINE = new RegExp(`[\\\\/ (](${PLACE})\\)?$`, 'i');

/** Where an error came from, without the folders, which may name the user. Or what is left of the given places. */
export function stackFrames(error: unknown, given: unknown): string[] {
  const stack = isObject(error) ? textOf(error.stack) : '';
  const frames = stack
    .split('\n')
    .slice(1, 1 + READ_LINES)
    .flatMap((line) => STACK_LINE.exec(line)?.[1] ?? []);
  if (frames.length > 0 || !Array.isArray(given)) return frames;
  return given.filter((frame) => FRAME.test(textOf(frame))).slice(0, MOST_FRAMES);
}
