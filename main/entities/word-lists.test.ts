import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { BlacklistManager } from './word-lists.ts';

describe('the packaged lists', () => {
  const lists = BlacklistManager.reload();

  test('a text is refused only as a whole', () => {
    const listed = ['董事会', ' 董事会', '另查', '与', '金额', '^关联交易', '关联交易合同', '张明', '刘安排'];
    expect(listed.map((text) => lists.isNameBlacklisted(text))).toEqual([
      true,
      false,
      true,
      true,
      true,
      true,
      false,
      false,
      false,
    ]);
    expect([lists.isPartyListBlacklisted('董事会'), lists.isPartyListBlacklisted('另查')]).toEqual([
      true,
      false,
    ]);
  });

  test('the strict question also looks into the text, but not into the list of the model', () => {
    const texts = ['王某主张', '李投资人', '提交人', '张明', '法不认'];
    expect(texts.map((text) => lists.isNameBlacklistedStrict(text))).toEqual([
      true,
      true,
      true,
      false,
      false,
    ]);
    expect(['法不认', '法不認'].map((text) => lists.isNameBlacklisted(text))).toEqual([true, true]);
  });

  test('generic institutions are apart from what is never an organisation', () => {
    const answers = ['会计师事务所', '证券公司', '裁定书'].map((text) => [
      lists.isOrgBlacklisted(text),
      lists.isOrgBlacklistedNonLitigationOnly(text),
    ]);
    expect(answers).toEqual([
      [false, true],
      [true, true],
      [true, false],
    ]);
  });

  test('no list holds a plausible name', () => {
    const names = `
      方可 许诺 金山 高峰 安宁 和平 黄金 张水利 江山 于洋 方圆 万里 成功 何方 宁可 冷静 夏天 方向 林业 明亮 常青 白云 向阳
      高原 文静 石方 花木 丁方 任意 苏宁 平安 康复 华东 时光 田野 黎明 章子 雷鸣 马骏 严明 严正 程功 任重 项羽 连城 古月
    `;
    expect(
      names
        .trim()
        .split(/\s+/)
        .filter((name) => lists.isBlacklisted(name) || lists.isNameBlacklisted(name)),
    ).toEqual([]);
  });
});

describe('with lists of its own', () => {
  let resources = '';
  const write = (name: string, text: string) => writeFileSync(join(resources, 'config', name), text);

  beforeEach(() => {
    resources = mkdtempSync(join(tmpdir(), 'word-lists-'));
    mkdirSync(join(resources, 'config'));
    vi.stubEnv('MORVEK_RESOURCES_PATH', resources);
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    rmSync(resources, { recursive: true });
  });

  test('only texts count as words, and a damaged file counts as empty', () => {
    write('name_blacklist.yaml', 'fragments: [551, "  甲乙  ", "", {人: }]\nnote: 丙丁\n');
    write('ner_fp_blacklist.yaml', 'a: [戊己\n  b: ]');
    const lists = BlacklistManager.reload();
    expect([...lists.combinedNameBlacklist]).toEqual(['甲乙']);
    expect(lists.isOrgBlacklisted('裁定书')).toBe(false);
  });
});
