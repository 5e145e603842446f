// All that a type of data is. Whatever lists types derives its list from here.
import { maskOrgNameStarContext } from './org-mask.ts';
import {
  hide,
  type Mask,
  maskAccount,
  maskAddressByRegion,
  maskCaseNumber,
  maskCreditCode,
  maskEmail,
  maskIdCard,
  maskName,
  maskPhone,
  maskPlate,
  starsFor,
} from './type-masks.ts';

export type EntityTypeRecord = {
  /** What the user calls it, on every screen and in every file that he gets. */
  label: string;
  /** What people and earlier versions call it too, in the lists that a user fills in. */
  otherLabels?: readonly string[];
  /** What detectors and stored files call it too. One that ends in "_" or ":" stands for all that begin so. */
  otherNames?: readonly string[];
  color: readonly [red: number, green: number, blue: number];
  /** Its stars, on the screen and in every copy. */
  mask: Mask;
  /** The day of the version that brought it: a choice stored before has not turned it down. null: the first one. */
  since: string | null;
  isOffByDefault?: true;
} & (
  | {
      /**
       * "words": marks and brackets around it don't belong to it. "code": it is read character by character, so that one
       * more beside it makes another.
       */
      kind: 'words' | 'code' | 'mixed';
      /** The 姓名 of 【姓名001】. No other type has the same. */
      pseudonym: string;
    }
  | {
      /** It is found in pictures, and its text only names it. */
      kind: 'mark';
      /** null: it stands for nothing that a reader could follow, and is only painted over. */
      pseudonym: string | null;
    }
);

/** In the order of every list that has none of its own. */
export const ENTITY_TYPES = {
  name_cn: {
    label: '姓名',
    otherLabels: ['人名'],
    otherNames: ['name', 'name_'],
    kind: 'words',
    color: [217, 119, 6],
    mask: maskName,
    pseudonym: '姓名',
    since: null,
  },
  org_name: {
    label: '单位/机构',
    otherLabels: ['公司/机构', '公司'],
    otherNames: ['org_'],
    kind: 'words',
    color: [37, 99, 235],
    mask: maskOrgNameStarContext,
    pseudonym: '机构',
    since: null,
  },
  id_card: {
    label: '身份证号',
    otherLabels: ['身份证', '身份证号码', '证件'],
    otherNames: ['id_card_', 'passport'],
    kind: 'code',
    color: [234, 88, 12],
    mask: maskIdCard,
    pseudonym: '证件',
    since: null,
  },
  phone: {
    label: '手机号/座机',
    otherLabels: ['手机', '电话', '联系电话', '联系'],
    otherNames: ['mobile', 'landline', 'hotline_400_800'],
    kind: 'code',
    color: [22, 163, 74],
    mask: maskPhone,
    pseudonym: '联系',
    since: null,
  },
  bank_card: {
    label: '银行卡/账号',
    otherLabels: ['银行卡号', '银行账号'],
    otherNames: ['bank_account'],
    kind: 'code',
    color: [8, 145, 178],
    mask: maskAccount,
    pseudonym: '账号',
    since: null,
  },
  address: {
    label: '地址',
    otherNames: ['address_'],
    kind: 'words',
    color: [147, 51, 234],
    mask: maskAddressByRegion,
    pseudonym: '地址',
    since: null,
  },
  email: {
    label: '邮箱',
    kind: 'code',
    color: [219, 39, 119],
    mask: maskEmail,
    pseudonym: '邮箱',
    since: null,
  },
  website_url: {
    label: '网址',
    otherLabels: ['网站 URL'],
    otherNames: ['url'],
    kind: 'code',
    color: [71, 85, 105],
    mask: hide,
    pseudonym: '网址',
    since: null,
  },
  uscc: {
    label: '统一社会信用代码',
    otherLabels: ['信用代码', '代码'],
    otherNames: ['uscc_old', 'ein'],
    kind: 'code',
    color: [79, 70, 229],
    mask: maskCreditCode,
    pseudonym: '代码',
    since: null,
  },
  wechat_id: {
    label: '微信号',
    otherLabels: ['微信'],
    kind: 'code',
    color: [5, 150, 105],
    mask: hide,
    pseudonym: '微信',
    since: null,
  },
  plate_cn: {
    label: '车牌号',
    otherLabels: ['车牌'],
    kind: 'code',
    color: [13, 148, 136],
    mask: maskPlate,
    pseudonym: '车牌',
    since: null,
  },
  securities_account: {
    label: '证券/资金账户号',
    kind: 'code',
    color: [124, 58, 237],
    mask: maskAccount,
    pseudonym: '证券',
    since: null,
  },
  case_number: {
    label: '案号/文件号',
    kind: 'mixed',
    color: [161, 98, 7],
    mask: maskCaseNumber,
    pseudonym: '案号',
    since: null,
  },
  cert_no: {
    label: '证照/许可证号',
    kind: 'code',
    color: [202, 160, 12],
    mask: () => '***证照/许可证号***',
    pseudonym: '证照',
    since: null,
  },
  patent_no: {
    label: '专利号',
    otherLabels: ['专利'],
    kind: 'code',
    color: [0, 200, 83],
    mask: () => '***专利号***',
    pseudonym: '专利',
    since: null,
  },
  filing_no: {
    label: '备案号',
    otherLabels: ['备案'],
    kind: 'code',
    color: [120, 53, 15],
    mask: () => '***备案号***',
    pseudonym: '备案',
    since: null,
  },
  contract_amount: {
    label: '金额',
    otherNames: ['contract_amount:'],
    kind: 'mixed',
    color: [220, 38, 38],
    mask: hide,
    pseudonym: '金额',
    since: null,
  },
  seal: {
    label: '印章',
    otherNames: ['signature_seal'],
    kind: 'mark',
    color: [190, 18, 60],
    mask: hide,
    pseudonym: '印章',
    since: null,
  },
  signature: {
    label: '手写签名',
    otherNames: ['handwriting', 'handwritten_signature'],
    kind: 'mark',
    color: [0, 150, 136],
    mask: hide,
    pseudonym: '签名',
    since: '2026-10-19T00:00:00+08:00',
  },
  face: {
    label: '人脸',
    otherNames: ['portrait'],
    kind: 'mark',
    color: [2, 132, 199],
    mask: hide,
    pseudonym: null,
    since: '2026-08-31T00:00:00+08:00',
  },
  qr_code: {
    label: '二维码/条码',
    otherNames: ['qrcode', 'qr'],
    kind: 'mark',
    color: [192, 38, 211],
    mask: hide,
    pseudonym: null,
    since: null,
    isOffByDefault: true,
  },
  /** Also what no other type fits: nobody knows which part of it may stay readable. */
  other: {
    label: '其他',
    kind: 'mixed',
    color: [100, 116, 139],
    mask: starsFor,
    pseudonym: '其他',
    since: null,
  },
} satisfies Record<string, EntityTypeRecord>;
