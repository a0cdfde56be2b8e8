/** The ending screen of a work whose author made none: a background, two lines of text and buttons. */
import {
  type EndingCopy,
  type EndingCopyVariant,
  type EndingThemePresentation,
  type StageEntity,
  StageEntitySchema,
  type StageReceiverActionItem,
  type StageSystemTextKey,
  type UniversalStageData,
  UniversalStageDataSchema,
} from '#schema';

/**
 * Colours the headline, and in the fixed-size screen also the main button.
 */
const TONES: Record<EndingCopyVariant, string> = { failure: '#ff453a', completion: '#ffd60a' };

/** The screen with controls of a fixed size, from which the default template is made. */
export function buildLegacyEndingTemplate(
  variant: EndingCopyVariant,
  presentation: EndingThemePresentation,
  copy: EndingCopy,
): UniversalStageData {
  const isFailure = variant === 'failure';
  const tone = TONES[variant];
  // Missing texts become empty, so a short list still yields every button.
  const [first = '', second = ''] = copy.buttons;
  // An image without an asset would leave nothing to show, so an empty id falls back to the
  // colour.
  const hasImage = presentation.backgroundType === 'image' && presentation.backgroundAssetId !== '';
  // Covers the whole device. Its zIndex of 10 keeps it behind the text lines (12) and the buttons
  // (13).
  const background = {
    id: 'ending-bg',
    name: 'ending-bg',
    type: 'image',
    anchorMode: 'device',
    zIndex: 10,
    ignoreEvents: true,
    transform: { x: 0, y: 0, w: 1, h: 1 },
    visual: {
      backgroundType: hasImage ? 'image' : 'color',
      backgroundAssetId: hasImage ? presentation.backgroundAssetId : '',
      imageFit: presentation.backgroundScaleMode ?? 'cover',
      backgroundColor: presentation.backgroundColor,
      opacity: presentation.backgroundOpacity,
      borderRadius: 0,
      borderWidth: 0,
    },
  };
  const title = textLine('ending-title', { y: -0.1, height: 56 }, copy.headline, {
    fontSize: 30,
    fontColor: tone,
    fontWeight: 'bold',
  });
  const subtext = textLine('ending-subtext', { y: 0.02, height: 72 }, copy.subtext, {
    fontSize: 14,
    fontColor: '#e5e5ea',
    fontWeight: 'normal',
  });
  // Texts are assigned by position, not by action: the star map takes the second text after a
  // failure, but the first after a completion, where it is the only button.
  const buttons = isFailure
    ? [
        actionButton('ending-retry', -0.14, first, 'system_retry', tone),
        actionButton('ending-starmap', 0.14, second, 'system_starmap'),
      ]
    : [actionButton('ending-starmap', 0, first, 'system_starmap', tone)];
  // Parsing fills in the fields left out above, such as the data binding and the nested actions,
  // which `leadToChapter` reads without checking.
  return UniversalStageDataSchema.parse({ entities: [background, title, subtext, ...buttons] });
}

/**
 * `buildDefaultEndingTemplate` replaces this whole transform, so the fixed size does not reach the
 * default template.
 */
const fixedPlace = (x: number, y: number, width: number, height: number) => ({
  anchorMode: 'device',
  transform: { x, y, w: 0.5, h: 0.1, lockAspectRatio: false, fixedSize: { width, height } },
});

/**
 * A text line is an entity of type "button" too, but it ignores events and has no emitters or
 * receivers.
 */
function textLine(id: string, { y, height }: { y: number; height: number }, text: string, font: object) {
  return {
    id,
    name: id,
    type: 'button',
    ...fixedPlace(0, y, 320, height),
    zIndex: 12,
    ignoreEvents: true,
    visual: { text, ...font, backgroundType: 'none', borderWidth: 0, borderRadius: 0, normalizeVisual: false },
  };
}

/** A click sends the button's signal, and the button's own receiver runs the action. `tone` marks the main button. */
function actionButton(id: string, x: number, text: string, actionType: string, tone?: string) {
  // The id is part of the signal, so that "ENDING:ending-retry" cannot set off the receiver of the
  // star map button.
  const signal = `ENDING:${id}`;
  return {
    id,
    name: id,
    type: 'button',
    ...fixedPlace(x, 0.16, 150, 44),
    zIndex: 13,
    visual: {
      text,
      fontSize: 15,
      fontWeight: 'bold',
      fontColor: tone ? '#121214' : '#ffffff',
      normalizeVisual: false,
      backgroundType: 'color',
      backgroundColor: tone ?? 'rgba(255, 255, 255, 0.08)',
      borderRadius: 22,
      borderWidth: 0,
    },
    emitters: [{ event: 'click', signalName: signal, delaySec: 0 }],
    receivers: [{ listenSourceType: 'signal', listenSignal: signal, actionType }],
  };
}

