const TABLE_HEADER_KEYWORDS = [
  '序号',
  '合同金额',
  '合同名称',
  '联系电话',
  '统一社会信用代码',
  '注册资本',
  '股东名称',
  '股东姓名',
  '认缴出资额',
  '持股比例',
  '出资方式',
  '付款金额',
  '报价清单',
  '项目经验',
  '资产总额',
  '营业收入',
  '资产净额',
  '主要财务数据',
  '资产负债表',
  '利润表',
  '现金流量表',
];

/** Words that stand in the header rows of the tables that legal documents carry. */
export const TABLE_HEADER_KEYWORD_PATTERN = new RegExp(TABLE_HEADER_KEYWORDS.join('|'));
