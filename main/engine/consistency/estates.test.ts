import { expect, test } from 'vitest';
import { matchIn, places } from '#tests/helpers/placed-match.ts';
import { withEstates } from './estates.ts';

test.each([
  ['桂岭雅苑漏水。住海桐路27弄桂岭雅苑三期', '海桐路27弄桂岭雅苑三期', ['桂岭雅苑@0']],
  ['学生公寓很旧，医院在海桐路3号学生公寓1栋', '海桐路3号学生公寓1栋', []],
  ['桂岭广场停车，公司在青州市青禾区的桂岭广场', '青州市青禾区的桂岭广场', ['桂岭广场@0']],
  ['桂岭广场停车，公司在青州市青禾区的桂岭广场', '青州市青禾区', ['桂岭广场@0', '桂岭广场@17']],
  ['大型广场停车，公司在青州市青禾区的大型广场', '青州市青禾区', []],
  ['人民广场很旧，住青州市青禾区人民广场', '青州市青禾区人民广场', []],
  ['门诊大厦停电，送至海桐路3号门诊大厦', '海桐路3号门诊大厦', []],
  ['住宅小区漏水，住海桐路3号住宅小区', '海桐路3号住宅小区', []],
  ['海桐路3号203室（桂岭办公楼）', '海桐路3号203室', ['桂岭办公楼@10']],
  ['海桐路3号203室（原办公楼）', '海桐路3号203室', []],
  ['桂岭110kV变电站扩建工程，地点：桂岭110kV变电站站区', '桂岭110kV变电站站区', ['桂岭110kV变电站@0']],
  ['新建水厂工程，地点：新建水厂厂区', '新建水厂厂区', []],
  ['医院漏水，住海桐路3号人民医院', '海桐路3号人民医院', []],
])('the estates in %s', (text, address, found) => {
  const known = matchIn(text, address, {}, 'address');
  expect(places(withEstates(text, [known]).filter((match) => match !== known))).toEqual(found);
});

test.each([
  ['桂岭沐岚', '桂岭沐岚业主停贷，沐岚业主将于8月起停贷，寒舍业主', ['沐岚@9']],
  ['桂岭国际', '桂岭国际全体业主，国际业主', []],
])('where %s has owners: %s', (estate, text, found) => {
  const known = matchIn(text, estate, {}, 'org_name');
  expect(places(withEstates(text, [known]).filter((match) => match !== known))).toEqual(found);
});
