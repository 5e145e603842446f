/** How many characters fit into a dropdown of that width. */
export function labelBudget(width: number): number {
  return Math.max(10, Math.floor(((width || 220) - 48) / 12));
}

/** Names often differ only at their end, so both ends stay. */
export function truncateMiddle(label: string, budget: number): string {
  const characters = [...label];
  if (characters.length <= budget) return label;
  const keep = Math.max(4, budget - 3);
  return [
    ...characters.slice(0, Math.ceil(keep / 2)),
    '...',
    ...characters.slice(-Math.floor(keep / 2)),
  ].join('');
}
