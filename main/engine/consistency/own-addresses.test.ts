import { expect, test } from 'vitest';
import { matchIn, places } from '#tests/helpers/placed-match.ts';
import { findAddressNames } from './own-addresses.ts';

test.each([
  ['email', 'office@lanho.com', 'LANHO承担责任，LanHo，Lanho，LANHOS', ['LANHO@17', 'LanHo@27']],
  ['email', 'lin@mail.lanho.edu.cn', 'LANHO', ['LANHO@22']],
  ['email', 'lin@ieee.org', 'IEEE会员', []],
  ['email', 'lin@github.com', '精通GITHUB', []],
  ['email', 'lin@163.com', 'QQ', []],
  ['email', 'lin@lanho-group.com', 'GROUP', []],
  ['email', 'lin@hz-lanho.com', 'LANHO', ['LANHO@17']],
  ['email', 'lin@china.com', 'MADE IN CHINA', []],
  ['website_url', 'www.lanho.com', 'LANHO', []],
])('%s %s beside %s', (type, address, text, found) => {
  const whole = `${address}\n${text}`;
  expect(places(findAddressNames(whole, [matchIn(whole, address, {}, type)]))).toEqual(found);
});

test('of the sites that a text names only its own tells', () => {
  const text = '官网：www.lanho.com\nLANHO';
  expect(places(findAddressNames(text, [matchIn(text, 'www.lanho.com', {}, 'website_url')]))).toEqual([
    'LANHO@17',
  ]);
});
