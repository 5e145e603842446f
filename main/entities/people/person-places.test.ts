/*
 * Shows by example how the words on both sides of a possible name decide its meaning.
 */
import { expect, test } from 'vitest';
import { type Meaning, meaningAt } from './person-places.ts';

/**
 * 没有⟦安宁⟧的签字 is a person because 的签字 behind is checked before 没有 in front, which alone would give
 * compound.
 */
const PLACES: Record<Meaning, string[]> = {
  person: [
    '图纸已转给⟦方向⟧。',
    '此事由⟦安宁⟧签字',
    '房东⟦冷静⟧，',
    '没有⟦安宁⟧的签字',
    '当时⟦支持⟧很生气',
    '报告送给⟦高远⟧了，',
    '⟦程度⟧擅自抵押',
    '昨晚⟦安宁⟧打电话来',
    '向⟦支持⟧借款',
    '被告人⟦高峰⟧犯',
    '婚生子⟦林海⟧由',
  ],
  open: ['有事先找⟦方向⟧。', '参会：⟦方向⟧、', '在场的有⟦支持⟧和', '后来⟦高兴⟧，'],
  word: [
    '公司的发展⟦方向⟧是',
    '大家都很⟦高兴⟧。',
    '调解未能⟦成功⟧，',
    '赶上早⟦高峰⟧，',
    '他们⟦高兴⟧地签约',
    '⟦成功⟧率',
    '⟦安全⟧问题',
    '身体⟦康健⟧，',
  ],
  compound: [
    '小区的⟦安宁⟧，',
    '寻找⟦方向⟧。',
    '公司⟦章程⟧规定',
    '可是⟦江山⟧小时候',
    '觉得⟦江山⟧有理',
    '取得⟦江山⟧谅解',
    '⟦江山⟧按照约定付款',
    '⟦江山⟧上前',
  ],
};

test.each(Object.entries(PLACES))('the words around a place say that it is: %s', (meaning, places) => {
  for (const place of places) {
    const [before, word, behind] = place.split(/[⟦⟧]/);
    // The brackets are not counted: 向⟦支持⟧借款 gives start 1 and end 3.
    const span = { start: before.length, end: before.length + word.length };
    expect(meaningAt(before + word + behind, span), place).toBe(meaning);
  }
});
