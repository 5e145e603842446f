import { expect, test } from 'vitest';
import { packDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { countTokensIn } from './token-counts.ts';

test('each token is counted by itself, also in a document that is read piece by piece', async () => {
  const paragraph = '<w:p><w:r><w:t>客户12与A&amp;A</w:t></w:r><w:r><w:t>AA</w:t></w:r></w:p>';
  const paragraphs = 40_000;
  const docx = packDocx({ 'word/document.xml': paragraph.repeat(paragraphs) });
  expect(await countTokensIn('docx', docx, ['客户1', '客户12', 'A&A', 'AA', '客户2', ''])).toEqual({
    客户1: paragraphs,
    客户12: paragraphs,
    'A&A': paragraphs,
    AA: paragraphs,
    客户2: 0,
    '': 0,
  });
});

test('a document is read whatever its parts are called', async () => {
  const type = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
  const link = (kind: string, target: string) =>
    `<Relationships><Relationship Type="${type}/${kind}" Target="${target}"/></Relationships>`;
  const docx = packDocx({
    '_rels/.rels': link('officeDocument', '/word/正文.xml'),
    'word/正文.xml': '<w:t>客户1</w:t>',
    'word/_rels/正文.xml.rels': link('header', 'top.xml'),
    'word/top.xml': '<w:t>客户1</w:t>',
  });
  expect(await countTokensIn('docx', docx, ['客户1'])).toEqual({ 客户1: 2 });
});
