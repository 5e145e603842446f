import { reactive } from 'vue';
import { SUPPORT_MAIL } from '#shared/contact.ts';
import { pelno } from '../back-end.ts';
import { recoveryErrorText } from './auth-texts.ts';
import type { PasswordForm } from './password-form.ts';

/** The three steps of a reset. The back end keeps the request, so days may pass between them. */
export function createPasswordRecovery(form: PasswordForm, onReset: () => void) {
  const steps = reactive({
    isGenerating: true,
    isReady: false,
    isExported: false,
    wasExported: false,
    isVerified: false,
  });

  async function start(): Promise<void> {
    await form.run('恢复申请结果尚未确认，请重新打开后检查申请状态，勿立即重复生成。', async () => {
      const answer = await pelno().auth.createRecoveryRequest();
      if (!answer.success) {
        form.error = recoveryErrorText('生成恢复申请', answer.code);
        return;
      }
      Object.assign(steps, { isReady: true, isExported: answer.exported, wasExported: answer.exported });
      if (answer.exported) form.notice = '已恢复上次未完成的密码恢复申请，请导入客服发回的恢复文件';
    });
    steps.isGenerating = false;
  }

  const exportRequest = () =>
    form.run('恢复申请导出结果尚未确认，请先检查所选位置，确认未生成文件后再重试。', async () => {
      const answer = await pelno().auth.saveRecoveryRequest();
      if (answer.success) {
        steps.isExported = true;
        form.notice = `恢复申请文件已导出，请使用购买时填写的邮箱发送至${SUPPORT_MAIL}`;
      } else if (!('canceled' in answer)) form.error = recoveryErrorText('导出恢复申请', answer.code);
    });

  const importFile = () =>
    form.run('恢复文件导入结果尚未确认，请重新选择文件验证；密码尚未重置。', async () => {
      const answer = await pelno()
        .auth.importRecoveryFile()
        .catch((error) => {
          steps.isVerified = false;
          throw error;
        });
      if (answer.success) {
        steps.isVerified = true;
        form.notice = '恢复文件验证通过，请设置新密码';
        form.focus('next');
      } else if (!answer.canceled) form.error = recoveryErrorText('导入恢复文件', answer.code);
    });

  async function reset(): Promise<void> {
    if (!steps.isVerified || !form.isLongEnough) return;
    await form.run('密码重置结果尚未确认，请重新打开后检查状态，勿立即重复重置。', async () => {
      if (form.next !== form.confirmation) {
        form.error = '两次新密码不一致';
        return;
      }
      const answer = await pelno().auth.completeRecovery({ nextPassword: form.next });
      if (!answer.success) {
        form.error = recoveryErrorText('重置密码', answer.code);
        return;
      }
      form.emptyFields();
      form.notice = '密码已安全重置。请使用新密码重新解锁。';
      onReset();
    });
  }

  return { steps, start, exportRequest, importFile, reset };
}
