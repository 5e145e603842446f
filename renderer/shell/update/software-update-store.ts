import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import type {
  SoftwareUpdateAnswer,
  SoftwareUpdatePreferences,
  SoftwareUpdateState,
} from '#bridge/contract/software-update.ts';
import type {} from '#bridge/globals.d.ts';
import { PRODUCT_VERSION } from '../product.ts';

export type UpdateView = 'settings' | 'status' | 'details' | 'ready' | 'whats-new';

const DEFAULT_UPDATE_PREFERENCES: Readonly<SoftwareUpdatePreferences> = {
  setupCompleted: false,
  checkAutomatically: false,
  downloadAutomatically: false,
  installAutomatically: false,
};

const STATUS_UNKNOWN = {
  code: 'UPDATE_STATUS_UNKNOWN',
  message: '暂时无法读取软件更新状态，请稍后重试。',
};
const DOWNLOAD_RESULT_UNKNOWN = {
  code: 'UPDATE_DOWNLOAD_RESULT_UNKNOWN',
  message: '下载结果尚未确认，请重新打开软件更新查看状态后再决定是否重试。',
};

/** The page's copy of the updater's state, and the dialog that shows it. */
export const useSoftwareUpdateStore = defineStore('softwareUpdate', () => {
  const state = ref<SoftwareUpdateState>({
    supported: navigator.userAgent.toLowerCase().includes('windows'),
    configured: false,
    currentVersion: PRODUCT_VERSION,
    phase: 'unconfigured',
    preferences: { ...DEFAULT_UPDATE_PREFERENCES },
  });
  const initialized = ref(false);
  const dialogVisible = ref(false);
  const dialogView = ref<UpdateView>('status');
  let unsubscribe = () => {};

  const menuBadge = computed(() => {
    if (state.value.phase === 'ready') return '重启更新';
    return state.value.phase === 'available' ? '新版本' : '';
  });
  const hasMenuNotice = computed(() => menuBadge.value !== '');
  const isDownloading = computed(() => state.value.phase === 'downloading');
  // Where the application cannot update itself there is nothing to set up.
  const needsSetup = computed(() => state.value.supported && !state.value.preferences.setupCompleted);

  function updater() {
    if (!window.pelno) throw new Error('The page runs without a back end.');
    return window.pelno.softwareUpdate;
  }

  async function initialize(): Promise<void> {
    if (initialized.value) return;
    initialized.value = true;
    try {
      unsubscribe = updater().onState(takePushedState);
      state.value = await updater().getState();
    } catch (error) {
      console.warn(error);
      state.value = { ...state.value, phase: 'error', error: STATUS_UNKNOWN };
      return;
    }
    if (state.value.whatsNewRelease) open('whats-new');
    else if (needsSetup.value) open('settings');
  }

  function dispose(): void {
    unsubscribe();
    unsubscribe = () => {};
    initialized.value = false;
  }

  function takePushedState(next: SoftwareUpdateState): void {
    const wasChecking = state.value.phase === 'checking';
    state.value = next;
    if (!dialogVisible.value) return;
    if (next.phase === 'available' && wasChecking && dialogView.value === 'status')
      dialogView.value = 'details';
    if (next.phase === 'ready' && dialogView.value === 'details') close();
  }

  function open(view: UpdateView = viewFor(state.value)): void {
    dialogView.value = view;
    dialogVisible.value = true;
  }

  function close(): void {
    dialogVisible.value = false;
  }

  async function savePreferences(preferences: SoftwareUpdatePreferences): Promise<SoftwareUpdateAnswer> {
    const answer = await updater().setPreferences({ ...preferences });
    state.value = answer.state;
    if (answer.success) close();
    return answer;
  }

  async function check(): Promise<SoftwareUpdateAnswer> {
    const answer = await updater().check();
    // The answer may have been written before the pushes that came ahead of it.
    const isOutdated =
      answer.state.phase === 'checking' && ['available', 'downloading', 'ready'].includes(state.value.phase);
    if (!isOutdated) state.value = answer.state;
    if (answer.success) {
      if (state.value.phase === 'available') dialogView.value = 'details';
      if (state.value.phase === 'ready') dialogView.value = 'ready';
    }
    return answer;
  }

  /** Runs on while the user works; only a failure brings the dialog back. */
  async function download(): Promise<void> {
    close();
    try {
      const answer = await updater().download();
      state.value = answer.state;
      if (!answer.success) open('status');
    } catch (error) {
      console.warn(error);
      state.value = { ...state.value, phase: 'error', error: DOWNLOAD_RESULT_UNKNOWN };
      open('status');
    }
  }

  async function restartAndInstall(): Promise<SoftwareUpdateAnswer> {
    const answer = await updater().restartAndInstall();
    state.value = answer.state;
    return answer;
  }

  async function acknowledgeWhatsNew(): Promise<void> {
    state.value = (await updater().acknowledgeWhatsNew()).state;
    if (needsSetup.value) open('settings');
    else close();
  }

  return {
    state,
    initialized,
    dialogVisible,
    dialogView,
    menuBadge,
    hasMenuNotice,
    isDownloading,
    initialize,
    dispose,
    open,
    close,
    savePreferences,
    check,
    download,
    restartAndInstall,
    acknowledgeWhatsNew,
  };
});

function viewFor(state: SoftwareUpdateState): UpdateView {
  if (state.whatsNewRelease) return 'whats-new';
  if (state.phase === 'ready') return 'ready';
  return state.phase === 'available' ? 'details' : 'status';
}
