import { expect, test } from 'vitest';
import { ENTITY_TYPE_OPTIONS } from '#shared/entities/entity-type.ts';
import { entityPseudonymKey, normalizeComparableText } from './entity-keys.ts';
import { detectBestType, typeOfAddedText, typeOptionsForText } from './type-guess.ts';

test.each([
  ['name_legal_rep', '“张\u3000三”。', 'name_cn:张三'],
  ['name_cn', '张。', 'name_cn:张。'],
  ['mobile', '１３８ 0000。', 'phone:1380000。'],
  ['name_cn', ' \u200b', ''],
])('the key of %s %j is %j', (type, text, key) => {
  expect(entityPseudonymKey({ type, text })).toBe(key);
});

test('only a name in Latin script keeps its inner blanks for comparison', () => {
  expect([' Ｊo Ann ', '张 三'].map(normalizeComparableText)).toEqual(['Jo Ann', '张三']);
});

test.each([
  ['1,234.56', 'contract_amount'],
  ['1,234', null],
  ['20万', 'contract_amount'],
  ['贰拾万圆整', 'contract_amount'],
  ['300万美元', 'contract_amount'],
  ['200余元', 'contract_amount'],
  ['110101199003071234', 'id_card'],
  ['91110000MA01ABCD2X', 'uscc'],
  ['11101201510123456', 'cert_no'],
  ['6222020200112233', 'bank_card'],
  ['010-12345678', 'phone'],
  ['www.example.cn/a', 'website_url'],
  ['（2023）京01民终123号', 'case_number'],
  ['京ICP备12345678号', 'filing_no'],
  ['微信号abc', 'wechat_id'],
  ['建国路8号', 'address'],
  ['京A12345', 'plate_cn'],
  ['公章', 'seal'],
  ['张三', null],
])('%s is guessed as %s', (text, type) => {
  expect(detectBestType(text)).toBe(type);
});

test.each([
  ['欧阳建国', 'name_cn'],
  ['阿不都热合曼·买买提', 'name_cn'],
  ['设备买卖合同', 'other'],
  ['蓝鲸计划', 'other'],
  ['2024年3月', 'other'],
  ['沈万三', 'name_cn'],
  ['李会娟', 'name_cn'],
  ['章元', 'name_cn'],
  ['蓝鲸商贸公司', 'org_name'],
])('%s is added as %s', (text, type) => {
  expect(typeOfAddedText(text)).toBe(type);
});

test('the guessed type leads the options', () => {
  const options = typeOptionsForText(' 13800138000 ', ENTITY_TYPE_OPTIONS);
  expect(options.slice(0, 2).map(({ value }) => value)).toEqual(['phone', 'name_cn']);
  expect(options).toHaveLength(ENTITY_TYPE_OPTIONS.length);
});
