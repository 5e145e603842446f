/** Makes a thing when it is first asked for; a failed attempt is made again the next time. */
export function lazily<T>(create: () => T): () => T {
  let made: { value: T } | undefined;
  return () => {
    made ??= { value: create() };
    return made.value;
  };
}
