// Asked before a text becomes a finding in several places at once.
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { typedTextDetails } from './type-label.ts';
import type { TypedText } from './view-contract.ts';

export function useBatchAddQuestion() {
  const confirmStore = useConfirmStore();
  return async (wanted: TypedText, count: number): Promise<boolean> => {
    const answer = await confirmStore.open({
      title: '批量添加确认',
      description: '确认将这些标记为漏报并加入清单？',
      confirmText: '确认添加',
      cancelText: '取消',
      variant: 'default',
      icon: 'plus',
      details: [...typedTextDetails(wanted), { label: '添加数量', value: `${count}处` }],
    });
    return answer === true;
  };
}
