import { expect, test } from 'vitest';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { withoutRunOns } from './name-endings.ts';

test.each([
  ['在岭东理工大学读大学', '岭东理工大学读大学', '岭东理工大学'],
  ['来自化工院大一学生', '化工院大一学生', '化工院'],
  ['青州大学学生会', '青州大学学生会', '青州大学学生会'],
  ['简称：云帆重工证券代码：略', '云帆重工证券', '云帆重工'],
  ['云帆证券公告', '云帆证券', '云帆证券'],
  ['云帆重工公告编号', '云帆重工公告', '云帆重工'],
  ['云帆有限公司海州店租赁合同', '云帆有限公司海州店', '云帆有限公司海州店'],
  ['被申诉人云帆有限责任公司木材买卖合同纠纷', '云帆有限责任公司木材', '云帆有限责任公司'],
  ['罚息(按照云帆银行规定', '按照云帆银行', '云帆银行'],
  ['北岭大学的北岭精选课程', '北岭精选', '北岭'],
  ['北岭大学，与北岭学生互动交流', '北岭学生互', '北岭'],
  ['北岭大学，在北岭餐厅就餐', '北岭餐厅', '北岭餐厅'],
  ['青州大学，选自北岭精选课程', '北岭精选', '北岭精选'],
])('in %s, %s ends as %s', (text, found, name) => {
  const school = /^..大学/.exec(text)?.[0];
  const known = school && school !== found.slice(0, 4) ? [matchAt('org_name', school, 0)] : [];
  const matches = [...known, matchAt('org_name', found, text.indexOf(found))];
  expect(withoutRunOns(text, matches).at(-1)?.original).toBe(name);
});
