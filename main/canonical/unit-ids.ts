/** The id itself while it is free, else the first free of "id#n", "id#n+1" and so on; the id is then taken. */
export function takeFreeId(id: string, used: Set<string>, firstSuffix: number): string {
  let free = id;
  for (let suffix = firstSuffix; used.has(free); suffix++) free = `${id}#${suffix}`;
  used.add(free);
  return free;
}
