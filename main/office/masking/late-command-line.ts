// A program that was started before there was work for it gets its command line as the first line of its input.
import { environment } from '#platform/environment.ts';

interface LateCommandLine {
  args: readonly string[];
  env: NodeJS.ProcessEnv;
}

export function packLateCommandLine(line: LateCommandLine): string {
  return `${JSON.stringify(line)}\n`;
}

/** Answers the arguments and the rest of the input; nothing when nobody had work for the program. */
export function readLateCommandLine(input: Buffer): { args: readonly string[]; input: Buffer } | undefined {
  if (input.length === 0) return undefined;
  const end = input.indexOf('\n');
  const { args, env }: LateCommandLine = JSON.parse(input.toString('utf8', 0, end));
  Object.assign(environment, env);
  return { args, input: input.subarray(end + 1) };
}
