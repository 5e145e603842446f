interface Disposable {
  /** Must not throw: the remaining services are disposed after it. */
  dispose(): void;
}

/** Services with a resource that must end with the process add themselves here while they hold it. */
const disposables = new Set<Disposable>();

export function disposeAll(): void {
  // Over a copy, because items remove themselves while they are disposed.
  for (const item of [...disposables]) item.dispose();
}
