import { onScopeDispose, ref, watch } from 'vue';
import { warnBeforeClose } from '#renderer/shell/close-guard.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { NEW_PROFILE_NAME, useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { codeOf } from '#shared/errors.ts';
import { prepareForSaving } from './profile-edits.ts';

const ERROR_TEXTS: Record<string, string> = {
  PROFILE_NAME_REQUIRED: '请输入方案名称后再保存。',
  PROFILE_NAME_CONFLICT: '已存在同名脱敏方案，请换一个名称后再保存。',
  PROFILE_READONLY: '系统预置方案不可修改或删除；如需调整，请新建用户方案。',
  PROFILE_UNREADABLE: '该脱敏方案暂时无法读取，文件仍保留，请稍后重新打开方案列表。',
  PROFILE_NOT_FOUND: '该脱敏方案已不存在，请刷新列表后重新选择。',
  PROFILE_INVALID: '方案内容未通过校验，请检查识别范围和导出设置。',
};

/** What the manager's buttons do to the store. When its scope ends, `current` is the stored profile in use again. */
export function useProfileEditor(onSaved: (id: string) => void) {
  const store = useProfilesStore();
  const confirm = useConfirmStore();
  const errorText = ref('');
  const isDeleteAsked = ref(false);
  const exemptionNotice = ref('');
  let running: Promise<unknown> | null = null;
  let opening: Promise<void> | null = null;

  /** The profiles are on screen before they have been read anew: what is pressed until then waits. A second press doesn't. */
  async function run(label: string, work: () => Promise<unknown>): Promise<void> {
    await opening;
    if (running) return;
    errorText.value = '';
    exemptionNotice.value = '';
    running = work().catch((error) => {
      errorText.value =
        ERROR_TEXTS[codeOf(error) ?? ''] ??
        `${label}结果尚未确认。请先核对当前方案和保存状态，确认未完成后再重试。`;
    });
    await running;
    running = null;
    isDeleteAsked.value = false;
  }

  async function mayLeave(): Promise<boolean> {
    if (!store.dirty) return true;
    const answer = await confirm.open({
      title: '有未保存修改',
      description: '当前脱敏方案有未保存修改。离开后这些修改不会保留，确定继续吗？',
      cancelText: '继续编辑',
      variant: 'danger',
      prefersCancel: true,
    });
    return answer === true;
  }

  warnBeforeClose(() => (store.dirty ? '脱敏方案有未保存的修改，现在退出不会保留。' : ''));

  async function open(): Promise<void> {
    opening = run('加载脱敏方案', () => store.refresh().then(() => store.select(store.idInUse, false)));
    await opening;
  }

  async function switchTo(id: string): Promise<void> {
    if (id !== store.current?.id && (await mayLeave()))
      await run('切换脱敏方案', () => store.select(id, false));
  }

  async function create(): Promise<void> {
    if (await mayLeave()) await run('新建脱敏方案', () => store.create(NEW_PROFILE_NAME, undefined, false));
  }

  async function save(): Promise<void> {
    if (!store.current) return;
    prepareForSaving(store.current);
    await run('保存脱敏方案', async () => {
      const stored = await store.save();
      if (stored) onSaved(stored.id);
    });
  }

  const remove = (id: string) => run('删除脱敏方案', () => store.remove(id));

  async function removeUnreadable(id: string, name: string): Promise<void> {
    const answer = await confirm.open({
      title: `删除方案“${name}”？`,
      description: '它的文件可能只是暂时被其他程序占用。删除后无法恢复。',
      confirmText: '删除方案',
      variant: 'danger',
    });
    if (answer === true) await remove(id);
  }

  const copyForExemptions = (id: string) =>
    run('复制脱敏方案', async () => {
      await store.duplicate(id, false);
      exemptionNotice.value = '已复制为自定义方案，可在其中设置长期豁免';
    });

  // An older choice that the dialog does not offer.
  watch(
    () => store.current?.docx,
    (docx) => {
      if (docx?.commentHandlingMode === 'anonymize') docx.commentHandlingMode = 'remove';
    },
  );

  // An exemption that is made permanent from a review goes into `current`: neither into a profile that was only browsed
  // nor together with edits that were given up.
  onScopeDispose(() => {
    store.discardDraft();
    void Promise.resolve(running)
      .then(async () => {
        if (store.current?.id !== store.idInUse) await store.select(store.idInUse, false);
      })
      .catch((error) => console.warn(error));
  });

  return {
    errorText,
    isDeleteAsked,
    exemptionNotice,
    mayLeave,
    open,
    switchTo,
    create,
    save,
    remove,
    removeUnreadable,
    copyForExemptions,
  };
}
