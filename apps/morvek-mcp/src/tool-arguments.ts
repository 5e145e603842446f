// Checks what an assistant hands to a tool, before anything of it leaves this process.
import { Ajv, type ErrorObject, type ValidateFunction } from 'ajv';
import type { McpToolName } from '#shared/aicollab/tool-names.ts';
import { type Fields, fieldsOf, isRecord, textOf } from '#shared/unknown-values.ts';
import { AdapterError } from './gatewayClient.ts';
import { TOOL_DEFINITIONS } from './tool-definitions.ts';

/** "restore_password", "密码" */
const PASSWORD_KEY = /pass(?:word|wd|phrase|code)|密码|口令/i;

/**
 * `verbose` puts the parent schema on each error, from which faultText takes the parameter's
 * description. Ajv stops at the first fault by default, so one error is all there is to report.
 */
const ajv = new Ajv({ strict: false, verbose: true });
/**
 * Filled on the first call of a tool, so each schema is compiled once.
 */
const validators = new Map<McpToolName, ValidateFunction>();

/** The arguments under the names that the application has for them: "job_id" is its `jobId`. */
export function checkedArguments(tool: McpToolName, given: unknown): Fields {
  // The results name things as the application does, and assistants copy that.
  const args = withoutEmptyLists(renameKeys(given ?? {}, toSnakeCase));
  // Runs before the schema check, which would report such a key merely as an unsupported
  // parameter. It looks at key names at any depth, not at values.
  if (hasPassword(args)) throw new AdapterError('INVALID_ARGUMENTS', '还原密码只可在Tavrin本机输入');
  let validate = validators.get(tool);
  if (!validate) {
    validate = ajv.compile(TOOL_DEFINITIONS[tool].inputSchema);
    validators.set(tool, validate);
  }
  // The schemas use snake_case, so the names turn back only after this check: jobId is checked as
  // job_id and returned as jobId.
  if (!validate(args)) throw new AdapterError('INVALID_TOOL_ARGUMENTS', faultText(validate.errors?.[0]));
  return renameKeys(args, toCamelCase) as Fields;
}

function faultText(fault: ErrorObject | undefined): string {
  const { keyword, instancePath = '', params = {}, parentSchema } = fault ?? {};
  // "/file_settings/0/source_path" becomes "file_settings.0.source_path".
  const place = instancePath.slice(1).replaceAll('/', '.');
  // At the top level the place is empty and is filtered out, giving "job_id" rather than
  // ".job_id".
  if (keyword === 'required') return `缺少参数 ${[place, params.missingProperty].filter(Boolean).join('.')}`;
  if (keyword === 'additionalProperties') {
    return `不支持参数 ${params.additionalProperty}；只传路径和设置，不得传入文件内容`;
  }
  if (Array.isArray(params.allowedValues)) {
    return `参数 ${place} 的值无效，可用的值：${params.allowedValues.join('、')}`;
  }
  const meaning = textOf(fieldsOf(parentSchema).description);
  return `参数 ${place} 的值无效${meaning && `，应为：${meaning}`}`;
}

function hasPassword(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(hasPassword);
  return (
    isRecord(value) &&
    Object.entries(value).some(([key, item]) => PASSWORD_KEY.test(key) || hasPassword(item))
  );
}

/** Some assistants fill in every parameter: a list of nothing asks for nothing. */
function withoutEmptyLists(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutEmptyLists);
  if (!isRecord(value)) return value;
  // The key goes together with its empty list, since `minItems: 1` would refuse the call. Items of
  // a list stay: `[{ output_formats: [] }]` becomes `[{}]`.
  const filled = Object.entries(value).filter(([, item]) => !(Array.isArray(item) && item.length === 0));
  return Object.fromEntries(filled.map(([key, item]) => [key, withoutEmptyLists(item)]));
}

function renameKeys(value: unknown, rename: (key: string) => string): unknown {
  if (Array.isArray(value)) return value.map((item) => renameKeys(item, rename));
  if (!isRecord(value)) return value;
  // Values are kept as given. If two keys end up with the same name, such as jobId and job_id, the
  // later one wins.
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [rename(key), renameKeys(item, rename)]),
  );
}

function toSnakeCase(key: string): string {
  return key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
}

function toCamelCase(key: string): string {
  return key.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());
}
