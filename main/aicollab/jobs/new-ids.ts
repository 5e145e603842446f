import { randomBytes } from 'node:crypto';
import type { AiCollabJob } from './job.ts';

const draw = (prefix: string) => prefix + randomBytes(16).toString('hex');

export const newJobId = () => draw('mvj_');
export const newArtifactId = () => draw('mva_');
export const newSlotId = () => draw('mvs_');

export function nextRoundId({ rounds }: Pick<AiCollabJob, 'rounds'>): string {
  return `mvr_${String(rounds.length + 1).padStart(4, '0')}`;
}
