/*
 * Checks how `PseudonymGenerator` counts: a separate sequence for each known type, a shared one
 * for the rest, and reserved tokens skipped. Counters and reservations live in the instance, so
 * each test builds its own.
 */
import { expect, test } from 'vitest';
import { normalizePseudonymType } from '#shared/entities/pseudonym-token.ts';
import { PseudonymGenerator } from './pseudonym-generator.ts';

/**
 * Calls run in order on one generator, so a second `take` goes on where the first stopped.
 */
const take = (generator: PseudonymGenerator, type: string, count: number) =>
  Array.from({ length: count }, () => generator.generate(type));

test('numbers each type on its own and passes over reserved tokens', () => {
  const generator = new PseudonymGenerator();
  for (const token of ['【姓名001】', '【姓名003】', '【机构001】', '']) generator.reserve(token);
  // Count 1 is reserved, so the first call ends at 002; the second passes over 003 and gives 004.
  expect(take(generator, 'name_cn', 3)).toEqual(['【姓名002】', '【姓名004】', '【姓名005】']);
  expect(take(generator, 'org_name', 1)).toEqual(['【机构002】']);
  // A counter holds the last number tried, skipped ones included: 5 after three names.
  expect(generator.getCounters()).toEqual({ name_cn: 5, org_name: 2 });
  generator.reset();
  // 001 was reserved before, so its return shows that `reset` drops reservations too.
  expect(take(generator, 'name_cn', 1)).toEqual(['【姓名001】']);
});

test('grows past three digits', () => {
  const generator = new PseudonymGenerator();
  // Three digits are a minimum width, not a limit.
  expect(take(generator, 'contract_amount', 1001).slice(-3)).toEqual([
    '【金额999】',
    '【金额1000】',
    '【金额1001】',
  ]);
});

test('gives types without a label of their own the shared one', () => {
  const generator = new PseudonymGenerator();
  const types = ['seal', 'toString', 'foo'].map((type) => generator.generate(normalizePseudonymType(type)));
  expect(types).toEqual(['【其他001】', '【其他002】', '【其他003】']);
  // An inherited member of the label table is no type either.
  expect(generator.generate('toString')).toBe('【其他004】');
  expect(['mobile', 'passport', 'org_court', 'face'].map(normalizePseudonymType)).toEqual([
    'phone',
    'id_card',
    'org_name',
    'other',
  ]);
});
