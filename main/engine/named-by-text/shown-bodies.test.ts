import { expect, test } from 'vitest';
import { matchIn, places, textsOf } from '#tests/helpers/placed-match.ts';
import { withShownBodies } from './shown-bodies.ts';

test.each([
  ['理工大同事\n苕中老师（女）\n青禾附小校友', ['理工大', '苕中', '青禾附小']],
  ['他是苕大同学，原青中老师', ['苕大', '青中']],
  [
    '大同学\n中老师\n高中同学、大学同学、班中同学、伟大老师、各大老师、中心小老师\n工作中老师\n一中老师傅',
    [],
  ],
  ['课堂教学中老师、学生\n年龄大同事\n班主任李中老师', []],
  ['- 云禾金融：地址：苕溪路12号\n- 收件信息：地址：苕溪路\n- 北京校区：地址：苕溪路', ['云禾金融']],
  [
    '云舟工作室为其前身。公司前身为苕禾读书会，该系前身是机械工程系，该路前身是官道，前身为1958年成立的农具厂。',
    ['云舟工作室', '苕禾读书会'],
  ],
])('what the words around them show to be a body: %s', (text, bodies) => {
  expect(textsOf(withShownBodies(text, []))).toEqual(bodies);
});

test('whoever studies at 师大 is nobody of that name, but 林大 inside a sentence may be', () => {
  const text = '师大同学，陈大同学，昨天下午林大同学来了';
  const people = ['师大', '陈大', '林大'].map((name) => matchIn(text, name));
  expect(places(withShownBodies(text, people))).toEqual(['陈大@5', '林大@14', '师大@0']);
});
