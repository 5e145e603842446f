import { expect, test } from 'vitest';
import { createPartyFreeNames } from './party-free-names.ts';

const found = (type: string, original: string, masked: string, pseudonym = false) => ({
  type,
  original,
  masked,
  meta: { pseudonym },
});
const FINDINGS = [
  found('name_cn', '欧阳建国', '欧阳**'),
  found('name_cn', '王丽华', '王**'),
  found('name_cn', '李敏', '【被告/李某】', true),
  found('org_name', '北京华辰科技有限公司', '北京**有限公司'),
  found('org_name', '浙江大学', '**大学'),
  found('org_name', '巢湖市人民医院', '**医院'),
  found('org_name', '中国建设银行股份有限公司', '中国**股份有限公司'),
  found('org_name', '上海市第一中级人民法院', '上海市**中级人民法院'),
  found('other', '法律意见书', '*****'),
  found('phone', '138-1234-5678', '138****5678'),
  found('case_number', '(2023)沪01民初123号', '***案号/文件号***'),
  found('contract_amount', '1', '*'),
  found('other', '合同', '**'),
  found('other', '2024', '****'),
  found('org_name', '公司', '**'),
  found('org_name', '上海恒锐机械有限公司', '上海**有限公司'),
  found('org_name', '苏州机械设备有限公司', '苏州**有限公司'),
  found('org_name', '国际商贸', '**'),
  found('name_cn', '方志远', '方**'),
  found('name_cn', 'Anna Berg', 'A**'),
  found('name_cn', '晏殊', '晏**'),
  found('name_cn', '董若水', '董**'),
];

test.each([
  ['欧阳建国法律意见书.docx', '欧阳＊＊法律意见书.docx'],
  ['1 民事起诉状（欧阳诉…）.docx', '1 民事起诉状（＊＊诉…）.docx'],
  ['王诉李离婚纠纷.pdf', '＊＊诉＊＊离婚纠纷.pdf'],
  ['张诉董.docx', '张诉＊＊.docx'],
  ['李 敏借款合同.docx', '【被告_李某】借款合同.docx'],
  ['华辰公司 采购合同2024.docx', '＊＊公司 采购合同2024.docx'],
  ['北京华辰科技有限公司章程.pdf', '北京＊＊有限公司章程.pdf'],
  ['建设银行贷款材料.docx', '＊＊贷款材料.docx'],
  ['第一次建设工程合同.docx', '第一次建设工程合同.docx'],
  ['浙江大学劳动合同.docx', '＊＊大学劳动合同.docx'],
  ['通话记录13812345678.xlsx', '通话记录138＊＊5678.xlsx'],
  ['（2023）沪01民初123号判决书.pdf', '＊＊案号_文件号＊＊判决书.pdf'],
  ['〔2023〕沪01民初123号判决书.pdf', '＊＊案号_文件号＊＊判决书.pdf'],
  ['2023沪01民初123号判决书.pdf', '＊＊案号_文件号＊＊判决书.pdf'],
  ['Statement of Anna Berg signed.pdf', 'Statement of A＊＊ signed.pdf'],
  ['李敏诉晏殊同离婚.pdf', '【被告_李某】诉晏＊＊离婚.pdf'],
  ['李敏诉晏殊离婚.pdf', '【被告_李某】诉晏＊＊离婚.pdf'],
  ['浙江高院 人民法院 王府井租赁合同 11.docx', '浙江高院 人民法院 王府井租赁合同 11.docx'],
  ['恒锐8月工资.xlsx', '＊＊8月工资.xlsx'],
  ['恒锐机械往来.xlsx', '＊＊往来.xlsx'],
  ['机械设备往来.xlsx', '机械设备往来.xlsx'],
  ['上海机械设备往来.xlsx', '上海＊＊往来.xlsx'],
  ['机械集团往来.xlsx', '＊＊集团往来.xlsx'],
  ['国际商贸往来.xlsx', '＊＊往来.xlsx'],
  ['方案.docx', '方案.docx'],
  ['方案判决书.docx', '＊＊案判决书.docx'],
  ['郑与方案.docx', '郑与＊＊案.docx'],
])('%s leaves as %s', (name, masked) => {
  expect(createPartyFreeNames(FINDINGS).pathOf(name)).toBe(masked);
});

test('the tree of a folder stays, and nothing in it is called like its neighbour', () => {
  const names = createPartyFreeNames([...FINDINGS, found('name_cn', '王伟', '王**')]);
  const paths = [
    '1.王丽华案/合同.docx',
    '1.王伟案\\合同.docx',
    '王丽华.docx',
    '王伟.docx',
    '1.王丽华案/b.md',
  ];
  expect(paths.map(names.pathOf)).toEqual([
    '1.王＊＊案/合同.docx',
    '1.王＊＊案 (2)/合同.docx',
    '王＊＊.docx',
    '王＊＊ (2).docx',
    '1.王＊＊案/b.md',
  ]);
  expect(names.pathOf(paths[3])).toBe('王＊＊ (2).docx');
});

test('whom a document masks keeps that mask, whatever was found in the names', () => {
  const inPaths = [found('name_cn', '李敏', '李**'), found('name_cn', '贺兰芝', '贺**')];
  const names = createPartyFreeNames(FINDINGS, inPaths);
  expect(names.pathOf('贺兰芝证言/李敏.md')).toBe('贺＊＊证言/【被告_李某】.md');
});
