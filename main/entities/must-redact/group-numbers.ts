import type { MustRedactRule } from './findings.ts';

/** 晨光 123456789(东校): clubs and their groups, one on each line */
const LISTED =
  /^[ \t\u3000]*(?:[\u4e00-\u9fa5]{2}[：:])?[\u4e00-\u9fa5A-Za-z]{2,12} ?(?<value>[1-9]\d{6,9})(?=[ \t]*[(（])/dgm;
const FEWEST = 3;
const SPEAKS_OF_GROUPS = /QQ|微信群|[加进入建]群|群[号主聊]/i;

/** Nothing but the list itself says what these numbers are. Those of students or of goods are all as long as each other. */
export const findGroupNumbers: MustRedactRule = (text, findings) => {
  if (!SPEAKS_OF_GROUPS.test(text)) return;
  const listed = [...text.matchAll(LISTED)];
  const lengths = new Set(listed.map(({ groups }) => groups!.value!.length));
  if (listed.length < FEWEST || lengths.size < 2) return;
  for (const { groups, indices } of listed) {
    const [start, end] = indices!.groups!.value!;
    if (findings.overlapping({ start, end }).length > 0) continue;
    const finding = { rule: 'wechat_id_listed', ruleId: 'wechat_id', type: 'wechat_id' };
    findings.add({ ...finding, original: groups!.value!, start, confidence: 0.88 });
  }
};
