import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { parse } from 'yaml';
import { parseWordFile } from './word-file.ts';

test('every list says what it says as YAML', () => {
  const packaged = readdirSync('config').filter((name) => name.endsWith('.yaml'));
  const texts = [
    ...packaged.map((name) => readFileSync(`config/${name}`, 'utf8')),
    'a: [甲, 乙 丙,\n  丁]\nb: [551, "戊", 己 # 庚\n  ]',
    'a:\n  - 甲\n',
    '',
  ];
  for (const text of texts) expect(parseWordFile(text)).toEqual(parse(text) ?? {});
});
