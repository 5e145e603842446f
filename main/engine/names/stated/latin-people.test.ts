import { expect, test } from 'vitest';
import { findLatinPeople } from './latin-people.ts';

test.each([
  ['Amy刘，\nSandy  郭\n经纪Linda Lu吕13912345678，Kelly说', ['Amy刘', 'Kelly', 'Linda Lu吕', 'Sandy  郭']],
  ['Kelly张和Tony王在场', ['Kelly张', 'Tony王']],
  ['买方 Buyer: Mr rahman\nAddress: 5 High Street, MRS DUVAL, Ms office 2019', ['DUVAL', 'rahman']],
  ['Recipient\nKenny Zhou\nInstant Messaging\nCC: Wendy lin', ['Kenny Zhou', 'Wendy lin']],
  [
    '请联系Wendy确认，和Naseri沟通接口，和客户orlova确认，和Redis沟通，向server了解',
    ['Naseri', 'Wendy', 'orlova'],
  ],
  ['Naseri 13900001111，Phone 13900002222，Orlova <o@aster.com>', ['Naseri', 'Orlova']],
  ['Dear Customer, Dear Naseri, thanks.\nBest regards\nOrlova\nSales Team', ['Naseri', 'Orlova']],
  ['Kenny Sales Manager, kenny.zhou@aster.com, /home/Kenny/, St. Helen Hospital, Gordon Road', ['Kenny']],
  ['申请者：Happy_Garden，表名：user_name，联系人：li_na@aster.com', ['Happy_Garden']],
  [
    'CBO: Lyra Caldwell；负责人Ravi Menonath（原Nordhaven）\nLindon Garrow 与 Mira Vostok 联合创办，Orla Motors创立于1992年',
    ['Lindon Garrow', 'Lyra Caldwell', 'Mira Vostok', 'Ravi Menonath'],
  ],
  [
    'qiaoyu、wanlin 两位老师：\nheyun同学：\nhello老师：\njava、python 两位同学，Tele: 13900001111',
    ['heyun', 'qiaoyu', 'wanlin'],
  ],
  ['使用Spring Boot和Jenkins，Buyer: Aster Trading Limited', []],
])('the people in %s', (text, names) => {
  expect(
    findLatinPeople(text)
      .map(({ original }) => original)
      .sort(),
  ).toEqual(names);
});
