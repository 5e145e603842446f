import { expect, test } from 'vitest';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { withRoomsBehind } from './rooms-behind.ts';

test.each([
  ['苕溪路10号，云舟公司师大办公楼509室领取', '师大办公楼509室'],
  ['苕溪路10号，云舟公司3楼开会', '3楼'],
  ['苕溪路10号，青禾电视台一楼', '青禾电视台一楼'],
  ['苕溪路10号，主楼18层，裙楼3层', undefined],
  ['苕溪路10号，云舟公司购买该房屋3层', undefined],
  ['苕溪路10号，云舟公司2031年3层', undefined],
  ['苕溪路10号，云舟公司出售三层', undefined],
  ['苕溪路10号，云舟公司销售部3楼', '销售部3楼'],
  ['苕溪路10号，云舟公司管理12层写字楼', undefined],
])('the way to the door in %s', (text, way) => {
  const known = [matchIn(text, '苕溪路10号', {}, 'address')];
  if (text.includes('云舟公司')) known.push(matchIn(text, '云舟公司', {}, 'org_name'));
  expect(textsOf(withRoomsBehind(text, known)).slice(known.length)).toEqual(way ? [way] : []);
});

test('what the model has guessed stays where the way to the door gives way', () => {
  const text = '苕溪路10号，云舟公司师大办公楼509室东侧仓库';
  const known = ['苕溪路10号', '509室东侧仓库'].map((place) => matchIn(text, place, {}, 'address'));
  known.push(matchIn(text, '云舟公司', {}, 'org_name'));
  known.push(matchIn(text, '师大办公楼', { source: 'ner_direct', ner: { score: 0.7 } }, 'org_name'));
  expect(textsOf(withRoomsBehind(text, known)).sort()).toEqual(textsOf(known).sort());
});

test.each([
  ['沈岚，女，住青州市海宁路青禾学院，电话', '青禾学院'],
  ['住青州市海宁路青禾机械\n厂家属院，', '青禾机械\n厂家属院'],
  ['由住所地青州市海宁路人民法院，', undefined],
  ['位于青州市海宁路青禾学院，', undefined],
  ['现住青州市海宁路期间购买了该小区，', undefined],
  ['住青州市海宁路与青禾学院，', undefined],
])('the house where somebody lives in %s', (text, house) => {
  const known = [matchIn(text, '青州市海宁路', {}, 'address')];
  expect(textsOf(withRoomsBehind(text, known)).slice(1)).toEqual(house ? [house] : []);
});
