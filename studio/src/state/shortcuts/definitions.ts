/** The shortcuts that users can change. If several in one scope share a chord, the first possible one runs. */
export type ShortcutScope = 'global' | 'agent' | 'canvas';

/** The order of precedence when several scopes bind the same chord. */
export const SCOPE_PRIORITY: readonly ShortcutScope[] = ['global', 'agent', 'canvas'];

/**
 * One action with its texts and its rules. Each text is a translation key with a default beside
 * it.
 */
export interface ShortcutDefinition {
  /** The id under which users' own chords are stored. */
  id: string;
  /**
   * Not just for display: `actsOnNodes` compares it, so moving an action into or out of the
   * canvas_edit group changes how that function judges it.
   */
  groupKey: string;
  groupDefault: string;
  labelKey: string;
  labelDefault: string;
  /**
   * Sets the precedence, and also how far a conflict reaches: `applyRebind` takes a chord only
   * from actions of the same scope.
   */
  scope: ShortcutScope;
  /**
   * Must be in the standard form of `normalizeChord`, because `resolveBindings` passes these on
   * unchanged. A chord written "primary+z" would never match a key press.
   */
  defaultChords: readonly string[];
  /**
   * If false, `applyRebind` returns the overrides unchanged.
   */
  configurable: boolean;
  /** The action changes or saves the work, and does nothing while no work is open. */
  writesProject: boolean;
  /** The action also works while a text field has the focus. */
  allowInInput?: boolean;
  /** Removes or duplicates what is selected. */
  changesSelected?: boolean;
}

/**
 * The short form in which the table below is written. `labelKey` is given without its prefix, and
 * `more` holds only what differs from the defaults in `group`.
 */
type Action = [
  id: string,
  labelKey: string,
  labelDefault: string,
  chords: string[],
  more?: Partial<ShortcutDefinition>,
];

const WRITES = { writesProject: true };
/**
 * Includes `WRITES`, so an action with this mark also counts as changing the work.
 */
const CHANGES_SELECTED = { ...WRITES, changesSelected: true };

/**
 * Expands the short rows of one group. `more` is spread last, so a row can override `configurable`
 * and `writesProject`. The id gets no prefix, as users' chords are stored under it.
 */
const group = (
  key: string,
  groupDefault: string,
  scope: ShortcutScope,
  actions: readonly Action[],
): ShortcutDefinition[] =>
  actions.map(([id, labelKey, labelDefault, defaultChords, more]) => ({
    id,
    groupKey: `shortcuts.group.${key}`,
    groupDefault,
    labelKey: `shortcuts.action.${labelKey}`,
    labelDefault,
    scope,
    defaultChords,
    configurable: true,
    writesProject: false,
    ...more,
  }));

/**
 * The first word goes into the id and the name of the arrow key, the second into the label.
 */
const NUDGE_DIRECTIONS = [
  ['Up', '上'],
  ['Down', '下'],
  ['Left', '左'],
  ['Right', '右'],
] as const;
/**
 * Each row holds the end of the id, the modifier before the arrow key, the end of the label key
 * and a note for the label.
 */
const NUDGE_STEPS = [
  ['', '', 'normal', ''],
  ['Large', 'Shift+', 'large', '（大步）'],
  ['Fine', 'Alt+', 'fine', '（细调）'],
] as const;

/**
 * Makes 12 actions from 4 directions and 3 steps. "Down" with "Large" gives the id
 * canvas.nudgeDownLarge, the label key nudge_down_large and the chord Shift+ArrowDown.
 */
const buildNudgeDefinitions = (): Action[] =>
  NUDGE_DIRECTIONS.flatMap(([direction, word]) =>
    NUDGE_STEPS.map(([suffix, modifier, step, note]): Action => [
      `canvas.nudge${direction}${suffix}`,
      `nudge_${direction.toLowerCase()}_${step}`,
      `向${word}微调节点${note}`,
      [`${modifier}Arrow${direction}`],
      WRITES,
    ]),
  );

/**
 * Within a scope, `buildChordIndex` keeps this order, so the earlier of two actions with the same
 * chord comes first. Two built-in chords of one scope must not be equal; a test checks this. Ids
 * have to be unique and stay as they are: overrides stored under a former id would no longer be
 * found.
 */