/**
 * The text and place of one control inside the layout canvas.
 */
interface TemplateControl {
  systemTextKey: StageSystemTextKey;
  y: number;
  w: number;
  h: number;
}

/**
 * The keys have to match the entity ids of `buildLegacyEndingTemplate`. An entity without an entry
 * is not moved into the canvas.
 */
const CONTROLS: Record<string, TemplateControl> = {
  'ending-title': { systemTextKey: 'ending.headline', y: -0.32, w: 0.84, h: 0.16 },
  'ending-subtext': { systemTextKey: 'ending.subtext', y: -0.08, w: 0.84, h: 0.24 },
  'ending-retry': { systemTextKey: 'ending.retry', y: 0.18, w: 0.64, h: 0.14 },
  'ending-starmap': { systemTextKey: 'ending.starmap', y: 0.38, w: 0.64, h: 0.14 },
};

/** Makes the button to the star map lead to a chapter. Undefined if no button has the template's text and action. */
export function leadToChapter(stage: UniversalStageData, targetChapterIndex: number): UniversalStageData | undefined {
  // Returns the very same object if there is nothing to change. The search below relies on this to
  // tell whether an action would be changed.
  const lead = <Action extends Pick<StageReceiverActionItem, 'actionType' | 'targetChapterIndex'>>(action: Action) =>
    action.actionType === 'system_starmap'
      ? { ...action, actionType: 'system_restart' as const, targetChapterIndex }
      : action;
  // Goes by text and action because an author may have rearranged the layout. The action may sit
  // on the receiver itself or in its list of actions. The first match wins.
  const button = stage.entities.find(
    ({ dataBinding, receivers }) =>
      dataBinding.sourceType === 'system_text' &&
      dataBinding.systemTextKey === 'ending.starmap' &&
      receivers.some((receiver) => [receiver, ...receiver.actions].some((action) => lead(action) !== action)),
  );
  if (!button) return undefined;
  // Both levels are converted, and actions other than the star map stay as they are.
  const receivers = button.receivers.map((receiver) => ({ ...lead(receiver), actions: receiver.actions.map(lead) }));
  const leading = { ...button, receivers };
  // Only the button that was found is replaced, in its old position. The stage passed in is not
  // modified.
  return { ...stage, entities: stage.entities.map((entity) => (entity === button ? leading : entity)) };
}

/** Lays the controls out in a square that fits every device, with texts that the player supplies. */
export function buildDefaultEndingTemplate(
  variant: EndingCopyVariant,
  presentation: EndingThemePresentation,
  copy: EndingCopy,
): UniversalStageData {
  const stage = buildLegacyEndingTemplate(variant, presentation, copy);
  const entities = stage.entities.map((entity): StageEntity => {
    // Only the background has no entry. It stays anchored to the device and so fills the screen
    // beyond the square.
    const control = CONTROLS[entity.id];
    if (!control) return entity;
    const { systemTextKey, w, h } = control;
    // Without a retry button, the star map moves from 0.38 to 0.22, close to where retry would be
    // (0.18).
    const isOnlyButton = entity.id === 'ending-starmap' && variant !== 'failure';
    // The main button gets the same red after both endings. On completion this replaces the yellow
    // fill and the dark label. After a failure, the star map button is not a main button and keeps
    // its faint white fill.
    const isMainButton = entity.id === 'ending-retry' || isOnlyButton;
    // The spread keeps the emitters and receivers, so clicks work as before. The text is emptied
    // because the data binding now names the text to show.
    return {
      ...entity,
      anchorMode: 'canvas',
      anchorCanvasId: 'ending-layout',
      dataBinding: { sourceType: 'system_text', systemTextKey, variableName: '', prefixText: '', suffixText: '' },
      transform: { x: 0, y: isOnlyButton ? 0.22 : control.y, w, h, rotation: 0, lockAspectRatio: true },
      visual: {
        ...entity.visual,
        text: '',
        normalizeVisual: true,
        ...(entity.id === 'ending-title' && { fontSize: 24 }),
        ...(isMainButton && { backgroundColor: '#ff453a', fontColor: '#ffffff' }),
      },
    };
  });
  // The id has to equal the `anchorCanvasId` of the controls above. The 1:1 ratio makes their
  // fractions refer to a square, whatever the shape of the device.
  const layout = StageEntitySchema.parse({
    id: 'ending-layout',
    type: 'canvas',
    name: '结局控件安全区',
    anchorMode: 'device',
    zIndex: 1,
    ignoreEvents: true,
    canvasConfig: { aspectRatio: '1:1' },
  });
  // Adds the canvas last: six entities after a failure, five after a completion.
  return { ...stage, entities: [...entities, layout] };
}
