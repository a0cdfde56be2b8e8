/** The places of the player in which views of extensions are mounted. */
import { EXTENSION_SLOT_TAGS, type ExtensionSlotTag, type PloqExtensionSlot, type PloqExtensionView } from '#schema';
import { translate } from '#studio/i18n/language.tsx';

/** The names of the slots, in the order in which menus list them. */
const MOUNT_SLOT_LABELS: Readonly<Record<PloqExtensionSlot, string>> = {
  entry: '开始页皮肤',
  hudItem: '控制器按钮',
  'module:starchart': '星路图替换',
  'module:chapterList': '章节列表替换',
  interaction: '交互游戏层',
  overlay: '常驻层',
  modal: '全屏弹窗',
  drawer: '抽屉面板',
};

export const MOUNT_SLOT_TYPES = Object.keys(MOUNT_SLOT_LABELS) as PloqExtensionSlot[];

function isMountSlotType(value: unknown): value is PloqExtensionSlot {
  return MOUNT_SLOT_TYPES.some((slot) => slot === value);
}

export function slotLabelOf(slot: string): string {
  return isMountSlotType(slot) ? translate(`extensions.slot.${slot.replace(':', '_')}`, MOUNT_SLOT_LABELS[slot]) : slot;
}

type View = Pick<PloqExtensionView, 'id' | 'slot'>;

export function runtimeViewLabel({ id, slot }: View): string {
  return `${slotLabelOf(slot)} · ${id}`;
}

export function viewsForSlot<T extends View>(views: readonly T[], slot: string): T[] {
  return views.filter((view) => view.slot === slot);
}

/** False for buttons and overlays, since several can be mounted. */
export function isReplaceableSlot(slot: string): boolean {
  return slot !== 'hudItem' && slot !== 'overlay';
}

/** Names the place that a mount occupies. Each place has room for one mount; overlays occupy none. */
export function slotClaimKey(
  { id, slot, surface = id, interactionId = '' }: View & Pick<PloqExtensionView, 'surface' | 'interactionId'>,
  nodeId?: string,
): string | undefined {
  switch (slot) {
    case 'overlay':
      return undefined;
    case 'interaction':
      return `interaction:${nodeId || interactionId}`;
    case 'hudItem':
      return `hudItem:${id}`;
    case 'modal':
    case 'drawer':
      return `surface:${surface}`;
    case 'entry':
    case 'module:starchart':
    case 'module:chapterList':
      return slot;
  }
}

const SLOT_TAG_LABELS: Record<ExtensionSlotTag, string> = {
  entry: '游戏主页',
  interaction: '交互游戏层',
  starchart: '星路图',
  chapters: '章节列表',
  button: '控制器按钮',
  popup: '交互弹窗',
  overlay: '悬浮层',
};

export const slotTagLabel = (tag: ExtensionSlotTag): string =>
  translate(`extensions.slotTag.${tag}`, SLOT_TAG_LABELS[tag]);

export function normalizeSlotTags(value: unknown): ExtensionSlotTag[] {
  return Array.isArray(value) ? EXTENSION_SLOT_TAGS.filter((tag) => value.includes(tag)) : [];
}
