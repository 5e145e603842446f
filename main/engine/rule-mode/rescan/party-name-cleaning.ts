import { endsWithAny, words } from '#main/entities/word-matching.ts';

const PARTIES = '原告|被告|上诉人|被上诉人|申请人|被申请人|案外人|第三人';

/** 原告之姐姐, 被告丈夫: the name stands behind the kinship. */
const KINSHIP = new RegExp(
  `^(?:${PARTIES})?之?(?:姐姐|弟弟|哥哥|妹妹|丈夫|妻子|母亲|父亲|儿子|女儿|弟媳|兄弟|姐妹)`,
);

const NARRATIVE_ENDINGS = words(`
  离婚纠纷一案 纠纷一案 一案 离婚 抚养 名下 所有 偿还 负担 支付 辩称 陈述 诉请 诉讼请求 房产 均在上海 经济状况 关系程度
  答辩 共同 所书写 在签字时 签字时 办理手续 办理事项 办理
`).sort((a, b) => b.length - a.length);

const APPEARANCE =
  /(?:共同(?:提出|主张|请求|申请|起诉|诉请)|均到庭参加诉讼|到庭参加诉讼|到庭参加|参加诉讼).*$/s;

const JOINT_ACTION =
  /(?:共同|一起|分别|各自|依法应当)(?:实施|承担|负担|赔偿|支付|履行|执行|协助|配合|提供|提交|说明|解释|证明|出示|负责|进行|作出|采取|作为|提出|请求|申请|起诉|诉请).*$/s;

const ROLES = '原告|被告|第三人|申请人|被申请人|上诉人|被上诉人|再审申请人|再审被申请人|抗诉人';
const REMARK = '(?:[（(][^)）]{0,20}[)）])?';
const ROLE_PREFIXES = [
  new RegExp(`^(?:因与|因被|与|及|和|同|、)(?:${ROLES})`),
  new RegExp(`^(?:${ROLES}|反诉原告|反诉被告)${REMARK}`),
  new RegExp(`^[一-龥]{2,4}(?:诉|与)(?:${ROLES})${REMARK}`),
];

/** 因与被告张明, 原告（反诉被告）张明 and 李华诉被告张明 all become 张明. */
export function withoutPartyRole(piece: string): string {
  const prefix = ROLE_PREFIXES.find((pattern) => pattern.test(piece));
  return prefix ? piece.replace(prefix, '') : piece;
}

/** Cuts what the narrative adds in front of and behind a name: kinship, requests, the matter of the case. */
export function cleanPartyNameFragment(fragment: string): string {
  let name = fragment.trim().replace(/^[^一-鿿]+/, '');
  while (name && !/[一-鿿]/.test(name.at(-1)!)) name = name.slice(0, -1);
  name = name.replace(KINSHIP, '');
  const ending = NARRATIVE_ENDINGS.find((word) => name.endsWith(word));
  if (ending) name = name.slice(0, -ending.length);
  return name
    .replace(APPEARANCE, '')
    .replace(/[诉自抚负答辩借还所称]$/, '')
    .trim();
}

/** The name in one piece of a list of parties, as far as cutting can find it. */
export function nameInListPiece(piece: string): string {
  let name = cleanPartyNameFragment(piece).replace(JOINT_ACTION, '');
  if (endsWithAny(name, ['共同', '一起', '分别', '各自'])) name = name.slice(0, -2);
  name = name.replace(/[因与及和或共却带其请向对为介绍认识联系沟通协调安排委托指定通知告答所借还称辩]$/, '');
  return withoutPartyRole(name);
}
