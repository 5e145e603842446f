import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { getAppRoot, getConfigPath } from '#main/base/paths.ts';
import { parseWordFile } from '../word-file.ts';
import { words } from '../word-matching.ts';

/** "conservative" never loads a file and holds only surnames that seldom begin an ordinary word. */
export type SurnameMode = 'full' | 'conservative';

interface SurnameTable {
  readonly compounds: readonly string[];
  readonly singles: ReadonlySet<string>;
}

export const COMPOUND_SURNAMES = words(`
  欧阳 司马 诸葛 上官 夏侯 东方 独孤 太史 皇甫 尉迟 公孙 慕容 长孙 轩辕 钟离 宇文 司徒 司空 南宫 百里 东郭 西门 南门
  公羊 公冶 淳于 单于
`);

const COMMON_SINGLE_SURNAMES: ReadonlySet<string> = new Set(
  '赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许何吕施张孔曹严华金魏陶姜戚谢邹喻柏水窦章云苏潘葛范彭郎鲁韦昌马苗凤花方俞任袁柳酆鲍史唐费廉岑薛雷贺倪汤滕殷罗毕郝邬安常乐于时傅皮卞齐康伍余元卜顾孟平黄和穆萧尹',
);

/**
 * The common ones follow the traditional order and stop long before its end; the row behind them adds the
 * frequent surnames that come later in it and that hardly ever begin another word.
 */
const CONSERVATIVE_SINGLE_SURNAMES: ReadonlySet<string> = new Set([
  ...COMMON_SINGLE_SURNAMES,
  ...'宋屈段狄邱龚丁',
  ...'刘徐胡郭梁邓谭廖蔡赖陆姚崔汪贾卢杜莫翟骆肖闫邢裴聂覃阎侯',
]);

const CONSERVATIVE: SurnameTable = { compounds: COMPOUND_SURNAMES, singles: CONSERVATIVE_SINGLE_SURNAMES };

const SEED_FILE = join('data', 'seed', 'cn_surnames_basic.txt');
const SEED_FOLDERS = [join('support', 'redaction-runtime'), ''];

const NOT_A_PERSON =
  /代理|董事|经理|法定|代表|诉讼|借贷|保证|合作|支付|抗辩|邀请|加入|原审|上诉|被上|法院|公司|集团|合伙|书记|审判|项目|问题|证据|原告|被告/;
const PLACE_OR_MATTER = /[市区县省路街镇村湾港浦]|[庭院所司部款金额贷讼案房]$/;

let full: SurnameTable | undefined;

function surnameTable(surnames: readonly string[]): SurnameTable | undefined {
  const singles = surnames.filter((surname) => surname.length === 1);
  const compounds = surnames.filter((surname) => surname.length > 1).sort((a, b) => b.length - a.length);
  if (singles.length === 0 && compounds.length === 0) return undefined;
  return { singles: new Set(singles), compounds: compounds.length > 0 ? compounds : COMPOUND_SURNAMES };
}

function textItems(list: unknown): string[] {
  return Array.isArray(list) ? list.filter((item): item is string => typeof item === 'string') : [];
}

function readSurnameList(): SurnameTable | undefined {
  try {
    const text = readFileSync(getConfigPath('surname_cn.yaml'), 'utf8');
    const content = parseWordFile(text) as Record<string, unknown>;
    const singles = textItems(content.single).filter((surname) => surname.length === 1);
    const compounds = textItems(content.compound).filter((surname) => surname.length > 1);
    return surnameTable([...singles, ...compounds]);
  } catch {
    return undefined;
  }
}

function readSeedFile(): SurnameTable | undefined {
  try {
    for (const folder of SEED_FOLDERS) {
      const file = join(getAppRoot(), folder, SEED_FILE);
      const surnames = existsSync(file) ? words(readFileSync(file, 'utf8')) : [];
      const table = surnameTable(surnames);
      if (table) return table.singles.size > 0 ? table : { ...table, singles: COMMON_SINGLE_SURNAMES };
    }
  } catch {
    // The built-in surnames serve.
  }
  return undefined;
}

/** Fills the full mode once per process from the packaged files; without them the built-in surnames stay. */
function loadSurnameTables(): void {
  if (full) return;
  full = readSurnameList() ??
    readSeedFile() ?? { compounds: COMPOUND_SURNAMES, singles: COMMON_SINGLE_SURNAMES };
}

/** The surname at the start of a text. */
export function matchSurname(text: string, mode: SurnameMode = 'conservative'): string | undefined {
  loadSurnameTables();
  const { compounds, singles } = mode === 'full' ? full! : CONSERVATIVE;
  const compound = compounds.find((surname) => text.startsWith(surname));
  if (compound) return compound;
  return singles.has(text.charAt(0)) ? text.charAt(0) : undefined;
}

/** 是 and 有 answer whether somebody has signed. */
const ANSWER = /^[是有同通全成]$/;

/** Some lists of people have no more than 甘. */
export const isLoneSurname = (text: string): boolean =>
  matchSurname(text, 'full') === text && !ANSWER.test(text);

/** Whether a text of two to four ideographs looks like a person's full name. */
export function isPlausibleShortName(text: string): boolean {
  if (!/^[一-龥]{2,4}$/.test(text)) return false;
  const surname = matchSurname(text, 'full');
  if (!surname) return false;
  const givenLength = text.length - surname.length;
  return givenLength >= 1 && givenLength <= 2 && !NOT_A_PERSON.test(text) && !PLACE_OR_MATTER.test(text);
}
