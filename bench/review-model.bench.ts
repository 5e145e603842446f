// What a review works out again after each decision: its cost must grow in step with the list.
import { analyzeTextOverlaps } from '#renderer/review/model/entities/conflicts/text-conflicts.ts';
import { reviewEntitiesSignature } from '#renderer/review/model/entities/entity-index.ts';
import { entityAt } from '#tests/helpers/review-entities.ts';
import { reportGrowth } from './report.ts';

const GROWTH = { size: 5000, unit: 'findings', aim: 15 };

/** Out of order, and every tenth overlaps its neighbour. */
function findings(count: number) {
  return Array.from({ length: count }, (_, index) => {
    const place = (index * 7) % count;
    return entityAt(`entity-${index}`, '欧阳小明', place * 20 - (place % 10 === 1 ? 18 : 0));
  });
}

// The sort alone accounts for 14; comparing every pair would give 100.
await reportGrowth('Overlaps of a review', { ...GROWTH, aim: 20 }, (count) => {
  const entities = findings(count);
  return () => analyzeTextOverlaps(entities);
});
await reportGrowth('Signature of a review', GROWTH, (count) => {
  const entities = findings(count);
  return () => reviewEntitiesSignature('判决书.docx', entities);
});
