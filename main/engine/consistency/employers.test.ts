import { expect, test } from 'vitest';
import { matchIn } from '#tests/helpers/placed-match.ts';
import { findEmployers } from './employers.ts';
import { withPlants } from './firm-plants.ts';

test.each([
  ['自入职以来，我在智能星空工作已经快两年了', ['智能星空']],
  ['本人在蓝色港湾工作期间', ['蓝色港湾']],
  ['姐姐在青溪读高中，弟弟在沐禾七中就读初中', ['青溪', '沐禾七中']],
  [
    '在县城读高中，在外婆家读小学，在母亲的支持下读大学，正在读大学，在同一学校读初中，在努力读大学，在女儿读高中期间，在双方婚生子读初中后',
    [],
  ],
  [
    '我在贵公司工作已有三年，我在外贸行业工作了两年，我在生产线上工作了一年，我在青岛工作了五年，本人在从事法务工作期间',
    [],
  ],
])('%s names as employer %j', (text, names) => {
  expect(findEmployers(text, []).map(({ original }) => original)).toEqual(names);
});

test.each([
  ['青州砺岚机床有限公司配件制造厂 31.5', '青州砺岚机床有限公司配件制造厂'],
  ['青州砺岚机械有限公司铸造分厂的车间', '青州砺岚机械有限公司铸造分厂'],
  ['青州砺岚贸易有限公司诉东山水泥厂、', '青州砺岚贸易有限公司'],
  ['砺岚好茶代理网(', '砺岚好茶代理网'],
  ['砺岚代理网络服务', '砺岚'],
  ['青州砺岚机械有限公司出厂', '青州砺岚机械有限公司'],
  ['青州砺岚机械有限公司的砖厂', '青州砺岚机械有限公司'],
  ['砺岚大学潮汐与泥沙国家重点实验室及课题组', '砺岚大学潮汐与泥沙国家重点实验室'],
  ['砺岚大学拥有两个国家重点实验室', '砺岚大学'],
  ['砺岚大学国家重点实验室', '砺岚大学'],
  ['砺岚大学联合组建省级重点实验室', '砺岚大学'],
  ['砺岚校友联络办李青禾老师', '砺岚校友联络办'],
  ['砺岚校友联络办事', '砺岚校友联络'],
])('of %s the name is %s', (text, name) => {
  const [firm] = /^(?:.*公司|砺岚(?:大学|校友联络)?)/.exec(text)!;
  const matches = [matchIn(text, firm, {}, 'org_name'), matchIn(`${text}李青禾`, '李青禾')];
  expect(withPlants(text, matches)[0].original).toBe(name);
});
