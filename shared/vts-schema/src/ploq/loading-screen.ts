/** The loading screen is a stage. The player reports to it in boot variables; its buttons call the boot plugin. */
import { z } from 'zod';
import { finiteNonNegative } from '../stage-values.ts';
import type { VariableValue } from './reading.ts';
import { UniversalStageDataSchema } from './stage.ts';
import { systemVariableDefaults } from './system-variables.ts';
import type { PloqTheme } from './theme.ts';

/**
 * `stage` must be present, while the other two keys may be missing. The defaults inside
 * `background` apply only when that object exists, so an absent `background` stays absent instead
 * of turning into a cover.
 */
export const PloqLoadingScreenSchema = z.object({
  stage: UniversalStageDataSchema,
  /** Written by older versions only; opening a work turns it into an entity of the stage. */
  background: z
    .object({
      type: z.enum(['cover', 'image', 'video', 'none']).default('cover'),
      assetId: z.string().default(''),
      posterAssetId: z.string().default(''),
      fit: z.enum(['cover', 'contain', 'fill']).default('cover'),
    })
    .optional(),
  /** Set by older versions only. Opening such a work copies the theme's look into the screen. */
  inheritTheme: z.boolean().optional(),
});
export type PloqLoadingScreen = z.infer<typeof PloqLoadingScreenSchema>;

/**
 * Each default button stores this id in its receiver, and the screen is stored with the work.
 * Changing the value would leave the buttons of saved works calling the old id.
 */
export const BOOT_PLUGIN_ID = 'vts.boot';
/**
 * These values are stored in works as `pluginActionId`, like the id above. The default permission
 * and start buttons both send `advance`.
 */
export const BOOT_ACTIONS = { advance: 'advance', retry: 'retry', back: 'back' } as const;

/** The player's state while it starts a work. */
export interface BootState {
  /** Percent. */
  progress?: number | undefined;
  /**
   * Becomes the message only while there is no error text.
   */
  label?: string | undefined;
  /**
   * An empty text counts as no error. Any other text replaces the label, hides the progress bar
   * and the permission and start buttons, and offers a retry unless the player is busy.
   */
  errorMessage?: string | undefined;
  /** The player waits for a tap that grants a permission or starts the work. */
  needsUserGesture?: boolean | undefined;
  /**
   * Only the exact text "permission" selects the permission button. Any other value, or none,
   * selects the start button.
   */
  gestureType?: string | undefined;
  /**
   * Sets the busy flag and holds back the retry button, but doesn't hide the permission button.
   */
  isPermissionRequesting?: boolean | undefined;
  isStartRequesting?: boolean | undefined;
  /**
   * Hides the progress bar and all three default buttons. The message stays.
   */
  completed?: boolean | undefined;
  /** Offers a retry without an error. */
  canRetry?: boolean | undefined;
  /**
   * If absent, the variable is an empty text, which hides the video entity of the default screen.
   * `coverUrl` works the same way for the cover.
   */
  loadingVideoUrl?: string | undefined;
  coverUrl?: string | undefined;
}

/**
 * Turns the state into a value for each variable that the screen's conditions and bindings read.
 * For example, `needsUserGesture` with `gestureType` "permission" and no error sets
 * `__boot_show_permission` to true and `__boot_show_start` to false, while the bar stays visible.
 * A progress of 130 becomes 100.
 */
export function buildBootVariables(state: BootState, buttonText = '开始'): Record<string, VariableValue> {
  const error = state.errorMessage ?? '';
  // An error or a completed start cancels the wait for a tap, so a failure that comes while the
  // player waits swaps the button for the retry.
  const awaitsTap = Boolean(state.needsUserGesture) && !error && !state.completed;
  const asksPermission = state.gestureType === 'permission';
  // Withholds the retry even after an error, as long as a request is still running.
  const isBusy = state.isPermissionRequesting || state.isStartRequesting || state.completed;
  // The defaults are spread first so that the values computed here replace them.
  return {
    ...systemVariableDefaults('boot'),
    __boot_progress: Math.min(finiteNonNegative(state.progress), 100),
    __boot_message: error || (state.label ?? ''),
    __boot_show_permission: awaitsTap && asksPermission,
    __boot_permission_busy: Boolean(state.isPermissionRequesting),
    __boot_start_busy: Boolean(state.isStartRequesting),
    __boot_show_start: awaitsTap && !asksPermission,
    // Even a full bar stays visible until the work has started.
    __boot_show_progress: !error && !state.completed,
    __boot_error: error,
    __boot_show_retry: !isBusy && (error !== '' || Boolean(state.canRetry)),
    __boot_button_text: buttonText,
    __boot_video_url: state.loadingVideoUrl ?? '',
    __boot_cover_url: state.coverUrl ?? '',
  };
}

/**
 * Refers to the entity `boot-layout` at the end of `defaultEntities` by its id, so the two texts
 * must change together.
 */
const onLayout = { anchorMode: 'canvas', anchorCanvasId: 'boot-layout' } as const;
const fullScreen = { x: 0, y: 0, w: 1, h: 1 };

/**
 * Also the base of `labelFace` and of the progress bar's look, so a change here reaches more than
 * the buttons.
 */
const buttonFace = {
  fontSize: 16,
  fontWeight: 'medium',
  fontColor: '#1c1c1e',
  textAlign: 'center',
  backgroundType: 'color',
  backgroundColor: '#ffffff',
  borderRadius: 10,
  borderWidth: 0,
  normalizeVisual: false,
} as const;
/**
 * The message is an entity of type button. Without a background and with white text it looks like
 * a plain label.
 */
