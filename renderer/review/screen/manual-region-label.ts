import type { ReviewEntity } from '../model/review-entity.ts';

const PREFIX = '手动遮盖区域';

/** Names a region that is masked without a text. */
export interface ManualRegionLabel {
  id: string;
  text: string;
}

/** With the lowest number that no live finding has. */
export function nextManualRegionLabel(entities: readonly ReviewEntity[]): ManualRegionLabel {
  const inUse = new Set(entities.filter(({ deleted }) => !deleted).map(({ text }) => text));
  const textOf = (number: number) => PREFIX + String(number).padStart(3, '0');
  let number = 1;
  while (inUse.has(textOf(number))) number++;
  return {
    id: `manual-region-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`,
    text: textOf(number),
  };
}
