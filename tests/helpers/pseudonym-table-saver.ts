// A process that saves and rewrites tables until it is killed or fails. It prints the path of each that is saved.
import { KeyHierarchy } from '#main/storage/keys/key-hierarchy.ts';
import { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import { codeOf } from '#shared/errors.ts';

const [keyFile, folder, originalLength, nameLength] = process.argv.slice(2);
const keys = new KeyHierarchy(keyFile, {
  isAvailable: async () => true,
  encrypt: async (text) => Buffer.from(text).reverse(),
  decrypt: async (bytes) => Buffer.from(bytes).reverse().toString(),
});
const store = new PseudonymMappingStore(folder, keys);
const original = '张三'.repeat(Number(originalLength));

try {
  for (;;) {
    const _meta = { tableName: 'x'.repeat(Number(nameLength)) };
    const { filePath } = await store.save({ _meta, mappings: { '【姓名001】': original } });
    process.stdout.write(`${filePath}\n`);
    await store.updateOccurrencesByPath(filePath, [{ token: '【姓名001】', original }]);
  }
} catch (error) {
  process.stderr.write(`${codeOf(error)}`);
}
