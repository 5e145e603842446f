import { Bot, BriefcaseBusiness, type LucideIcon, SquareTerminal } from '@lucide/vue';
import { AI_ADAPTERS, type AiAdapterId } from '#shared/aicollab/adapters.ts';

export const CLIENT_LABELS: Record<AiAdapterId, { label: string; icon: LucideIcon }> = {
  qwenwork: { label: AI_ADAPTERS.qwenwork, icon: BriefcaseBusiness },
  workbuddy: { label: AI_ADAPTERS.workbuddy, icon: Bot },
  // Its users know it by both names.
  zuv: { label: `${AI_ADAPTERS.zuv}（ZUV）`, icon: SquareTerminal },
};
