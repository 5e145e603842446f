import { expect, test } from 'vitest';
import { matchIn, places, textsOf } from '#tests/helpers/placed-match.ts';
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
  [
    '青禾镇沐岚湾、桂岭及青河供水工程\n青州县青禾镇沐岚湾、桂岭及青河',
    '青州县青禾镇沐岚湾、桂岭及',
    ['青州县青禾镇沐岚湾、桂岭及青河@17', '青禾镇沐岚湾、桂岭及青河@0'],
  ],
  ['医院漏水，住海桐路3号人民医院', '海桐路3号人民医院', []],
  ['《沙溪河整治方案》，巡查云岭县青河村沙溪河水面', '云岭县青河村沙溪河水面', ['沙溪河@1']],
  ['青禾大学海桐路校区，地址：青州市云岭区海桐路27号', '青州市云岭区海桐路27号', ['海桐路@4']],
  ['青州市海桐路3号(原办公楼)或云岭县粮站大院三楼', '青州市海桐路3号', ['云岭县粮站大院三楼@15']],
  ['青州市海桐路3号或者业主指定的办公楼', '青州市海桐路3号', []],
  ['青州市海桐路3号或者合同履行地人民法院，', '青州市海桐路3号', []],
  ['云岭县桂岭镇人工湖，人工湖清淤', '云岭县桂岭镇人工湖', []],
  ['云岭区发展路27号，发展路径，发展路线图，发展路面馆', '云岭区发展路27号', ['发展路@21']],
])('the estates in %s', (text, address, found) => {
  const known = matchIn(text, address, {}, 'address');
  expect(places(withEstates(text, [known]).filter((match) => match !== known))).toEqual(found);
});

test('a full line goes on with the phase and the doors', () => {
  const line = '供应商地址：青州市云岭区海桐大道三百弄东侧柳溪动漫产业园建';
  const text = `${line}\n设项目一期3.4期C12幢5层6、8号中标金额`;
  const known = matchIn(text, line.slice(6), {}, 'address');
  expect(textsOf(withEstates(text, [known]))).toEqual(text.slice(6, -4).split('\n'));
  const short = text.replace('青州市云岭区', '');
  const other = matchIn(short, '海桐大道三百弄东侧柳溪动漫产业园建', {}, 'address');
  expect(withEstates(short, [other])).toEqual([other]);
});

test.each([
  ['桂岭沐岚', '桂岭沐岚业主停贷，沐岚业主将于8月起停贷，寒舍业主', ['沐岚@9']],
  ['桂岭国际', '桂岭国际全体业主，国际业主', []],
])('where %s has owners: %s', (estate, text, found) => {
  const known = matchIn(text, estate, {}, 'org_name');
  expect(places(withEstates(text, [known]).filter((match) => match !== known))).toEqual(found);
});
