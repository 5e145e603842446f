// For callers outside the application, which reads contracts as any other text.
import { detectAmounts } from '../amounts/contract-amounts.ts';
import { StrategyByMode } from './strategy-by-mode.ts';

export class ContractStrategy extends StrategyByMode {
  static readonly detectAmounts = detectAmounts;

  override readonly name = 'ContractStrategy';
}
