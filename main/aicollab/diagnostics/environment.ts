import { release } from 'node:os';
import { fieldsOf } from '#shared/unknown-values.ts';
import { choice, textOfForm, versionText } from './value-rules.ts';

const BUILD_ID = /^[0-9a-f]{7,64}$/;

export interface WrittenProgram {
  appVersion: string;
  /** Tells apart two builds of one version: the hash of the main program file, or a commit. */
  buildId?: string;
  development: boolean;
}

export interface DiagnosticEnvironment {
  system?: string;
  architecture?: string;
  osVersion: string;
  nodeVersion: string;
  appVersion: string;
  buildId: string;
  development: boolean;
  diagnosticVersion: string;
  gatewayProtocolVersion?: number;
}

/** Of this process. */
export function currentEnvironment({
  appVersion,
  buildId,
  development,
}: WrittenProgram): DiagnosticEnvironment {
  return {
    system: process.platform,
    architecture: process.arch,
    // The rest of the text may name whoever built the kernel.
    osVersion: release()
      .replace(/[^\d.]/g, '')
      .slice(0, 40),
    nodeVersion: versionText(process.versions.node),
    appVersion: versionText(appVersion),
    buildId: textOfForm(buildId, BUILD_ID) ?? 'unknown',
    development,
    diagnosticVersion: '1.0.0',
    gatewayProtocolVersion: 1,
  };
}

/** The same of whoever wrote a line of the journal. */
export function checkedEnvironment(environment: unknown): DiagnosticEnvironment {
  const given = fieldsOf(environment);
  return {
    system: choice(given.system, ['win32', 'darwin', 'linux']),
    architecture: choice(given.architecture, ['x64', 'arm64', 'ia32']),
    osVersion: versionText(given.osVersion),
    nodeVersion: versionText(given.nodeVersion),
    appVersion: versionText(given.appVersion),
    buildId: textOfForm(given.buildId, BUILD_ID) ?? 'unknown',
    development: given.development === true,
    diagnosticVersion: versionText(given.diagnosticVersion),
    gatewayProtocolVersion: choice(given.gatewayProtocolVersion, [1]),
  };
}
