// The rules know headers in simplified Chinese only.
import { toSimplified } from '#shared/entities/traditional-script.ts';

/**
 * The group keeps the alternatives together wherever the string is put into a pattern, so that a
 * `?` behind it makes the whole of it optional: "parking" alone says 房号, as "Parking No." does.
 * Lower case is enough, because headers are lowercased before they are compared.
 */
const NUMBER = '(?:id|no|number)';
/** Spelt without blanks and dots, and tried without underscores, too: "Room No." */
const ENGLISH_HEADERS: readonly [header: RegExp, plain: string][] = [
  [
    new RegExp(`^(?:(?:room|unit|flat|apartment|suite)${NUMBER}|(?:dorm(?:itory)?|parking)${NUMBER}?)$`),
    '房号',
  ],
  [new RegExp(`^(?:staff|employee)${NUMBER}$`), '工号'],
  [new RegExp(`^student${NUMBER}$`), '学号'],
  // company_number, customer_id
  [
    new RegExp(
      `^(?:company|corp|customer|client|member|supplier|vendor|merchant|seller|buyer|emp|driver|teacher|agent)(?:${NUMBER}|code)$`,
    ),
    '客户编号',
  ],
  [new RegExp(`^(?:admission|inpatient|patient|medicalrecord)${NUMBER}$`), '住院号'],
  [new RegExp(`^(?:socialsecurity|(?:social|medical|health)?insurance)${NUMBER}$`), '社保号'],
  [new RegExp(`^policy${NUMBER}$`), '保险单号'],
  [new RegExp(`^(?:vin|chassis${NUMBER})$`), '车架号'],
  [new RegExp(`^engine${NUMBER}$`), '发动机号'],
  [/^(?:tel|(?:mobile|tele|cell)?phone|mobile|fax)(?:id|no|number)?$/, '联系电话'],
  [
    /^(?:full|first|middle|last|sur|fore|family|given|nick|english|chinese|client|customer|employee|staff|wechat|contact|buyer|guest|student|teacher|patient|owner)?name$/,
    '姓名',
  ],
  [
    /^(?:owner|assignee|assignedto|reporter|handler|personincharge|(?:cre|upd)atedby|(?:modifi|review|approv|handl|submitt|sign)edby)$/,
    '姓名',
  ],
  [
    /^(?:author|creator|sender|receiver|recipient|consignee|applicant|payee|payer|buyer|seller|purchaser|customer|client|shipper|tenant|landlord|counterparty|(?:bill|invoice|sold)to|paidby|kehu(?:mingcheng)?)(?:name)?$/,
    '客户',
  ],
  // Their column has to agree: under driver may stand a program.
  [
    /^(?:sales(?:man|person|rep|manager)|accountmanager|cashier|keeper|inspector|driver|courier|rider|contactperson|attn|linkman|(?:project|store|shop)?manager|supervisor|staff|employee|worker|technician|engineer|designer|anchor|streamer|approver|auditor|accountant|createuser|(?:cre|upd)ateby|xingming|yewuyuan|lianxiren|fuzeren|jingshouren|caigouyuan|siji|shoujianren)(?:name)?$/,
    '操作员',
  ],
  [/^(?:user|login)name$/, '用户名'],
  [/^(?:id(?:card)?|passport)(?:no|number)$/, '证件号码'],
  [/^(?:(?:bank)?(?:account|acct|a\/c|card)(?:no|number)|bank(?:account|acct|a\/c))$/, '银行账号'],
  [/^e-?mail(?:address)?$/, '电子邮箱'],
  [/^(?:wechat|qq)(?:id|no|number)?$/, '微信号'],
  [/^addr(?:ess)?$/, '联系地址'],
  [
    /(?:company|supplier|vendor|org(?:ani[sz]ation)?name|organi[sz]ation|publisher|employer|manufacturer|distributor|agency|contractor|gongyingshang|changjia)(?:name)?$/,
    '机构名称',
  ],
  [/^(?:store|shop|merchant|dealer|mendian|dianpu)(?:name)?$/, '门店'],
  // dataVersion, Order_Status; under Category and Customer_Type stand names as well
  [
    /(?:version|status|(?<!po)stage|level|region|province|country|currency|colou?r|quantity|qty|(?<!dis|ac)count)$/,
    '类型',
  ],
  [
    /^(?:basic|gross|net|total|monthly|annual|transaction|contract|loan)?(?:amount|amt|salary|wages?|bonus|pay|payment|rent|balance|principal|interest|price|fee)$/,
    '金额',
  ],
  [
    /^(?:(?:driver|delivery|courier)tips?|debit|credit|withdrawals?|deposits?|(?:money|paid)(?:in|out)|paid|tax|fees)$/,
    '金额',
  ],
  // Amount Due, Balance Due, Total Paid
  [/^(?:amount|balance|total|rent|fees?|tax)(?:due|paid|owed|owing|outstanding)$/, '金额'],
  // Plan_Investment, Sales_Amount_Q1, BaoZhangJinE
  [
    /^[a-z\d_]{0,24}(?:amount|money|salary|income|investment|price|cost|revenue|expenses?|profit|commission|subtotal|jine|danjia|zongjia|jiage|gongzi|feiyong|chengben|shouru|zujin|yajin)(?:_?(?:[qm]?\d{1,2}|total|rmb|cny|usd))?$/,
    '金额',
  ],
  // Service Fee, orderTotal and yunfei, but not coffee
  [
    /^(?:[a-z\d]{0,24}(?:(?<!f)fee|payment|freight|refund|rebate|postage|(?<!load|white|life)balance|turnover)|(?:order|invoice|line|grand|bill)total|(?:total|actual|real|should|overtime)pay|(?:total|price)?yuan|(?:hourly|daily|monthly)rate|payable|receivable|prepaid|unpaid|budget|debt|taxes|vat|msrp|quotation|quote|valuation|(?:ad|ytd)?spend|tuition|scholarship|cp[acm]|yunfei|huokuan|dingjin|weikuan|ying(?:shou|fu)|shi(?:shou|fu)|yufu|shoujia|jinjia|lirun|heji)$/,
    '金额',
  ],
  // Price_Base, but neither Price_Unit nor Cost_Center
  [
    /^(?:amount|price|cost)_(?!.*(?:type|date|time|id|no|unit|currency|status|level|code|name|desc|cent(?:er|re)|method|list|rate|ratio|count|index|note|remark)[a-z]{0,7}$)[a-z\d_]{1,24}$/,
    '金额',
  ],
];

