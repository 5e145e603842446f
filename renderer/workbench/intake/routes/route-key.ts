// Which document type is proposed. A file's name says more than its first page, so the name is asked first.
import type { DocumentType, MaterialRouteRecord } from '#shared/document-type.ts';
import type { MaterialRouteKey } from '#shared/user-rules/rule-set.ts';

/** 民事起诉状（房屋租赁合同）.docx, 不服处罚决定书起诉状.docx: whatever else they name, they are pleadings. */
const PLEADING_TITLE =
  /(?:起诉|自诉|上诉|反诉|答辩|申诉)状|起诉书|代理词|辩护词|(?:仲裁|再审|执行|保全|支付令).{0,6}申请书/;
/** 律师函-关于合同解除.docx */
const LETTER_TITLE = /律师函|公证书|通知书|证明|所函|检察院函|法院函|公函|决定书|任命通知/;
/** 股权转让协议.docx */
const CONTRACT_TITLE = /签署|签订|协议|合同|股份认购|股权转让|托管服务|借条|欠条|授权书/;
/** 借款合同纠纷起诉状.docx is about a contract and is none. */
const ABOUT_A_CONTRACT =
  /报告书|预案|章程|述职报告|审计委员会|收购报告|修订说明|诉讼事项|纠纷|判决书|裁定书|调解书|裁判文书/;
/** 某公司年度报告书.docx */
const DISCLOSURE_TITLE =
  /公告|重组预案|报告书|收购报告|权益变动|减持|发行股份|购买资产|募集配套资金|关联交易|控制权拟发生变更|信息披露|独立董事|审计委员会|章程|决议|述职报告|法律意见书|核查意见|财务顾问|专项核查|问询函|落实函|回复报告|尽职调查报告/;

const ROUTE_OF_TYPE: Record<DocumentType, MaterialRouteKey> = {
  judgment: 'judgment',
  contract: 'contract',
  complaint: 'pleading',
  reply: 'pleading',
  official_letter: 'official_letter',
  other: 'general',
};

function isDisclosureTitle(fileName: string): boolean {
  return DISCLOSURE_TITLE.test(fileName);
}

export function routeKeyFromDetection(
  route: Pick<MaterialRouteRecord, 'type' | 'hint'>,
  fileName: string,
): MaterialRouteKey {
  if (route.hint === 'screenshot') return 'screenshot';
  if (PLEADING_TITLE.test(fileName)) return 'pleading';
  if (LETTER_TITLE.test(fileName)) return 'official_letter';
  if (CONTRACT_TITLE.test(fileName) && !ABOUT_A_CONTRACT.test(fileName)) return 'contract';
  if (isDisclosureTitle(fileName)) return 'disclosure';
  return ROUTE_OF_TYPE[route.type];
}
