import { expect, it } from 'vitest';
import { integrityDocumentKind } from './integrity-kind.ts';

it.each([
  ['a.wps', 'docx'],
  ['a.WEBP', 'image'],
  ['a.md', 'other'],
])('checks the places of %s as of a %s', (name, kind) => expect(integrityDocumentKind(name)).toBe(kind));
