import { environment } from '#platform/environment.ts';

/** How a task reads its texts: with the name model over the whole of them, or by the older rules that do without it. */
export type DetectionMode = 'model' | 'rules';

export function chosenDetectionMode(): DetectionMode {
  return environment.NER_DIRECT === '0' ? 'rules' : 'model';
}
