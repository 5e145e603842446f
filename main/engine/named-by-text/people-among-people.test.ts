import { expect, test } from 'vitest';
import { nameMatch } from './named-people.ts';
import { findPeopleAmongPeople } from './people-among-people.ts';

/** Those between ⟦ and ⟧ are known. */
function othersIn(marked: string): string[] {
  const text = marked.replace(/[⟦⟧]/g, '');
  const known = [...marked.matchAll(/⟦(.+?)⟧/gs)].map(({ index, 1: name }, at) => {
    const start = index - 2 * at;
    return nameMatch(text, { start, end: start + name.length }, 0.95, 'ner_direct');
  });
  return findPeopleAmongPeople(text, known, () => false).map(({ original }) => original);
}

test.each([
  ['⟦莫文澜⟧\n江河\n⟦辛桐⟧\n⟦汪青禾⟧', ['江河']],
  ['⟦莫文澜⟧⟦辛桐⟧ 汪青禾  李知秋 ⟦莫远山⟧', ['汪青禾', '李知秋']],
  ['发明人：⟦莫文澜⟧；成功；⟦辛桐⟧；高峰\n申请日', ['成功', '高峰']],
  ['成员：⟦莫文澜⟧ ⟦辛桐⟧江河\n组别', ['江河']],
  ['⟦莫文澜⟧ , ⟦辛桐⟧ , 汪艺青澜\n⟦汪青禾⟧，⟦李知秋⟧，全体成员', ['汪艺青澜']],
  ['需求评估：⟦莫文澜⟧\n组织规划：⟦辛桐⟧\n三维建模：江河', ['江河']],
  ['土木学院：\n⟦莫文澜⟧\n软件学院：\n江河\n能源学院：\n⟦辛桐⟧\n法学院：\n⟦汪青禾⟧', ['江河']],
  [
    '青州大学\n⟦莫文澜⟧\n海州学院\n沈林省\n桂岭大学\n⟦辛桐⟧\n北岭大学\n⟦汪青禾⟧\n云岭大学\n⟦李知秋⟧',
    ['沈林省'],
  ],
  ['- ⟦志远⟧\n看板已发布\n\n- ⟦青松⟧\n\n- 沐林\n提测\n- ⟦莫远山⟧\n- ⟦辛桐⟧\n- ⟦汪青禾⟧\n- 待定', ['沐林']],
  ['- ⟦莫远山⟧\n- ⟦辛桐⟧\n- ⟦汪青禾⟧\n- 提测', []],
  ['⟦Mo Wenlan⟧, Xin Tong, Ravi K. Naseri and ⟦Li Zhiqiu⟧, "A Survey"', ['Xin Tong', 'Ravi K. Naseri']],
  ['⟦Mo Wenlan⟧, ⟦Li Zhiqiu⟧, Machine Learning, Zhao Tong, Data Mining', ['Zhao Tong']],
  ['⟦莫文澜⟧ ⟦Kelly⟧\n电话\n⟦辛桐⟧ Peter\n⟦汪青禾⟧ Angel\n江河 Summer', ['Peter', 'Angel', '江河', 'Summer']],
  ['⟦莫文澜⟧ Python\n⟦辛桐⟧ Kelly\n⟦汪青禾⟧ Marketing', []],
  ['⟦莫文澜⟧\n高铁票\n⟦辛桐⟧\n高铁票\n⟦汪青禾⟧\n高铁票', []],
  ['1⟦莫文澜⟧1979-03-27教授\n2江河1961-08-19\n3 ⟦辛桐⟧ 男\n4 ⟦汪青禾⟧ 女 21\n5 安全 2019-03-04', ['江河']],
  ['1 ⟦莫文澜⟧ 2019-01-02\n2 江河 2019-02-03\n3 江海 2019-03-04', []],
  ['子女：⟦莫文澜⟧，随行；⟦辛桐⟧，随行。', []],
  ['⟦莫文澜⟧、⟦辛桐⟧商定以九万元成交，⟦汪青禾⟧ 经理 ⟦莫远山⟧，曾用名⟦辛桐⟧', []],
])('who else is named in %s', (marked, names) => {
  expect(othersIn(marked)).toEqual(names);
});
