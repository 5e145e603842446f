// What the settings page learns of the optional components of the text recognition while it installs and removes them.
import type { OcrInstalledComponent, OcrPackageState } from './ocr-engines.ts';

export interface OcrComponentView {
  id: string;
  displayName: string;
  version: string;
  platform: string;
  arch: string;
  url: string;
  sizeBytes: number;
  requires?: string;
  /** Nothing is published for this machine: only a package on the disk can be imported. */
  entryPending: boolean;
  installMode?: 'zip' | 'bootstrap';
  state: OcrPackageState;
  installed: OcrInstalledComponent | null;
}

export type OcrBootstrapPhase = `bootstrap-${'venv' | 'pip' | 'weights' | 'layout' | 'verify' | 'manifest'}`;

export interface OcrComponentProgress {
  /** Only of a component that is put together on this machine. */
  phase?: OcrBootstrapPhase;
  receivedBytes: number;
  totalBytes: number;
  resumedFromBytes: number;
}

export interface OcrComponentFailure {
  ok: false;
  errorCode: string;
  message: string;
  offlineGuide?: { canImportOffline: true; downloadUrl: string };
  suggestedAction?: 'change-component-root' | 'import-offline' | 'retry' | 'free-disk-space';
  failedStep?: 'runtime' | 'venv' | 'pip' | 'weights' | 'layout' | 'manifest';
}

export type OcrInstallAnswer =
  { ok: true; id: string; version: string; installedAt: string } | OcrComponentFailure;

export type OcrUninstallAnswer =
  { ok: true; id: string; removedVersions: string[]; registryCorrected: boolean } | OcrComponentFailure;
