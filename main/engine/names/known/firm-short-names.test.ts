/*
 * Checks how a firm's full name leads to the shorter ones that texts use. brandOf finds the one
 * distinctive word, and the other two functions start from it: shortFormsOfFirm cuts longer forms
 * around it, findFirmShortNames looks for it in running text. Nothing is mocked, so changes to the
 * dictionary or region lists can move these results.
 */
import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { brandOf, findFirmShortNames, shortFormsOfFirm } from './firm-short-names.ts';

// 青州星河贸易 gives undefined because it lacks a registered ending; with 商行 behind it, the same name
// gives 星河.
test.each([
  ['青州星河贸易有限公司', '星河'],
  ['青州国禾百货购物广场有限公司', '国禾'],
  ['青州国禾百货有限公司海宁分公司', '国禾'],
  ['青州美云集电子商务股份有限公司', '美云集'],
  ['江苏通达禾律师事务所', '通达禾'],
  ['海时代软件有限公司', '海时代'],
  ['银桥集团（青州海时代软件有限公司', '海时代'],
  ['青州新世纪百货有限公司', undefined],
  ['杭州铝合金模具有限公司', undefined],
  ['杭州锂电池科技有限公司', undefined],
  ['杭州碳纤维制品有限公司', undefined],
  ['中国人民财产保险股份有限公司', undefined],
  ['青州市公交集团有限公司', undefined],
  ['青州市信息科技有限公司', undefined],
  ['青州星河贸易商行', '星河'],
  ['成都希望书店', '希望'],
  ['阳光印务（烟台）有限公司', '阳光'],
  ['青州星河贸易', undefined],
  ['重庆临江汽车股份有限公司', '临江'],
  ['宁海星河集团有限公司', '星河'],
])('the one word of %s that is its own is %s', (name, brand) => {
  expect(brandOf(name)).toBe(brand);
});

// Order counts in these lists. In 杭州分析科技股份 the word found is 分析, a trade, so it is not listed
// alone; 分析科技股份 drops 股份 and stays because it then ends in 科技. 机电设备 has no such ending.
test.each([
  ['星澜分析仪器（上海）有限公司', ['星澜分析仪器', '星澜', '星澜分析']],
  ['青城汽车股份有限公司', ['青城汽车股份', '青城汽车']],
  ['星澜零售有限公司', ['星澜零售', '星澜']],
  ['临江莲花超市', ['临江莲花', '莲花']],
  ['北京星河贸易有限公司', ['北京星河贸易', '北京星河', '星河贸易', '星河']],
  ['义乌星河贸易有限公司', ['义乌星河贸易', '义乌', '义乌星河', '星河贸易', '星河']],
  ['临江大地建材有限公司', ['临江大地建材', '临江大地', '大地建材', '大地']],
  ['江东明珠集团有限公司', ['江东明珠集团', '江东明珠', '明珠集团']],
  ['江东明珠集团股份有限公司', ['江东明珠集团股份', '江东明珠', '明珠集团']],
  ['杭州分析科技有限公司', ['杭州分析科技', '杭州分析', '分析科技']],
  ['杭州分析科技股份有限公司', ['杭州分析科技股份', '杭州分析', '分析科技']],
  ['星澜机电设备有限公司', ['星澜机电设备', '星澜', '星澜机电']],
  ['杭州机电设备有限公司', ['杭州机电设备', '杭州机电']],
])('nobody calls %s by its trade', (name, forms) => {
  expect(shortFormsOfFirm(name)).toEqual(forms);
});

// Each expected string is four characters from where a hit starts, to tell occurrences apart: 国禾外墙
// stands for the hit 国禾.
test.each([
  ['青州国禾百货有限公司', '国禾外墙由乙方清洗，一国禾苗，《国禾史话》，国禾公司', ['国禾外墙', '国禾公司']],
  // A word of the language counts only where a firm is meant.
  ['青州星河贸易有限公司', '向星河借款三次，星河的货款。星河灿烂，仰望星河', ['星河借款', '星河的货']],
  ['禾购车（青州）汽车服务有限公司', '赠送禾购车平台黄金', ['禾购车平']],
  ['绿色食品', '奉献给绿色产业，“绿色精神”', []],
])('%s is also called by it: %s', (name, text, places) => {
  // The full name fills the first line and is passed as a match, so its own 国禾 counts as taken.
  const whole = `${name}\n${text}`;
  const position = { start: 0, end: name.length };
  const firm: PIIMatch = { type: 'org_name', original: name, masked: '', position, confidence: 1, meta: {} };
  const found = findFirmShortNames(whole, [firm]);
  expect(found.map(({ position: { start } }) => whole.slice(start, start + 4))).toEqual(places);
});
