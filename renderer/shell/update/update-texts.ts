import type { SoftwareUpdatePreferences, SoftwareUpdateState } from '#bridge/contract/software-update.ts';

export type UpdateMode = 'manual' | 'notify' | 'automatic' | 'custom';
type AutomaticFlags = Omit<SoftwareUpdatePreferences, 'setupCompleted'>;

export const PRESETS: Record<Exclude<UpdateMode, 'custom'>, AutomaticFlags> = {
  manual: { checkAutomatically: false, downloadAutomatically: false, installAutomatically: false },
  notify: { checkAutomatically: true, downloadAutomatically: false, installAutomatically: false },
  automatic: { checkAutomatically: true, downloadAutomatically: true, installAutomatically: true },
};

export const MODE_TEXTS: Record<UpdateMode, { summary: string; hint: string }> = {
  manual: { summary: '全部手动', hint: '检查、下载和安装均由你决定' },
  notify: { summary: '仅自动提示版本更新', hint: '发现新版本后提醒你' },
  automatic: { summary: '自动更新并安装', hint: '退出软件后自动完成安装' },
  custom: { summary: '自定义更新方式', hint: '已分别设置检查、下载和安装方式' },
};

const DOWNLOAD_FAILED = '新版本下载未完成，请检查网络后重试。';
const ERROR_TEXTS: Record<string, string> = {
  UPDATE_NOT_AVAILABLE: '当前没有可下载的新版本，请先检查更新。',
  UPDATE_NOT_READY: '新版本尚未下载完成，请等待下载完成后再安装。',
  UPDATE_DOWNLOAD_FAILED: DOWNLOAD_FAILED,
  UPDATER_ERROR: DOWNLOAD_FAILED,
  UPDATE_DOWNLOAD_RESULT_UNKNOWN: '下载结果尚未确认，请重新打开软件更新查看状态后再决定是否重试。',
  UPDATE_STATUS_UNKNOWN: '暂时无法读取软件更新状态，请稍后重试。',
};

export function updateModeOf(preferences: AutomaticFlags): UpdateMode {
  const preset = Object.entries(PRESETS).find(([, flags]) =>
    Object.entries(flags).every(([flag, isOn]) => preferences[flag as keyof AutomaticFlags] === isOn),
  );
  return (preset?.[0] as UpdateMode | undefined) ?? 'custom';
}

export function versionText(version: string | undefined): string {
  if (!version) return 'v0.0.0';
  return version.startsWith('v') ? version : `v${version}`;
}

/** Empty when the updater reports no error. */
export function updaterErrorText({ error, configured }: SoftwareUpdateState): string {
  if (!error) return '';
  return (
    ERROR_TEXTS[error.code] ??
    (configured
      ? '软件更新操作未完成，请稍后重试；如仍失败请联系支持人员。'
      : '当前版本尚未配置应用内更新，请稍后重试或从官网下载。')
  );
}

export function statusText(state: SoftwareUpdateState): string {
  if (state.phase === 'checking') return '正在连接官方更新服务…';
  if (state.phase === 'available') return `发现新版本 ${versionText(state.availableRelease?.version)}`;
  if (state.phase === 'ready') return `${versionText(state.downloadedRelease?.version)} 已准备就绪`;
  if (state.lastCheckFoundUpdate === false && state.lastCheckedAt) return '已是最新版本';
  if (state.configured) return '尚未检查。联网仅用于获取官方更新。';
  return '开发版本尚未配置正式更新目录。';
}
