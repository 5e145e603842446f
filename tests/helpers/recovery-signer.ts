// Support's side of password recovery. It shares no code with the side that verifies.
import { createHash, generateKeyPairSync, randomUUID, sign } from 'node:crypto';
import type { PasswordRecoveryRequest } from '#bridge/contract/password-recovery.ts';

/**
 * Each call makes a new key pair, so a token verifies only against the `bundle` that came from the
 * same call.
 */
export function createSigner(keyId = 'recovery-20260131-0a1b2c3d') {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const publicKeyPem = publicKey.export({ type: 'spki', format: 'pem' }).toString();
  return {
    bundle: { schemaVersion: 1, algorithm: 'Ed25519', keyId, publicKeyPem },
    // `changes` is spread last and signed with the rest, so a test can get a validly signed token
    // with any field wrong. With `now` at 0 the token is issued at the epoch and expires 48 hours
    // later.
    sign(request: PasswordRecoveryRequest, changes: object = {}, now = Date.now()) {
      const payload = {
        tokenVersion: 1,
        purpose: 'password-reset',
        maxUses: 1,
        tokenId: randomUUID(),
        requestId: request.requestId,
        installationId: request.installationId,
        deviceIdHash: request.deviceIdHash,
        recoverySlotId: request.recoverySlotId,
        challengeHash: createHash('sha256').update(request.challenge, 'base64url').digest('hex'),
        issuedAt: new Date(now).toISOString(),
        expiresAt: new Date(now + 172_800_000).toISOString(),
        ...changes,
      };
      // The signature covers the JSON with its top-level keys in ascending order, `challengeHash`
      // first. The returned payload keeps its own order, so whoever verifies has to sort it
      // likewise.
      const sorted = Object.fromEntries(Object.entries(payload).sort(([a], [b]) => (a < b ? -1 : 1)));
      // Ed25519 does its own hashing, so the digest name has to be null.
      const signature = sign(null, Buffer.from(JSON.stringify(sorted)), privateKey);
      return { keyId, payload, signatureBase64Url: signature.toString('base64url') };
    },
  };
}
