/*
 * Checks which Chinese heading an English header is turned into, and that an unknown one stays as
 * written.
 */
import { expect, test } from 'vitest';
import { headerInPlainWords } from './header-words.ts';

test.each([
  ['Net amount in Currency', '金额'],
  ['VAT amount in CZK', '金额'],
  ['Price Index', 'Price Index'],
  ['Main Currency', '类型'],
  ['Counterparty', '客户'],
])('the header %s says %s', (header, plain) => expect(headerInPlainWords(header)).toBe(plain));
