export interface Disposable {
  dispose(): void;
}

/** Services with a resource that must end with the process add themselves here while they hold it. */
export const disposables = new Set<Disposable>();

export function disposeAll(): void {
  // Over a copy, because items remove themselves while they are disposed.
  for (const item of [...disposables]) {
    try {
      item.dispose();
    } catch {
      // One that fails must not keep the others from ending.
    }
  }
}
