import { describe, expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { applyMustRedact } from './must-redact.ts';

function summary(text: string): string[] {
  return applyMustRedact(text).map(
    ({ type, meta, original }) => `${type} ${(meta.source ?? '').replace('must_redact:', '')} ${original}`,
  );
}

const FOUND: Record<string, [text: string, ...findings: string[]][]> = {
  'identity numbers and phones': [
    ['证件11010119900307123X', 'id_card id_card 11010119900307123X'],
    ['出生地不详，证件11010119900307123x', 'id_card id_card 11010119900307123x'],
    ['流水1101011990030712345'],
    ['机主+86 138 0013 8000', 'mobile mobile +86 138 0013 8000'],
    ['机主138001\n  38000，', 'mobile mobile 138001\n  38000'],
    ['机主1\n3800138000，', 'mobile mobile 1\n3800138000'],
    ['机主139·1766·5433。', 'mobile mobile 139·1766·5433'],
    ['机主139.1766.5433。', 'mobile mobile 139.1766.5433'],
    ['机主(139)17665433。', 'mobile mobile (139)17665433'],
    ['86\t13800138000\n87\t13900139000', 'mobile mobile 13800138000', 'mobile mobile 13900139000'],
    ['合计1500\n138-0013-8000', 'mobile mobile 138-0013-8000'],
    ['合同编号：13800138000号'],
    ['密码区 471>2+36>8<15>9/13800138000'],
    ['电话 <13800138000>/<13900139000>', 'mobile mobile 13800138000', 'mobile mobile 13900139000'],
    [
      '收件人：312345678 <312345678@example.com>，流水312345679',
      'email email 312345678@example.com',
      'wechat_id wechat_id_of_mail 312345678',
    ],
    [
      '王芳 1390000****，139****1234，13800****，*139****1234',
      'phone mobile_starred 1390000****',
      'phone mobile_starred 139****1234',
    ],
    [
      '机主0912-345-678；0911222333/0922333444，流水0912345678',
      'phone mobile 0912-345-678',
      'phone mobile 0922333444',
    ],
    ['证件110101********1234，卡号110101********12345', 'id_card id_card_starred 110101********1234'],
    [
      '安然,其他,110101199003**，流水110101209913**，订单110101203001**',
      'id_card id_card_starred 110101199003**',
    ],
    ['检验者31007\n审核人2024-05-06，复核员20240506', 'cert_no cert_no_of_staff 31007'],
    // A row of a list and the number of its student
    ['16 190200341 王芳\n17 190200345 李娜\n18 190200349 张伟'],
    ['1391 2345678\n1392 2345679', 'mobile mobile 1391 2345678', 'mobile mobile 1392 2345679'],
    ['131 2033- 05- 20 3.15%，联系电话：131 2033-05-20', 'mobile mobile 131 2033-05-20'],
    ['票号7412-5000-0202-03B1-3827-6'],
    ['热线400-820-8820，限额400-820元', 'hotline_400_800 hotline_400_800 400-820-8820'],
    ['330502\n198807\n134310', 'id_card id_card 330502\n198807\n134310'],
    ['110101-19900307-123X', 'id_card id_card 110101-19900307-123X'],
    ['43.110101 1990 0307 123X', 'id_card id_card 110101 1990 0307 123X'],
    ['身份证号码110101900307123，流水110101900307123', 'id_card id_card 110101900307123'],
    ['残疾人证110101199003071233 43', 'id_card id_card 110101199003071233'],
    ['残疾人证11010119900307123343', 'id_card id_card 11010119900307123343'],
    [
      '1101011990030712331380013800013900139000110101199003071233',
      'id_card id_card 110101199003071233',
      'mobile mobile 13800138000',
      'mobile mobile 13900139000',
      'id_card id_card 110101199003071233',
    ],
    ['联系电话：138621755941', 'mobile mobile_noted 13862175594'],
    ['身份证号码4501031988050612371，', 'id_card id_card_noted 450103198805061237'],
    ['0771-3236518\n2、交付', 'landline landline 0771-3236518'],
    ['021-55556666 1,500,000元', 'landline landline 021-55556666'],
    ['021-55556666 801', 'landline landline 021-55556666 801'],
    ['（0513-80112233）', 'landline landline 0513-80112233'],
    ['+86513-80112233', 'landline landline +86513-80112233'],
    ['0513--80112233', 'landline landline 0513--80112233'],
    ['021-55556666*8036', 'landline landline 021-55556666*8036'],
    ['021-55556666转8036', 'landline landline 021-55556666转8036'],
    ['021-55556666#8036', 'landline landline 021-55556666#8036'],
    ['45000.15763888889，0.15763888889'],
    ['12.13800138000', 'mobile mobile 13800138000'],
    ['0536-1234501 0536-1234511', 'landline landline 0536-1234501', 'landline landline 0536-1234511'],
    ['0755--86543210 0755--86543211', 'landline landline 0755--86543210', 'landline landline 0755--86543211'],
    ['0755-86543210/86543211', 'landline landline 0755-86543210', 'landline landline_listed 86543211'],
    [
      '0536-812345670536-812345613900001111',
      'landline phone_joined 0536-81234567',
      'landline phone_joined 0536-8123456',
      'mobile phone_joined 13900001111',
    ],
    ['加V13800138000', 'mobile mobile 13800138000'],
    ['成员：王小明/20991234，合同/20991234，王芳/20230615', 'cert_no cert_no_behind_name 20991234'],
    ['任课教师：[2031077]王小明，文号：[2031077]关于放假', 'cert_no cert_no_behind_name 2031077'],
    ['证书边框222222222222222222'],
    [
      '[K100]山外听雨的人(12345678) 2021/3/4 10:20:30\n好\n2021-03-04 10:25:30 向日葵(23456789)\n@山外听雨的人 好',
      'name_cn nickname 山外听雨的人',
      'name_cn nickname 向日葵',
      'name_cn nickname 山外听雨的人',
      'wechat_id chat_account 12345678',
      'wechat_id chat_account 23456789',
    ],
    ['山外听雨的人(12345678) 2021/3/4 10:20:30'],
    [
      '山外听雨(1234567) 10:20:30\n好\n向日葵(2345678)10:21:05\n好',
      'name_cn nickname 山外听雨',
      'name_cn nickname 向日葵',
      'wechat_id chat_account 1234567',
      'wechat_id chat_account 2345678',
    ],
    [
      `${'林晓舟:\n好\n沈岚:\n好\n'.repeat(2)}@山外听雨来一下\n问问@山外听雨\n@seabird你在吗\n@所有人 开会\nli@sea 好\n@你好好想一想`,
      'name_cn nickname 山外听雨',
      'name_cn nickname seabird',
      'name_cn nickname 山外听雨',
    ],
    ['备注:\n好\n地址:\n好\n备注:\n好\n地址:\n@Override 好'],
    // Nothing but the moment stands beside the names, and recognition has lost gaps, a line end and a hyphen.
    [
      '2021-03-04 10:20:30 山外听雨\n你来吗\n2021-03-0410:21:05半夏的猫 来，发个账号\n2021-030410:22:40山外听雨 我也来\n2021-03-0410:23:081234567 半夏的猫邀请你\n2021-03-0410:24:08半夏的猫\n小猫呢',
      'name_cn nickname 山外听雨',
      'name_cn nickname 半夏的猫',
      'name_cn nickname 山外听雨',
      'name_cn nickname 半夏的猫',
      'name_cn nickname 半夏的猫',
      'wechat_id chat_account 1234567',
    ],
    [
      '2021-03-04 10:20:30 运输中\n离开青州\n2021-03-04 10:21:05 已揽件\n到达\n2021-03-04 10:22:40 运输中\n离开\n2021-03-04 10:23:08 已揽件\n到达',
    ],
    [
      '#接龙\n请填一下昵称\n\n山外听雨\nBad Moon\n3. 豆包 2份\n小石榴妈妈\n大脸猫 13900001111\n谢谢大家。\n青禾',
      'mobile mobile 13900001111',
      'name_cn nickname 山外听雨',
      'name_cn nickname Bad Moon',
      'name_cn nickname 豆包',
      'name_cn nickname 小石榴妈妈',
      'name_cn nickname 大脸猫',
    ],
    [
      '关于周六聚餐的接龙报名，请填写昵称\n山外听雨\n想去看海的人\n大脸猫\n收货地址\n门口',
      'name_cn nickname 山外听雨',
      'name_cn nickname 想去看海的人',
      'name_cn nickname 大脸猫',
    ],
    [
      '周六接龙报名\n山外听雨\n豆包\n大脸猫\n周日接龙报名\n请填写昵称，谢谢\n小石榴\n晴川\n胖橘子',
      ...['山外听雨', '豆包', '大脸猫', '周日接龙报名', '小石榴', '晴川', '胖橘子'].map(
        (name) => `name_cn nickname ${name}`,
      ),
    ],
    ['成语接龙，请报名\n一心一意\n意气风发\n发扬光大'],
    [
      '发布时间 2021-03-04 10:20:30\n你好\n更新时间 2021-03-04 10:21:30\n你在吗\n发布时间 2021-03-04 10:22:30\n他呢\n更新时间 2021-03-04 10:23:30\n好吧',
    ],
    [
      '2021-03-04 10:20:30 慢时间\n合同发过去了\n2021-03-04 10:21:30 山外听雨\n收到了\n2021-03-04 10:22:30 慢时间\n定金转了\n2021-03-04 10:23:30 山外听雨\n好',
      'name_cn nickname 慢时间',
      'name_cn nickname 山外听雨',
      'name_cn nickname 慢时间',
      'name_cn nickname 山外听雨',
    ],
    ['关于接龙报名工作的通知\n各年级组\n工作目标\n实施步骤'],
    ['接龙镇中心小学招生报名\n招生范围\n报名材料\n办理流程'],
    [
      '2021-03-04 10:20:30 正门刷卡 其他人员\n2021-03-04 10:21:30 侧门刷卡 灯坏了\n2021-03-04 10:22:30 正门刷卡 酒吧\n2021-03-04 10:23:30 侧门刷卡 他人代刷',
    ],
    ['护照号码：E12345678，', 'passport passport E12345678'],
    ['固话（0755）12345678', 'landline landline （0755）12345678'],
    ['电话：87654321', 'landline landline_label_local 87654321'],
    ['传真：7654321手机：', 'landline landline_label_local 7654321'],
    [
      '地址、电话：人民路8号505室 56271834，面积12345678平方米',
      'address address_regional 人民路8号505室',
      'landline landline_behind_address 56271834',
    ],
    ['短号：665231，校验码：0571384026 7712340985', 'landline landline_label_local 665231'],
    ['电话 7654321', 'landline landline_label_local 7654321'],
    ['电话：0571-8654 32108654 3211 传真：', 'landline landline_glued 0571-8654 32108654 3211'],
    [
      '联系电话、85123401林晓舟，85123407郑敏85123409，85123411元',
      'landline landline_label_local 85123401',
      'landline landline_listed 85123407',
      'landline landline_listed 85123409',
    ],
    ['工号E318未打卡，施工号E318', 'cert_no cert_no_of_staff E318'],
    ['电话：010-87654321', 'landline landline 010-87654321'],
    ['法国护照19FV28714', 'passport passport 19FV28714'],
    [
      'POCHNAN<<RAN<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<\nE123456784CHN9001011M2501015MKLNPEMFA904',
      'passport passport POCHNAN<<RAN<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<',
      'passport passport E123456784CHN9001011M2501015MKLNPEMFA904',
    ],
    ['往来港澳通行证\nC12345678\n安然', 'passport passport C12345678'],
    ['型号\nC12345678'],
    ['身分证字号：B223847156', 'id_card id_card B223847156'],
    ['持EJ4738291号护照', 'passport passport EJ4738291'],
    ['美国护照（号码548273916）', 'passport passport 548273916'],
    ['手机136–0471–8295', 'mobile mobile 136–0471–8295'],
    ['电话一三八零五七九一二三四', 'phone phone_written 一三八零五七九一二三四'],
    ['身份证号：320311.19870412.4734', 'id_card id_card 320311.19870412.4734'],
    ['身份证号：36O121199008052017', 'id_card id_card_misread 36O121199008052017'],
    ['身份证号：32031119870412473。', 'id_card id_card_misread 32031119870412473'],
    ['电话：l39O4827163', 'mobile mobile_misread l39O4827163'],
    ['Tel 0516/83749261', 'landline landline 0516/83749261'],
    ['T 0760.2235.8877', 'landline landline 0760.2235.8877'],
    [
      'Tel +86 (10) 8520 0431, +86 (0)755 8654 3210, (86-10) 85200432；电话0755-8654 3211 2023年（+86 10 8520 0433）',
      'landline landline +86 (10) 8520 0431',
      'landline landline +86 (0)755 8654 3210',
      'landline landline (86-10) 85200432',
      'landline landline 0755-8654 3211',
      'landline landline +86 10 8520 0433',
    ],
    ['热线4008-371-926', 'hotline_400_800 hotline_400_800 4008-371-926'],
    ['张伟-400-810-8888，HX-400-810-8889', 'hotline_400_800 hotline_400_800 400-810-8888'],
  ],
  'accounts and codes': [
    [
      '755912345670002/南湖恒信-招商银行深圳南山支行，工行/330123567890123，凭证号100234500012，招商银行',
      'bank_card bank_card 755912345670002',
      'bank_card bank_card 330123567890123',
    ],
    ['卡6222021234567894', 'bank_card bank_card 6222021234567894'],
    ['编码6222021234567890'],
    ['付4412 0300 2187 5534 096', 'bank_card bank_card 4412 0300 2187 5534 096'],
    ['税号为440301123456789', 'uscc tax_id_ctx 440301123456789'],
    [
      '证券账号为A123456789，电话为87654321，资金账户为1250000.00元',
      'landline landline_label_local 87654321',
      'securities_account securities_account A123456789',
    ],
    ['2019 2020 2021 2022 202 33'],
    ['回单卡账号：6123456', 'bank_card bank_account_short 6123456'],
    ['Account No.: 3829104756', 'bank_card bank_account_short 3829104756'],
    ['通帐3册（口座番号0612345）', 'bank_card bank_account_short 0612345'],
    ['会社法人等番号：0700-02-318845', 'uscc tax_id_ctx 0700-02-318845'],
    ['开户行某某 6222021234567890', 'bank_card bank_card 6222021234567890'],
    ['对方6217003810055512346', 'bank_card bank_card 6217003810055512346'],
    [
      '1 日期 对方账号与附言\n1 0105 1307023009200111034\n\n2 0106 1307023009200111134\n\n流水1307023009200111234',
      'bank_card bank_card 1307023009200111034',
      'bank_card bank_card 1307023009200111134',
    ],
    ['账号：1600000000000'],
    ['卡（吉林银行6231 1234 5670 0982）', 'bank_card bank_card 6231 1234 5670 0982'],
    ['其6217 2900 1234 8876账户无记录', 'bank_card bank_card 6217 2900 1234 8876'],
    ['开户行 6222021234567890.5元', 'bank_card bank_card 622202123456789'],
    ['账号：622202 1234 5678 90123', 'bank_card bank_account_grouped_label 622202 1234 5678 90123'],
    ['账号：6222O2l2345', 'bank_card bank_card_ocrish_label 6222O2l2345'],
    // The borders of a table are no misread digits.
    ['| 账号 | 12345678901 | 20240501 |', 'bank_card bank_card_ocrish_label 12345678901'],
    // Every digit of an account, also where recognition has run two of them together
    ['账号：1102020409000312867、开户行', 'bank_card bank_card 1102020409000312867'],
    ['账号：6217857300012345676.5元', 'bank_card bank_card 6217857300012345676'],
    [
      '账号：62178573000123456766217857300012345684',
      'bank_card bank_card 62178573000123456766217857300012345684',
    ],
    // The numbers of an invoice stand beside the seller's account.
    ['发票代码：144032209110 校验码 61234543211234554321 开户行及账号：工行'],
    [
      '外币账户：青州银行\nNAME: ASTER LIMITED\nNO:848-123456-789',
      'bank_card bank_account_hyphenated 848-123456-789',
    ],
    ['开户行：青州银行\n工程：青禾楼\nNO:848-123456-789'],
    ['A/C NO.: 33001616127050012345', 'bank_card bank_card 33001616127050012345'],
    ['户口：012-875-1-039284-6', 'bank_card bank_account_hyphenated 012-875-1-039284-6'],
    ['Account No. 003-928417-6', 'bank_card bank_account_hyphenated 003-928417-6'],
    ['账号：36050110486400000038217', 'bank_card bank_card 36050110486400000038217'],
    ['账号：19-048101040017263', 'bank_card bank_account_hyphenated 19-048101040017263'],
    ['汇入农行19-048101040017263', 'bank_card bank_account_hyphenated 19-048101040017263'],
    ['IBAN GB29 NWBK 6016 1331 9268 19', 'bank_card bank_account_iban GB29 NWBK 6016 1331 9268 19'],
    ['批号202511060012032025.11.06'],
    ['印章91120222MA05L-ARL74', 'uscc uscc_misread 91120222MA05L-ARL74'],
    ['纳税人识别号:914403005891868120\n开户行及账号', 'uscc tax_id_ctx 914403005891868120'],
    ['组织机构代码：74862951-3', 'uscc tax_id_ctx 74862951-3'],
    ['注册号码为370781200012345', 'uscc tax_id_ctx 370781200012345'],
    ['进出口企业代码为：3700723456789', 'uscc tax_id_ctx 3700723456789'],
    [
      '注册号：青工商企法字第0700123号，税务登记证号为：国税青字370102723456781号',
      'cert_no cert_no_housing_permit 青工商企法字第0700123号',
      'cert_no cert_no_housing_permit 国税青字370102723456781号',
    ],
    ['税号：91520103-MAC48HR50-H', 'uscc tax_id_ctx 91520103-MAC48HR50-H'],
    ['号码:营业执照130206600123457\n', 'uscc tax_id_ctx 130206600123457'],
    ['卡号：6230.5810.2847.3916.205', 'bank_card bank_card 6230.5810.2847.3916.205'],
    ['QQ群：12345678', 'wechat_id labeled_wechat_id 12345678'],
    [
      'QQ群：12345678（已满）、23456789',
      'wechat_id labeled_wechat_id 12345678',
      'wechat_id labeled_wechat_id 23456789',
    ],
    ['统一社会信用代码（组织机构代码）：74862951-3', 'uscc tax_id_ctx 74862951-3'],
    ['地址、电话：工业村C栋创业基地7556543210', 'landline landline_glued 7556543210'],
    ['客服电话（95123）或拨打 95123', 'hotline_400_800 hotline_400_800 95123'],
    [
      '周一加群\n晨光 123456789(东校)\n飞鱼23456789（西校）\n周二：星火 3456789(南校)',
      'wechat_id wechat_id_listed 123456789',
      'wechat_id wechat_id_listed 23456789',
      'wechat_id wechat_id_listed 3456789',
    ],
    // As long as each other, as the numbers of goods are
    ['加群订货\n水泥 1234567(袋)\n石灰 2345678(吨)\n黄沙 3456789(吨)'],
    ['发票代码：144032209110\n开户行及账号：工行\n144032209110'],
    ['微信同号 heng-tai', 'wechat_id labeled_wechat_id heng-tai'],
    ['微信公众号：hengtai_law', 'wechat_id labeled_wechat_id hengtai_law'],
    ['微信服务号:HENGTAIWX', 'wechat_id labeled_wechat_id HENGTAIWX'],
    ['账号：1102020409000312\n2023年', 'bank_card bank_card 1102020409000312'],
    ['账号945006010012345678', 'bank_card bank_card 945006010012345678'],
    ['税号：91330106MA2S1C3O58', 'uscc tax_id_ctx 91330106MA2S1C3O58'],
    ['微信zhang_san88，微信支付', 'wechat_id labeled_wechat_id zhang_san88'],
    ['代码91110108MA01ABCD2X', 'uscc uscc 91110108MA01ABCD2X'],
    ['统一社会信用代码：\n9111 0108 MA01 ABCD 2X', 'uscc tax_id_ctx 9111 0108 MA01 ABCD 2X'],
    ['社会信用代码91110108MA01ABCD2XAddress', 'uscc tax_id_ctx 91110108MA01ABCD2X'],
    ['税号：9111010801 23456789，', 'uscc tax_id_ctx 9111010801 23456789'],
    ['资金账号：1234***5678', 'securities_account securities_account 1234***5678'],
    ['证券\n账户A384716205', 'securities_account securities_account A384716205'],
    ['资金账号：A12***4'],
    ['申报 20250108 20250116，编号：苏HT 2021 年 3 月'],
    ['编号：苏HT2021年3月'],
    ['苏AB2021年3月购入', 'plate_cn plate_cn 苏AB2021'],
    ['编号：苏AB2021年3月报废', 'plate_cn plate_cn 苏AB2021'],
    ['（执法证号：25120076018）', 'cert_no cert_no_label 25120076018'],
    ['缅籍，就业证533102024118，保证10000000元，凭证 20240511', 'cert_no cert_no_label 533102024118'],
    ['车架号/VIN LSVNL41Z3E2098117', 'cert_no cert_no_label LSVNL41Z3E2098117'],
    ['个人编号 2301990034471，门牌编号 12', 'cert_no cert_no_label 2301990034471'],
    ['考生编号 107310000123456', 'cert_no cert_no_label 107310000123456'],
    ['户号3400812277', 'cert_no cert_no_label 3400812277'],
    ['向被告邮寄XB20115478823《申请书》', 'cert_no cert_no_label XB20115478823'],
    ['原产地证书<18>AB2031000001随附单证2', 'cert_no cert_no_label AB2031000001'],
    ['原报到证序号\n\nABCD 0123456', 'cert_no cert_no_label ABCD 0123456'],
    [
      '231500200099 TESTING CNAS L12345，型号 L12345',
      'cert_no cert_no_accreditation 231500200099',
      'cert_no cert_no_accreditation L12345',
    ],
    ['证照编号2 000000020200304005', 'cert_no cert_no_licence 2 000000020200304005'],
    ['著作权登记证书\nNo.0\n05123456', 'cert_no cert_no_licence 05123456'],
    ['水卡户号310-22871', 'cert_no cert_no_label 310-22871'],
    [
      '学号分别为2021110437、2021110452，10000元',
      'cert_no cert_no_label 2021110437',
      'cert_no cert_no_label 2021110452',
    ],
    ['他开一台湘A·2F3K7，挂靠冀D/F5093', 'plate_cn plate_cn 湘A·2F3K7', 'plate_cn plate_cn 冀D/F5093'],
    ['停车费-苏-B5093K-P1906', 'plate_cn plate_cn 苏-B5093K'],
    ['扣押的鲁ABC5**轿车，鲁AXXXXX与鲁A*****', 'plate_cn plate_starred 鲁ABC5**'],
    ['QQ：12345678，', 'wechat_id labeled_wechat_id 12345678'],
    ['我的QQ号是12345678，充QQ会员', 'wechat_id labeled_wechat_id 12345678'],
    [
      'QQ：12345678、23456789，',
      'wechat_id labeled_wechat_id 12345678',
      'wechat_id labeled_wechat_id 23456789',
    ],
    [
      'QQ/微信：[12345678](mqq://chat?uin=1)/lanfeng，微信/QQ：lanfeng88/23456789',
      'wechat_id labeled_wechat_id 12345678',
      'wechat_id wechat_id_listed lanfeng',
      'wechat_id wechat_id_listed lanfeng88',
      'wechat_id wechat_id_listed 23456789',
    ],
    ['QQ/微信：click，微信/支付宝：50000/30000'],
    ['抖音号：lanfeng888', 'wechat_id labeled_wechat_id lanfeng888'],
    ['登录账号：lanfeng888初始密码', 'wechat_id labeled_wechat_id lanfeng888'],
    [
      '后台账号：linyi77 密码：Xy123456。WiFi密码Tea8899，开机密码为 246810',
      'other password Xy123456',
      'other password Tea8899',
      'other password 246810',
      'wechat_id log_in linyi77',
    ],
    ['账号/密码：linyi77/Xy123456', 'other password linyi77/Xy123456'],
    ['Gate code #2468, barcode 246810', 'other password #2468'],
    ['密码长度为8-20位，密码123456位，密码2031年更换，密码由甲方保管，忘记密码请联系管理员'],
    ['B站UID 123456789', 'wechat_id labeled_wechat_id 123456789'],
    ['LINE（ID：yawen_0715）', 'wechat_id labeled_wechat_id yawen_0715'],
    ['设备ID：DEV-20240318-01，SKU ID：MC246_WHT，现金12000，微信：18500，刷卡：3000'],
    ['医疗器械产品注册号 20153461234'],
    ['微信号：zhang_san88', 'wechat_id labeled_wechat_id zhang_san88'],
    ['微信号我翻一下，是zhang_san88', 'wechat_id labeled_wechat_id zhang_san88'],
    ['问：你的微信号是多少？\n答：zhang_san88', 'wechat_id labeled_wechat_id zhang_san88'],
  ],
  'web and mail': [
    ['13800138000zhang@a.example.com', 'mobile mobile 13800138000', 'email email zhang@a.example.com'],
    ['2031-05-07T23:15:00@office.example.com'],
    ['a@b.comc.d@e.com', 'email email a@b.com', 'email email c.d@e.com'],
    ['邮箱：an.na@example.comTel 1', 'email email an.na@example.com'],
    ['邮箱：zhang san @ example . com', 'email email_ocr_spaced zhang san @ example . com'],
    ['LI@EXAMPLE.C0M，hu@163com', 'email email LI@EXAMPLE.C0M', 'email email hu@163com'],
    ['li@example,com.cn，hu@example。com', 'email email li@example,com.cn', 'email email hu@example。com'],
    ['si.tu@example.tech\nGitHub：', 'email email si.tu@example.tech'],
    ['si.tu@example.biz\nTel:+86', 'email email si.tu@example.biz'],
    [
      '邮箱lin at example.cn，lin (at) example [dot] com，song_yu AT a DOT example DOT cn',
      'email email_in_words lin at example.cn',
      'email email_in_words lin (at) example [dot] com',
      'email email_in_words song_yu AT a DOT example DOT cn',
    ],
    ['Look at example.com, room_2 at 10.30', 'website_url website_url:bare-domain example.com'],
    ['投至12345678#qq.com注明来源', 'email email_in_words 12345678#qq.com'],
    ['https://example.com/page#qq.com', 'website_url website_url:protocol https://example.com/page#qq.com'],
    ['邮箱：song_yu#example.com', 'email email_ocr_spaced song_yu#example.com'],
    ['mail si.tu@example.com.\nThen', 'email email si.tu@example.com'],
    [
      'a.b@example.com\nwww.example.cn',
      'email email a.b@example.com',
      'website_url website_url:www www.example.cn',
    ],
    ['邮箱：****@lanfeng.cn，***@qq.com，@Bean.class', 'website_url website_url:mail-host lanfeng.cn'],
    ['见https://example.com/@lanfeng。', 'website_url website_url:protocol https://example.com/@lanfeng'],
    ['见www.example.com/a。', 'website_url website_url:www www.example.com/a'],
    ['青禾茶业--lanfeng.tv 客服', 'website_url website_url:bare-domain lanfeng.tv'],
    ['(wwww.lanfeng.crab)', 'website_url website_url:www wwww.lanfeng.crab'],
  ],
  addresses: [
    [
      '上车时间 城市 起点 终点 备注\n1快车02-05 08:41周二 青州市 砺岚商务楼-东门 桂香里(南门) 5.7 18.40\n2快车02-09 19:27周六 青州市 云湖湾-西门 砺岚驿站 12.6 46.15',
      'address address_of_ride 砺岚商务楼-东门',
      'address address_of_ride 桂香里(南门)',
      'address address_of_ride 云湖湾-西门',
      'address address_of_ride 砺岚驿站',
    ],
    ['下午08:41 青州市 砺岚商务楼-东门 桂香里(南门) 5.7 18.40'],
    [
      '住所：北京市朝阳区建国路8号801-805、809室，面积',
      'address address_labeled 北京市朝阳区建国路8号801-805、809室',
    ],
    ['带到呼和浩特市赛罕区昭乌达路巨海宾馆，', 'address address_regional 呼和浩特市赛罕区昭乌达路巨海宾馆'],
    ['由杭州市公安局西湖区分局沿文三路巡逻'],
    [
      '到沈某某家海桐中街12号3楼，乘海桐路2号线，见线路3号；修缮82号5楼之一，第3号1楼，5月12号3楼停水',
      'address address_regional 海桐中街12号3楼',
      'address room_number 82号5楼之一',
    ],
    ['金桂广场办公楼停电，办理大厦门禁卡', 'address address_named_building 金桂广场'],
    ['住址：建国路\n某某小区8号楼501室\n电话不详', 'address address_labeled 建国路某某小区8号楼501室'],
    ['住所地北京市朝阳区建国路8号院2号楼', 'address address_labeled 北京市朝阳区建国路8号院2号楼'],
    ['户籍地：湖南省衡阳县某某镇某某村，', 'address address_labeled_nondoor 湖南省衡阳县某某镇某某村'],
    ['男，住重庆市南岸区，', 'address address_district 重庆市南岸区'],
    ['女，住云岭镇。他，住同村，住农村，', 'address address_district 云岭镇'],
    [
      '开发“翠湖佳苑”、“碧云雅苑”两项目，分得玉兰小区一套住房，金桂花园，存款；涉案小区，老旧小区、开发商住小区',
      'address address_named_building 翠湖佳苑',
      'address address_named_building 碧云雅苑',
      'address address_named_building 玉兰小区',
      'address address_named_building 金桂花园',
    ],
    ['可在3个月内向云岭区人民法院起诉，在被告云岭幼儿园就读', 'address address_contextual 云岭幼儿园'],
    ['户籍地安徽省阜阳市颍上县。', 'address address_district 安徽省阜阳市颍上县'],
    ['由原告住所地重庆市南岸区人民法院管辖，住重庆市，居住地市场街区，'],
    [
      '住翠湖花园，公司位于金茂大厦。住单身公寓，搬到同一小区，位于购物中心，设在市民广场，在住宅小区',
      'address address_named_building 翠湖花园',
      'address address_named_building 金茂大厦',
    ],
    [
      '翠湖花园B2、B5商铺装修，项目位于桂香苑西南侧，住宅小区商铺',
      'address address_named_building 翠湖花园B2、B5商铺',
      'address address_named_building 桂香苑西南侧',
    ],
    ['云帆软件园（近南门）\n智慧小区\n单身公寓\n现代产业园', 'address address_named_building 云帆软件园'],
    ['会议地点：\n参会人员：'],
    ['会议地点：线上 主持人\n会议地点：三楼阅览室 记录人', 'address address_venue_label 三楼阅览室'],
    [
      '坐落在__上海市__市__晨景\n园__小区__20__栋__501__号的整房，户型为__2__室__1__厅，位于____市____区____号',
      'address address_filled_blanks 上海市__市__晨景\n园__小区__20__栋__501__号',
    ],
    ['会议地点：某某大酒店三楼；二、议程', 'address address_venue_label 某某大酒店三楼'],
    ['会议地点：2024年5月1日 14:00'],
    ['工程地点：青禾110kV变电站站区\n', 'address address_venue_label 青禾110kV变电站站区'],
    ['工程地点：甲方指定\n工程名称 工程地点 工程内容\n工程地点：   编制日期：'],
    ['会议地点：线上会议\n会议地点：网络会议\n会议地点：线上会面\n会议地点：腾讯会议'],
    [
      '该户房号：5-2203，楼上5-2303室漏水，同一单元1804室，住8-602。机房号：12-33，房间号2个，第3-5室，门牌号2023年更换，住1-200平方米',
      'address room_number 5-2203',
      'address room_number 5-2303室',
      'address room_number 8-602',
      'address room_number 1804室',
    ],
    [
      '业主（7-2-1203），入住1609房，楼下1602的住户，楼下2000平米，楼下3000家企业，入住1200房客，（2-1-3），图号（1-2-101）',
      'address room_number 7-2-1203',
      'address room_number 1609房',
      'address room_number 1602',
    ],
    [
      '购买位于北京市朝阳区建国路88号3号楼501室的房屋',
      'address address_unlabeled 北京市朝阳区建国路88号3号楼501室',
    ],
    ['地址\n\n安然\n\n上海市浦东新区张江路665号', 'address address_labeled 上海市浦东新区张江路665号'],
    ['送货地址：\n数量\n青州市云岚路88号2栋', 'address address_labeled 青州市云岚路88号2栋'],
    ['青州市禾岚有限公司\n送货地址 海宁市云岚路88号2栋', 'address address_labeled 海宁市云岚路88号2栋'],
    [
      '电话 住址\n安然110101199003071233 13800138000\n上海市张江路88号',
      'id_card id_card 110101199003071233',
      'mobile mobile 13800138000',
      'address address_labeled 上海市张江路88号',
    ],
    ['地址：上海市张江路88号', 'address address_labeled 上海市张江路88号'],
    ['地址：黑龙江省哈尔滨市中山路8号', 'address address_labeled 黑龙江省哈尔滨市中山路8号'],
    ['地址：建国路88号', 'address address_labeled 建国路88号'],
    [
      '星河科技有限公司位于广东省深圳市南山区科技路8号',
      'address address_unlabeled 广东省深圳市南山区科技路8号',
    ],
    ['合同履行地点为东莞市长安镇兴发南路112号', 'address address_unlabeled 东莞市长安镇兴发南路112号'],
    [
      '坐落于广东省深圳市南山区深南大道8号地下车库12号车位',
      'address address_unlabeled 广东省深圳市南山区深南大道8号地下车库12号',
    ],
    ['某公司注册地，北京市朝阳区建国路88号3号楼501室'],
    ['北京市朝阳区建国路88号3号楼501室，引起诉讼'],
    ['深南大道8号地下车库12号车位', 'address address_property 深南大道8号地下车库12号'],
    ['阳光花园3号1单元至4单元', 'address address_unit_range 阳光花园3号1单元至4单元'],
    ['人民路12号附3号', 'address address_attached_door 人民路12号附3号'],
  ],
  'registrations and documents': [
    ['车牌粤B·D12345', 'plate_cn plate_cn 粤B·D12345'],
    ['京粤B12345'],
    ['开户行：青禾支行，订单号：203107180718，订单编号：231234567890123456'],
    ['新MALVA XT，新MALVA5，柜台 HALVE DZ'],
    ['冀B·8K52挂', 'plate_cn plate_cn 冀B·8K52挂'],
    ['粤ZH123澳', 'plate_cn plate_cn 粤ZH123澳'],
    ['WJ闽·0123警', 'plate_cn plate_cn WJ闽·0123警'],
    ['军K·12345', 'plate_cn plate_cn 军K·12345'],
    ['驾驶使014578，致使100000元损失', 'plate_cn plate_cn 使014578'],
    ['车牌后面是3D716，车牌后面是空的', 'plate_cn plate_labeled 3D716'],
    ['牌照辽AF·58817', 'plate_cn plate_cn 辽AF·58817'],
    [
      '提单号OOLU2719045530，柜号 TGHU 618294 7，存单号SJ00381927，柜号一致',
      'cert_no cert_no_label OOLU2719045530',
      'cert_no cert_no_label TGHU 618294 7',
      'cert_no cert_no_label SJ00381927',
    ],
    [
      '商标授权：使用第7654321号和7654322号“青禾长明灯与晚风”图形，见发票第7654323号',
      'cert_no cert_no_trade_mark 7654321',
      'cert_no cert_no_trade_mark 7654322',
    ],
    ['编号：（苏）AB安许证字[2018]004321', 'cert_no cert_no_housing_permit （苏）AB安许证字[2018]004321'],
    [
      '青学发t2031】90号，见【2031190号',
      'case_number document_no_misread 青学发t2031】90号',
      'case_number document_no_misread 【2031190号',
    ],
    ['最后操作人：0057 收銀員：007', 'cert_no cert_no_of_staff 0057', 'cert_no cert_no_of_staff 007'],
    [
      '坐标：113.946512,22.541233，东经113°56′47″，北纬22°32′28″，经度113，纬度差0.5',
      'address coordinates 113.946512,22.541233',
      'address coordinates 东经113°56′47″，北纬22°32′28″',
    ],
    [
      'GPS: 30.654321, 104.063211. 重复定位0.005mm，定位30.654321,104.063211',
      'address coordinates 30.654321, 104.063211',
      'address coordinates 30.654321,104.063211',
    ],
    ['证书编号：2233445566Certificate Number', 'cert_no cert_no_label 2233445566'],
    ['车牌TK 4827', 'plate_cn plate_labeled TK 4827'],
    ['临时号牌盐城A71926', 'plate_cn plate_labeled 盐城A71926'],
    ['号牌工本费20240元，号牌数量 12000副'],
    ['我的公积金号是3502771904，公积金12448元', 'cert_no cert_no_label 3502771904'],
    ['军官证号：南字第0418827号', 'id_card id_card_military 南字第0418827号'],
    ['残疾军人证辽军E002417', 'id_card id_card_military 辽军E002417'],
    ['发动机号：BYD472QA 8831066 2024-01-02', 'cert_no cert_no_label BYD472QA 8831066'],
    ['正源司鉴所〔2023〕临鉴字第1846号', 'case_number admin_doc_number 正源司鉴所〔2023〕临鉴字第1846号'],
    ['113年度诉字第2294号', 'case_number case_number 113年度诉字第2294号'],
    ['诉讼2023年第1187宗', 'case_number case_number 2023年第1187宗'],
    ['（2023）京0105民初12345号', 'case_number case_number （2023）京0105民初12345号'],
    ['（2019）京执42号裁定', 'case_number case_number （2019）京执42号'],
    ['（2021）沪0115民初4738、4739号判决', 'case_number case_number （2021）沪0115民初4738、4739号'],
    [
      '（2014）青民一（民）初字第12号、(2013)青商（终）字第S34号之一、（2016青民初字第56号、2017青执字第78号',
      'case_number case_number （2014）青民一（民）初字第12号',
      'case_number case_number (2013)青商（终）字第S34号之一',
      'case_number case_number （2016青民初字第56号',
      'case_number case_number 2017青执字第78号',
    ],
    [
      '青州市云岭公证处(2012)青证内字第8号公证书，(2021)青刑申8号驳回通知对206号报告',
      'case_number case_number (2021)青刑申8号',
      'case_number admin_doc_number (2012)青证内字第8号',
    ],
    ['即2021苏1302民初4738案', 'case_number case_number 2021苏1302民初4738'],
    [
      '裁定书\n青刑执字第2307号，（2014）青法民初字第06518原告',
      'case_number case_number 青刑执字第2307号',
      'case_number case_number （2014）青法民初字第06518',
    ],
    [
      '做出青云卫医罚【2019】027号、办法参照青交基建【2014】215号文和青价格【2012】618号',
      'case_number admin_doc_number 青云卫医罚【2019】027号',
      'case_number admin_doc_number 青交基建【2014】215号',
      'case_number admin_doc_number 青价格【2012】618号',
    ],
    ['京海检刑诉【2021〕Z123号', 'case_number admin_doc_number 京海检刑诉【2021〕Z123号'],
    ['5日作出（2012）西民四初字第438号', 'case_number case_number （2012）西民四初字第438号'],
    [
      '，（2014）青民初字第12号和青价格〔2012〕618号',
      'case_number case_number （2014）青民初字第12号',
      'case_number admin_doc_number 青价格〔2012〕618号',
    ],
    [
      '渝（2018）渝北区不动产证明第000123456号',
      'cert_no realty_right_number 渝（2018）渝北区不动产证明第000123456号',
    ],
    ['国税函〔2020〕15号', 'case_number admin_doc_number 国税函〔2020〕15号'],
    ['法院以眉东检刑诉〔2023〕98号', 'case_number admin_doc_number 眉东检刑诉〔2023〕98号'],
    ['洱公（治）行罚决字〔2023〕412号', 'case_number admin_doc_number 洱公（治）行罚决字〔2023〕412号'],
    [
      '的（凯）公（刑）鉴（痕）字〔2023〕88号',
      'case_number admin_doc_number （凯）公（刑）鉴（痕）字〔2023〕88号',
    ],
    ['依照法释〔2020〕17号'],
    ['（三）根据财会〔2017〕22号', 'case_number admin_doc_number 财会〔2017〕22号'],
    ['房权证成字第0123456号', 'cert_no cert_no_housing_permit 房权证成字第0123456号'],
    ['加工号：JG-20240315-02，公积金 20240101 起调整，FAR 52/2019'],
    ['结婚证字号为J370102-2012-003417', 'cert_no cert_no_label J370102-2012-003417'],
    ['专利号：ZL201510123456.7', 'patent_no patent_no ZL201510123456.7'],
    ['发明ZL98118473.6', 'patent_no patent_no ZL98118473.6'],
    ['申请号：201510123456.7', 'patent_no patent_no_label 201510123456.7'],
    ['京ICP备12345678号-1', 'filing_no filing_no_icp 京ICP备12345678号-1'],
    ['证书编号：皖建安C（2021）0039517', 'cert_no cert_no_safety 皖建安C（2021）0039517'],
    ['土地证号：6222021234567894', 'cert_no cert_no_label 6222021234567894'],
    [
      '基本存款账户编号：J1234567890123，资质证书编号：D312345678',
      'cert_no cert_no_licence J1234567890123',
      'cert_no cert_no_licence D312345678',
    ],
    [
      '验证码：330123，查询码：AB3D EF5G 7HJK L9MN，root / Xy123456!，root Python3.8',
      'cert_no cert_no_check_code AB3D EF5G 7HJK L9MN',
      'other password Xy123456!',
    ],
    [
      '凭下列授权码（203145）核查，授权码：a7Kd20，授权码为6位数字，授权码（2031年启用），授权码（2031-05-07启用），授权码：A1b2-4567，授权码：K7D2-9A-请勿外传，查验码（2031457）',
      'cert_no cert_no_check_code 203145',
      'cert_no cert_no_check_code a7Kd20',
      'cert_no cert_no_check_code A1b2-4567',
      'cert_no cert_no_check_code K7D2-9A',
      'cert_no cert_no_check_code 2031457',
    ],
    ['编号：102030405\n营业执照', 'cert_no cert_no_of_paper 102030405'],
    ['编号：HX20210007\n荣誉证书', 'cert_no cert_no_of_paper HX20210007'],
    [
      '组织机构代码证\n代\n码：\nABC\n74862951-1\n登记号：\n组代管110100-123456-1\nNO.20101234567',
      'uscc organisation_code 74862951-1',
      'cert_no cert_no_of_paper 组代管110100-123456-1',
      'cert_no cert_no_of_paper 20101234567',
    ],
    [
      'Certificate No.: C213301012345678, Invoice No. 20210512',
      'cert_no cert_no_english_label C213301012345678',
    ],
    [
      '青禾市特种设备 设计许可证Design License\n编号：TS1234567-2031\n批准号：2030112233\n合同编号：2030112234\n机器编号：661234574722',
      'cert_no cert_no_of_paper TS1234567-2031',
      'cert_no cert_no_of_paper 2030112233',
    ],
    // Alone on its line, but neither a date, nor what another label says, nor the ornament at the edge
    [
      '创新大赛·获奖证书\n李青禾同学\n80301122\n20301122\n邮政编码\n3101234\n22222222',
      'cert_no cert_no_of_paper 80301122',
    ],
    ['创新大赛·获奖证书\n李青禾同学\nOLMC2031-00718', 'cert_no cert_no_of_paper OLMC2031-00718'],
    // A column of sums, and the account that the paper names
    ['产品合格证\n钢材\n1234567\n水泥\n2345678\n砂石\n3456789\n合计\n7037034'],
    ['营业执照\n注册资本（元）\n12345678'],
    ['开户许可证\n账号：33001616135053001234', 'bank_card bank_card 33001616135053001234'],
    // Of something else than a certificate
    ['编号：HX20210007\n会议通知，12345678-9'],
    ['车号：\n证号：\n9001234567\n凭证号：9001234568', 'cert_no cert_no_label 9001234567'],
    ['原产地证书：310817，获得证书：203105', 'cert_no cert_no_label 310817'],
    [
      '造价工程师注册证书•市政工程,4120312345\n培训合格证书，湘2031045600012345',
      'cert_no cert_no_of_paper 4120312345',
      'cert_no cert_no_of_paper 湘2031045600012345',
    ],
    ['《生产许可证》（起重机械）（编号：TS1234567-2031）', 'cert_no cert_no_of_paper TS1234567-2031'],
    [
      '合格证，数量12000000件，许可证费 12000000，认证证书，GB/T19001-2016，许可证，合同编号：HT2031050012，合格证 20310405',
    ],
    ['证号 123456\n凭证号 123457', 'cert_no cert_no_label 123456'],
    ['申请方案卷号：ABC300123', 'cert_no cert_no_label ABC300123'],
    ['许可证编号：京DA0101234', 'cert_no cert_no_label 京DA0101234'],
    ['设备使用登记证\n编号：梯11浙A01234（30）', 'cert_no cert_no_of_paper 梯11浙A01234（30）'],
    [
      'Certificate ID: aB3dE5fGhIjKlMn, Certificate Number: CN20/12345',
      'cert_no cert_no_english_label aB3dE5fGhIjKlMn',
      'cert_no cert_no_english_label CN20/12345',
    ],
    [
      'CO., LTD.\nROOM 301, 3/F, NO. 18, YUANSHAN ROAD, XIHU DISTRICT,\nHANGZHOU, CHINA, PARTY A. No.5 valves of the High Street, Item No. 3 Lane Lamp, No. 1 Middle School, Xihu District',
      'address address_english ROOM 301, 3/F, NO. 18, YUANSHAN ROAD, XIHU DISTRICT,\nHANGZHOU, CHINA',
    ],
    ['备案编号：京海药监械经营备20301234号', 'filing_no filing_no_label 京海药监械经营备20301234号'],
    ['保单号 Policy No.: 208-4-716-0012345-00', 'cert_no cert_no_label 208-4-716-0012345-00'],
    ['执业注册证：ABCDE2019012345', 'cert_no cert_no_label ABCDE2019012345'],
    ['车牌京A***88，钢材鲁B12×30', 'plate_cn plate_starred 京A***88'],
    ['车辆粤-B12345', 'plate_cn plate_cn 粤-B12345'],
    ['作品登记 国作登字-2022-F-10012345', 'cert_no cert_no_copyright 国作登字-2022-F-10012345'],
    ['证书号第8812345号', 'cert_no cert_no_numbered 8812345'],
    ['安然，苏132171806645', 'cert_no cert_no_builder 苏132171806645'],
    [
      '安然，苏建安C20210012345、ABC20212345401，项目XYZ0700022024',
      'cert_no cert_no_safety 苏建安C20210012345',
      'cert_no cert_no_safety ABC20212345401',
    ],
    ['位于第12号宗地', 'cert_no cert_no_parcel_ref 第12号宗地'],
    // As long as a bank card and with a fitting check digit.
    ['律师，11101201010123459', 'cert_no cert_no_lawyer_license 11101201010123459'],
    ['执业证号：1110 1201 0101 23456', 'cert_no cert_no_lawyer_label 1110 1201 0101 23456'],
    ['某某科技有限公司合同.docx', 'org_name filename_company 某某科技有限公司'],
  ],
};

/** A value for each rule, with its label; what follows its line end must not be taken along. */
const WRAPPED = [
  '公民身份号码⟦230103197508125548⟧，住',
  '机主⟦13800138000⟧。',
  '（⟦0771-3236518⟧）',
  '电话⟦（0571）87236154⟧。',
  '传真⟦021-55556666⟧\n本院认为',
  '⟦400-826-7139⟧。',
  '账号：⟦08059201040012883⟧）',
  '（⟦91310115MAK8PBRN72⟧）',
  '微信号：⟦ruiheng_0713⟧。',
  '护照号码：⟦E58264917⟧。',
  '邮箱⟦si.tu@example.com⟧。',
  '联系⟦si.tu@example.com⟧/13800138000',
  '许可证编号：⟦JY24201020176394⟧。',
  '执业证号：⟦11101201010123456⟧\n- 附件一',
  '股东账户：⟦A384716205⟧。',
  '驾驶⟦浙E·7K382⟧号轿车',
  '见⟦（2023）浙0502民初4187号⟧判决',
  '⟦浙（2020）湖州市不动产权第0048213号⟧。',
  '⟦京（2019）朝不动产权第0012345号⟧。',
  '专利号：⟦ZL201910458213.1⟧。',
  '⟦浙ICP备19037482号-2⟧。',
].map((sentence) => sentence.split(/[⟦⟧]/));

describe('applyMustRedact', () => {
  it.each(WRAPPED)('%s%s%s: finds the value across any line end', (before, value, after) => {
    for (let cut = 2; cut < value.length - 2; cut++) {
      const wrapped = `${value.slice(0, cut)} \n　${value.slice(cut)}`;
      const spans = applyMustRedact(before + wrapped + after).map(({ position }) => position);
      const end = before.length + wrapped.length;
      expect(
        spans.some((span) => span.start <= before.length && span.end === end),
        wrapped,
      ).toBe(true);
    }
  });

  it.each([
    '电话：0771-3236518\n2、交付',
    '账号：1102020409000312\n2023年付清',
    '账号：1102020409000312\n30日内付清',
    '账号：6222029083016613181\n500.00',
    '13800138000\n13900139000\n13700137000',
    '138001\n38000\n12500',
    '微信号：zhang_san88\nQQ：12345678',
    'WeChat ID：hong_wei\nQQ号码2847361950',
    'for US$47,300.50.\nin cash',
    '见https://example.com/about\nfor details',
    '见https://example.com/about\n2023年5月1日起',
    '见https://example.com/about\n2. 交付',
    '见https://example.com/logo.png\n2031 新春聚会',
    '见https://example.com/about/\nTel: 0571',
    '见https://example.com/about\nA公司应当',
    '见https://example.com/about\n12345号文件',
    '快递单号：1234567890123\n2023-05-07签收',
    '账号：11020204090003\n20230507',
    'si.tu@example.com\nThe parties',
    '联系人：Anna\nanna@example.com',
    '依照\n国税函〔2020〕15号',
    '账号与卡号 成绩：A 88\n3301234567890良好',
  ])('%j: keeps two lines apart', (text) => {
    for (const { original } of applyMustRedact(text)) expect(original).not.toContain('\n');
  });

  for (const [name, cases] of Object.entries(FOUND)) {
    it(`finds ${name}`, () => {
      for (const [text, ...findings] of cases) {
        expect(summary(text), text).toEqual(findings);
        expectRightOffsets(text, applyMustRedact(text));
      }
    });
  }

  it.each([
    ['专利证书号：第⟦5123456⟧号', 'patent_no'],
    // A link's address stands right behind it once the line end is read over.
    ['专利号：⟦ZL202230734926.9⟧https', 'patent_no'],
    ['备案编号：⟦SCP123456⟧', 'filing_no'],
    ['合同备案号第⟦20210045⟧号', 'filing_no'],
    ['第⟦28461735⟧号注册商标', 'cert_no'],
    ['事故认定书第⟦440300123456⟧号', 'case_number'],
  ])('%s: finds the number alone, so that it is known where no label stands', (sentence, type) => {
    const [, number] = sentence.split(/[⟦⟧]/);
    const found = applyMustRedact(sentence.replace(/[⟦⟧]/g, ''));
    expect(found.map(({ original, type }) => [original, type])).toEqual([[number, type]]);
  });

  it('leaves what only looks like a card, a phone, a certificate or a site', () => {
    const text = '条码 6901234567892，ISBN 978-7-5066-8123-4，字符串SN20230518A，网络链接有误.请联系供方';
    expect(applyMustRedact(text)).toEqual([]);
    expect(summary('账号：6901234567892')).toHaveLength(1);
  });

  it('says how sure a bank card is and why it was taken', () => {
    const [checked] = applyMustRedact('卡6222021234567894', { pageNumber: 3 });
    expect(checked).toMatchObject({ confidence: 0.92, pageNumber: 3, meta: { ruleId: 'bank_card' } });
    expect(checked.meta.accountType).toBeUndefined();
    for (const text of ['开户行某某 6222021234567890', '汇入账号6222021234567890。']) {
      const [inContext] = applyMustRedact(text);
      expect(inContext).toMatchObject({ confidence: 0.85, meta: { accountType: 'contextual_bypass' } });
    }
  });

  it('covers the whole address where its lines were joined', () => {
    const text = '住址：光明新村\r\n  东里8号楼501室。';
    const [{ position }] = applyMustRedact(text);
    expect(text.slice(position.start, position.end)).toBe('光明新村\r\n  东里8号楼501室');
  });

  it('adds transfer receipts before it drops duplicates', () => {
    const text = '转账电子凭证付款方微信号zhang_san张三收款方';
    const found = applyMustRedact(text);
    expect(found.map(({ type, original }) => [type, original])).toEqual([
      ['wechat_id', 'zhang_san'],
      ['name_cn', '张三'],
    ]);
    const receipt = '支付记录付款方abcde12张三收款方';
    const counts = [{}, { hint: 'screenshot' }].map((options) => applyMustRedact(receipt, options).length);
    expect(counts).toEqual([0, 2]);
  });
});

/** Every finding must show the text at its offsets, but for the layout that the address rules leave out. */
function expectRightOffsets(text: string, matches: readonly PIIMatch[]): void {
  const withoutLayout = (part: string) => part.replace(/[\s()（）]/g, '');
  for (const { original, position } of matches) {
    expect(withoutLayout(text.slice(position.start, position.end))).toBe(withoutLayout(original));
  }
}

describe('on input that nobody wrote', () => {
  const MILLION = 1_000_000;
  const contract = '原告住址：广东省深圳市南山区科技路8号3栋501室，电话13800138000，账号6222021234567894。';
  const fill = (part: string, length: number) =>
    part.repeat(Math.ceil(length / part.length)).slice(0, length);

  it.each([
    ['an empty text', '', 0],
    ['one character', '号', 0],
    ['a million characters on one line', fill(contract, MILLION), 50_000],
    ['a million digits', fill('6222021234567894', MILLION), 0],
    ['unpaired surrogates', `\ud83d${contract}\udc00${contract}\ud83d`, 6],
    ['full-width and zero-width characters', `\u200b１３８００１３８０００\u200d${contract}\ufeff`, 3],
  ])('survives %s', (_name, text, atLeast) => {
    const found = applyMustRedact(text);
    expect(found.length).toBeGreaterThanOrEqual(atLeast);
    expectRightOffsets(text, found.slice(0, 1000));
  });

  // A single pattern that backtracks takes minutes, and the time limit ends the test.
  it('does not hang on long runs of what its patterns look for', () => {
    const runs =
      '市|区|路|号|a|A1|1-|1 |a.|@|a@| |\n|(|市区镇村路|市镇村路1号邮编|住址|住址北京市建国路|户籍地 |在 |网址 |邮箱 |账号1 |账号l |' +
      '（2020） |（凯）|凯（凯|军官证甲|公积金 |户口1-|工号1 |a@b.com|QQ/|执业证号1 |税号\n|苏1302民初1、|身份证O|电话1-|1234.|有限 |备案号 |号附|单元至|车库|现住|的房产|010 |wxid_|建国路8号的房屋';
    for (const run of runs.split('|')) applyMustRedact(fill(run, 20_000));
    applyMustRedact(fill('张三 接龙报名\n', MILLION));
    applyMustRedact(`#接龙报名\n${fill(' ', 60_000)}`);
    applyMustRedact(`买 ${fill('1', MILLION)}`);
  });
});
