// 本文件在创建扩展时自动生成，内容与开发文档 06-api-reference 手工保持一致。
// 其中的类型只通过 `import type` 使用，Studio 打包时会将其擦除，因此不会给运行时增加任何内容。
declare module 'vts-extension-sdk' {
  // ---- 核心概念

  export interface Registry<T extends { id: string }> {
    /** id 已被他人占用时抛出「重复注册」。 */
    register(entry: T): void;
    get(id: string): T | undefined;
    /** 按注册顺序。 */
    getAll(): T[];
    /**
     * wrapRegistryForExtension asks this for ids in the extension's own namespace, and clears an
     * entry that is already there instead of running into the duplicate error.
     */
    has(id: string): boolean;
    /** 没有该条目时返回 false。 */
    unregister(id: string): boolean;
  }

  /** 只看 equals、notEquals、truthy 中最先出现的一项；三项都没有时，值为真即成立。 */
  export interface WhenClause {
    /**
     * Names the value in the context that is tested.
     */
    key: string;
    /**
     * With `{ key: 'nodeKind', equals: 'scene', truthy: true }` the comparison alone counts, and
     * truthy is not looked at.
     */
    equals?: unknown;
    notEquals?: unknown;
    truthy?: boolean;
  }

  // The values are unknown, so code that reads a key has to check its type first. The contexts of
  // commands, panels and the status bar are aliases of this type, so the compiler doesn't tell
  // them apart.
  export type EvalContext = Record<string, unknown>;

  // The fallback is required here, while the `t` of InspectorContext lets it be left out.
  export type TranslateFn = (key: string, fallback: string, params?: Record<string, string | number>) => string;

  // ---- 创作期扩展点

  export type CommandContext = EvalContext;

  export interface CommandDescriptor {
    id: string;
    when?: WhenClause[];
    /** 可以返回 Promise。 */
    run(ctx: CommandContext, ...args: unknown[]): unknown;
  }

  // execute gives a promise even if the command's run returns a plain value, so its callers have
  // to await it. The result is unknown and needs a check before use.
  export interface CommandRegistry extends Registry<CommandDescriptor> {
    /** 返回命令的结果，因此也可用于扩展之间的问答。 */
    execute(id: string, ctx: CommandContext, ...args: unknown[]): Promise<unknown>;
  }

  export interface DialogOptions {
    /** 弹窗实例的 id：同一 id 只会打开一个。 */
    id?: string;
    /** 可以传入，但不起作用。 */
    zIndex?: number;
  }

  export interface DialogDescriptor {
    id: string;
    /** 组件，自行绘制窗口与遮罩；除传入的 props 外还会收到 open、onCancel、onConfirm。 */
    component: unknown;
  }

  // P is taken from the props that are passed and isn't tied to the registered component, so the
  // compiler can't tell whether they fit it. The id that open takes names the descriptor; the one
  // it returns names the open instance.
  export interface DialogRegistry extends Registry<DialogDescriptor> {
    /** 返回弹窗实例的 id。 */
    open<P>(id: string, props: P, options?: DialogOptions): string;
  }

  export type PanelContext = EvalContext;

  export interface PanelDescriptor {
    id: string;
    /** 默认在左侧。 */
    side?: 'left' | 'right';
    icon: unknown;
    /**
     * Receives the translator and the context, so the label can depend on the language and on the
     * state of the editor.
     */
    getLabel(t: TranslateFn, ctx: EvalContext): string;
    /** 小的在前。 */
    order: number;
    when?: WhenClause[];
    /** 作为组件渲染，props 即上下文的各个键。 */
    render(ctx: PanelContext): unknown;
  }

  // Adds nothing to Registry, unlike the registries for commands, dialogs and menus, which have a
  // method of their own.
  export type PanelRegistry = Registry<PanelDescriptor>;

  // The registered form of an item. getItemsFor turns it into a ResolvedMenuItem, where getLabel
  // has become a text and the conditions are settled. A separator needs an id, an order and
  // getLabel too, since the type doesn't make them optional for it.
  export interface MenuItemDescriptor {
    id: string;
    /** file、edit、run、language、settings、help、canvas-context 或 resource-pool-context。 */
    menuId: string;
    getLabel(t: TranslateFn, ctx: EvalContext): string;
    icon?: unknown;
    danger?: boolean;
    separator?: boolean;
    order: number;
    commandId?: string;
    /** 不成立时隐藏。 */
    when?: WhenClause[];
    /** 不成立时置灰。 */
    enabledWhen?: WhenClause[];
  }

