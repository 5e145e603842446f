/*
 * Runs password recovery end to end against real key files in a temporary folder, with a signer
 * made for the run in the role of support. A shared helper sets up keys, service and steps and
 * creates the first request; the tests then bend the token, the request, the clock or the stored
 * file and check which fault comes out. Time and device are plain values that a test changes
 * between calls, so nothing waits for a real clock.
 */
import { generateKeyPairSync, randomBytes, randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createTestKeys } from '#tests/helpers/keys.ts';
import { createSigner } from '#tests/helpers/recovery-signer.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { loadRecoveryPublicKeys } from './public-keys.ts';
import { RecoverySteps } from './recovery-steps.ts';
import { validatePasswordRecoveryRequest } from './request.ts';
import { NoopRecoveryRedeemer, type RecoveryRedeemer, RecoveryTokenService } from './token-service.ts';

const HOUR = 3_600_000;
const START = Date.parse('2026-03-01T00:00:00Z');
const at = (ms: number) => new Date(START + ms).toISOString();
const coded = (code: string) => expect.objectContaining({ code: `RECOVERY_${code}` });
const signer = createSigner();
/**
 * A well-formed public key of another kind: it can be parsed, yet must be refused with KEY_INVALID
 * just like the unreadable text.
 */
const otherCurve = generateKeyPairSync('ed448').publicKey.export({ type: 'spki', format: 'pem' }).toString();

async function begin(redeemer: RecoveryRedeemer = new NoopRecoveryRedeemer()) {
  const stored = await createTestKeys();
  // The service reads this object through the two closures below, so a test that assigns to
  // world.now or world.deviceIdHash changes what the next call sees.
  const world = { now: START, installationId: randomUUID(), deviceIdHash: 'a'.repeat(64), appVersion: '1.0' };
  const service = new RecoveryTokenService({
    keys: stored.keys,
    context: async () => world,
    publicKeys: new Map([
      [signer.bundle.keyId, signer.bundle.publicKeyPem],
      ['unreadable', 'x'],
      ['other-curve', otherCurve],
    ]),
    redeemer,
    now: () => world.now,
  });
  const pendingFile = join(stored.folder, 'pending.json');
  const steps = new RecoverySteps(service, pendingFile);
  const { request } = await steps.request();
  // Signs for the first request at START, with the given payload fields replaced before signing.
  // Such a token has a valid signature, so its refusal must come from the field itself.
  const signed = (changes = {}) => signer.sign(request, changes, START);
  return { ...stored, world, service, steps, pendingFile, request, signed };
}

test('only a token that a trusted key signed for this request, in its time, is accepted', async () => {
  const { service, signed, request } = await begin();
  const good = signed({ note: { b: 1, a: 2 } });
  // "constructor" would be found as an inherited member if keys were looked up in a plain object.
  // The swapped note holds equal values in another order, which shows that the signature covers
  // the order of keys too. An issue time 120 s ahead exceeds the clock tolerance of 60 s, and 48
  // hours plus 1 ms is just too long.
  const cases: [unknown, string][] = [
    [null, 'INVALID'],
    [{ ...good, keyId: 'constructor' }, 'KEY_UNKNOWN'],
    [{ ...good, keyId: 'unreadable' }, 'KEY_INVALID'],
    [{ ...good, keyId: 'other-curve' }, 'KEY_INVALID'],
    [{ ...good, signatureBase64Url: `${good.signatureBase64Url}==` }, 'INVALID'],
    [createSigner().sign(request, {}, START), 'SIGNATURE_INVALID'],
    [{ ...good, payload: { ...good.payload, note: { a: 2, b: 1 } } }, 'SIGNATURE_INVALID'],
    [signed({ maxUses: 2 }), 'INVALID'],
    [signed({ purpose: 'other' }), 'INVALID'],
    [signed({ tokenId: 'x' }), 'INVALID'],
    [signed({ issuedAt: at(120_000) }), 'EXPIRED'],
    [signed({ expiresAt: at(48 * HOUR + 1) }), 'EXPIRED'],
    [signed({ expiresAt: 'never' }), 'EXPIRED'],
    ...['requestId', 'installationId', 'deviceIdHash', 'recoverySlotId', 'challengeHash'].map(
      (name): [unknown, string] => [signed({ [name]: randomUUID() }), 'BINDING_MISMATCH'],
    ),
  ];
  expect(service.prepare(good)).toEqual({ expiresAt: at(48 * HOUR) });
  for (const [token, fault] of cases) expect(() => service.prepare(token)).toThrow(coded(`TOKEN_${fault}`));
  // The good token was prepared before the bad ones, so this passes only if a refused token leaves
  // the prepared one in place.
  await service.completePrepared('new-password');
});

