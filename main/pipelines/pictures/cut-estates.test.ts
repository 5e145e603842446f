import { expect, it } from 'vitest';
import { matchIn, places } from '#tests/helpers/placed-match.ts';
import { withWholeEstates } from './cut-estates.ts';

it.each([
  [
    'an estate that was cut',
    '青禾海桐花园一期业主告知书\n青禾海桐\n花园一期停工，青禾市海川公司。海桐花园一期业主',
    '青禾海桐',
    ['青禾海桐花园一期@0', '青禾海桐花园一期@14', '海桐花园一期@34'],
  ],
  [
    'an estate called after words',
    '青禾海桐世纪花园业主，青禾海桐世纪花园',
    '青禾海桐',
    ['青禾海桐世纪花园@0', '青禾海桐世纪花园@11'],
  ],
  [
    'an estate with a word of sentences',
    '青禾海桐祥和名邸业主，青禾海桐祥和名邸',
    '青禾海桐',
    ['青禾海桐祥和名邸@0', '青禾海桐祥和名邸@11'],
  ],
  ['a name with different words behind it', '青禾海桐花园业主，青禾海桐停工', '青禾海桐', ['青禾海桐@0']],
  ['an office', '青禾海桐政府答复业主，青禾海桐政府', '青禾海桐', ['青禾海桐@0']],
  ['a sentence', '青禾海桐开发一期，业主说青禾海桐开发一期', '青禾海桐', ['青禾海桐@0']],
  ['a longer sentence', '青禾海桐承建的星河国际，业主说青禾海桐承建的星河国际', '青禾海桐', ['青禾海桐@0']],
  ['a text about other things', '青禾海桐花园开会，青禾海桐花园', '青禾海桐', ['青禾海桐@0']],
])('%s', (_, text, name, found) => {
  expect(places(withWholeEstates(text, [matchIn(text, name, {}, 'org_name')]))).toEqual(found);
});
