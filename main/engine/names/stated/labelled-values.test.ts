/*
 * Runs the settling of labelled values over short texts and compares type and wording of what is
 * left, not positions or confidence. One table starts without earlier findings, so its values come
 * from labels alone; the later tests pass findings in, to be kept, widened or dropped.
 */
import { expect, test } from 'vitest';
import { doAtOnce } from '#shared/long-work.ts';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { settleLabelledValues } from './labelled-values.ts';

/**
 * Each known finding is placed at the first occurrence of its wording, so that wording must not
 * stand earlier in the text.
 */
const settle = (text: string, known: [type: string, original: string][] = []) =>
  doAtOnce(
    settleLabelledValues(
      text,
      known.map(([type, original]) => matchAt(type, original, text.indexOf(original))),
    ),
  ).map(({ type, original }) => `${type} ${original}`);

test.each([
  ['月薪：18500    实付：17230.55', ['contract_amount 18500', 'contract_amount 17230.55']],
  ['参会人员：江河、田野（代）', ['name_cn 江河', 'name_cn 田野']],
  ['承办单位：糖灶台，用户名：xiaolu722', ['org_name 糖灶台', 'wechat_id xiaolu722']],
  ['建设地点：岩瑞镇厂区内 1.3 建设规模：两条线', ['address 岩瑞镇厂区内']],
  ['学号：____20301234____，姓名：__江河__年龄', ['cert_no 20301234', 'name_cn 江河']],
  ['岗位及月薪：平面设计师 | 6200', ['contract_amount 6200']],
  ['您将直接汇报给：松果，地址：甲方地址，微信：建立一个公众号，地点：活动内容', ['name_cn 松果']],
  ['登录信息：用户名：xiaolu722，交付的时间及地点：生效后3个月', ['wechat_id xiaolu722']],
  ['体检号:31-20180412-077 体检中心', ['cert_no 31-20180412-077']],
  ['注册地址：[待补充]', []],
  ['副总经理：权重，审批人：拒绝，工作地点：上海、北京、武汉', []],
  ['委托方： 联系人： 电话：\n施工单位：装修公司\n负责人：经办人', []],
  ['被继承人：黄金', ['name_cn 黄金']],
  ['甲方：\n1. 负责供货', []],
  ['乙方：土建、设备、电气的施工', []],
  ['审判长：现在开庭。请核对身份。\n审判长：同学们\n审判长：安静', []],
])('%j gives %j', (text, values) => {
  expect(settle(text)).toEqual(values);
});

test('what was found stays, unless it is only a part of the value', () => {
  expect(settle('金额：5000元', [['contract_amount', '5000元']])).toEqual(['contract_amount 5000元']);
  expect(settle('联系电话：86712345', [['landline', '86712345']])).toEqual(['landline 86712345']);
  expect(settle('地址：中心小学对面二楼', [['org_name', '中心小学']])).toEqual(['address 中心小学对面二楼']);
  // The leftover 551700 has no Chinese character, so the address found stays; 对面二楼 in the case
  // above has some, and the whole value replaces the school.
  expect(settle('地址：551700塔影路468号', [['address', '塔影路468号']])).toEqual(['address 塔影路468号']);
  expect(settle('姓名：王亚男', [['name_cn', '王亚']])).toEqual(['name_cn 王亚男']);
});

test('no name stands where the label says so', () => {
  // A finding goes without a replacement only where the value gets no type and is judged wrong for
  // its field.
  expect(settle('款式：连帽', [['name_cn', '连帽']])).toEqual([]);
  expect(settle('会议地点：宿舍', [['name_cn', '宿舍']])).toEqual([]);
  expect(settle('收货地址：黎明', [['name_cn', '黎明']])).toEqual(['name_cn 黎明']);
  expect(settle('岗位：王建国', [['name_cn', '王建国']])).toEqual(['name_cn 王建国']);
});