const labelFace = {
  ...buttonFace,
  fontSize: 14,
  fontWeight: 'normal',
  fontColor: '#ffffff',
  backgroundType: 'none',
  borderRadius: 0,
} as const;

/**
 * Variable names in conditions carry the prefix "global:", unlike those in a `dataBinding`, whose
 * `sourceType` already says so. Flags are compared with true, addresses with the empty text.
 */
const shownWhile = (variable: string, operator: '==' | '!=', compareValue: VariableValue) => ({
  defaultVisibility: 'variable_match' as const,
  visibilityCondition: { variableName: `global:${variable}`, operator, compareValue },
});

/**
 * A click travels through a signal that the button itself listens to, so emitter and receiver must
 * name the same one. The id keeps the buttons apart: `boot-retry` emits "BOOT:boot-retry", and its
 * receiver then calls the plugin action `retry`.
 */
const bootButton = (id: string, text: string, variable: string, pluginActionId: string) => ({
  id,
  type: 'button' as const,
  name: text,
  ...onLayout,
  transform: { x: 0, y: 0.32, w: 0.6, h: 0.14, lockAspectRatio: false, fixedSize: { width: 240, height: 48 } },
  visual: { ...buttonFace, text },
  ...shownWhile(variable, '==', true),
  emitters: [{ event: 'click' as const, signalName: `BOOT:${id}`, delaySec: 0 }],
  receivers: [
    {
      listenSourceType: 'signal' as const,
      listenSignal: `BOOT:${id}`,
      actionType: 'plugin_action' as const,
      pluginId: BOOT_PLUGIN_ID,
      pluginActionId,
    },
  ],
});

/** The entities of the default screen. Its three buttons share one place, since only one is visible at a time. */
const defaultEntities: z.input<typeof UniversalStageDataSchema>['entities'] = [
  {
    id: 'boot-progress',
    type: 'progress',
    name: '加载进度',
    ...onLayout,
    transform: { x: 0, y: 0.2, w: 0.76, h: 0.01, lockAspectRatio: false, fixedSize: { width: 280, height: 4 } },
    visual: { ...buttonFace, backgroundColor: 'rgba(255, 255, 255, 0.22)', borderRadius: 100 },
    ...shownWhile('__boot_show_progress', '==', true),
    ignoreEvents: true,
    progress: { input: { sourceType: 'global_var', variableName: '__boot_progress' }, fillColor: '#ffffff' },
  },
  {
    id: 'boot-message',
    type: 'button',
    name: '加载文本',
    ...onLayout,
    transform: { x: 0, y: 0.09, w: 0.84, h: 0.16, lockAspectRatio: false, fixedSize: { width: 280, height: 56 } },
    visual: labelFace,
    ignoreEvents: true,
    dataBinding: { sourceType: 'global_var', variableName: '__boot_message' },
  },
  bootButton('boot-permission', '授权并继续', '__boot_show_permission', BOOT_ACTIONS.advance),
  {
    ...bootButton('boot-start', '开始', '__boot_show_start', BOOT_ACTIONS.advance),
    dataBinding: { sourceType: 'global_var', variableName: '__boot_button_text' },
  },
  bootButton('boot-retry', '重试', '__boot_show_retry', BOOT_ACTIONS.retry),
  {
    id: 'boot-cover',
    type: 'image',
    name: '作品封面',
    anchorMode: 'device',
    zIndex: -10,
    transform: fullScreen,
    visual: {
      backgroundType: 'image',
      backgroundSourceType: 'variable',
      backgroundVariableName: 'global:__boot_cover_url',
      imageFit: 'cover',
      backgroundColor: 'transparent',
      borderRadius: 0,
    },
    ...shownWhile('__boot_cover_url', '!=', ''),
    ignoreEvents: true,
  },
  {
    id: 'boot-video',
    type: 'video',
    name: '启动视频',
    anchorMode: 'device',
    zIndex: -9,
    transform: fullScreen,
    visual: { borderRadius: 0, backgroundColor: 'transparent' },
    ...shownWhile('__boot_video_url', '!=', ''),
    ignoreEvents: true,
    video: { sourceType: 'variable', variableName: 'global:__boot_video_url' },
  },
  {
    id: 'boot-scrim',
    type: 'image',
    name: '背景暗幕',
    anchorMode: 'device',
    zIndex: -8,
    transform: fullScreen,
    visual: { backgroundType: 'color', backgroundColor: 'rgba(0, 0, 0, 0.56)', borderRadius: 0 },
    ignoreEvents: true,
  },
  {
    id: 'boot-layout',
    type: 'canvas',
    name: '启动控件安全区',
    anchorMode: 'device',
    ignoreEvents: true,
    canvasConfig: { aspectRatio: '1:1' },
  },
];

/** The default loading screen, which is the same under every theme. */
export function createDefaultLoadingScreen(
  _themes?: readonly PloqTheme[],
  orientation: 'portrait' | 'landscape' = 'portrait',
): PloqLoadingScreen {
  // The base size must follow the orientation: portrait gives 1080 by 1920, landscape the reverse.
  const [baseWidth, baseHeight] = orientation === 'portrait' ? [1080, 1920] : [1920, 1080];
  // The entities above are schema input, so parsing fills in what they leave out. It throws if one
  // of them no longer fits the stage schema.
  return PloqLoadingScreenSchema.parse({
    stage: { entities: defaultEntities, orientation, deviceType: 'mobile', baseWidth, baseHeight },
  });
}
