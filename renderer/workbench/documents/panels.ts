import { createEventHook } from '@vueuse/core';
import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import { isNoticeDismissed, PROFILE_GUIDANCE_KEY } from '#renderer/shell/notices/dismissed-notices.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';

/** What the rule-set panel's form for a new entry is filled with. */
export interface QuickRule {
  text: string;
  type: string;
  ruleType: 'whitelist' | 'blacklist';
}

const NO_QUICK_RULE: QuickRule = { text: '', type: 'org_name', ruleType: 'whitelist' };

/** The panels that lie over every screen of the workbench. */
export const usePanels = defineStore('workbench-panels', () => {
  const shown = ref<'restore' | 'dictionary' | 'profile-guide' | 'profiles' | 'password-recovery' | null>(
    null,
  );
  const quickRule = shallowRef(NO_QUICK_RULE);
  const profileChosen = createEventHook<string>();

  function stageQuickRule({ text, type, ruleType }: QuickRule): void {
    if (!text.trim()) {
      useToastStore().error('没有可暂存的内容', { description: '请先选中文本或选中实体后再试。' });
      return;
    }
    quickRule.value = { text: text.trim(), type: normalizeEntityType(type) || NO_QUICK_RULE.type, ruleType };
  }

  const show = (panel: typeof shown.value) => () => {
    shown.value = panel;
  };

  return {
    shown,
    quickRule,
    stageQuickRule,
    resetQuickRule: () => {
      quickRule.value = NO_QUICK_RULE;
    },
    openRestorePanel: show('restore'),
    openDictionaryPanel: show('dictionary'),
    openProfileManager: () => {
      shown.value = isNoticeDismissed(PROFILE_GUIDANCE_KEY) ? 'profiles' : 'profile-guide';
    },
    close: show(null),
    chooseProfile: profileChosen.trigger,
    onProfileChosen: profileChosen.on,
  };
});
