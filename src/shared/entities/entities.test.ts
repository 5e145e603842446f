import { describe, expect, it } from 'vitest';
import type { EntityTypeRecord } from './catalogue.ts';
import { isDistinctPseudonym } from './distinct-pseudonym.ts';
import {
  ENTITY_TYPE_IDS,
  ENTITY_TYPE_OPTIONS,
  entityTypeRecord,
  normalizeEntityType,
} from './entity-type.ts';
import { normalizeEntityIdentityKey, normalizeEntityIdentityText } from './identity-text.ts';
import { generateMaskedText, maskBesideOthers } from './masked-text.ts';
import { partsOfNames } from './name-parts.ts';
import { numberedMaskDigit, surnameOrder } from './surnames.ts';

it.each<[string, (record: EntityTypeRecord) => readonly string[]]>([
  ['name', ({ otherNames = [] }) => otherNames],
  ['pseudonym', ({ pseudonym }) => (pseudonym ? [pseudonym] : [])],
  ['label', ({ label, otherLabels = [] }) => [...new Set([label, ...label.split('/'), ...otherLabels])]],
])('no two types have the same %s', (_, namesOf) => {
  const names = ENTITY_TYPE_IDS.flatMap((type) => namesOf(entityTypeRecord(type)));
  expect(names).toEqual([...new Set(names)]);
});

describe('normalizeEntityType', () => {
  it('folds subtypes to the types of the catalogue', () => {
    const folded: [string | undefined, string][] = [
      [' mobile ', 'phone'],
      ['name_en', 'name_cn'],
      ['org_brand_app', 'org_name'],
      ['id_card_label_loose', 'id_card'],
      ['passport', 'id_card'],
      ['ein', 'uscc'],
      ['address_region', 'address'],
      ['contract_amount:total', 'contract_amount'],
      ['signature_seal', 'seal'],
      ['QR', 'other'],
      ['gender', 'other'],
      ['', 'other'],
      [undefined, 'other'],
    ];
    for (const [type, expected] of folded) expect(normalizeEntityType(type), type).toBe(expected);
    for (const { value } of ENTITY_TYPE_OPTIONS) expect(normalizeEntityType(value)).toBe(value);
  });
});

describe('generateMaskedText', () => {
  it.each([
    ['name_cn', '张三', '张*'],
    ['name_cn', '欧阳小明', '欧***'],
    ['name_cn', '张', '*'],
    ['name_cn', '', '*'],
    ['name_cn', '𠮷田一', '𠮷**'],
    ['org_name', '北京某某科技有限公司', '北京**有限公司'],
    ['org_name', '某某技术有限公司', '**有限公司'],
    ['org_name', '汉柏(天津)科技有限公司', '**有限公司'],
    ['org_name', '永辉超市股份有限公司', '**股份有限公司'],
    ['org_name', '合肥市青禾律师事务所', '合肥市**律师事务所'],
    ['org_name', '浙江大学', '**大学'],
    ['org_name', '中国银行', '**银行'],
    ['org_name', '中国工商银行', '中国**银行'],
    ['org_name', '巢湖市人民医院', '**人民医院'],
    ['org_name', '合肥市第一人民医院', '**人民医院'],
    ['org_name', '广东省青禾市星河区法院', '广东省**法院'],
    ['org_name', '银行', '**银行'],
    ['org_name', '', '**'],
    ['org_name', '上海浦东发展银行', '上海**银行'],
    ['org_name', '腾飞', '**'],
    ['address', '广东省深圳市南山区某路', '广东省深圳市****'],
    ['address', '北京市朝阳区某路', '北京市****'],
    ['address', '某路8号', '****'],
    ['address', '华联超市二楼', '****'],
    ['address', '合肥市菜市路8号', '合肥市****'],
    ['address', '广东省深圳市', '广东省****'],
    ['address', '合肥市', '****'],
    ['other', '甲乙丙', '***'],
    ['id_card', '11010119900307123X', '**************123X'],
    ['id_card', '110101900307123', '****'],
    ['mobile', '138-0013-8000', '138****8000'],
    ['mobile', '+86 13800138000', '****'],
    ['bank_card', '6222 0212 3456 7890 123', '6222****0123'],
    ['bank_card', '12345678901', '****'],
    ['uscc', '91110108MA01ABCD2X', '911101********CD2X'],
    ['email', 'hello@mail.example.com', 'he***@m***.com'],
    ['email', 'ab@example.com', '**@e***.com'],
    ['email', 'zhang@mail.firm.com.cn', 'zh***@m***.com.cn'],
    ['email', 'nobody@', '****'],
    ['email', 'hello@q.cn', 'he***@***.cn'],
    ['landline', '010-12345678', '010-****-5678'],
    ['landline', '0755-12345678', '0755-****-5678'],
    ['landline', '0535-6627718', '0535-****-7718'],
    ['landline', '+86 512 6288 4107', '0512-****-4107'],
    ['plate_cn', '粤B12345', '粤B*****'],
    ['plate_cn', '粤b12345', '****'],
    ['passport', 'E12345678', '*****5678'],
    ['website_url', 'https://example.com', '****'],
    ['hotline_400_800', '400-123-4567', '****'],
    ['id_card', 'K123456(7)', '****'],
    ['case_number', '（2024）粤03民初123号', '（****）****号'],
    ['cert_no', 'JY13302120417752', '***证照/许可证号***'],
    ['patent_no', 'ZL201710234567.8', '***专利号***'],
    ['filing_no', '京ICP备12345678号', '***备案号***'],
  ])('masks %s %s', (type, text, masked) => {
    expect(generateMaskedText(type, text)).toBe(masked);
    // The user knows only the types of the lists, and detectors finer ones.
    expect(generateMaskedText(normalizeEntityType(type), text)).toBe(masked);
  });
});

