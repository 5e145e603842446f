/**
 * Remembers in localStorage, under one key per notice, that it was dismissed.
 */
export const PROFILE_GUIDANCE_KEY = 'pelno.guidance.profile-manager.dismissed.v1';
export const SAVE_GUIDANCE_KEY = 'pelno.guidance.save-workspace.dismissed.v1';

export function isNoticeDismissed(key: string): boolean {
  try {
    return localStorage.getItem(key) === '1';
  } catch {
    // Storage that throws counts as not dismissed.
    return false;
  }
}

export function dismissNotice(key: string): void {
  try {
    localStorage.setItem(key, '1');
  } catch {
    // The notice merely comes again.
  }
}
