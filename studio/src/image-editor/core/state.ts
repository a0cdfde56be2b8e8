/** The state of an open editor as one plain record, and functions that derive facts from it. */
import {
  DEFAULT_ADJUST,
  DEFAULT_TRANSFORM,
  type HslChannel,
  isAdjusted,
  isTransformed,
  needsPixels,
} from '#studio/state/images/adjustments.ts';
import type { Effects } from '#studio/state/images/bake.ts';
import type { CropRect, Size } from '#studio/state/images/pictures.ts';
import { NO_EXTRACTION, NO_SEPARATION } from '../ai/records.ts';
import { type AspectRatioPreset, DEFAULT_CROP_RECT, hasPendingCropRect, rectWithin } from '../layers/crop.ts';
import { type DrawShape, EMPTY_DRAWING, hasDrawing, type Point, type ShapeKind } from '../layers/drawing.ts';
import type { Layers } from '../layers/flatten.ts';
import { type Frame, reframed, turnedSize } from '../layers/reframe.ts';
import type { PsdLayers } from '../psd/records.ts';
import { isPersistableEditorLayer } from './document.ts';

export const TAB_KEYS = ['crop', 'adjust', 'filter', 'transform', 'text', 'layers', 'draw', 'aiLayers'] as const;
export type EditorTab = (typeof TAB_KEYS)[number];

/** The state that undo restores. Crops have their own history. */
export interface EditorHistorySnapshot extends Effects, Layers {
  bgHidden: boolean;
}

export const UNTOUCHED: EditorHistorySnapshot = {
  adjust: DEFAULT_ADJUST,
  filterPreset: 'none',
  transform: DEFAULT_TRANSFORM,
  bgHidden: false,
  stickerLayers: [],
  textLayers: [],
  layerOrder: [],
  ...EMPTY_DRAWING,
};

export interface BaseImage extends Size {
  url: string;
  /** The part of the opened picture that this image shows. */
  frame: CropRect;
}

export const NOTHING_BEING_DRAWN = {
  /** The stroke being drawn. Freehand points are added to the same array, and a new outer object tells the views. */
  currentPath: null as { points: Point[] } | null,
  currentShape: null as DrawShape | null,
  /** The position of a new label whose text is still being typed. */
  pendingText: null as Point | null,
};

export const createEditorState = (opened: BaseImage, edit: EditorHistorySnapshot, activeTab: EditorTab) => ({
  opened,
  edit,
  activeTab,
  canUndoEdit: false,
  canRedoEdit: false,
  /** Whether a save is running. */
  isBaking: false,
  /** The size of the area in which the picture was last shown. */
  bounds: { width: innerWidth, height: innerHeight - 160 },
  /** The rendered preview of the base image, if there is one. */
  bakedPreview: null as HTMLCanvasElement | null,

  cropRect: DEFAULT_CROP_RECT,
  aspectRatio: 'free' as AspectRatioPreset,
  /** The last crop frame fitted to a ratio (`to`), and the author's own frame before it (`from`). */
  fittedCrop: null as Record<'from' | 'to', CropRect> | null,
  cropHistory: [opened] as readonly BaseImage[],
  cropHistoryIndex: 0,
  isCropLoading: false,
  cropError: '',

  selectedHslChannel: 'red' as HslChannel,
  hslExpanded: false,
  curvesExpanded: false,

  /** The selected picture layers. The first one has the toolbar. */
  selectedStickerIds: [] as readonly string[],
  selectedTextId: null as string | null,
  stickerError: '',
  psdPicker: null as PsdLayers | null,
  /** The text that covers the window while a PSD file is read or written. Empty otherwise. */
  psdParsing: '',

  toolMode: 'brush' as 'brush' | 'shape' | 'text',
  brushColor: '#ff0000',
  brushSize: 4,
  shapeKind: 'rectangle' as ShapeKind,
  shapeStyle: 'stroke' as DrawShape['style'],
  textFontSize: 5,
  ...NOTHING_BEING_DRAWN,

  extraction: NO_EXTRACTION,
  /** The progress of replacing a layer's text, by layer id. */
  replacingProgress: {} as Readonly<Record<string, string>>,
  separation: NO_SEPARATION,
});

