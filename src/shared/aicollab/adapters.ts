/** The outside assistants that may ask for documents, in the order in which they are shown. */
export const AI_ADAPTERS = {
  qwenwork: '千问办公',
  workbuddy: 'WorkBuddy',
  zuv: 'DeepSeek Harness',
} as const;

export type AiAdapterId = keyof typeof AI_ADAPTERS;

export const AI_ADAPTER_IDS = Object.keys(AI_ADAPTERS) as AiAdapterId[];

/** Who asks: one conversation of one assistant. A job answers only to the exact three that own it. */
export interface AiCollabCaller {
  adapterId: AiAdapterId;
  displayName: string;
  /** 32 lower-case hexadecimal digits, drawn by the adapter for one conversation. */
  sessionId: string;
}
