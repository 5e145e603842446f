/** For texts by the hundred thousand, of which hardly any ends with one of the words. */
export function endingTest(endings: readonly string[]): (text: string) => boolean {
  const byLastCharacter = new Map<string | undefined, string[]>();
  for (const ending of endings) {
    const last = ending.at(-1);
    byLastCharacter.set(last, [...(byLastCharacter.get(last) ?? []), ending]);
  }
  return (text) => byLastCharacter.get(text.at(-1))?.some((ending) => text.endsWith(ending)) ?? false;
}
