/** The messages by which the player page reports to the preview that shows it. */

export type ModuleTarget =
  | { kind: 'work' }
  | { kind: 'chapter'; chapterIndex: number }
  | { kind: 'scene' | 'interaction'; nodeId: string; chapterIndex?: number }
  | { kind: 'stage' | 'extensionView'; bindingId: string };

/** What to mount, and for which part of the work. */
export interface ModuleAddress {
  module: string;
  target: ModuleTarget;
  /**
   * These survive parsing, since a valid address is passed on as the same object and not rebuilt.
   */
  [more: string]: unknown;
}

export type PreviewEvent = { sessionId: string } & (
  | { type: 'PREVIEW_READY'; capabilities?: readonly string[] }
  | { type: 'MODULE_EVENT'; address: ModuleAddress; phase: string; diagnostics?: unknown[] }
  | { type: 'CAPTURE_RESULT'; requestId: string; dto: object; screenshotDataUrl?: string }
  | { type: 'VIEW_MOUNTED'; address: ModuleAddress; extensionId: string; viewId: string; slot: string }
  | { type: 'STORY_EVENT'; event: { type: string } }
);

/** Rebuilds an event from the members that its type has, and drops any others. */
export function parsePreviewEvent(value: unknown): PreviewEvent | undefined {
  // An empty session id passes here, because only its type is checked.
  if (!isObject(value) || !isText(value.type) || !isText(value.sessionId)) return undefined;
  const { type, sessionId, address } = value;
  switch (type) {
    case 'PREVIEW_READY':
      return { type, sessionId };
    case 'MODULE_EVENT': {
      const { phase, diagnostics } = value;
      if (!isModuleAddress(address) || !isText(phase)) return undefined;
      // Spreading `false` adds nothing, so `diagnostics` that are no array are left out without
      // rejecting the event. The array's elements stay unchecked.
      return { type, sessionId, address, phase, ...(Array.isArray(diagnostics) && { diagnostics }) };
    }
    case 'CAPTURE_RESULT': {
      const { requestId, dto, screenshotDataUrl } = value;
      if (!isText(requestId) || !isObject(dto)) return undefined;
      // A screenshot of the wrong type, such as 5, is dropped in the same way, while a missing
      // `requestId` or `dto` rejects the whole event.
      return { type, sessionId, requestId, dto, ...(isText(screenshotDataUrl) && { screenshotDataUrl }) };
    }
    case 'VIEW_MOUNTED': {
      const { extensionId, viewId, slot } = value;
      if (!isModuleAddress(address) || !isText(extensionId) || !isText(viewId) || !isText(slot)) return undefined;
      return { type, sessionId, address, extensionId, viewId, slot };
    }
    case 'STORY_EVENT': {
      const { event } = value;
      // Keeps all members of the inner event but vouches only for `type`. Naming it again after
      // the spread gives it the checked type string, where the spread alone would leave it
      // unknown.
      return isObject(event) && isText(event.type)
        ? { type, sessionId, event: { ...event, type: event.type } }
        : undefined;
    }
    default:
      // An unknown type ends like a malformed event, so callers have a single failure to handle.
      return undefined;
  }
}

/**
 * Checks just the module and the target; other members may hold anything.
 */
export function isModuleAddress(value: unknown): value is ModuleAddress {
  return isObject(value) && isName(value.module) && isModuleTarget(value.target);
}

function isModuleTarget(value: unknown): value is ModuleTarget {
  if (!isObject(value)) return false;
  const { kind, chapterIndex, nodeId, bindingId } = value;
  switch (kind) {
    case 'work':
      return true;
    case 'chapter':
      // `Number.isInteger` doesn't narrow an unknown value, hence the cast. It also turns down
      // NaN, infinities and numeric strings.
      return Number.isInteger(chapterIndex) && (chapterIndex as number) >= 0;
    case 'scene':
    case 'interaction':
      // The chapter is optional here and may be negative: undefined and -1 pass, 2.5 and null
      // don't.
      return isName(nodeId) && (chapterIndex === undefined || Number.isInteger(chapterIndex));
    case 'stage':
    case 'extensionView':
      return isName(bindingId);
    default:
      return false;
  }
}

/**
 * Excludes null, whose `typeof` is also "object". Arrays pass.
 */
function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

/**
 * For ids and modules, where an empty string would name nothing. Other texts, such as `phase`, may
 * be empty.
 */
function isName(value: unknown): value is string {
  return isText(value) && value !== '';
}
