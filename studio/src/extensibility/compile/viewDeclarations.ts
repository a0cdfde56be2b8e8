/** The views that a runtime extension's entry declares, read from its source. They have to be literals. */
import type { PloqExtensionView } from '#schema';
import { type Expression, parseEntry, type Statement } from './entrySyntax.ts';

/**
 * Narrowed out of the parser's own `Expression` union, so these types follow its syntax tree and
 * need no import of their own.
 */
type ObjectLiteral = Extract<Expression, { type: 'ObjectExpression' }>;
type Member = ObjectLiteral['properties'][number];
type Node =
  | Member
  | Extract<Member, { type: 'ObjectProperty' }>['value']
  | Extract<Statement, { type: 'ExportDefaultDeclaration' }>['declaration'];

/** Reads one field. `label` names it in error messages. */
type FieldReader = (node: Node, label: string) => unknown;

/** Reads the views that the entry declares. The schema of the work's record checks them further. */
export function readRuntimeArtifactViews(source: string, extensionId: string): PloqExtensionView[] {
  const exported = findDefaultExport(parseEntry(source).program.body);
  if (!exported) throw new Error('运行入口缺少 default-export RuntimeVueExtension 声明');
  if (exported.type !== 'ObjectExpression') throw new Error('运行入口 default export 必须是静态对象');
  // Looks a key up without reading the rest of the object. Other top-level members may therefore
  // be methods or spreads, which `properties` would refuse. A key that is itself written as a
  // method gives undefined and is refused below like a missing one.
  const valueOf = (name: string) => {
    const member = exported.properties.find((other) => keyOf(other) === name);
    return member?.type === 'ObjectProperty' ? unwrap(member.value) : undefined;
  };
  const [id, views] = [valueOf('id'), valueOf('views')];
  // The comparison is strict, so a numeric id 5 does not match a manifest id '5'. An id that is no
  // literal fails earlier, inside `literal`, with its own message.
  if (!id || literal(id, '元数据字段') !== extensionId) throw new Error('运行入口 id 与 manifest.id 不一致');
  if (views?.type !== 'ArrayExpression') throw new Error('运行入口 views 必须是静态数组');
  // A hole in the array arrives as null and is refused by `properties`. The cast promises more
  // than is checked here: each present field has been read, but a missing one is simply absent
  // from the result.
  return views.elements.map((view, index) => readFields(view, `views[${index}]`, VIEW_FIELDS) as PloqExtensionView);
}

/**
 * Resolves `export default entry` through the file's top-level variables. The lookup waits until
 * the loop has ended, so the variable may be declared before or after the export. It goes one step
 * only: a variable set to another variable's name gives an Identifier, which the caller refuses.
 * Variables declared inside an `export const` are not collected.
 */
function findDefaultExport(statements: readonly Statement[]): Node | undefined {
  const constants = new Map<string, Node>();
  let exported: Node | undefined;
  for (const statement of statements) {
    if (statement.type === 'ExportDefaultDeclaration') exported = unwrap(statement.declaration);
    if (statement.type !== 'VariableDeclaration') continue;
    for (const { id, init } of statement.declarations) {
      // Destructuring patterns and declarations without a value have no single expression to
      // remember.
      if (id.type === 'Identifier' && init) constants.set(id.name, unwrap(init));
    }
  }
  return exported?.type === 'Identifier' ? constants.get(exported.name) : exported;
}

/** Removes `as` and `satisfies` with their types from an expression. Parentheses have no node in the syntax tree. */
const unwrap = (node: Node): Node =>
  node.type === 'TSAsExpression' || node.type === 'TSSatisfiesExpression' ? unwrap(node.expression) : node;

/**
 * `id`, `'id'` and a numeric key such as `1` (read as '1') all count as fixed names. A computed
 * key gives undefined even when it holds a plain string, as in `['id']`.
 */
function keyOf(member: Member): string | undefined {
  if (member.type === 'SpreadElement' || member.computed) return undefined;
  const { key } = member;
  if (key.type === 'Identifier') return key.name;
  return key.type === 'StringLiteral' || key.type === 'NumericLiteral' ? String(key.value) : undefined;
}

function properties(node: Node | null): Map<string, Node> {
  const object = node && unwrap(node);
  if (object?.type !== 'ObjectExpression') throw new Error('运行扩展声明必须是可静态读取的对象字面量');
  // With a repeated key the last one wins, as it does when JavaScript evaluates the object. Values
  // are stored unwrapped, so field readers can test node types without minding an `as const`.
  return new Map(
    object.properties.map((member) => {
      const key = keyOf(member);
      if (member.type !== 'ObjectProperty' || key === undefined) throw new Error('运行扩展元数据不支持展开或动态属性');
      return [key, unwrap(member.value)];
    }),
  );
}

