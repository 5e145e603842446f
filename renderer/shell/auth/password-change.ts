import { ref, watch } from 'vue';
import { pelno } from '../back-end.ts';
import type { PasswordForm } from './password-form.ts';

const CHECK_ERROR_TEXTS: Record<string, string> = {
  KEY_HIERARCHY_AUTH_FAILED: '密码不正确或本机密钥数据损坏。请核对密码；仍无法验证时可申请密码恢复。',
  AUTH_NOT_CONFIGURED: '尚未设置加密密码，请先设置后再试。',
};

export function usePasswordChange(form: PasswordForm) {
  const isVerified = ref(false);

  function withdraw(): void {
    isVerified.value = false;
    Object.assign(form, { next: '', confirmation: '', error: '', notice: '' });
  }
  watch(
    () => form.current,
    () => isVerified.value && withdraw(),
    { flush: 'sync' },
  );

  async function check(): Promise<void> {
    if (!form.current) return;
    await form.run('暂时无法完成密码验证，请稍后重试；这不代表密码错误。', async () => {
      withdraw();
      const password = form.current;
      const answer = await pelno().auth.checkPassword(password);
      if (password !== form.current) return;
      if (!answer.success) {
        form.error = CHECK_ERROR_TEXTS[answer.code ?? ''] ?? '当前密码未能通过验证，请核对密码或稍后重试。';
        return;
      }
      isVerified.value = true;
      form.notice = '当前密码验证通过';
      form.focus('next');
    });
  }

  async function change(): Promise<void> {
    if (!isVerified.value || !form.isLongEnough) return;
    await form.run('密码修改结果尚未确认，请重新打开软件检查状态，勿立即重复修改。', async () => {
      if (form.next !== form.confirmation) return form.askAgain('confirmation', '两次输入的新密码不一致');
      const answer = await pelno().auth.changePassword({
        currentPassword: form.current,
        nextPassword: form.next,
      });
      if (answer.success) {
        form.emptyFields();
        form.notice = '密码修改成功，请妥善保存新密码。';
      } else if (answer.code === 'KEY_HIERARCHY_AUTH_FAILED') {
        form.error = '旧密码不正确或本机密钥数据损坏，密码未修改；请核对后重试。';
      } else form.error = '密码修改未完成，请核对当前状态后重试。';
    });
  }

  return { isVerified, check, change };
}
