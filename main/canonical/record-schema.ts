import type { Ajv, ErrorObject, ValidateFunction } from 'ajv';
import { loadAjv } from '#main/base/late-packages.ts';

export type JsonSchema = Record<string, unknown>;

interface SchemaIssue {
  code: string;
  /** Keys and list indexes down to the failing field; empty for the record itself. */
  path: string[];
  message: string;
}

type ParseResult<T> = { success: true; data: T } | { success: false; issues: SchemaIssue[] };

/** A rule that looks at several fields at once; it is asked only about records of the right form. */
export interface RecordRule<T> {
  fails: (record: T) => boolean;
  message: string;
}

export interface RecordSchema<T> {
  safeParse(value: unknown): ParseResult<T>;
}

let validator: Ajv | undefined;

export function createRecordSchema<T>(schema: JsonSchema, rule?: RecordRule<T>): RecordSchema<T> {
  // Compiled on first use: most processes that load the contracts never validate.
  let validate: ValidateFunction<T> | undefined;
  return {
    safeParse(value) {
      validator ??= new (loadAjv().Ajv)({ allErrors: true, strictTypes: false });
      validate ??= validator.compile<T>(schema);
      if (!validate(value)) return { success: false, issues: (validate.errors ?? []).map(toIssue) };
      if (rule?.fails(value)) {
        return { success: false, issues: [{ code: 'custom', path: [], message: rule.message }] };
      }
      return { success: true, data: value };
    },
  };
}

function toIssue(error: ErrorObject): SchemaIssue {
  const path = error.instancePath
    .split('/')
    .slice(1)
    .map((key) => key.replaceAll('~1', '/').replaceAll('~0', '~'));
  if (error.keyword === 'required') path.push(String(error.params.missingProperty));
  return { code: error.keyword, path, message: error.message ?? error.keyword };
}
