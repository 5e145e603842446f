import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { useRulesetsStore } from '#renderer/shell/rule-sets/rulesets-store.ts';
import { usePanels } from '../documents/panels.ts';

/** Without its rule set a blacklisted name would pass unseen, so only the user can say that work goes on without it. */
export async function loadSettings(): Promise<boolean> {
  const ruleSets = useRulesetsStore();
  const profiles = useProfilesStore();
  await Promise.allSettled([ruleSets.refresh(), profiles.refresh().then(profiles.ensureSelected)]);
  const { unreadableName: name } = ruleSets;
  if (name === null) return true;
  const answer = await useConfirmStore().open({
    title: name ? `黑白名单“${name}”无法读取` : '无法确认正在使用的黑白名单',
    description:
      '文件可能已损坏，名单中的内容不会按名单脱敏。请打开黑白名单改选或重新导入；也可以停用名单后继续。',
    confirmText: '停用名单并继续',
    extraText: '打开黑白名单',
    cancelText: '取消',
    variant: 'warning',
    icon: 'warning',
  });
  if (answer === 'extra') usePanels().openDictionaryPanel();
  if (answer === true) await ruleSets.giveUpUnreadable();
  return answer === true;
}
