/** A share strictly between 0 and 1 from the environment, read anew at each use. */
export function readFractionSetting(name: string, fallback: number): number {
  const value = Number(process.env[name]);
  return value > 0 && value < 1 ? value : fallback;
}