describe('maskBesideOthers', () => {
  it.each([
    [
      '宋知礼',
      '知礼 知禮 礼哥 知礼哥 知礼爸爸 礼总 礼礼 宋知礼 小宋 小礼 宋某 宋总 宋哥',
      '** ** ** *** **** ** ** 宋** 小* 小* 宋* 宋* 宋*',
    ],
    ['李文华', '文华 ⽂华 华姐 华子 文华总 文华哥哥 文静 华为民', '** ** ** ** *** **** 文* 华**'],
    ['欧阳小明', '小明 欧阳', '** 欧*'],
    ['老宋', '宋总 宋某', '宋* 宋*'],
    ['阿里木·买买提', '买买提 阿里木', '*** 阿**'],
    ['John Smith', 'Smith John SMITH,John Jones', '***** J*** ********** J****'],
  ])('beside %s', (whole, names, masks) => {
    const parts = partsOfNames([{ type: 'name_cn', text: whole }]);
    const shown = names
      .split(' ')
      .map((text) => maskBesideOthers({ type: 'name_cn', text }, (key) => parts.has(key)));
    expect(shown.join(' ')).toBe(masks);
  });
});

describe('identity of entity texts', () => {
  it('sees through spaces and full-width forms', () => {
    expect(normalizeEntityIdentityText('ＡＢ　１\u200b２ ￥')).toBe('AB12¥');
    expect(normalizeEntityIdentityText(undefined)).toBe('');
  });

  it.each([
    ['org_name_party:（某某公司）。', 'org_name:某某公司'],
    ['image:（图 １）', 'image:(图1)'],
    ['name_signature:张 三,::split::2 a', 'name_cn:张三::split::2 a'],
    ['name_cn:欧阳明，::document::x', 'name_cn:欧阳明::document::x'],
    ['name_cn:(张)', 'name_cn:(张)'],
    ['org_name:阿芝服装店）', 'org_name:阿芝服装店'],
    ['org_name:（阿芝（杭州）', 'org_name:阿芝(杭州)'],
    ['phone:138 0013 8000.', 'phone:13800138000.'],
    ['某 某', '某某'],
  ])('normalises the key %s', (key, normalised) => {
    expect(normalizeEntityIdentityKey(key)).toBe(normalised);
  });
});

it('a pseudonym can be told from words, unless it is one itself', () => {
  const distinct = '【甲】 李四 王建国 甲公司 某公司 被告甲 客户001 上海星辰贸易有限公司'.split(' ');
  const words = '甲 甲方 原告 出借人 受让方 用人单位 目标公司 X Buyer'.split(' ');
  expect([...distinct, ...words].filter(isDistinctPseudonym)).toEqual(distinct);
});

it('surnames have an order, and masked names their digit', () => {
  const inOrder = ['赵', '欧阳', '某', '龘'].map((text) => surnameOrder(text) ?? Number.NaN);
  expect(inOrder).toEqual(inOrder.toSorted((a, b) => a - b));
  expect([surnameOrder('赵'), surnameOrder('')]).toEqual([0, null]);
  expect(['张某1', '欧阳某２', '张某', '某某1'].map(numberedMaskDigit)).toEqual(['1', '2', null, null]);
});
