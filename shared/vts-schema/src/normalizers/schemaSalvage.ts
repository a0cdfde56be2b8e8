/**
 * Forward-compatible reading: what this version cannot read is removed piece by piece until the rest reads cleanly.
 */
import { z } from 'zod';

type Path = readonly PropertyKey[];
type Issue = z.core.$ZodIssue;

export interface SalvageDrop {
  path: string;
  /** Kind of the issue that caused it. */
  code: string;
  reason: string;
}

/** Healers that must leave something out tell it here, with the path seen from the record they heal. */
export type DropReport = (drop: SalvageDrop) => void;

export type SalvageResult<T> =
  | { success: true; data: T; drops: SalvageDrop[] }
  /** The issues of the first reading, before anything was removed. */
  | { success: false; issues: Issue[] };

/** Issues by which a newer version's value shows itself; the list element around it means nothing without the value. */
export const ENUM_FAMILY_CODES: ReadonlySet<string> = new Set(['invalid_enum', 'invalid_literal', 'invalid_variant']);

// Issues appear inside Chinese warnings and load errors.
export const inChinese = { error: z.locales.zhCN().localeError };

export function salvageParse<S extends z.ZodType>(
  schema: S,
  value: unknown,
  maxPasses = 512,
): SalvageResult<z.output<S>> {
  const first = schema.safeParse(value, inChinese);
  if (first.success) return { success: true, data: first.data, drops: [] };

  const failure = { success: false, issues: first.error.issues } as const;
  const working = jsonCopy(value);
  const drops: SalvageDrop[] = [];
  let open: Issue[] = [];
  for (let pass = 1; pass <= maxPasses; pass++) {
    if (open.length === 0) {
      const reading = schema.safeParse(working, inChinese);
      if (reading.success) return { success: true, data: reading.data, drops };
      open = reading.error.issues;
    }
    const issue = open[0];
    if (!issue) return failure;
    const element = listElementAround(schema, issue.path);
    const siblings = element && (resolveContainer(working, element.path.slice(0, -1)) as unknown[]);
    const count = siblings?.length;
    const removed = repair(working, issue);
    if (removed.length === 0) return failure;
    drops.push(...removed);
    // Reading everything again after each repair would take seconds in a large chapter. Only the element changed.
    open = element ? openAfterRepair(open, element, working, siblings?.length !== count) : [];
  }
  return failure;
}

function jsonCopy(value: unknown): unknown {
  try {
    return JSON.parse(JSON.stringify(value));
  } catch {
    return undefined;
  }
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

/**
 * The library has one code for enumerations and literals, and uses it for missing values and other types too. Only a
 * value of the right type can come from a newer version; the rest are ordinary mistakes.
 */
function issueKind(issue: Issue, root: unknown): string {
  if (issue.code === 'invalid_union' && 'discriminator' in issue) {
    return resolveContainer(root, issue.path) === undefined ? 'invalid_type' : 'invalid_variant';
  }
  if (issue.code !== 'invalid_value') return issue.code;
  const value = resolveContainer(root, issue.path);
  if (!issue.values.some((known) => typeof known === typeof value)) return 'invalid_type';
  return issue.values.length === 1 ? 'invalid_literal' : 'invalid_enum';
}

interface ListElement {
  path: Path;
  schema: z.ZodType;
}

/** The outermost list element on the path, unless a record above it has checks of its own that would have to run again. */
function listElementAround(schema: z.core.$ZodType, path: Path): ListElement | undefined {
  let current = schema;
  for (const [depth, segment] of path.entries()) {
    while (current instanceof z.ZodOptional || current instanceof z.ZodDefault || current instanceof z.ZodPrefault) {
      current = current.unwrap();
    }
    if (current._zod.def.checks?.length) return undefined;
    if (current instanceof z.ZodArray) {
      return { path: path.slice(0, depth + 1), schema: current.element as z.ZodType };
    }
    if (!(current instanceof z.ZodObject)) return undefined;
    current = current.shape[segment as string];
  }
  return undefined;
}

/** The repaired element's own issues come first: its first issue was the first of all. */
function openAfterRepair(open: Issue[], { path, schema }: ListElement, working: unknown, isGone: boolean): Issue[] {
  const last = path.length - 1;
  const index = path[last] as number;
  const elsewhere = open.filter((issue) => !path.every((segment, i) => issue.path[i] === segment));
  if (isGone) {
    const list = path.slice(0, -1);
    return elsewhere.map((issue) => {
      const position = issue.path[last];
      const isLater = typeof position === 'number' && position > index && list.every((s, i) => issue.path[i] === s);
      return isLater ? { ...issue, path: issue.path.with(last, position - 1) } : issue;
    });
  }
  const reading = schema.safeParse(resolveContainer(working, path), inChinese);
  const own = reading.error?.issues ?? [];
  return [...own.map((issue) => ({ ...issue, path: [...path, ...issue.path] })), ...elsewhere];
}

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function resolveContainer(root: unknown, path: Path): unknown {
  let current = root;
  for (const segment of path) {
    if (Array.isArray(current) && typeof segment === 'number') current = current[segment];
    else if (isPlainObject(current) && Object.hasOwn(current, segment)) current = current[String(segment)];
    else return undefined;
  }
  return current;
}

/** The innermost list element that contains the path. */
export function nearestArrayElementPath(root: unknown, path: Path): Path | undefined {
  for (let end = path.length; end > 0; end--) {
    const position = path[end - 1];
    const list = resolveContainer(root, path.slice(0, end - 1));
    if (typeof position === 'number' && Array.isArray(list) && position >= 0 && position < list.length) {
      return path.slice(0, end);
    }
  }
  return undefined;
}

/** Removes what lies at the path, or else the nearest thing around it that can go. Never removes the root. */
export function pruneAt(root: unknown, path: Path): boolean {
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

export function formatPath(path: Path): string {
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
