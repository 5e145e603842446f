// What can stop an export, in the words that the user and support read. The back end and the page decide by the
// same tables.

/** In the order in which findings are judged. */
export const EXPORT_GATE_STAGES = {
  completeness: '不完整（应处理未处理 / 产物或映射缺失）',
  drift: '漂移（确认后变化 / 版本或结构不一致）',
  capability: '能力边界（凭证 / 坐标 / 引擎 / 模型 / IO）',
} as const;

export type ExportGateStage = keyof typeof EXPORT_GATE_STAGES;

export const EXPORT_GATE_DECISION_ORDER: readonly ExportGateStage[] = ['completeness', 'drift', 'capability'];

export type ExportGateGroup = 'G1_structure' | 'G2_coverage' | 'G3_freeze' | 'G4_recovery' | 'TECH_failure';

interface GateTexts {
  group: ExportGateGroup;
  stage: ExportGateStage;
  /** What changed or is missing. */
  changeCategory: string;
  summary: string;
  /** The way out. */
  exitHint: string;
}

const GATE_TEXTS = {
  PLAN_INVALID: {
    group: 'G1_structure',
    stage: 'drift',
    changeCategory: '计划结构不完整（无法解析 / 必填字段缺失 / 类型错误）',
    summary: '计划无法解析、不是纯 JSON、必填字段缺失或字段类型错误',
    exitHint: '从当前草稿重新构建计划后重验；仍失败则查看诊断并取消本次导出（不能手改 JSON 绕过）',
  },
  PLAN_SCHEMA_UNSUPPORTED: {
    group: 'G1_structure',
    stage: 'drift',
    changeCategory: '计划 schema 版本超出支持范围',
    summary: '计划 schema 版本超出当前应用支持范围',
    exitHint: '升级应用，或把计划迁移为受支持的新副本（原计划只读保留）',
  },
  PLAN_SIGNATURE_MISMATCH: {
    group: 'G1_structure',
    stage: 'drift',
    changeCategory: '计划内容 / 摘要 / 签名不一致（可能被篡改或复制不完整）',
    summary: '计划内容、摘要或签名不一致',
    exitHint: '丢弃不受信计划并从来源草稿重建（保留安全审计，不得忽略签名校验）',
  },
  PLAN_VERSION_INCOMPATIBLE: {
    group: 'G1_structure',
    stage: 'drift',
    changeCategory: '计划与规则 / 假名方案 / 政策或 Provider 版本不兼容',
    summary: '计划与规则、假名方案、政策或 Provider 版本不兼容',
    exitHint: '预览版本差异后迁移并重新确认，或恢复原冻结版本（不得混用版本继续）',
  },
  ACTION_MISSING: {
    group: 'G2_coverage',
    stage: 'completeness',
    changeCategory: '应处理实体缺确定动作',
    summary: '默认动作引导后仍有实体没有确定动作（token/遮盖/区间化/占位/移除/豁免）',
    exitHint: '重新打开默认动作引导，按类型批量采用建议或逐项选择；确认形成新计划后重验',
  },
  ACTION_CONFLICT: {
    group: 'G2_coverage',
    stage: 'completeness',
    changeCategory: '互斥动作或主体 / 别名 / 角色冲突未解决',
    summary: '存在互斥动作，或未解决的主体／别名、角色、规则优先级冲突',
    exitHint: '打开冲突解释与批量解决面板，按组解决或一键保守回退（不能默认豁免）',
  },
  ARTIFACT_MISSING: {
    group: 'G2_coverage',
    stage: 'completeness',
    changeCategory: '动作产物未生成（token / 星号 / 约数 / 占位或遮罩）',
    summary: '已有动作但产物未生成',
    exitHint: '重新物化并检查 Provider；可改为类型支持的不可逆动作后重新确认',
  },
  PLAN_ORPHAN: {
    group: 'G2_coverage',
    stage: 'completeness',
    changeCategory: '计划条目指向不存在的文件 / 实体 / 出现位置',
    summary: '计划条目指向不存在的文件、实体或出现位置',
    exitHint: '从当前来源重建计划和引用（不能仅删除报错条目后继续）',
  },
  ANCHOR_INVALID: {
    group: 'G2_coverage',
    stage: 'drift',
    changeCategory: '锚点失效（未解决或确认后来源变化致原位置失效）',
    summary: '提取阶段应发现但未解决的锚点问题，或确认后来源变化导致原位置失效',
    exitHint:
      '回到提取／审查阶段重新解析、识别或人工定位；导出只兜底，仍失败可修复来源或显式移除该文件后重新确认',
  },
  OCR_CAPABILITY_INSUFFICIENT: {
    group: 'G2_coverage',
    stage: 'capability',
    changeCategory: 'OCR 能力边界（引擎切换 / 回退后不满足视觉坐标要求）',
    summary: '任务配置前置校验后，当前 OCR 仍不满足视觉脱敏坐标要求',
    exitHint: '回到引擎选择更换有稳定坐标的引擎，或明确改为只做 Markdown／文档解析',
  },
  VISUAL_COORDINATE_MISSING: {
    group: 'G2_coverage',
    stage: 'capability',
    changeCategory: '必遮视觉区域缺检测框或页面坐标',
    summary: 'OCR／QR 检测及审查前置检查后，仍有必遮视觉区域没有检测框或页面坐标',
    exitHint: '在审查阶段换引擎重跑、人工框选或重新扫描（无可靠坐标不导出视觉版本）',
  },
  VISUAL_COORDINATE_INVALID: {
    group: 'G2_coverage',
    stage: 'capability',
    changeCategory: '视觉坐标越界 / 页面尺寸不匹配 / 旋转缩放映射失效',
    summary: '坐标前置校验或审查发现越界、页面尺寸不匹配、映射失败或导出前复核不一致',
    exitHint: '回到坐标映射／审查阶段重新渲染、映射或人工修框（通过预览和导出复验后才继续）',
  },
  OUTPUT_RECHECK_FAILED: {
    group: 'G2_coverage',
    stage: 'completeness',
    changeCategory: '导出后复验与计划不符（应遮未遮 / 遮错区域 / 内容不一致）',
    summary: '导出后复验发现应遮未遮、遮错区域、内容不一致或输出与计划不符',
    exitHint: '隔离并废弃该输出，返回审查修复后重新导出（不得把该文件标记成功或交给用户）',
  },
  REVIEW_REQUIRED: {
    group: 'G3_freeze',
    stage: 'completeness',
    changeCategory: '必审项未确认（人工复核未完成或必审冲突未处理）',
    summary: '人工复核模式尚未确认，或政策要求必审的冲突／中置信项未处理',
    exitHint: '完成必审项并确认（人工模式不能用「自动确认」或二次弹窗跳过）',
  },
  PLAN_USER_MODIFIED: {
    group: 'G3_freeze',
    stage: 'drift',
    changeCategory: '确认后用户面内容已修改（实体 / 动作 / 假名 / 坐标）',
    summary: '用户确认后修改了实体、动作、假名、坐标或其他用户面内容',
    exitHint: '查看差异并生成新计划版本后重新确认，或明确撤销到已冻结版本',
  },
  PLAN_POLICY_STALE: {
    group: 'G3_freeze',
    stage: 'drift',
    changeCategory: '冻结快照 / 依赖哈希与当前资料不一致（内部快照过期）',
    summary: '计划内部的冻结快照、依赖哈希或原子版本不一致（非「外部方案出现新版本」）',
    exitHint: '从明确选择的冻结快照重建并预览差异；想应用新方案走版本更新和重新确认',
  },
  RECOVERY_MAPPING_MISSING: {
    group: 'G4_recovery',
    stage: 'completeness',
    changeCategory: '要求可还原的 token 无主体 / 出现位置映射',
    summary: '要求可还原的 token 没有任何主体／出现位置映射',
    exitHint: '从草稿重建台账；无法重建时可主动改为不保存还原包并重新确认（不能伪装成已可还原）',
  },
  RECOVERY_MAPPING_INCOMPLETE: {
    group: 'G4_recovery',
    stage: 'completeness',
    changeCategory: '出现位置映射不完整（简称 / 全称未逐位置登记）',
    summary: '只有部分出现位置有映射，或简称／全称未逐位置登记',
    exitHint: '定位缺失位置并补齐台账；或明确不可还原导出（主动不保存还原包）',
  },
  RECOVERY_CREDENTIAL_MISSING: {
    group: 'G4_recovery',
    stage: 'capability',
    changeCategory: '还原凭证缺失 / 未配置 / 未解锁',
    summary: '用户选择保存还原能力，但所需密钥、密码引用或加密凭证不存在',
    exitHint: '解锁／选择正确凭证或重新创建还原包；或主动不保存并重新确认',
  },
  RECOVERY_CREDENTIAL_INVALID: {
    group: 'G4_recovery',
    stage: 'capability',
    changeCategory: '还原凭证损坏 / 完整性校验失败 / 设备不匹配',
    summary: '凭证损坏、完整性校验失败、密码错误、版本不受支持或本机无法读取',
    exitHint: '重试验证、选择备份或重建凭证；仍失败可明确不可还原导出',
  },
  RECOVERY_PACKAGE_SAVE_FAILED: {
    group: 'G4_recovery',
    stage: 'capability',
    changeCategory: '还原包保存失败（路径 / 权限 / 磁盘 / 写入中断）',
    summary: '还原包因路径、权限、磁盘或写入中断而未完整保存',
    exitHint: '更换可写路径、释放空间或重试；也可主动不保存（不能先报保存成功）',
  },
  INPUT_READ_FAILED: {
    group: 'TECH_failure',
    stage: 'capability',
    changeCategory: '输入文件不可读 / 无法解析',
    summary: '文件损坏、加密未解锁、无读取权限或格式无法解析',
    exitHint: '解锁、修复或选择可读副本；也可把该文件从本批范围显式移除并重新确认',
  },
  ENGINE_RUNTIME_FAILED: {
    group: 'TECH_failure',
    stage: 'capability',
    changeCategory: '引擎运行失败（崩溃 / 超时 / 无响应）',
    summary: 'NER、OCR、QR、渲染或其他引擎运行崩溃、超时、无响应',
    exitHint: '重试、降低资源并发或切换已认证引擎（失败文件不产出成功结果）',
  },
  MODEL_PACKAGE_UNAVAILABLE: {
    group: 'TECH_failure',
    stage: 'capability',
    changeCategory: '模型包缺失 / 损坏 / 哈希不符或硬件不兼容',
    summary: '已选模型缺失、损坏、哈希不符、许可证或硬件不兼容',
    exitHint: '重新下载、回滚可用版本或改用内置引擎（回退能力和重识别范围必须可见）',
  },
  EXPORT_WRITE_FAILED: {
    group: 'TECH_failure',
    stage: 'capability',
    changeCategory: '输出写入失败（目录 / 权限 / 路径 / 占用）',
    summary: '输出目录无权限、路径无效、文件被占用或写入中断',
    exitHint: '选择可写位置、关闭占用程序后重试（不保留「半文件成功」状态）',
  },
  EXPORT_DISK_INSUFFICIENT: {
    group: 'TECH_failure',
    stage: 'capability',
    changeCategory: '磁盘空间不足',
    summary: '模型、临时文件或导出所需磁盘空间不足',
    exitHint: '释放空间、更换磁盘或清理可清理缓存后重试（不清除案件仍引用的数据）',
  },
  EXPORT_POSTPROCESS_FAILED: {
    group: 'TECH_failure',
    stage: 'capability',
    changeCategory: '序列化 / 渲染 / 格式转换失败（未形成可交付文件）',
    summary: '序列化、渲染、格式转换或封装失败，尚未形成可交付文件',
    exitHint: '重新导出或选择受支持格式；保留来源和诊断（不能交付不完整产物）',
  },
  EXPORT_INTERNAL_ERROR: {
    group: 'TECH_failure',
    stage: 'capability',
    changeCategory: '未分类应用异常（兜底）',
    summary: '未被其他码覆盖的应用异常或未知闸门失败',
    exitHint: '重新构建计划／重试；仍失败则导出脱敏诊断并取消导出',
  },
} as const satisfies Record<string, GateTexts>;

