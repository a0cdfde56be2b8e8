/** Parses data that may come from a newer version: unreadable parts are removed one by one until the rest is valid. */
import { z } from 'zod';

type Path = readonly PropertyKey[];
type Issue = z.core.$ZodIssue;

export interface SalvageDrop {
  path: string;
  /** The kind of schema issue that caused the removal. */
  code: string;
  reason: string;
}

/** Called by code that repairs a record, for each part that it leaves out. The path begins at this record. */
export type DropReport = (drop: SalvageDrop) => void;

export type SalvageResult<T> =
  | { success: true; data: T; drops: SalvageDrop[] }
  /** The issues of the first reading, before anything was removed. */
  | { success: false; issues: Issue[] };

/** Issues that a newer version's value causes. The whole list element around it is removed, not only the value. */
const ENUM_FAMILY_CODES: ReadonlySet<string> = new Set(['invalid_enum', 'invalid_literal', 'invalid_variant']);

/** Detailed messages with the allowed values, for people and AI callers who write data themselves. */
export const inChinese = { error: z.locales.zhCN().localeError };

const PLAIN_REASONS: Partial<Record<string, string>> = {
  invalid_type: '内容类型不符',
  invalid_value: '不支持的取值',
  invalid_union: '不支持的取值',
  invalid_key: '不支持的字段',
  unrecognized_keys: '不支持的字段',
  too_small: '超出允许的范围',
  too_big: '超出允许的范围',
};

/** Short messages for the author of a work, about parts that couldn't be loaded. */
export const inPlainWords = {
  error: ({ code, input }: z.core.$ZodRawIssue) =>
    input === undefined ? '缺少内容' : (PLAIN_REASONS[code] ?? '内容无法识别'),
};

export function salvageParse<S extends z.ZodType>(
  schema: S,
  value: unknown,
  maxPasses = 512,
): SalvageResult<z.output<S>> {
  const reader = new PartReader();
  const drops: SalvageDrop[] = [];
  let working = value;
  for (let pass = 1; pass <= maxPasses; pass++) {
    const { data, issue } = reader.read(schema, working);
    if (!issue) return { success: true, data: data as z.output<S>, drops };
    working = copyAlong(working, issue.path);
    const removed = repair(working, issue);
    if (removed.length === 0) break;
    drops.push(...removed);
  }
  return { success: false, issues: schema.safeParse(value, inPlainWords).error?.issues ?? [] };
}

/** The parsed value, or the first issue found in it. */
interface Reading {
  data?: unknown;
  issue?: Issue | undefined;
}

/** Parses lists element by element and caches the results, so a repair parses one element again, not all of them. */
class PartReader {
  readonly #readings = new Map<z.core.$ZodType, Map<unknown, Reading>>();

  read(schema: z.core.$ZodType, value: unknown): Reading {
    let plain = schema;
    while (plain instanceof z.ZodOptional || plain instanceof z.ZodDefault || plain instanceof z.ZodPrefault) {
      plain = plain.unwrap();
    }
    // If the schema of a list or record has extra checks, it can only be parsed as a whole.
    if (!plain._zod.def.checks?.length) {
      if (plain instanceof z.ZodArray && Array.isArray(value)) return this.#readList(plain.element, value);
      if (plain instanceof z.ZodObject && isPlainObject(value)) {
        const { catchall } = plain.def;
        if (!catchall || catchall instanceof z.ZodUnknown) return this.#readRecord(plain, value, Boolean(catchall));
      }
    }
    return readWhole(schema, value);
  }

  #readList(schema: z.core.$ZodType, list: unknown[]): Reading {
    const known = this.#readings.get(schema) ?? new Map<unknown, Reading>();
    this.#readings.set(schema, known);
    const data: unknown[] = [];
    for (const [index, element] of list.entries()) {
      const reading = known.get(element) ?? readWhole(schema, element);
      if (reading.issue) return issueUnder(index, reading.issue);
      if (typeof element === 'object') known.set(element, reading);
      data.push(reading.data);
    }
    return { data };
  }

  #readRecord({ shape }: z.ZodObject, record: Record<string, unknown>, keepsUnknown: boolean): Reading {
    const data: [string, unknown][] = [];
    for (const [key, field] of Object.entries(shape)) {
      const reading = this.read(field, Object.hasOwn(record, key) ? record[key] : undefined);
      if (reading.issue) return issueUnder(key, reading.issue);
      if (reading.data !== undefined) data.push([key, reading.data]);
    }
    if (keepsUnknown) data.push(...Object.entries(record).filter(([key]) => !Object.hasOwn(shape, key)));
    return { data: Object.fromEntries(data) };
  }
}

