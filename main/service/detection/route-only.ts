// Says what kind of document a source is, so that the user can confirm it before anything is searched.
import type { DetectRouteAnswer, DetectRouteRequest } from '#bridge/contract/detection.ts';
import { messageOf } from '#shared/errors.ts';
import type { ServiceState } from '../service-state.ts';
import { readSourceForTask } from '../sources/source-channels.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';
import { logChannelFailure } from './detect-request.ts';

export async function detectRouteOnly(
  state: ServiceState,
  request: Partial<DetectRouteRequest>,
): Promise<DetectRouteAnswer> {
  try {
    const engine = await state.engines.forTask();
    const { buffer, fileName } = await readSourceForTask(request, state);
    const { overrideDocType } = request;
    const { processingTime: _time, ...answer } = await engine.detectRouteOnly(buffer, fileName, {
      overrideDocType,
    });
    return answer;
  } catch (error) {
    logChannelFailure('detect-route-only 异常', error, request.fileName);
    return { success: false, error: messageOf(error) };
  }
}

export function registerRouteChannel(state: ServiceState): void {
  handleLongTask('desensitization:detect-route-only', (_page, request) =>
    detectRouteOnly(state, request ?? {}),
  );
}