  // Has no menuId, order or conditions, because these are dealt with by the time an item takes
  // this form. disabled is the reverse of the descriptor's enabledWhen: it is set when that
  // condition fails.
  export interface ResolvedMenuItem {
    id: string;
    label?: string;
    separator?: boolean;
    icon?: unknown;
    danger?: boolean;
    commandId?: string;
    disabled?: boolean;
  }

  export interface MenuRegistry extends Registry<MenuItemDescriptor> {
    getItemsFor(menuId: string, t: TranslateFn, ctx: EvalContext): ResolvedMenuItem[];
  }

  export type StatusBarContext = EvalContext;

  export interface StatusBarItemDescriptor {
    id: string;
    /** 小的靠左。 */
    order: number;
    when?: WhenClause[];
    render(ctx: StatusBarContext): unknown;
  }

  export type StatusBarRegistry = Registry<StatusBarItemDescriptor>;

  // ---- 声明式属性面板组件

  export type PropertyControlType =
    | 'text'
    | 'textarea'
    | 'number'
    | 'slider'
    | 'toggle'
    | 'select'
    | 'color'
    | 'asset'
    | 'button'
    | 'button_group'
    | 'custom';

  export interface SelectOptionItem {
    label: string;
    /**
     * Not limited to strings, so numbers, booleans or objects can be offered as choices.
     */
    value: unknown;
    icon?: unknown;
    /** 选中该项且属性没有自己的 help 时，作为说明行显示。 */
    description?: string;
  }

  // What the callbacks of a schema receive. data is typed by TData, but getValue returns unknown
  // whatever the path, since a path in a string can't be checked against that type.
  export interface InspectorContext<TData = Record<string, unknown>> {
    data: TData;
    nodeId: string;
    nodeKind?: 'scene' | 'interaction';
    resources?: unknown;
    baseTheme?: unknown;
    baseEndingTheme?: unknown;
    parentLayout?: Record<string, unknown>;
    /** path 以点分隔。 */
    getValue(path: string): unknown;
    /**
     * Takes a path with dots like getValue, so `layout.width` reaches into a nested object. To
     * change several fields at the top level together, use updateFields.
     */
    setValue(path: string, val: unknown): void;
    /** 修改顶层字段。 */
    updateFields(patch: Record<string, unknown>): void;
    t(key: string, fallback?: string, params?: Record<string, string | number>): string;
    onJumpToThemes?(nodeType?: string): void;
  }

  // A missing field counts as inheriting. With the inheritKey `followTheme`, both `{}` and `{
  // followTheme: true }` inherit; `{ followTheme: false }` alone doesn't.
  export interface PropertyInheritanceConfig<TParent = unknown, TData = Record<string, unknown>> {
    /** 除非该字段为 false，卡片都处于继承状态。 */
    inheritKey: string;
    sourceLabel: string | ((ctx: InspectorContext<TData>) => string);
    getParentValue(ctx: InspectorContext<TData>): TParent;
    /**
     * parentValue has the type that getParentValue returns, so an override can start from what was
     * inherited.
     */
    onOverride?(parentValue: TParent, ctx: InspectorContext<TData>): Record<string, unknown>;
    onRestore?(ctx: InspectorContext<TData>): Record<string, unknown>;
    onJumpToSource?(ctx: InspectorContext<TData>): void;
  }

  // One shape serves all control types, so the compiler accepts fields that don't belong together,
  // such as assetType on a toggle. Since defaultValue is shown but not written, code that reads
  // the data has to supply the same default itself.
  export interface PropertyControlSchema<TData = Record<string, unknown>> {
    /** 值在数据中的路径，以点分隔。 */
    key: string;
    label: string;
    type: PropertyControlType;
    placeholder?: string;
    min?: number;
    max?: number;
    step?: number;
    unit?: string;
    /** 为 false 时滑杆旁不显示数字框。 */
    showInput?: boolean;
    /**
     * Use the function when the choices depend on the node or its data; a plain list is the same
     * for every node.
     */
    options?: SelectOptionItem[] | ((ctx: InspectorContext<TData>) => SelectOptionItem[]);
    assetType?: 'video' | 'audio' | 'image';
    variant?: 'primary' | 'default' | 'danger';
    buttons?: InspectorActionSchema<TData>[];
    /** 没有值时显示，本身不会被写入。 */
    defaultValue?: unknown;
    /**
     * Takes a fixed value or a function, while visibleIf below takes a function only.
     */
    disabled?: boolean | ((ctx: InspectorContext<TData>) => boolean);
    visibleIf?(ctx: InspectorContext<TData>): boolean;
    help?: string;
    tooltip?: string;
    /** type 为 custom 时使用的组件。 */
    render?: unknown;
    onChange?(value: unknown, ctx: InspectorContext<TData>): void;
  }