export type EditorState = ReturnType<typeof createEditorState>;

/** The opened picture after the crops that were applied. */
export const currentImage = (state: EditorState): BaseImage => state.cropHistory[state.cropHistoryIndex]!;

export const isCropped = (state: EditorState): boolean => currentImage(state) !== state.opened;

/** The frame in which the layers are placed. It is the same on every tab. */
export const frameOf = (state: EditorState): Frame => ({
  opened: state.opened,
  part: currentImage(state).frame,
  transform: state.edit.transform,
  scale: shownScale(state),
});

/** The frame of the opened picture, neither cropped nor turned. */
export const openedFrameOf = (state: EditorState): Frame => ({
  ...frameOf(state),
  part: DEFAULT_CROP_RECT,
  transform: DEFAULT_TRANSFORM,
});

/** The edit with its layers placed on the opened picture, neither cropped nor turned. */
export const editOnOpened = (state: EditorState): EditorHistorySnapshot =>
  isCropped(state) || isTransformed(state.edit.transform)
    ? reframed(state.edit, frameOf(state), openedFrameOf(state))
    : state.edit;

/** The pending crop as a part of the opened picture. */
export const croppedPart = (state: EditorState): CropRect =>
  rectWithin(state.cropRect, rectWithin(DEFAULT_CROP_RECT, currentImage(state).frame));

export const hasPendingCrop = ({ edit, cropRect }: EditorState): boolean =>
  !edit.bgHidden && hasPendingCropRect(cropRect);

export const isReadOnly = (state: EditorState): boolean => state.extraction.isRunning;

export const isLocked = (state: EditorState): boolean => state.isBaking || isReadOnly(state);

/** Whether a tab has changes that only a save keeps. Picture layers are kept by the layer document. */
export function isTabDirty(state: EditorState, tab: EditorTab): boolean {
  const { edit } = state;
  switch (tab) {
    case 'crop':
      return hasPendingCrop(state) || isCropped(state);
    case 'adjust':
      return isAdjusted(edit.adjust);
    case 'filter':
      return edit.filterPreset !== 'none';
    case 'transform':
      return isTransformed(edit.transform);
    case 'text':
      return edit.textLayers.length > 0;
    case 'draw':
      return hasDrawing(edit);
    case 'layers':
      if (edit.stickerLayers.length === 0 ? edit.bgHidden : !edit.stickerLayers.every(isPersistableEditorLayer))
        return true;
      return isTabDirty(state, 'text') || isTabDirty(state, 'draw');
    case 'aiLayers':
      return false;
  }
}

export const hasUnsavedChanges = (state: EditorState): boolean => TAB_KEYS.some((tab) => isTabDirty(state, tab));

/** Whether closing would lose work. Running text tasks count, since they are paid and can't be fetched later. */
export const hasWorkToLose = (state: EditorState): boolean =>
  hasUnsavedChanges(state) || isReadOnly(state) || Object.keys(state.replacingProgress).length > 0;

/** False on the crop tab, which shows the picture's own colours. */
export const showsEffects = ({ activeTab, edit }: EditorState): boolean => activeTab !== 'crop' && !edit.bgHidden;

/** Whether selected layers are marked. On other tabs they look like the rest, so no key may change them. */
export const showsSelection = ({ activeTab }: EditorState): boolean => activeTab === 'text' || activeTab === 'layers';

export const needsPixelPreview = (state: EditorState): boolean =>
  showsEffects(state) && (isTransformed(state.edit.transform) || needsPixels(state.edit.adjust));

/** The picture's size on the screen. It fits the available area, and is never enlarged. */
export function shownSize(state: EditorState): Size {
  const { width, height } = turnedSize(currentImage(state), state.edit.transform);
  const scale = shownScale(state);
  return { width: width * scale, height: height * scale };
}

/** The number of screen pixels for one pixel of the picture. */
export function shownScale(state: EditorState): number {
  const { width, height } = turnedSize(currentImage(state), state.edit.transform);
  return Math.min(1, state.bounds.width / width, state.bounds.height / height);
}
