// An installed copy depends on large files that are easily lost or damaged. The packaged manifest says what each
// must look like; the check runs beside the start and names what the user has to reinstall.
import { existsSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { findOcrModelFolder, packagedOcrModelFolder } from '#main/base/ocr-models.ts';
import { getAppRoot, getConfigPath } from '#main/base/paths.ts';
import { hashFile } from '#main/base/sha256.ts';
import { app } from '#platform/app.ts';
import { showMessageBox } from '#platform/dialogs.ts';
import { buildFolder } from '#platform/run-mode.ts';
import { messageOf } from '#shared/errors.ts';
import { isRecord } from '#shared/unknown-values.ts';

const MANIFEST_NAME = 'packaged-assets';

type AssetContract =
  | { type: 'exact'; sizeBytes: number; sha256: string }
  | { type: 'min'; minBytes?: number }
  | { type: 'present' }
  | { type: 'metadata-ref'; metadataPath: string; entryKey: string };

export interface PackagedAsset {
  id: string;
  platforms: string[];
  /** Absent for files that only the build needs. */
  package?: { location: string; path: string };
  contract: AssetContract;
  severity: 'blocker' | 'warn';
  /** "ocr" marks the text recognition, which has a line of its own in the warning. */
  groupId?: string;
}

interface PackagedAssetManifest {
  schemaVersion: 1;
  name: string;
  assets: PackagedAsset[];
}

interface AssetResult {
  id: string;
  severity: PackagedAsset['severity'];
  groupId?: string;
  status: 'ok' | 'side-na' | 'invalid-contract' | 'missing' | 'size' | 'sha256';
  detail?: string;
  sizeBytes?: number;
}

export interface AssetCheckResult {
  status: 'ok' | 'degraded';
  platform: string;
  checked: number;
  failures: AssetResult[];
  warnings: AssetResult[];
  skipped: { id: string; platforms: string[] }[];
}

type Verdict = Pick<AssetResult, 'status' | 'detail' | 'sizeBytes'>;

export async function loadPackagedAssetManifest(path: string): Promise<PackagedAssetManifest> {
  const manifest: unknown = JSON.parse(await readFile(path, 'utf8'));
  if (!isRecord(manifest)) {
    throw new Error(`清单不是 JSON 对象: ${path}`);
  }
  const { name, assets } = manifest as Partial<PackagedAssetManifest>;
  if (name !== MANIFEST_NAME) throw new Error(`清单 name 非法: ${name}`);
  if (!Array.isArray(assets) || assets.length === 0) throw new Error('清单 assets 为空');
  return { ...manifest, name, assets } as PackagedAssetManifest;
}

/** Reads size and digest of an asset from the metadata that ships with it. */
async function resolveContract(
  { id, contract }: PackagedAsset,
  metadataRoot: string,
): Promise<Exclude<AssetContract, { type: 'metadata-ref' }> | Verdict> {
  if (contract.type !== 'metadata-ref') return contract;
  const { metadataPath, entryKey } = contract;
  let entry: unknown;
  try {
    entry = JSON.parse(await readFile(join(metadataRoot, metadataPath), 'utf8'));
  } catch (error) {
    const reason = messageOf(error);
    return { status: 'invalid-contract', detail: `${id} 元数据不可读: ${metadataPath} (${reason})` };
  }
  for (const key of entryKey.split('/')) entry = (entry as Record<string, unknown> | undefined)?.[key];
  const { fileSizeBytes, sha256 } = (entry ?? {}) as { fileSizeBytes?: unknown; sha256?: unknown };
  const digest = String(sha256 ?? '')
    .trim()
    .toLowerCase();
  if (!Number.isSafeInteger(fileSizeBytes) || Number(fileSizeBytes) <= 0 || !/^[0-9a-f]{64}$/.test(digest)) {
    return { status: 'invalid-contract', detail: `${id} 元数据 ${entryKey} 缺有效 fileSizeBytes/sha256` };
  }
  return { type: 'exact', sizeBytes: Number(fileSizeBytes), sha256: digest };
}

async function judge(asset: PackagedAsset, path: string, metadataRoot: string): Promise<Verdict> {
  const contract = await resolveContract(asset, metadataRoot);
  if ('status' in contract) return contract;
  const file = await stat(path).catch(() => undefined);
  if (!file) return { status: 'missing', detail: path };
  if (contract.type === 'present') {
    return file.isDirectory() || file.size > 0
      ? { status: 'ok' }
      : { status: 'missing', detail: `${path}（空文件）` };
  }
  if (file.isDirectory()) return { status: 'missing', detail: `${path}（期望文件，实际目录）` };
  const sizeBytes = file.size;
  if (contract.type === 'min') {
    const { minBytes = 0 } = contract;
    return sizeBytes >= minBytes
      ? { status: 'ok', sizeBytes }
      : { status: 'size', detail: `${path} ${sizeBytes} < ${minBytes} bytes` };
  }
  if (sizeBytes !== contract.sizeBytes) {
    return { status: 'size', detail: `${path} 期望 ${contract.sizeBytes}，实际 ${sizeBytes}` };
  }
  return (await hashFile(path)) === contract.sha256
    ? { status: 'ok', sizeBytes }
    : { status: 'sha256', detail: `${path} sha256 不符` };
}

/** @param baseFolder Gives none for files that this installation doesn't use. */
export async function runPackagedAssetSelfCheck(
  manifestPath: string,
  platform: string,
  baseFolder: (location: string) => string | undefined,
  metadataRoot = baseFolder('resources') ?? '',
): Promise<AssetCheckResult> {
  const { assets } = await loadPackagedAssetManifest(manifestPath);
  const results: AssetResult[] = [];
  const skipped: AssetCheckResult['skipped'] = [];
  for (const asset of assets) {
    const { id, platforms, severity, groupId } = asset;
    if (!platforms.includes(platform)) {
      skipped.push({ id, platforms });
      continue;
    }
    const folder = asset.package && baseFolder(asset.package.location);
    const verdict: Verdict =
      asset.package && folder !== undefined
        ? await judge(asset, join(folder, asset.package.path), metadataRoot)
        : { status: 'side-na' };
    results.push({ id, severity, groupId, ...verdict });
  }
  const problems = results.filter(({ status }) => status !== 'ok' && status !== 'side-na');
  const failures = problems.filter(({ severity }) => severity === 'blocker');
  return {
    status: failures.length > 0 ? 'degraded' : 'ok',
    platform,
    checked: results.filter(({ status }) => status === 'ok').length,
    failures,
    warnings: problems.filter(({ severity }) => severity === 'warn'),
    skipped,
  };
}

export interface AssetAlert {
  title: string;
  body: string;
  ocrNotReady: boolean;
}

export function collectAssetAlert({ status, failures }: AssetCheckResult): AssetAlert | undefined {
  if (status === 'ok') return undefined;
  const lineOf = (result: AssetResult) => `  - ${result.id} (${result.status})`;
  const ocr = failures.filter(({ groupId }) => groupId === 'ocr').map(lineOf);
  const others = failures.filter(({ groupId }) => groupId !== 'ocr').map(lineOf);
  const lines = [
    ...(ocr.length > 0 ? ['OCR 组件未就绪（环境未就绪，可重试）。缺失项：', ...ocr] : []),
    ...(others.length > 0 ? ['以下应用组件缺失或不完整：', ...others] : []),
    '请重新安装本软件；若问题持续，请联系技术支持并提供以上清单。',
  ];
  return { title: '应用组件完整性检查未通过', body: lines.join('\n'), ocrNotReady: ocr.length > 0 };
}

function platformLine(): string {
  if (process.platform === 'win32') return 'win';
  if (process.platform === 'darwin') return process.arch === 'arm64' ? 'mac-arm64' : 'mac-x64';
  return process.platform;
}

/** The nearest folder with packages, as Node.js finds it for our programs. */
function packagesHome(folder: string): string {
  const parent = dirname(folder);
  return parent === folder || existsSync(join(folder, 'node_modules')) ? folder : packagesHome(parent);
}

/** None where other models are in use: then nobody misses these. */
function ocrModelFolder(): string | undefined {
  const packaged = packagedOcrModelFolder() ?? packagesHome(buildFolder());
  return (findOcrModelFolder() ?? packaged) === packaged ? packaged : undefined;
}

/** The user's run only: a development run has what its folder has. */
export async function runStartupAssetSelfCheck(): Promise<AssetCheckResult | undefined> {
  const { resourcesPath } = app;
  if (!app.isPackaged || !resourcesPath) return undefined;
  const folders: Record<string, string | undefined> = {
    resources: resourcesPath,
    'app-root': buildFolder(),
    'app-files': packagesHome(buildFolder()),
    'ocr-models': ocrModelFolder(),
  };
  const result = await runPackagedAssetSelfCheck(
    getConfigPath('packaged-assets.manifest.json'),
    platformLine(),
    (location) => (location in folders ? folders[location] : getAppRoot()),
  );
  const alert = collectAssetAlert(result);
  if (alert) {
    const { title, body } = alert;
    showMessageBox({ type: 'warning', title, message: title, detail: body, buttons: ['确定'] }).catch(
      () => undefined,
    );
  }
  return result;
}
