// What the desktop layer and its half on the page say to each other; the application uses none of it.

export interface PageSettings {
  blockedKeys: { key: string; alt: boolean; control: boolean; shift: boolean; meta: boolean }[];
  /** Shown over editable fields, and no menu elsewhere; null leaves the browser its own. */
  editMenu: { label?: string; separator?: boolean }[] | null;
  developerTools: boolean;
}

export interface MessageQuestion {
  id: number;
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** Index of the button that Enter presses. */
  defaultId: number;
  cancelId: number;
}

export interface PathQuestion {
  id: number;
  title: string;
  notice?: string;
  defaultPath: string;
  multiple: boolean;
  /** What the files should end in, for the user to read. */
  endings: string;
}

export interface DesktopRequests {
  'desktop:path-of-file'(fileNumber: number): string | null;
}

export interface DesktopEvents {
  'desktop:settings': PageSettings;
  'desktop:ask': MessageQuestion | PathQuestion;
}

export interface DesktopMessages {
  'desktop:answer': [questionId: number, value: unknown];
  'desktop:placement': [];
  'desktop:menu': [index: number];
  'desktop:focus': [hasFocus: boolean];
  'desktop:open': [address: string];
}
