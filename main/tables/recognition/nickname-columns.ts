// Under ID, 账号 or 捐赠人 stand numbers, log-ins or firms, but also 蓝天小橘子, Morvik and 雯: who has given something, by the
// name that he has chosen. It may be any word, so that only the whole column tells.
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isNoValue } from '#main/entities/fields/field-values.ts';
import { fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isDay } from './ordinary-words.ts';
import { columnOf, type RecognitionChunk } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { remarkTest } from './remarks.ts';
import { tableMatch } from './table-match.ts';

const HEADING =
  /^(?:(?:游戏|论坛|微信|微博|抖音|B站|QQ|平台|用户|玩家|会员|捐[赠款]者?|赞助者?|打赏)?(?:ID|账号|帐号|昵称|网名|用户名)|用户|玩家|粉丝|网友|微信名|(?:捐[赠款]|赞助|打赏|投喂|支持|贡献)[人者])$/i;
const LONGEST = 24;
/** So many different values show what a column holds. */
const SAMPLE = 500;
const FEWEST = 6;
const SHARE_OF_WORDS = 0.8;
/** Of a class or a kind come many. */
const SHARE_OF_DIFFERENT = 0.6;
/** MENU_OPEN and 3f2a are the keys of a program. */
const SHARE_IN_OTHER_SCRIPTS = 0.4;
const FEW = 0.3;
const WORD = /\p{L}/u;
const NUMBER = /^[A-Z]{0,4}[-_]?\d{3,}$/i;
const OTHER_SCRIPT = /[^\p{Script=Latin}\P{L}]/u;

/** Somebody may call himself 5月20, but so many say when those above them have paid. */
const FEWEST_DAYS = 3;

interface Column {
  cells: Set<string>;
  values: Set<string>;
  days: Set<string>;
  holdsNicknames?: boolean;
}

export class NicknameColumns {
  /** By their headings, since the run comes by twice. */
  readonly #columns = new Map<string, Column>();
  /** By the letter of the column: that below whose heading the run stands. */
  readonly #current = new Map<string, Column>();

  missedIn(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const { sheetId, spans } = chunk;
    const isRemark = remarkTest(chunk, findings);
    const inColumns: { span: RecognitionSpan; column: Column }[] = [];
    for (const span of spans) {
      const heads = !span.isUnderHeader && HEADING.test(span.value.trim());
      if (!heads && this.#current.size === 0) continue;
      const key = `${sheetId}:${columnOf(span.cellRef)}`;
      if (span.isHeading || heads) {
        this.#current.delete(key);
        if (!heads) continue;
        const heading = `${sheetId}:${span.cellRef}`;
        const column = this.#columns.get(heading) ?? { cells: new Set(), values: new Set(), days: new Set() };
        this.#columns.set(heading, column);
        this.#current.set(key, column);
        continue;
      }
      const column = this.#current.get(key);
      if (!column || span.target !== 'value' || !span.isUnderHeader || span.isDate) continue;
      inColumns.push({ span, column });
      if (isDay(span.value.trim())) column.days.add(span.value.trim());
      if (column.cells.size >= SAMPLE || column.cells.has(span.cellRef)) continue;
      column.holdsNicknames = undefined;
      column.cells.add(span.cellRef);
      column.values.add(span.value.trim());
    }
    return inColumns.flatMap(({ span, column }) => {
      const { value, start, end } = span;
      column.holdsNicknames ??= areNicknames(column);
      if (!column.holdsNicknames || value.length > LONGEST || isNoValue(value.trim())) return [];
      if (isRemark(span)) return [];
      if (column.days.size >= FEWEST_DAYS && column.days.has(value.trim())) return [];
      const position = { start, end };
      return [tableMatch('name_cn', value, position)];
    });
  }
}

function areNicknames({ cells, values }: Column): boolean {
  if (values.size < FEWEST || values.size < SHARE_OF_DIFFERENT * cells.size) return false;
  const share = (test: (value: string) => boolean) => [...values].filter(test).length / values.size;
  return (
    share((value) => value.length <= LONGEST && WORD.test(value) && !NUMBER.test(value)) >= SHARE_OF_WORDS &&
    share((value) => OTHER_SCRIPT.test(value)) >= SHARE_IN_OTHER_SCRIPTS &&
    share(hasOrgSuffix) <= FEW &&
    // 管理员, 普通用户: what somebody may do
    share((value) => fieldNamed(value) !== undefined) <= FEW &&
    share(isDictionaryWord) <= 2 * FEW
  );
}
