/** Describes operations to models: the name, one line of description, and the parameters as JSON Schema. */
import { z } from 'zod';
import type { StudioApiDefinition } from '#studio/state/operations/studioApi.ts';

export type JsonSchema = Record<string, unknown>;

export interface McpToolDescriptor {
  name: string;
  description: string;
  inputSchema: JsonSchema & { type: 'object' };
}

export const apiIdToToolName = (id: string): string => `vantoro_${id.replaceAll('.', '_')}`;

export function apiToMcpTool({ id, category, title, description, parameters }: StudioApiDefinition): McpToolDescriptor {
  return {
    name: apiIdToToolName(id),
    description: `[${category.toUpperCase()}] ${title}：${description}`,
    inputSchema: { ...schemaToJsonSchema(parameters), type: 'object' },
  };
}

/** Marks a record whose fields are described elsewhere: its JSON Schema has only `fieldsShown`, but all are checked. */
export const describedElsewhere = <Schema extends z.ZodObject>(
  schema: Schema,
  description: string,
  fieldsShown: readonly (keyof Schema['shape'])[] = [],
): Schema => schema.meta({ description, fieldsShown });

/** Converts a schema to the common keywords of JSON Schema. `inFull` also lists fields described elsewhere. */
export function schemaToJsonSchema(schema: z.core.$ZodType, inFull = false): JsonSchema {
  let inner = schema;
  let description = descriptionOf(schema);
  let isNullable = false;
  for (let next = unwrap(inner); next; next = unwrap(inner)) {
    description ??= descriptionOf(inner);
    isNullable ||= inner instanceof z.ZodNullable;
    inner = next;
  }
  if (isNullable) return present({ description, anyOf: [schemaToJsonSchema(inner, inFull), { type: 'null' }] });
  return present({ description: description ?? descriptionOf(inner), ...keywordsOf(inner, inFull) });
}

const descriptionOf = (schema: z.core.$ZodType) => z.globalRegistry.get(schema)?.description;

function unwrap(schema: z.core.$ZodType): z.core.$ZodType | null {
  if (schema instanceof z.ZodNullable || mayBeLeftOut(schema)) return schema.unwrap();
  if (schema instanceof z.ZodPipe) return schema.in instanceof z.ZodTransform ? schema.out : schema.in;
  return null;
}

const mayBeLeftOut = (schema: z.core.$ZodType) =>
  schema instanceof z.ZodOptional ||
  schema instanceof z.ZodDefault ||
  schema instanceof z.ZodPrefault ||
  schema instanceof z.ZodCatch;

function keywordsOf(schema: z.core.$ZodType, inFull: boolean): JsonSchema {
  const convert = (part: z.core.$ZodType) => schemaToJsonSchema(part, inFull);
  if (schema instanceof z.ZodNull) return { type: 'null' };
  if (schema instanceof z.ZodBoolean) return { type: 'boolean' };
  if (schema instanceof z.ZodString) {
    return { type: 'string', minLength: schema.minLength ?? undefined, maxLength: schema.maxLength ?? undefined };
  }
  if (schema instanceof z.ZodNumber) {
    const type = schema.format?.includes('int') ? 'integer' : 'number';
    return { type, minimum: declaredBound(schema.minValue), maximum: declaredBound(schema.maxValue) };
  }
  if (schema instanceof z.ZodEnum) return { type: 'string', enum: schema.options };
  if (schema instanceof z.ZodLiteral) {
    const [value, ...others] = schema.values;
    if (others.length > 0) return { enum: [value, ...others] };
    return { type: value === null ? 'null' : undefined, const: value };
  }
  if (schema instanceof z.ZodDiscriminatedUnion) return { oneOf: schema.options.map(convert) };
  if (schema instanceof z.ZodUnion) return { anyOf: schema.options.map(convert) };
  if (schema instanceof z.ZodArray) {
    return { type: 'array', items: convert(schema.element), ...lengthBounds(schema) };
  }
  if (schema instanceof z.ZodObject) return objectKeywords(schema, inFull);
  if (schema instanceof z.ZodRecord) {
    return { type: 'object', additionalProperties: convert(schema.valueType) };
  }
  return {};
}

/** Leaves out bounds that weren't declared: Zod gives each integer the range of safe integers. */
const declaredBound = (bound: number | null) =>
  bound !== null && Math.abs(bound) < Number.MAX_SAFE_INTEGER ? bound : undefined;

function lengthBounds({ def }: z.ZodArray): JsonSchema {
  const checks = def.checks ?? [];
  const exact = checks.find((check) => check instanceof z.core.$ZodCheckLengthEquals)?._zod.def.length;
  return {
    minItems: exact ?? checks.find((check) => check instanceof z.core.$ZodCheckMinLength)?._zod.def.minimum,
    maxItems: exact ?? checks.find((check) => check instanceof z.core.$ZodCheckMaxLength)?._zod.def.maximum,
  };
}

function objectKeywords(schema: z.ZodObject, inFull: boolean): JsonSchema {
  const fieldsShown = inFull ? undefined : (schema.meta()?.fieldsShown as readonly string[] | undefined);
  const fields = Object.entries<z.core.$ZodType>(schema.shape).filter(([name]) => fieldsShown?.includes(name) ?? true);
  const required = fields.filter(([, field]) => !mayBeLeftOut(field)).map(([name]) => name);
  return {
    type: 'object',
    properties:
      fieldsShown?.length === 0
        ? undefined
        : Object.fromEntries(fields.map(([name, field]) => [name, schemaToJsonSchema(field, inFull)])),
    // Some clients drop fields that a schema doesn't list, unless it allows more.
    additionalProperties: fieldsShown ? true : schema.def.catchall instanceof z.ZodNever ? false : undefined,
    required: required.length > 0 ? required : undefined,
  };
}

const present = (keywords: JsonSchema): JsonSchema =>
  Object.fromEntries(Object.entries(keywords).filter(([, value]) => value !== undefined));
