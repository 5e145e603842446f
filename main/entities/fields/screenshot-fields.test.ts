import { expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { readMarked } from '#tests/documents/corpus.ts';
import { addScreenshotFields } from './screenshot-fields.ts';

const placesOf = (matches: readonly PIIMatch[]) =>
  matches
    .map(({ type, original, position }) => ({ type, text: original, ...position }))
    .sort((a, b) => a.start - b.start);

it.each([
  // Recognition drops the blanks between some elements of a screen, and keeps others.
  '转账-转给{{name_cn:张三丰}}{{name_cn:(**丰)}} -5,000.00\n支付方式\n招商银行储蓄卡{{bank_card:(8842)}} 转账单号\n{{case_number:1000050001202305060 0114598213377}}\n账单服务',
  '微信红包-来自{{name_cn:老王烧烤}}5月27日12:12\n+85.00\n扫二维码付款-给{{name_cn:静待花开}} 5月22日\n零钱提现-到工商银行{{bank_card:(8842)}}5月25日17:17',
  '对方账户\n李晓燕{{mobile:138******21}}创建时间\n2023-05-06 12:30:45订单号\n{{case_number:20230506200040011100}}\n收款账户 {{email:ma***@qq.com}}付款方 {{name_cn:*晓燕}}',
  '对方账号\n{{bank_card:6217\n**** ****\n8842}}\n交易卡号\n{{bank_card:尾号3356}}\n流水号 2023-05-06-12.30.45',
  '5个红包共100.00元\n{{name_cn:静待花开}}\n1.02元12:31 {{name_cn:Lucy陈}}\n88.88元12:32\n手气最佳 你领取了{{name_cn:阿杰}}的红包',
  '{{name_cn:静待花开}} 交了\n@{{name_cn:静待花开}}收据发我\n"{{name_cn:静待花开}}"撤回了一条消息',
  '顺丰速运{{case_number:SF1234567890123}}快件已代收\n买家昵称\n{{name_cn:莉莉的小窝}} 发票类型',
  '微信支付转账电子凭证\n付款方微信号{{wechat_id:zhang_san88}}{{name_cn:张三}}收款方',
  // The head lines of a group chat, where recognition loses a part of the number; in its messages the names stand again
  '【群主】{{name_cn:老地方见}}<\n>2021/3/4/周四10:20:30\n【K100]{{name_cn:山外听雨的人}}（\n收到 2021/3/4/周四10:21:02\n@{{name_cn:老地方见}}九点到\n[K100】{{name_cn:山外听雨的人}} 2021/3/4/周四10:22:47\n{{name_cn:老地方见}}2021/3/4/周四10:20:30',
  '写得真好\n{{name_cn:山外听雨}}\n删除|回應 2024-07-0908:15通過\n{{name_cn:山外听雨}} 又来了\n{{name_cn:山外听雨}}\n|删除|回復| 2024-07-1121:40',
  '訂單編號：{{case_number:q51000327c9d}} 書名\n项目编号：{{cert_no:S202499107004}}\n队伍编号 {{cert_no:20817}}',
  // What apps say of nobody, and what scanned letters and contracts say
  '转账给朋友 红包记录 收到的红包 转账-来自零钱 手气最佳\n*必填 昵称 未设置',
  '付款方式为银行转账，订单编号由甲方注明。被告尾号为4415的账户。中国人民银行（2019）第3号公告。邀请“有关部门”参加，“乙方”加入本协议。',
  '申请执行 (2023) 京0105执1234号 流水号：20230506\n姓名（*必填） 单价（元*天） 户名：*必填\n昵称 电话 备注\n婚礼当天收到的红包 应当返还',
  // Each would be hidden wherever the project has the word.
  '转账-来自原告 5月2日 转账-来自公司 "老板"撤回了一条消息 "妈妈"撤回了一条消息\n合计 100.00元 12:31',
  '付款方 转账\n2023-05-06 12:30:45消费\n2023-05-06 12:30:46现金存入\n2023-05-06 12:30:47{{name_cn:张三}}\n2023-05-06 12:30:48{{name_cn:静待花开}}',
  '转账-来自{{org_name:浙江青禾商贸有限公司}} 5月2日',
  // A rare character is not read, and what is left is somebody all the same.
  '收款人：张晓\n开票人：{{name_cn:芳}}\n姓名：{{name_cn:王}}性别：女\n复核：无\n审核：已',
  '账单信息\n {{name_cn:xiaozhou lin}}\nlong line\nBy{{name_cn:青州青禾广告}}No:20301230\napproved by section No: 5',
])('exactly what is marked is found in the picture that says %j', (marked) => {
  const { text, expected } = readMarked('picture', marked);
  expect(placesOf(addScreenshotFields(text, []))).toEqual(expected);
});

it('a nickname takes the place of the company that a part of it looks like', () => {
  const text = '静待花开 交了 转账-来自静待花开';
  const guess: PIIMatch = {
    type: 'org_name',
    original: '静待',
    masked: '',
    position: { start: 0, end: 2 },
    confidence: 0.6,
    meta: { source: 'ner_direct' },
  };
  expect(addScreenshotFields(text, [guess]).map(({ type }) => type)).toEqual(['name_cn', 'name_cn']);
});

it.each([
  {
    before: 'a name, its role in the group',
    text: '【群主】老地方见(12345678) 2021/3/4 10:20:30\n【群主】老地方见(12345678) 2021/3/4 10:21:02',
    guesses: [['name_cn', '【群主】老地方见']],
    expected: ['老地方见', '老地方见'],
  },
  {
    before: 'an address, the other fields of a licence',
    text: '丰谷分公司 经营场所\n青禾市长宁路18号2楼',
    guesses: [
      ['org_name', '丰谷分公司'],
      ['address', '丰谷分公司 经营场所\n青禾市长宁路18号2楼'],
    ],
    expected: ['丰谷分公司', '青禾市长宁路18号2楼'],
  },
  {
    before: 'a label is no name',
    text: '书名：章节名稱',
    guesses: [['name_cn', '章节名']],
    expected: [],
  },
])('leaves out before $before', ({ text, guesses, expected }) => {
  const found = guesses.map(([type, original]): PIIMatch => {
    const start = text.indexOf(original);
    const position = { start, end: start + original.length };
    return { type, original, masked: '', position, confidence: 0.99, meta: { source: 'ner_direct' } };
  });
  expect(placesOf(addScreenshotFields(text, found)).map((match) => match.text)).toEqual(expected);
});

it('a hidden name is found by its place, whatever the model makes of it', () => {
  const guess: PIIMatch = {
    type: 'name_cn',
    original: '*建国',
    masked: '',
    position: { start: 5, end: 8 },
    confidence: 0.95,
    meta: { source: 'ner_direct' },
  };
  const found = addScreenshotFields('对方账户\n*建国151******09', [guess]);
  expect(found.map(({ original, meta }) => [original, meta.source])).toEqual([
    ['151******09', 'screenshot_field'],
    ['*建国', 'nickname'],
  ]);
});

it('takes the whole name above a message for one, wherever it stands again, and no word of every text', () => {
  const text = 'A龙岩管材小罗\n尾款什么时候结\n向日葵\n@A龙岩管材小罗 向日葵开了\n为\n是';
  const known: PIIMatch = {
    type: 'name_cn',
    original: '小罗',
    masked: '',
    position: { start: 5, end: 7 },
    confidence: 0.99,
    meta: { source: 'ner_direct' },
  };
  const senders = ['A龙岩管材小罗', '向日葵', '为'].map((name) => {
    const start = text.indexOf(name);
    return { start, end: start + name.length };
  });
  const found = placesOf(addScreenshotFields(text, [known], senders));
  expect(found.map(({ text: name, start }) => [name, start])).toEqual([
    ['A龙岩管材小罗', 0],
    ['向日葵', 16],
    ['A龙岩管材小罗', 21],
  ]);
});
