/*
 * Checks against the running NER service which file names give away a person, company, phone
 * number or case number. One list must yield nothing; the other pairs a telling name with the
 * exact texts expected from it.
 */
import { afterAll, expect, test } from 'vitest';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import { findNamesInFileNames } from './names-in-file-names.ts';

// The tests share one service, so it is disposed of once, after the last of them.
afterAll(() => disposeNerService());

const ORDINARY =
  `房屋租赁合同_最终版2 证据目录 民事起诉状 2024年度财务报表 员工花名册 高铁票 黄页 万年历 终版 周报 王府井租赁合同
  东方明珠门票 IMG_20240312_101530 mmexport1690000000000 订单号202403150012345`.split(/\s+/);

/** With the real model, which reads each name alone and beside the others. */
const namesIn = async (names: string[]) =>
  (await findNamesInFileNames(serviceStateWith(), { names })).map(({ text }) => text);

test('ordinary names of files tell of nobody', async () => {
  const english = ['Passport Copy', 'Annex A', 'Master Services Agreement'];
  expect(await namesIn([...ORDINARY, ...english])).toEqual([]);
  // The second argument of expect puts the failing name in the message, since the loop shares one
  // assertion.
  for (const name of [...ORDINARY, ...english]) expect(await namesIn([name]), name).toEqual([]);
});

test.each([
  ['贺兰芝证言', ['贺兰芝']],
  ['与贺兰芝通话（举报人）', ['贺兰芝']],
  ['劳动合同（顾惜朝）', ['顾惜朝']],
  ['王建军与李秀兰离婚协议书', ['王建军', '李秀兰']],
  ['宏远建材欠款明细', ['宏远建材']],
  ['录音 13912345678', ['13912345678']],
  ['〔2022〕粤03执99号裁定', ['〔2022〕粤03执99号']],
])('%s tells of %j', async (name, told) => {
  expect(await namesIn([name])).toEqual(told);
  // The match is exact, so the ordinary names listed before it must still add nothing.
  expect(await namesIn([...ORDINARY, name])).toEqual(told);
});
