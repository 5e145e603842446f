// Takes the password off an office file.
import officeCrypto from 'officecrypto-tool';
import { serveRequests } from '#main/base/worker-protocol.ts';
import type { OfficeUnlockCalls } from '#main/service/sources/document-unlock.ts';

serveRequests<OfficeUnlockCalls>({
  decrypt: ({ locked, password }) => officeCrypto.decrypt(Buffer.from(locked), { password }),
});
