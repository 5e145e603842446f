/** However often `run` is called within a frame, the work is done once, in the next frame. */
export function frameCoalescedRunner(work: () => void): { run(): void; dispose(): void } {
  let frame = 0;
  const dispose = () => cancelAnimationFrame(frame);
  function run(): void {
    dispose();
    frame = requestAnimationFrame(() => work());
  }
  return { run, dispose };
}
