import { codeOf } from '../errors.ts';
import {
  EXPORT_GATE_CODE_MAP,
  EXPORT_GATE_CODES,
  EXPORT_GATE_DECISION_ORDER,
  EXPORT_GATE_PREFIX_MAP,
  EXPORT_GATE_STAGES,
  EXPORT_GATE_TERMINAL_CODES,
  type ExportGateCode,
  type ExportGateGroup,
  type ExportGateStage,
} from './gate-catalogue.ts';

export interface ExportGateInput {
  planVersion?: unknown;
  internalCode?: string;
  error?: unknown;
  /** Tells a cancellation from a failure. */
  canceled?: (error: unknown) => boolean;
}

export interface ExportGateDecision {
  decision: 'pass' | 'block';
  terminal: boolean;
  taskState?: 'canceled';
  internalCode?: string;
  gateCode?: ExportGateCode;
  group?: ExportGateGroup;
  stage?: ExportGateStage;
  changeCategory: string;
  message: string;
  exitHint?: string;
  decisionOrder: readonly ExportGateStage[];
  planVersion?: unknown;
}

function resolveExportGateCode(internalCode?: string): ExportGateCode {
  const code = internalCode ?? '';
  const byPrefix = EXPORT_GATE_PREFIX_MAP.find(([prefix]) => code.startsWith(prefix));
  return EXPORT_GATE_CODE_MAP.get(code) ?? byPrefix?.[1] ?? 'EXPORT_INTERNAL_ERROR';
}

function filledText(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined;
}

/** Folds a failure of an export, or its absence, into what the user can do about it. */
export function runUnifiedExportGate(input: ExportGateInput = {}): ExportGateDecision {
  const { error, canceled, planVersion } = input;
  const internalCode = filledText(input.internalCode) ?? filledText(codeOf(error));
  const common = {
    decisionOrder: EXPORT_GATE_DECISION_ORDER,
    ...(planVersion !== undefined && { planVersion }),
  };
  if (!error && !internalCode) {
    return {
      decision: 'pass',
      terminal: false,
      changeCategory: '无阻断发现',
      message: '导出重验通过（判定序：不完整→漂移→能力边界）。',
      ...common,
    };
  }
  if (canceled?.(error)) {
    return {
      decision: 'pass',
      taskState: 'canceled',
      terminal: true,
      ...(internalCode && { internalCode }),
      changeCategory: '用户取消（任务状态，非导出错误）',
      message: '导出被取消：任务状态不折算为闸门阻断码，恢复后从冻结状态继续或重新确认。',
      ...common,
    };
  }
  const gateCode = resolveExportGateCode(internalCode);
  const { group, stage, changeCategory, exitHint } = EXPORT_GATE_CODES[gateCode];
  return {
    decision: 'block',
    terminal: internalCode !== undefined && EXPORT_GATE_TERMINAL_CODES.has(internalCode),
    ...(internalCode && { internalCode }),
    gateCode,
    group,
    stage,
    changeCategory,
    exitHint,
    message: `导出闸门阻断（${gateCode} · ${EXPORT_GATE_STAGES[stage]}）：${changeCategory}。${exitHint}`,
    ...common,
  };
}

/** Makes the gate reachable for whatever looks for it by its name; the one that came first stays. */
export function installUnifiedExportGate(global: object = globalThis): void {
  const scope = global as { runUnifiedExportGate?: unknown };
  if (typeof scope.runUnifiedExportGate !== 'function') scope.runUnifiedExportGate = runUnifiedExportGate;
}
