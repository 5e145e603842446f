import { type Environment, environment } from '#platform/environment.ts';
import { buildOcrThreadEnv } from '../engines/resource-tiers.ts';

/** The environment of every OCR child: UTF-8, no look at the network, and the threads of the performance tier. */
export function buildOcrChildEnv(env: Environment = environment): NodeJS.ProcessEnv {
  return {
    ...env,
    PYTHONIOENCODING: 'utf-8',
    DISABLE_MODEL_SOURCE_CHECK: 'True',
    PADDLE_PDX_DISABLE_MODEL_SOURCE_CHECK: 'True',
    MORVEK_OCR_OFFLINE_STRICT: '1',
    HF_HUB_OFFLINE: '1',
    HF_HUB_DISABLE_TELEMETRY: '1',
    TRANSFORMERS_OFFLINE: '1',
    ...buildOcrThreadEnv(env),
  };
}