test('a request that was tampered with is refused', async () => {
  const { request } = await begin();
  const cases: [object, string][] = [
    [{ requestVersion: 2 }, '版本或用途无效'],
    [{ deviceIdHash: 'a' }, '设备绑定'],
    [{ challenge: `${request.challenge}=` }, 'challenge 格式无效'],
    [{ requestId: randomUUID() }, '不一致'],
    [{ requestExpiresAt: at(169 * HOUR) }, '时间范围无效'],
    [{ responseValiditySeconds: 1 }, '有效期策略无效'],
    [{ privacy: { ...request.privacy, containsPassword: true } }, '隐私声明无效'],
    [{ appVersion: '' }, '版本信息无效'],
  ];
  for (const [change, text] of cases) {
    // One field is changed at a time, and the message is compared to show that the intended check
    // refused it and not an earlier one.
    expect(() => validatePasswordRecoveryRequest({ ...request, ...change }, START)).toThrow(text);
  }
});

test('a reset keeps the master key, and neither a weak password nor a late or spent token resets', async () => {
  // The redeemer refuses first and accepts second. An attempt that reached it too early would use
  // up an answer and upset the order expected below.
  const answers = [false, true];
  const { keys, service, steps, signed, world, password, pendingFile, folder } = await begin({
    redeem: async () => ({ redeemed: answers.shift() ?? false }),
  });
  const dataKey = randomBytes(32);
  const slot = await keys.createLocalCmkSlot(dataKey);
  // Import refuses a request that was never saved as a file, so the save has to come first.
  await steps.save(async () => join(folder, 'request.mvrq'));
  service.prepare(signed());
  // He looks for another file, and chooses none.
  expect(await steps.import(async () => undefined)).toBeNull();
  // One is too short; the other is long enough but blank. Both must fail before the token is
  // redeemed.
  for (const weak of ['x', ' '.repeat(8)])
    await expect(steps.complete(weak)).rejects.toMatchObject({ code: 'PASSWORD_WEAK' });
  // The token ends at exactly this moment, and its last instant already counts as expired.
  world.now = START + 48 * HOUR;
  await expect(steps.complete('new-password')).rejects.toEqual(coded('TOKEN_EXPIRED'));
  world.now = START;
  await expect(steps.complete('new-password')).rejects.toEqual(coded('TOKEN_REDEEM_FAILED'));
  // After a refused redemption the old password must still open the keys.
  await keys.unlock(password);

  await steps.complete('new-password');
  // A reset leaves the keys locked and removes the pending file.
  expect([(await keys.status()).unlocked, existsSync(pendingFile)]).toEqual([false, false]);
  await expect(service.complete(signed(), 'again')).rejects.toEqual(coded('SESSION_REQUIRED'));
  await keys.unlock('new-password');
  // The slot was made before the reset. That it still opens shows that only the wrapping of the
  // master key changed, not the key.
  expect(await keys.unwrapLocalCmkSlot(slot)).toEqual(dataKey);
});

test('a pending request is offered again until it can no longer serve', async () => {
  const { steps, world, pendingFile, keys, keyFile, request } = await begin();
  const { deviceIdHash } = world;
  // An unknown device is a passing fault and not one of the hopeless codes, so the stored request
  // must survive it and come back unchanged below.
  world.deviceIdHash = '';
  await expect(steps.request()).rejects.toEqual(coded('CONTEXT_INVALID'));
  world.deviceIdHash = deviceIdHash;
  expect(await steps.request()).toEqual({ request, exported: false });

  const edit = async (from: string, to: string) =>
    writeFile(pendingFile, (await readFile(pendingFile, 'utf8')).replace(from, to));
  const seen = new Set([request.requestId]);
  // The rounds build on each other: each one spoils the request that the round before created,
  // while the moved clock and the changed device stay in force. The edits break the JSON, the
  // request id and the export time in turn.
  for (const spoil of [
    () => Object.assign(world, { now: START + 168 * HOUR }),
    () => Object.assign(world, { deviceIdHash: 'b'.repeat(64) }),
    async () => {
      // Both the key file and its copy have to go before a new hierarchy can be set up under
      // another password.
      for (const name of [keyFile, `${keyFile}.copy`]) await rm(name);
      await keys.setup('another');
    },
    () => edit('{', ''),
    () => edit('"requestId": "', '"requestId": "x'),
    () => edit('null', '"soon"'),
    () => steps.cancel(),
  ]) {
    await spoil();
    const { requestId } = (await steps.request()).request;
    expect(seen, String(spoil)).not.toContain(requestId);
    seen.add(requestId);
  }
});

test("the maker's keys come from the list, and a malformed key file is refused", async () => {
  const folder = await temporaryFolder();
  const [maker, development] = [join(folder, 'maker.json'), join(folder, 'development.json')];
  await writeFile(maker, JSON.stringify([signer.bundle]));
  expect([...(await loadRecoveryPublicKeys(maker))]).toEqual([
    [signer.bundle.keyId, signer.bundle.publicKeyPem],
  ]);
  // An empty file, one that is a single byte over the limit of 65,536, and a key id of the wrong
  // form. The maker's list stays valid, so the development file alone causes the refusal.
  for (const text of ['', ' '.repeat(65_537), JSON.stringify({ ...signer.bundle, keyId: 'mine' })]) {
    await writeFile(development, text);
    await expect(loadRecoveryPublicKeys(maker, development)).rejects.toEqual(coded('KEY_BUNDLE_INVALID'));
  }
});