export const SHORTCUT_DEFINITIONS: readonly ShortcutDefinition[] = [
  ...group('global_edit', '全局编辑', 'global', [
    ['canvas.undo', 'edit_undo', '撤销', ['Primary+Z'], WRITES],
    ['canvas.redo', 'edit_redo', '重做', ['Primary+Shift+Z', 'Primary+Y'], WRITES],
  ]),
  ...group('canvas_nav', '画布导航', 'canvas', [
    ['canvas.zoomIn', 'canvas_zoom_in', '放大画布', ['Primary+=', 'Primary+Shift+=']],
    ['canvas.zoomOut', 'canvas_zoom_out', '缩小画布', ['Primary+-']],
    ['canvas.fitView', 'canvas_fit_view', '适应视图', ['Primary+0']],
    ['canvas.zoomReset', 'canvas_zoom_reset', '100% 缩放', ['Primary+1']],
    ['canvas.findNode', 'canvas_find_node', '查找节点', ['Primary+F']],
  ]),
  ...group('agent', 'AI 助手', 'agent', [
    ['agent.findInChat', 'agent_find_in_chat', '搜索聊天记录', ['Primary+F'], { allowInInput: true }],
  ]),
  ...group('canvas_edit', '画布编辑', 'canvas', [
    ['canvas.deleteSelected', 'canvas_delete', '删除选中节点', ['Delete', 'Backspace'], CHANGES_SELECTED],
    ['canvas.copy', 'canvas_copy', '复制', ['Primary+C']],
    ['canvas.paste', 'canvas_paste', '粘贴', ['Primary+V'], WRITES],
    ['canvas.duplicate', 'canvas_duplicate', '原地复制节点', ['Primary+D'], CHANGES_SELECTED],
    ['canvas.selectAll', 'canvas_select_all', '全选画布节点', ['Primary+A']],
    ['canvas.deselect', 'canvas_deselect', '取消选中', ['Escape']],
    ...buildNudgeDefinitions(),
  ]),
  ...group('view', '视图', 'global', [
    ['view.toggleConsole', 'toggle_console', '显示/隐藏控制台', ['Primary+`']],
    ['view.toggleFocus', 'toggle_focus', '切换专注模式', ['Primary+Shift+F']],
    ['view.prevChapter', 'prev_chapter', '上一章', ['Primary+Alt+ArrowUp']],
    ['view.nextChapter', 'next_chapter', '下一章', ['Primary+Alt+ArrowDown']],
    ['view.tabBlueprint', 'tab_blueprint', '切换到蓝图', ['Alt+1', 'Primary+Alt+1']],
    ['view.tabPlay', 'tab_play', '切换到试玩', ['Alt+2', 'Primary+Alt+2']],
    ['view.tabPreview', 'tab_preview', '切换到预览', ['Alt+3', 'Primary+Alt+3']],
  ]),
  ...group('workspace', '作品', 'global', [
    ['workspace.openFolder', 'open_folder', '打开已有作品', ['Primary+O']],
    ['workspace.closeProject', 'close_project', '关闭当前作品', ['Primary+W']],
    ['workspace.newWindow', 'new_window', '新建窗口', ['Primary+Shift+N']],
    ['app.settings', 'open_settings', '打开设置', ['Primary+,']],
  ]),
  ...group('project', '项目', 'global', [
    ['project.exportPloq', 'export_ploq', '导出 .ploq', ['Primary+S']],
    ['project.saveNow', 'save_now', '立即保存', ['Primary+Alt+S'], WRITES],
    ['project.publish', 'publish', '保存到服务器', ['Primary+Shift+S']],
  ]),
  ...group('app', '全局', 'global', [
    ['app.shortcutHelp', 'help', '快捷键帮助', ['Shift+/', 'F1']],
    ['app.commandPalette', 'command_palette', '命令面板', ['Primary+K']],
  ]),
];

/** Whether an action works on the nodes of the canvas, and not on its view. */
export const actsOnNodes = ({ groupKey }: ShortcutDefinition): boolean => groupKey === 'shortcuts.group.canvas_edit';

/**
 * An unknown id, such as one from old stored overrides, gives undefined. `applyRebind` then
 * changes nothing, and `findConflicts` looks in all scopes.
 */
export const DEFINITION_BY_ID: ReadonlyMap<string, ShortcutDefinition> = new Map(
  SHORTCUT_DEFINITIONS.map((definition) => [definition.id, definition]),
);

/**
 * Holds nothing but texts to show: the name of the gesture's effect, and how the gesture is made.
 */
export interface MouseBindingRow {
  labelKey: string;
  labelDefault: string;
  /**
   * The label's key with "_gesture" added, as in shortcuts.mouse.pan_gesture.
   */
  gestureKey: string;
  gestureDefault: string;
}

/** The mouse gestures of the canvas. They can't be changed; the settings list them beside the keys. */
export const MOUSE_BINDINGS: readonly MouseBindingRow[] = [
  ['box_select', '框选节点', '左键拖动空白处'],
  ['append_select', '追加 / 切换选中', 'Shift / Cmd / Ctrl + 点击或框选'],
  ['pan', '平移画布', '右键拖动 / 鼠标中键'],
  ['pan_temp', '临时平移', 'Space + 左键拖动'],
  ['zoom', '缩放画布', '滚轮'],
  ['move_node', '移动节点', '左键拖动节点'],
  ['context_menu', '节点 / 画布菜单', '右键点击（不拖动）'],
  ['connect', '连线并新建节点', '从节点锚点拖出后松手'],
].map(([name, labelDefault = '', gestureDefault = '']) => ({
  labelKey: `shortcuts.mouse.${name}`,
  labelDefault,
  gestureKey: `shortcuts.mouse.${name}_gesture`,
  gestureDefault,
}));
