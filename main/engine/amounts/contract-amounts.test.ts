import { expect, test } from 'vitest';
import { detectAmounts, maskAmount } from './contract-amounts.ts';

test.each([
  ['合同总价款：¥1,200,000元（大写：壹佰贰拾万元整）', ['¥1,200,000元', '壹佰贰拾万元整']],
  ['合同金额12345.67，其中', ['12345.67']],
  ['应付人民币伍万元整，另付￥300元', ['人民币伍万元整', '￥300元']],
  ['投资总额为3 500万元', ['3 500万元']],
  ['投入1 200余万元与2 亿元', ['1 200余万元', '2 亿元']],
  ['合计 | 12,500.00', ['12,500.00']],
  ['发行价格为5元/股，元旦前付500元', ['5元/股', '500元']],
  ['租金每月2000元（含5%税费）', ['2000元']],
  ['欠我500', ['500']],
  ['The fee is RMB 1,234 in total', ['RMB 1,234']],
  ['合同价款：伍万元；大写金额：伍仟元整', ['伍万元', '伍仟元整']],
  ['借款本金：\n壹佰万元', ['壹佰万元']],
  ['人民币柒仟零壹拾捌圆捌角叁分，另收陆角肆分', ['人民币柒仟零壹拾捌圆捌角叁分', '陆角肆分']],
  ['叁拾贰万伍仟圆，捌拾玖圆玖角整，5元3角', ['叁拾贰万伍仟圆', '捌拾玖圆玖角整', '5元3角']],
  ['罚金3万5千元，2030元未付', ['3万5千元', '2030元']],
  ['借款金额500000，借款期限12个月，年利率12', ['500000']],
  ['合同总价¥1,200,000元（其中税额108,000元）', ['¥1,200,000元', '108,000元']],
  ['人民币386,5\n00元，柒拾万\n陆佰元整', ['人民币386,5\n00元', '柒拾万\n陆佰元整']],
  ['共付USD7300，€72,\n300，欠670\n0块。', ['USD7300', '€72,\n300', '670\n0块']],
  ['12,000.00\n8,000.00 万科公司', ['12,000.00', '8,000.00']],
  ['摘要 工资\n2023-05-07 8,000.00', ['8,000.00']],
  ['工资\n2023-05-07', []],
  ['罚款决定书第2023015号；伍某、陆某分别到庭；圆桌会议；租金每3年递增5%；法兰2,600片；【金额012】', []],
  [
    '欠我50；年利率为4.35%；违约金为合同总价的20%；2023年；第3.2.1条；3,500平方米；1,000股；2024元旦；三元一次方程；服务费\n回单编号：20240206143308001',
    [],
  ],
  [
    '合计拾万元整，欠了钟大海二十多万，扣掉3.8万，一共112\n万，花\n了两百三十万',
    ['拾万元整', '二十多万', '3.8万', '112\n万', '两百三十万'],
  ],
  [
    '存折上大概七万八，其中120万来自父亲，以520万卖给邻居，只付三百来万。卖了一万一千六，交4万8押金，来电，3000万流贷到期',
    ['七万八', '120万', '520万', '三百来万', '一万一千六', '4万8', '3000万'],
  ],
  ['播放量112\n万，人口二十万，付给用户二十万份，发给村民两万斤，浏览五万三千次，发货31.6万吨，粉丝20万', []],
  ['The area is 1,234 in total', []],
  ['USD 1,000 million', []],
])('%s', (text, amounts) => {
  const matches = detectAmounts(text).sort((a, b) => a.position.start - b.position.start);
  expect(matches.map(({ original }) => original)).toEqual(amounts);
  for (const { original, position } of matches) {
    expect(text.slice(position.start, position.end)).toBe(original);
  }
});

test('the number and the same amount in words have their own source, certainty and mask', () => {
  const found = detectAmounts('合同总价款：¥1,200,000元（大写：壹佰贰拾万元整）');
  expect(found.map(({ masked, confidence, meta }) => [masked, confidence, meta.source])).toEqual([
    ['¥***元', 0.93, 'contract_amount:label'],
    ['***万元整', 0.91, 'contract_amount:uppercase'],
  ]);
});

test.each([
  ['￥100元', '¥***元'],
  ['¥100（壹佰元）', '¥***元（[金额]）'],
  ['RMB 5,000元', 'RMB ***元'],
  ['rmb 1,234', 'RMB ***'],
  ['（人民币壹万元整）', '（人民币[金额]）'],
  ['100万元', '***万元'],
  ['1,234', '***'],
])('the mask of %s', (amount, mask) => {
  expect(maskAmount(amount)).toBe(mask);
});

test('long runs of one thing do not hang it', () => {
  const fillings = [
    '1',
    '1 ',
    '一',
    '1,',
    '违约金',
    '费用：   ',
    '¥ ',
    '1\n',
    '1 \n ',
    '壹\n',
    '\n',
    '（',
    '欠1',
    '1元',
    '合计 ',
  ];
  for (const filling of fillings) {
    const text = filling.repeat(Math.ceil(300_000 / filling.length));
    detectAmounts(text);
    detectAmounts(`违约金${text}`);
  }
});
