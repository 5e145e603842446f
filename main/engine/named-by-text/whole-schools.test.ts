import { expect, test } from 'vitest';
import { textsOf } from '#tests/helpers/placed-match.ts';
import { withWholeSchools } from './whole-schools.ts';

test('schools inside the name of a project', () => {
  const text =
    '采购项目名称：安居镇柳溪学校课桌采购项目，各乡镇中心学校改造工程，城镇中小学校舍改造工程，2024年桂岭镇青禾小学操场项目，文化下乡走进学校活动项目，改建塘下镇云川小学食堂工程，新建镇禾里小学围墙工程';
  expect(textsOf(withWholeSchools(text, []))).toEqual([
    '安居镇柳溪学校',
    '桂岭镇青禾小学',
    '塘下镇云川小学',
    '新建镇禾里小学',
  ]);
});
