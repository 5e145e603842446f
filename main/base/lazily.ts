/** Makes a thing when it is first asked for; a failed attempt is made again the next time. */
export function lazily<T>(create: () => T): () => T {
  let made: { value: T } | undefined;
  return () => {
    made ??= { value: create() };
    return made.value;
  };
}

/** Keeps its answer for each thing that it is asked about, for as long as that thing lives. */
export function oncePer<K extends object, T>(answer: (key: K) => T): (key: K) => T {
  const known = new WeakMap<K, T>();
  return (key) => {
    let found = known.get(key);
    if (found === undefined) known.set(key, (found = answer(key)));
    return found;
  };
}
