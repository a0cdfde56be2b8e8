/** The settings and result variables that a runtime extension's entry exports as literals. */
import {
  type ConfigSchema,
  validateConfigSchema,
  validateViewConfigSchemas,
  validateViewResultVariables,
  type ViewConfigSchemas,
  type ViewResultVariables,
} from '#schema';
import { type ParsedEntry, parseEntry } from './entrySyntax.ts';
import { parseStaticValue, schemaError } from './schemaReader.ts';

export interface StaticSchemas {
  configSchema: ConfigSchema;
  viewConfigSchemas?: ViewConfigSchemas;
  viewResultVariables?: ViewResultVariables;
}

/** The types that the error message asks for when a declaration has another form. */
const TYPE_NAMES = {
  configSchema: 'ConfigSchema',
  viewConfigSchemas: 'Record<string, ConfigSchema>',
  viewResultVariables: 'ViewResultVariables',
};

type Name = keyof typeof TYPE_NAMES;

export function extractStaticSchemas(source: string): StaticSchemas {
  const entry = parseEntry(source, { tokens: true, errorRecovery: true });
  const extract = <Value>(name: Name, validate: (value: unknown) => Value) => {
    const index = findInitializer(entry, name);
    return index === undefined ? undefined : validate(parseStaticValue({ text: source, index }));
  };
  const configSchema = extract('configSchema', validateConfigSchema) ?? {};
  const viewConfigSchemas = extract('viewConfigSchemas', validateViewConfigSchemas);
  const viewResultVariables = asResultVariables(() => extract('viewResultVariables', validateViewResultVariables));
  return {
    configSchema,
    ...(viewConfigSchemas && { viewConfigSchemas }),
    ...(viewResultVariables && { viewResultVariables }),
  };
}

/** Rewords errors in result variables, since the reader's messages name `configSchema`. */
function asResultVariables<Value>(read: () => Value): Value {
  try {
    return read();
  } catch (error) {
    const message = (error as Error).message
      .replaceAll('CONFIG_SCHEMA_INVALID', 'RESULT_VARIABLES_INVALID')
      .replaceAll('configSchema', 'viewResultVariables');
    throw new Error(message, { cause: error });
  }
}

/** Gives the position of the value in `export const name = …`. Throws if the name occurs only in another form. */
function findInitializer({ program, tokens }: ParsedEntry, name: Name): number | undefined {
  const declarator = program.body
    .flatMap((statement) => (statement.type === 'ExportNamedDeclaration' && statement.declaration) || [])
    .flatMap((declared) =>
      declared.type === 'VariableDeclaration' && declared.kind === 'const' ? declared.declarations : [],
    )
    .find(({ id }) => id.type === 'Identifier' && id.name === name);
  if (declarator?.init) return declarator.init.start!;
  if (declarator) throw schemaError(`${name} 声明缺少「= {…}」初始化`);

  const words = tokens as { type: { label?: string }; value: unknown }[];
  if (!words.some(({ type, value }) => type.label === 'name' && value === name)) return undefined;
  const form = `export const ${name}: ${TYPE_NAMES[name]} = {静态对象字面量}`;
  throw schemaError(`${name} 必须在 runtime 入口用「${form}」声明；不支持 re-export、内联进 default 导出或表达式赋值`);
}