export type ExportGateCode = keyof typeof GATE_TEXTS;

export interface ExportGateEntry extends GateTexts {
  code: ExportGateCode;
}

export const EXPORT_GATE_CODES = Object.fromEntries(
  Object.entries(GATE_TEXTS).map(([code, texts]) => [code, { code, ...texts }]),
) as Readonly<Record<ExportGateCode, ExportGateEntry>>;

const INTERNAL_CODES: Partial<Record<ExportGateCode, readonly string[]>> = {
  PLAN_USER_MODIFIED: ['PSEUDONYM_REVIEW_CHANGED', 'MARKDOWN_REVIEW_CHANGED'],
  PLAN_POLICY_STALE: ['MARKDOWN_REVIEW_STALE', 'SOURCE_CONTENT_CHANGED'],
  PLAN_SIGNATURE_MISMATCH: ['WORKSPACE_MARKDOWN_SOURCE_HASH_MISMATCH'],
  ANCHOR_INVALID: ['PDF_TEXT_ANCHOR_REQUIRED', 'PDF_TEXT_PAGE_MAPPING_REQUIRED'],
  REVIEW_REQUIRED: ['PSEUDONYM_PREVIEW_REQUIRED', 'PSEUDONYM_MIGRATION_REQUIRED', 'PDF_NO_REMAINING_PAGES'],
  RECOVERY_MAPPING_INCOMPLETE: ['PSEUDONYM_MAPPING_INCOMPLETE', 'MARKDOWN_PSEUDONYM_MODE_NOT_APPLIED'],
  ACTION_CONFLICT: ['AMOUNT_FUZZ_RESTORE_COLLISION'],
  OUTPUT_RECHECK_FAILED: ['APPLY_RESULT_UNCONFIRMED'],
  RECOVERY_PACKAGE_SAVE_FAILED: ['PSEUDONYM_MAPPING_SAVE_FAILED', 'MARKDOWN_MAPPING_SAVE_FAILED'],
  RECOVERY_CREDENTIAL_INVALID: [
    'PSEUDONYM_INDEX_INVALID',
    'KEY_HIERARCHY_DEVICE_PROTECTION_UNAVAILABLE',
    'KEY_HIERARCHY_DEVICE_MISMATCH',
  ],
  RECOVERY_CREDENTIAL_MISSING: ['KEY_HIERARCHY_NOT_CONFIGURED', 'KEY_HIERARCHY_LOCKED'],
  VISUAL_COORDINATE_MISSING: ['PDF_MASK_GEOMETRY_REQUIRED'],
  INPUT_READ_FAILED: [
    'SOURCE_REF_EXPIRED',
    'SOURCE_INPUT_REQUIRED',
    'MARKDOWN_TOO_LARGE',
    'MARKDOWN_INVALID_UTF8',
    'MARKDOWN_NUL',
    'MARKDOWN_PARSE_FAILED',
    'ENOENT',
  ],
  EXPORT_WRITE_FAILED: [
    'OUTPUT_DIRECTORY_UNAVAILABLE',
    'DATA_FOLDER_LOCKED',
    'MARKDOWN_SOURCE_WRITE_BLOCKED',
    'EACCES',
    'EPERM',
    'EBUSY',
    'EEXIST',
    'ENOTDIR',
    'EISDIR',
    'EROFS',
    'ENAMETOOLONG',
    'EIO',
    'EMFILE',
    'ENOMEM',
  ],
  ENGINE_RUNTIME_FAILED: ['PDF_EXPORT_TIMEOUT', 'PDF_EXPORT_PROCESS_EXITED'],
  EXPORT_POSTPROCESS_FAILED: ['PDF_PAGE_DIMENSIONS_UNSUPPORTED', 'PDF_RENDER_FAILED', 'IMAGE_RENDER_FAILED'],
  EXPORT_DISK_INSUFFICIENT: ['ENOSPC', 'EDQUOT', 'DATA_DISK_FULL'],
  EXPORT_INTERNAL_ERROR: ['EXPORT_PREFLIGHT_BLOCKED', 'EXPORT_FAILED'],
};

