// A program that changes the password back and forth, for tests that kill it or give it too little space.
import { KeyHierarchy } from '#main/storage/keys/key-hierarchy.ts';
import { createScryptParams } from '#main/storage/keys/key-wrapping.ts';
import { codeOf } from '#shared/errors.ts';

let [keyFile, current, next] = process.argv.slice(2);
const refuse = () => Promise.reject(new Error('A change of the password needs no secret storage.'));
const keys = new KeyHierarchy(
  keyFile,
  { isAvailable: refuse, encrypt: refuse, decrypt: refuse },
  { kdfFactory: () => createScryptParams({ N: 2 ** 14 }) },
);
try {
  for (;;) {
    await keys.changePassword(current, next);
    [current, next] = [next, current];
    console.log('changed');
  }
} catch (error) {
  console.log(codeOf(error));
}