function readWhole(schema: z.core.$ZodType, value: unknown): Reading {
  const { data, error } = z.safeParse(schema, value, inPlainWords);
  return error ? { issue: error.issues[0] } : { data };
}

function issueUnder(segment: PropertyKey, issue: Issue): Reading {
  return { issue: { ...issue, path: [segment, ...issue.path] } };
}

/** Copies only the objects on an issue's path, which a repair may then change. Others stay shared with the caller. */
function copyAlong(value: unknown, [segment, ...rest]: Path): unknown {
  if (typeof value !== 'object' || value === null) return value;
  const copy = (Array.isArray(value) ? [...value] : { ...value }) as Record<PropertyKey, unknown>;
  if (segment !== undefined && Object.hasOwn(copy, segment)) copy[segment] = copyAlong(copy[segment], rest);
  return copy;
}

function repair(working: unknown, issue: Issue): SalvageDrop[] {
  const drop = (path: Path): SalvageDrop => ({
    path: formatPath(path),
    code: issueKind(issue, working),
    reason: issue.message,
  });
  if (issue.code === 'unrecognized_keys') {
    const record = resolveContainer(working, issue.path);
    if (!isPlainObject(record)) return [];
    return issue.keys
      .filter((key) => Object.hasOwn(record, key) && delete record[key])
      .map((key) => drop([...issue.path, key]));
  }
  const isUnknownValue = ENUM_FAMILY_CODES.has(issueKind(issue, working));
  const target = (isUnknownValue && nearestArrayElementPath(working, issue.path)) || issue.path;
  const found = drop(target);
  return pruneAt(working, target) ? [found] : [];
}

/** Names an issue's kind. Zod's codes don't tell a newer version's unknown value from a missing or mistyped one. */
function issueKind(issue: Issue, root: unknown): string {
  if (issue.code === 'invalid_union' && 'discriminator' in issue) {
    return resolveContainer(root, issue.path) === undefined ? 'invalid_type' : 'invalid_variant';
  }
  // Only a map whose keys are an enumeration can have an invalid key.
  if (issue.code === 'invalid_key') return 'invalid_enum';
  if (issue.code !== 'invalid_value') return issue.code;
  const value = resolveContainer(root, issue.path);
  if (!issue.values.some((known) => typeof known === typeof value)) return 'invalid_type';
  return issue.values.length === 1 ? 'invalid_literal' : 'invalid_enum';
}

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function resolveContainer(root: unknown, path: Path): unknown {
  let current = root;
  for (const segment of path) {
    if (Array.isArray(current) && typeof segment === 'number') current = current[segment];
    else if (isPlainObject(current) && Object.hasOwn(current, segment)) current = current[String(segment)];
    else return undefined;
  }
  return current;
}

/** Finds the innermost list element around the value at `path`. */
function nearestArrayElementPath(root: unknown, path: Path): Path | undefined {
  for (let end = path.length; end > 0; end--) {
    const position = path[end - 1];
    const list = resolveContainer(root, path.slice(0, end - 1));
    if (typeof position === 'number' && Array.isArray(list) && position >= 0 && position < list.length) {
      return path.slice(0, end);
    }
  }
  return undefined;
}

/** Removes the value at `path` or, if there is none, the nearest value around it. Never removes the root. */
function pruneAt(root: unknown, path: Path): boolean {
  for (let end = path.length; end > 0; end--) {
    const parent = resolveContainer(root, path.slice(0, end - 1));
    const last = path[end - 1] as PropertyKey;
    if (Array.isArray(parent) && typeof last === 'number' && last >= 0 && last < parent.length) {
      parent.splice(last, 1);
      return true;
    }
    if (isPlainObject(parent) && Object.hasOwn(parent, last)) return delete parent[String(last)];
  }
  return false;
}

function formatPath(path: Path): string {
  return path.map(String).join('.');
}

export function formatSchemaIssues(error: unknown): string {
  const { issues, errors } = (isPlainObject(error) ? error : {}) as { issues?: unknown; errors?: unknown };
  const list = issues ?? errors;
  if (!Array.isArray(list) || list.length === 0) return error instanceof Error ? error.message : String(error);
  return list
    .map((issue: { path?: Path; message: string }) => `${issue.path ? formatPath(issue.path) : '?'}: ${issue.message}`)
    .join('; ');
}
