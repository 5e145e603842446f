// For callers outside the application, which reads contracts as any other text.
import { detectAmounts } from '../amounts/contract-amounts.ts';
import { BaseStrategy } from './base-strategy.ts';

export class ContractStrategy extends BaseStrategy {
  static readonly detectAmounts = detectAmounts;

  override readonly name = 'ContractStrategy';
}
