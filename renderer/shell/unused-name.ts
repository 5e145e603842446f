/** The base itself, or with the first free number from 2 on. Names are compared as the back end compares them. */
export function unusedName(base: string, items: readonly { name: string }[]): string {
  const keyOf = (name: string) => name.trim().toLocaleLowerCase('zh-CN');
  const used = new Set(items.map(({ name }) => keyOf(name)));
  let name = base;
  for (let number = 2; used.has(keyOf(name)); number++) name = `${base} ${number}`;
  return name;
}
