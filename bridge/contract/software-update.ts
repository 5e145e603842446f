export type SoftwareUpdatePhase =
  'unconfigured' | 'unavailable' | 'idle' | 'checking' | 'available' | 'downloading' | 'ready' | 'error';

export interface SoftwareUpdatePreferences {
  setupCompleted: boolean;
  checkAutomatically: boolean;
  downloadAutomatically: boolean;
  installAutomatically: boolean;
}

export interface SoftwareUpdateRelease {
  version: string;
  releaseDate?: string;
  releaseName?: string;
  releaseNotes: string[];
}

export interface SoftwareUpdateError {
  code: string;
  /** Chinese text for the user. */
  message: string;
}

export interface SoftwareUpdateState {
  supported: boolean;
  configured: boolean;
  currentVersion: string;
  phase: SoftwareUpdatePhase;
  preferences: SoftwareUpdatePreferences;
  availableRelease?: SoftwareUpdateRelease;
  downloadedRelease?: SoftwareUpdateRelease;
  whatsNewRelease?: SoftwareUpdateRelease;
  progressPercent?: number;
  lastCheckedAt?: string;
  lastCheckFoundUpdate?: boolean;
  error?: SoftwareUpdateError;
}

export interface SoftwareUpdateAnswer {
  success: boolean;
  state: SoftwareUpdateState;
  error?: SoftwareUpdateError;
}

export interface SoftwareUpdateRequests {
  'software-update:get-state'(): SoftwareUpdateState;
  'software-update:set-preferences'(preferences: Partial<SoftwareUpdatePreferences>): SoftwareUpdateAnswer;
  'software-update:check'(): SoftwareUpdateAnswer;
  'software-update:download'(): SoftwareUpdateAnswer;
  'software-update:restart-and-install'(): SoftwareUpdateAnswer;
  'software-update:acknowledge-whats-new'(): SoftwareUpdateAnswer;
}

export interface SoftwareUpdateEvents {
  'software-update:state': SoftwareUpdateState;
}
