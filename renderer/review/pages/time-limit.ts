/** Stops waiting, not the work. */
export function withTimeLimit<T>(work: Promise<T>, milliseconds: number, message: string): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(message)), milliseconds);
    // Whichever settles first wins; a result after the timeout has no effect.
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
