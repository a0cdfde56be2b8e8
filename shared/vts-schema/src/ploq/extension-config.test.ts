/*
 * Declarations, configurations and result variables are sent through the validators, and the tests
 * compare what comes back as well as the error texts. A checked schema is the input for the next
 * step: persistedConfigSchema filters it, and validateRuntimeConfig measures configurations
 * against it. Result variables go from validateViewResultVariables through toStageResultVariable
 * into the stage's own schema. Since the validators stop at the first mistake, the expected
 * messages also fix the order in which checks run.
 */
import { expect, test } from 'vitest';
import {
  persistedConfigSchema,
  toStageResultVariable,
  validateConfigSchema,
  validateViewConfigSchemas,
  validateViewResultVariables,
} from './extension-config.ts';
import { validateRuntimeConfig } from './extension-config-values.ts';
import { StageLocalVariableSchema } from './stage-behaviour.ts';

const option = (value: string) => ({ value, label: value });

test('a schema keeps what this version knows of each declaration', () => {
  // `unit`, `z` and `extra` are members that the validator doesn't know, and must be gone from the
  // result. The table has none, so it is expected back unchanged.
  const fields = {
    speed: { type: 'number', label: '速度', min: 0, unit: 'km/h' },
    at: { type: 'vec2', label: '位置', description: '中心', default: { x: 1, y: 2, z: 3 } },
    rows: { type: 'table', label: '表', columns: [{ key: 'k', label: 'K', type: 'number' }], default: [{ k: 1 }, {}] },
    trial: { type: 'host', label: '试用', host: { id: 'bench', persist: false, extra: 1 } },
  };
  const schema = validateConfigSchema(fields);
  // Comparing JSON text also fixes the order of members: type, label and description first, then
  // those of the kind.
  expect(JSON.stringify(schema)).toBe(
    JSON.stringify({
      speed: { type: 'number', label: '速度', min: 0 },
      at: { type: 'vec2', label: '位置', description: '中心', default: { x: 1, y: 2 } },
      rows: fields.rows,
      trial: { type: 'host', label: '试用', host: { id: 'bench', persist: false } },
    }),
  );
  // Only `trial` drops out, because its host has `persist: false`.
  expect(Object.keys(persistedConfigSchema(schema))).toEqual(['speed', 'at', 'rows']);
});

test('the first mistake of a declaration is named', () => {
  const columns = [{ key: 'k', label: 'K', type: 'number' }];
  // Each declaration is read as field "s". { type: 'number', min: 'a' } also lacks a label, but
  // the bad `min` is named, since a kind's own members are read before the label. For a default
  // that doesn't fit, the path appears twice, because the message of the value check is wrapped in
  // that of the schema check.
  const cases: [declaration: unknown, problem: string][] = [
    [{ type: 'number', label: 'S', min: 5, max: 1 }, 'configSchema["s"] min 5 大于 max 1'],
    [
      { type: 'number', label: 'S', max: 10, default: 12 },
      'configSchema["s"].default 不合法：configSchema["s"].default 大于上限 10',
    ],
    [{ type: 'number', min: 'a' }, 'configSchema["s"].min 必须是有限数字'],
    [{ type: 'number' }, 'configSchema["s"] 缺少 label（字段显示名，必填非空字符串）'],
    [
      { type: 'date', label: 'S' },
      'configSchema["s"] 未知类型 "date"；支持 number/string/boolean/color/select/vec2/table/asset/host',
    ],
    [{ type: 'select', label: 'S', options: [option('a'), option('a')] }, 'configSchema["s"].options 值重复：a'],
    [{ type: 'select', label: 'S', options: [] }, 'configSchema["s"].options 必须是非空数组（select 至少一个选项）'],
    [
      { type: 'select', label: 'S', options: [{ value: 'a' }] },
      'configSchema["s"].options[0] 缺少 label（字段显示名，必填非空字符串）',
    ],
    [{ type: 'table', label: 'S', columns: [...columns, ...columns] }, 'configSchema["s"].columns 列 key 重复：k'],
    [
      { type: 'color', label: 'S', default: 'red' },
      'configSchema["s"].default 不合法：configSchema["s"].default 必须是十六进制颜色（#rgb / #rgba / #rrggbb / #rrggbbaa）',
    ],
    [
      { type: 'host', label: 'S', host: { id: ' ' } },
      'configSchema["s"].host.id 必须是非空字符串（宿主组件白名单 id）',
    ],
    [[], 'configSchema["s"] 必须是字段声明对象'],
  ];
  for (const [declaration, problem] of cases) {
    // Passing an Error compares the whole message, while a plain string would only have to occur
    // in it. The view id "view" is not part of the expected text.
    expect(() => validateViewConfigSchemas({ view: { s: declaration } })).toThrow(
      new Error(`CONFIG_SCHEMA_INVALID: ${problem}`),
    );
  }
});

