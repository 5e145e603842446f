import { environment, type Variable } from '#platform/environment.ts';
/** A share strictly between 0 and 1 from the environment, read anew at each use. */
export function readFractionSetting(name: Variable, fallback: number): number {
  const value = Number(environment[name]);
  return value > 0 && value < 1 ? value : fallback;
}
