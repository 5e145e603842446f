const DECISION_TITLE = /(?:民事|刑事|行政|执行)[\s\S]{0,24}?(?:判决书|裁定书|调解书|决定书)/;

/** A court decision, by its type or by the title at its head. */
export function isJudgmentLike(text: string, documentType: string): boolean {
  return documentType === 'judgment' || DECISION_TITLE.test(text.slice(0, 2200));
}