test('a configuration holds declared fields with fitting values', () => {
  const schema = validateConfigSchema({
    x: { type: 'number', label: 'X', min: 0 },
    tint: { type: 'color', label: '颜色' },
    mode: { type: 'select', label: '方式', options: [option('a'), option('b')] },
    rows: {
      type: 'table',
      label: '表',
      columns: [
        { key: 'exit', label: '出口', type: 'option' },
        { key: 'score', label: '分', type: 'number' },
      ],
    },
  });
  const context = {
    optionChoices: [
      { value: 'exit-a', label: '左' },
      { value: 'exit-b', label: '右' },
    ],
  };
  // Covers the permitted edges at once: a four-digit colour, a known exit, a row without cells, a
  // field that is undefined and a declared field, `mode`, that is missing.
  const config = { tint: '#abcd', rows: [{ exit: 'exit-a' }, {}], x: undefined };
  // toBe asks for the very same object, so a validator that returned a copy would fail here.
  expect(validateRuntimeConfig(schema, config, context)).toBe(config);
  expect(() => validateRuntimeConfig({}, { anything: 1 })).not.toThrow();
  // The same exit is refused further down with the context. Without it there are no exits to
  // compare with, so any non-empty id passes.
  expect(() => validateRuntimeConfig(schema, { rows: [{ exit: 'exit-c' }] })).not.toThrow();

  // `toString` guards the own-property test, since every plain object inherits that name. In the
  // last case the empty first row is valid, so the error has to point at row index 1.
  const cases: [config: Record<string, unknown>, problem: string][] = [
    [{ x: -1 }, 'config["x"] 小于下限 0'],
    [{ toString: 1 }, 'config["toString"] 不是 configSchema 声明的字段（已声明：x, tint, mode, rows）'],
    [{ tint: '#abcde' }, 'config["tint"] 必须是十六进制颜色（#rgb / #rgba / #rrggbb / #rrggbbaa）'],
    [{ mode: 'c' }, 'config["mode"] 必须是选项之一 [a, b]'],
    [{ rows: [{ name: 1 }] }, 'config["rows"][0].name 不是已声明的列（已声明：exit, score）'],
    [{ rows: [{ exit: 0 }] }, 'config["rows"][0].exit 必须是非空字符串（存储出口 id；绝不允许填序号/下标）'],
    [
      { rows: [{}, { exit: 'exit-c' }] },
      'config["rows"][1].exit 出口 "exit-c" 不属于该交互节点的真实出口 [exit-a(左), exit-b(右)]',
    ],
  ];
  for (const [wrong, problem] of cases) {
    expect(() => validateRuntimeConfig(schema, wrong, context)).toThrow(new Error(`CONFIG_VALUE_INVALID: ${problem}`));
  }
});

test('result variables become local variables of the stage', () => {
  // `type` and `description` are left out so that the schema's defaults, 'number' and '', must
  // supply them.
  const score = { name: 'score', label: '得分', defaultValue: 0 };
  const { game } = validateViewResultVariables({ game: [score] });
  expect(game).toEqual([{ ...score, type: 'number', description: '' }]);
  const local = toStageResultVariable({ ...game![0]!, extensionId: 'ext', viewId: 'game' });
  // Parsing with the stage's schema shows that the converted variable is one the stage accepts,
  // with nothing lost or added.
  expect(StageLocalVariableSchema.parse(local)).toEqual({
    ...game![0],
    source: 'extension',
    extensionId: 'ext',
    viewId: 'game',
  });

  expect(() => validateViewResultVariables({ game: [score, score] })).toThrow(
    'RESULT_VARIABLES_INVALID: 视图 game 的结果变量名重复：score',
  );
  // The string '0' breaks two rules for a number, being of the wrong type and not finite. Both
  // issues must appear, joined by "；".
  expect(() => validateViewResultVariables({ game: [{ ...score, defaultValue: '0' }] })).toThrow(
    'RESULT_VARIABLES_INVALID: viewResultVariables["game"][0] ' +
      'defaultValue: RESULT_VARIABLE_DEFAULT_MISMATCH: score 声明为 number，defaultValue 必须是 number；' +
      'defaultValue: RESULT_VARIABLE_DEFAULT_INVALID: score 的 defaultValue 必须是有限数字',
  );
});