  // Serves both the buttons of a control and the actions of a whole card.
  export interface InspectorActionSchema<TData = Record<string, unknown>> {
    id: string;
    label: string;
    icon?: unknown;
    variant?: 'primary' | 'default' | 'danger';
    disabled?: boolean | ((ctx: InspectorContext<TData>) => boolean);
    visibleIf?(ctx: InspectorContext<TData>): boolean;
    run(ctx: InspectorContext<TData>): void | Promise<void>;
  }

  export interface ComponentSchema<TData = Record<string, unknown>> {
    id: string;
    type?: 'section' | 'inheritable_section' | 'flat';
    /** 可渲染的内容，或由上下文得出它的函数。 */
    title: ((ctx: InspectorContext<TData>) => unknown) | {} | null | undefined;
    defaultCollapsed?: boolean;
    onRemove?(ctx: InspectorContext<TData>): void;
    /**
     * The parent value's type is given up here, so an onOverride written directly in a schema gets
     * it as unknown and has to narrow it. A config declared with its own TParent can still be
     * assigned, because TypeScript compares the parameters of methods loosely.
     */
    inheritance?: PropertyInheritanceConfig<unknown, TData>;
    /**
     * Required even for a card that has nothing but actions; give an empty list then.
     */
    properties: PropertyControlSchema<TData>[];
    actions?: InspectorActionSchema<TData>[];
    visibleIf?(ctx: InspectorContext<TData>): boolean;
    order?: number;
  }

  // Carries two ids. The registry goes by this one, not by the id inside the schema.
  export interface NodeComponentDescriptor {
    id: string;
    /** 默认对所有节点显示。 */
    targetNodeKind?: 'scene' | 'interaction' | 'all';
    schema: ComponentSchema;
    /** 针对节点自身的字段与 nodeKind 判断。 */
    when?: WhenClause[];
  }

  export type NodeComponentRegistry = Registry<NodeComponentDescriptor>;

  // Holds the node's data and surroundings, much like InspectorContext, but in place of its
  // getters and setters there is onUpdateNode, which receives the changed fields. nodeId may be
  // left out here, although the context has it as a string.
  export interface InspectorSchemaRendererProps<TData = Record<string, unknown>> {
    components: ComponentSchema<TData>[];
    data: TData;
    nodeId?: string;
    nodeKind?: 'scene' | 'interaction';
    resources?: unknown;
    baseTheme?: unknown;
    baseEndingTheme?: unknown;
    parentLayout?: Record<string, unknown>;
    onUpdateNode(updatedFields: Record<string, unknown>): void;
    onJumpToThemes?(nodeType?: string): void;
  }

  // ---- 宿主对象

  /** `activate(host)` 收到的对象。通过它注册的内容会在扩展停用或重新加载时自动移除。 */
  export interface ExtensionHostApi {
    /**
     * On a registry wrapped by wrapRegistryForExtension, a register that comes after the extension
     * has stopped does nothing and throws nothing, and unregister answers false. Late timers and
     * promises therefore get no sign that their call was ignored.
     */
    commandRegistry: CommandRegistry;
    dialogRegistry: DialogRegistry;
    panelRegistry: PanelRegistry;
    menuRegistry: MenuRegistry;
    statusBarRegistry: StatusBarRegistry;
    nodeComponentRegistry: NodeComponentRegistry;
    /** 只保存在本机的工程状态，不随作品发布；namespace 约定为扩展 id。 */
    readExtensionState<T = Record<string, unknown>>(projectRoot: string, namespace: string): Promise<T | undefined>;
    /**
     * Use the same projectRoot and namespace as for reading, and await the promise before reading
     * the state back. The T of readExtensionState is a claim by the caller: types are gone at run
     * time, so stored data of another shape isn't noticed.
     */
    patchExtensionState(projectRoot: string, namespace: string, patch: Record<string, unknown>): Promise<void>;
  }
}
