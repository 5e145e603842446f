import type { Envelope } from '#bridge/contract/envelope.ts';
import { handle } from '#main/base/channels.ts';
import { answerInEnvelope } from '#main/service/failures/envelope.ts';
import type { ProfileStore } from './profile-store.ts';

function answer<Data>(run: () => Promise<Data>): Promise<Envelope<Data>> {
  return answerInEnvelope('PROFILE_OPERATION_FAILED', run);
}

export function registerProfileChannels(store: ProfileStore): void {
  handle('profile:list', () => answer(() => store.list()));
  handle('profile:get', (_page, request) => answer(() => store.get(request.id)));
  handle('profile:create', (_page, request) => answer(() => store.create(request)));
  handle('profile:update', (_page, request) => answer(() => store.update(request.profile)));
  handle('profile:duplicate', (_page, request) => answer(() => store.duplicate(request.id, request.name)));
  handle('profile:delete', (_page, request) =>
    answer(async () => {
      await store.delete(request.id);
      return null;
    }),
  );
  handle('preference:set-default-profile', (_page, request) => answer(() => store.setDefault(request.id)));
  handle('preference:record-successful-export', (_page, request) =>
    answer(() => store.recordSuccessfulExport(request.kind, request.state)),
  );
}
