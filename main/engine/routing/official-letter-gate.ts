import { includesAny, words } from '#main/entities/word-matching.ts';

const HEAD_LENGTH = 300;

const DECISION_TITLE = /判决书|裁定书/;
const CONTRACT_FILE = /合同|协议|契约|合约/;
const CONTRACT_HEAD = /[甲乙]方.*有限公司/;

const LETTER_FILES = words(`
  所函 律师函 公函 检察院函 法院函 通知书 决定书 清单 工作证明 任命通知 调取证据通知书 证据移送清单
  通知 通告 公告 通报 函 批复 请示 公示 办法 意见 规定 细则 制度
`);
const LETTER_FORMS = words(`
  调取证据通知书 证据移送清单 立案决定书 工作证明 任命通知 通知书 决定书 通知 通告 公告 通报 函 批复
  请示 公示 办法 意见 规定 细则 制度
`);
const ISSUERS = words(`
  人民检察院 人民法院 检察院 法院 公安局 分局 教育局 商务局 管理局 委员会 银行 支行 总行
`);
const TELLING_WORDS = words(`
  人民检察院 人民法院 公安局 调取证据通知书 证据移送清单 立案决定书 工作证明 任命通知 通知书 决定书
  教育局 商务局 管理局 委员会 银行
`);

/** Whether a text routed as an official letter reads like one; decisions and contracts never do. */
export function shouldApplyOfficialLetterPatterns(text: string, fileName = ''): boolean {
  const head = text.slice(0, HEAD_LENGTH);
  if (DECISION_TITLE.test(fileName) || DECISION_TITLE.test(head)) return false;
  if (CONTRACT_FILE.test(fileName) || CONTRACT_HEAD.test(head)) return false;
  if (includesAny(fileName, LETTER_FILES)) return true;
  return (includesAny(text, LETTER_FORMS) && includesAny(text, ISSUERS)) || includesAny(text, TELLING_WORDS);
}
