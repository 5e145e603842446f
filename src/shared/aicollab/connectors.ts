import type { AiAdapterId } from './adapters.ts';

/** How the service for outside assistants is doing. */
export interface AiCollabServiceState {
  state: 'checking' | 'starting' | 'ready' | 'error' | 'stopped';
  /** Only while it is "ready". */
  allowed: boolean;
  code?: string;
  message: string;
}

export interface McpAutomationSettings {
  schemaVersion: 1;
  sanitizedOutputDir: string;
  restoredOutputDir: string;
  /** The password for restoring is entered in the application only. */
  shareRestorePassword: false;
}

export interface McpConnectorEntry {
  id: AiAdapterId;
  selected: boolean;
  installed: boolean;
  state: 'error' | 'verified' | 'ready' | 'action_required';
  canAutoConfigure: false;
  canOpen: boolean;
  canCopySetup: boolean;
  detail?: string;
}

export interface McpConnectorSnapshot {
  allowed: boolean;
  accessCode?: string;
  accessMessage: string;
  runtimeState: AiCollabServiceState['state'];
  connectors: McpConnectorEntry[];
  automation: McpAutomationSettings;
}

/** Something about the stored jobs that the user should know. */
export interface AiJobIndexStatus {
  code: 'AI_JOB_INDEX_RECOVERY_REQUIRED' | 'AI_JOB_INDEX_BACKUP_RESTORED';
  message: string;
}