/** Reads the fields that the object has, in the order of `readers`. */
function readFields(node: Node | null, label: string, readers: Record<string, FieldReader>): Record<string, unknown> {
  // Keys that have no reader are dropped without an error, while a spread, a method or a computed
  // key anywhere in the object still throws. An absent key stays absent rather than becoming
  // undefined.
  const members = properties(node);
  return Object.fromEntries(
    Object.entries(readers)
      .filter(([name]) => members.has(name))
      .map(([name, read]) => [name, read(members.get(name)!, `${label}.${name}`)]),
  );
}

function literal(node: Node, label: string): string | number | boolean {
  if (node.type === 'StringLiteral' || node.type === 'NumericLiteral' || node.type === 'BooleanLiteral') {
    return node.value;
  }
  // A negative number is no literal in the syntax tree but a minus applied to one: `order: -10`
  // comes in as '-' and 10, and leaves as -10. Any other operator, such as a leading plus, is
  // refused.
  if (node.type === 'UnaryExpression' && node.operator === '-' && node.argument.type === 'NumericLiteral') {
    return -node.argument.value;
  }
  const place = node.loc ? `，第 ${node.loc.start.line} 行第 ${node.loc.start.column} 列` : '';
  throw new Error(`${label} 必须是静态字面量，不能执行包代码读取元数据（实际是 ${node.type}${place}）`);
}

/**
 * Refuses in two stages: `literal` rejects anything that would have to be evaluated, then
 * `isAllowed` judges the value. Both messages begin with the label, for example
 * `views[0].button.span`.
 */
const checkedLiteral =
  (isAllowed: (value: unknown) => boolean, refusal: string): FieldReader =>
  (node, label) => {
    const value = literal(node, label);
    if (!isAllowed(value)) throw new Error(`${label} ${refusal}`);
    return value;
  };

/**
 * `includes` compares without conversion, so a span of '2' is refused where 2 is accepted.
 */
const oneOf = (allowed: readonly unknown[], wording: string) =>
  checkedLiteral((value) => allowed.includes(value), `只能是 ${wording}`);

const enumLiteral = (...allowed: string[]) => oneOf(allowed, allowed.map((value) => `'${value}'`).join(' / '));

/**
 * Unlike `stringLiteral`, this lets an empty string through.
 */
const helpLiteral = checkedLiteral((value) => typeof value === 'string', '必须是静态字符串字面量');

/**
 * The trim is only for the test. The value is returned with its outer spaces.
 */
const stringLiteral = checkedLiteral(
  (value) => typeof value === 'string' && value.trim() !== '',
  '必须是非空字符串字面量',
);

const overlayLayerLiteral = oneOf(
  ['hud', 'fullscreen'],
  "'hud'（缺省，全屏弹窗打开时挂起）或 'fullscreen'（浮在弹窗之上）",
);

const modesLiteral: FieldReader = (node, label) => {
  if (node.type !== 'ArrayExpression') throw new Error(`${label} 必须是静态数组`);
  return node.elements.map((mode, index) => {
    // An array such as `['icon', , 'custom']` has null at index 1, which `unwrap` could not read.
    if (!mode) throw new Error(`${label}[${index}] 不能是空位`);
    // `properties` unwraps a field's value but not the elements of an array in it, so that happens
    // here.
    return enumLiteral('icon', 'texture', 'custom')(unwrap(mode), `${label}[${index}]`);
  });
};

const defaultsLiteral: FieldReader = (node, label) => {
  // `properties` would refuse a non-object as well, but its message does not name the field.
  if (node.type !== 'ObjectExpression') throw new Error(`${label} 必须是静态对象`);
  return readFields(node, label, { icon: stringLiteral, label: stringLiteral, texture: stringLiteral });
};

const buttonLiteral: FieldReader = (node, label) =>
  readFields(node, label, {
    span: oneOf([1, 2, 3], '1 / 2 / 3'),
    kind: enumLiteral('icon', 'label', 'image', 'custom'),
    tone: enumLiteral('default', 'accent'),
    modes: modesLiteral,
    defaults: defaultsLiteral,
  });

/**
 * The `Record` over the view's keys makes the type checker demand a reader for each field that is
 * added to `PloqExtensionView`. Fields read with plain `literal` accept numbers and booleans too,
 * so their exact type is left to the schema.
 */
const VIEW_FIELDS: Record<keyof PloqExtensionView, FieldReader> = {
  id: literal,
  slot: literal,
  interactionId: literal,
  order: literal,
  overlayLayer: overlayLayerLiteral,
  help: helpLiteral,
  opens: stringLiteral,
  button: buttonLiteral,
  surface: stringLiteral,
  lane: enumLiteral('content', 'system'),
  presentation: enumLiteral('fullscreen', 'sheet', 'drawer'),
  interactionPresentation: enumLiteral('fullscreen', 'inline'),
};