/** 身分證字號, 身分證統一編號, 證書字號, 立案字號 */
const TAIWAN_NUMBER = /(?:证书?|立案|核准|执照|许可)(?:字|统一编)号/;
/** What is called otherwise on the mainland, or means something else there. */
const TAIWAN_WORDS: Readonly<Record<string, string>> = {
  实领: '实发',
  应领: '应发',
  加给: '津贴',
  劳保: '社保',
  劳退: '公积金',
  大厦: '小区',
  大厦名称: '小区',
  楼宇: '小区',
};

/** Net amount in Currency, VAT amount in CZK */
const IN_CURRENCY = /(?<=[a-z])\s?in\s?(?:[A-Z]{3}|[Cc]urrency)$/;

/** 房號 and "Room No." say 房号. */
export function headerInPlainWords(header: string): string {
  // One Chinese character is enough to take this branch, and it always returns. A mixed header
  // such as 客户ID therefore never meets the English patterns and keeps its Latin part.
  if (/\p{Script=Han}/u.test(header)) {
    // The script is converted first, since the replacements are spelt in simplified characters.
    // 身分證字號 becomes 身分证字号, then 身份证字号, and at last 身份证号. Each step replaces the first occurrence
    // only.
    const simplified = toSimplified(header)
      .replace('身分', '身份')
      .replace(TAIWAN_NUMBER, '证号')
      .replace('帐号', '账号');
    // The Taiwanese words count only if the steps above have changed something: 勞保 becomes 社保, but
    // a header already written 劳保 is returned as it is. A word that isn't in the table falls
    // through to its simplified form.
    return (simplified !== header && TAIWAN_WORDS[simplified]) || simplified;
  }
  // Has to run before the header is lowercased, because the currency code is recognised by its
  // three capitals.
  const matter = header.replace(IN_CURRENCY, '');
  // Without this, "Net amount in Currency" would end in "currency" and say 类型. The shorter text
  // counts only if it names a sum: "Main Currency" is cut to "Ma", which says nothing, so the
  // whole header is looked up below and gives 类型. The recursion ends because each cut shortens the
  // text.
  if (matter !== header && headerInPlainWords(matter) === '金额') return '金额';
  // Underscores stay here, since the pattern for Price_Base needs one to tell the amount from what
  // qualifies it.
  const spelt = header.replace(/[\s.]/g, '').toLowerCase();
  // company_number is found as "companynumber", the spelling that most patterns expect.
  const joined = spelt.replaceAll('_', '');
  // The first row that fits either spelling wins, so the order of the table matters: "Customer
  // Name" fits the rows of both 姓名 and 客户 and gets 姓名, which stands first, while "Customer" alone
  // gets 客户. The patterns have no global flag, so `test` carries no position from one header to
  // the next. A header that fits no row comes back unchanged, with its blanks and capitals.
  return ENGLISH_HEADERS.find(([pattern]) => pattern.test(joined) || pattern.test(spelt))?.[1] ?? header;
}