/** Internal error code to gate code. */
export const EXPORT_GATE_CODE_MAP: ReadonlyMap<string, ExportGateCode> = new Map(
  Object.entries(INTERNAL_CODES).flatMap(([gateCode, codes]) =>
    codes.map((code) => [code, gateCode as ExportGateCode] as const),
  ),
);

/** For the codes that the map doesn't name; the first prefix counts. */
export const EXPORT_GATE_PREFIX_MAP: readonly (readonly [prefix: string, code: ExportGateCode])[] = [
  ['KEY_HIERARCHY_', 'RECOVERY_CREDENTIAL_INVALID'],
  ['SECURE_CONTAINER_', 'RECOVERY_CREDENTIAL_INVALID'],
  ['PSEUDONYM_MAPPING_', 'RECOVERY_PACKAGE_SAVE_FAILED'],
  ['LEGACY_OFFICE_', 'EXPORT_POSTPROCESS_FAILED'],
];

/** Trying again can't help: the user has to look first. */
export const EXPORT_GATE_TERMINAL_CODES: ReadonlySet<string> = new Set([
  'APPLY_RESULT_UNCONFIRMED',
  'PSEUDONYM_REVIEW_CHANGED',
  'MARKDOWN_REVIEW_CHANGED',
  'MARKDOWN_REVIEW_STALE',
]);
