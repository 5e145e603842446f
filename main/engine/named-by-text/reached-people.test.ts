import { expect, test } from 'vitest';
import { findBrokenNames } from './broken-names.ts';
import { findReachedPeople } from './reached-people.ts';

const shown = (text: string) => [...findReachedPeople(text), ...findBrokenNames(text)];

test.each([
  '新手培训：请加⟦高峰⟧微信gf2019',
  '扫码加⟦来美娟⟧好友',
  '报名请联系⟦江河⟧。',
  '抄送⟦于远帆⟧',
  '据《园艺月刊》⟦高峰⟧编辑称',
  '本人⟦高峰⟧，自愿参加',
  '已通知⟦江河⟧参加',
  '摄影：⟦江河⟧',
  '有疑问请联系人力资源中心⟦高峰⟧，电话：见附件',
  '编制：⟦高峰⟧高峰',
  '姓名\n\n⟦和平⟧\n\n性别',
  '青禾大学\n\n⟦成功⟧\n\n副教授',
  '指定专人____⟦高峰⟧____负责',
  '⟦江河⟧敬上',
  '出水口对面是⟦管玉澜⟧家。',
  '洪水冲毁⟦管玉澜⟧家和农田',
  '⟦莫文澜⟧Aurelia\n求职意向：会计',
  '⟦和晓澜⟧的简历\n\n联系方式',
  '编制：\n⟦和平⟧\n青禾公司',
  '法定代表人：⟦莫文\n澜⟧\n经营方式',
  '姓名：⟦莫 澜⟧ 性 别：男',
  '软件专业⟦辛 桐桐⟧同学于去年入学',
  '负责人：⟦欧阳晓\n舟⟧\n电话',
  '当事人（签名）⟦高峰⟧\n2021年',
])('somebody stands in %s', (marked) => {
  const [before, name, behind] = marked.split(/[⟦⟧]/);
  expect(shown(before + name + behind).map(({ original }) => original)).toContain(name);
});

test('no label, role or word of a sentence is somebody', () => {
  const text = `对面是高新专家，附近有温馨之家，冲毁党和国家的房屋，联系方式等，联系人即视为送达，联系航远侧，请加客服微信，加管理员微信，请当事人到场，同意安排，今收到货款5000元，（签字）时间
第六条 项目验收
尊敬的客户：
常州：0519-81234567
校验码：02259002
姓名
性别
职务
经理
负责人：辛桐
男
姓名：辛桐
试，取得资格`;
  expect(shown(text).map(({ original }) => original)).toEqual([]);
});
