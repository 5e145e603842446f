export const MIN_PASSWORD_LENGTH = 4;
const SAFE_PASSWORD_LENGTH = 8;

export const NOT_RESETTABLE = '忘记密码后无法重置，请妥善保管密码。';

/** Nothing slows down whoever tries passwords on a copy of the disk: four digits last two hours. */
export function passwordWarning(password: string): string | undefined {
  const isEasy = password.length < SAFE_PASSWORD_LENGTH || /^\d+$/.test(password);
  return password && isEasy ? '较短或纯数字的密码，在磁盘被人复制后可能被逐个试出。' : undefined;
}

const ALREADY_SET = '加密密码已设置，请重新打开此窗口检查状态。';
/** Most often it is a locked keyring. Windows has none, and on Linux a file may stand in for it. */
const NO_SECRET_STORAGE =
  '本机安全存储不可用，操作未完成。如果系统密钥环（钥匙串）已锁定，请先解锁它，再重试；如仍失败，请联系支持人员。';
const WRONG_PASSWORD = '密码错误，请核对后重试。';
const AUTH_ERROR_TEXTS: Record<string, string> = {
  AUTH_INVALID_CREDENTIALS: WRONG_PASSWORD,
  // A wrong password and damaged keys look the same to whoever opens them.
  KEY_HIERARCHY_AUTH_FAILED: '密码未通过验证，或本机密钥数据已损坏；请核对密码，如持续失败请联系支持人员。',
  AUTH_ALREADY_CONFIGURED: ALREADY_SET,
  KEY_HIERARCHY_ALREADY_CONFIGURED: ALREADY_SET,
  AUTH_LEGACY_MIGRATION_REQUIRED: '请先验证旧回填密码并完成加密升级。',
  AUTH_LEGACY_PASSWORD_MISSING: '未发现需要升级的旧密码，请重新打开此窗口检查状态。',
  AUTH_LEGACY_STORAGE_UNAVAILABLE: NO_SECRET_STORAGE,
  KEY_HIERARCHY_DEVICE_PROTECTION_UNAVAILABLE: NO_SECRET_STORAGE,
};

const REQUEST_GONE = '密码恢复申请已失效，请重新发起。';
const FILE_INVALID = '恢复文件无效或不属于本次申请，请核对文件；不要重复重置密码。';
const WEAK_PASSWORD = '密码至少需要 4 位，且不能只包含空格。';
const RECOVERY_ERROR_TEXTS: Record<string, string> = {
  PASSWORD_WEAK: WEAK_PASSWORD,
  RECOVERY_BACKEND_NOT_CONFIGURED: '当前版本尚未配置官方密码恢复服务，请联系支持人员。',
  RECOVERY_BACKEND_UNAVAILABLE: '暂时无法连接官方密码恢复服务，请稍后重试；申请状态未被重置。',
  RECOVERY_SESSION_REQUIRED: REQUEST_GONE,
  RECOVERY_REQUEST_EXPIRED: REQUEST_GONE,
  RECOVERY_TOKEN_EXPIRED: '恢复文件已过期，请重新发起申请并获取新文件。',
  RECOVERY_TOKEN_INVALID: FILE_INVALID,
  RECOVERY_TOKEN_SIGNATURE_INVALID: FILE_INVALID,
  RECOVERY_TOKEN_BINDING_MISMATCH: FILE_INVALID,
};

const ACTION_NAMES = { verify: '验证', set: '设置', upgrade: '升级' };

export function authErrorText(action: keyof typeof ACTION_NAMES, code = ''): string {
  // No password is so short.
  if (code === 'PASSWORD_WEAK') return action === 'verify' ? WRONG_PASSWORD : WEAK_PASSWORD;
  return (
    AUTH_ERROR_TEXTS[code] ??
    `${ACTION_NAMES[action]}结果尚未确认，请重新打开此窗口检查状态后再决定是否重试。`
  );
}

export function recoveryErrorText(action: string, code = ''): string {
  return RECOVERY_ERROR_TEXTS[code] ?? `${action}未完成，请核对当前状态后重试；如仍失败请联系支持人员。`;
}
