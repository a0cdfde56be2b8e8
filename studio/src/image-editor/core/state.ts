/** All that an open editor holds, as one plain record, and what follows from it. */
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

/** What undo brings back. Crops have a history of their own. */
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
  /** The stroke that is being drawn. Points are added to its list in place; a new record tells the views. */
  currentPath: null as { points: Point[] } | null,
  currentShape: null as DrawShape | null,
  /** The place of a label that waits for its text. */
  pendingText: null as Point | null,
};

export const createEditorState = (opened: BaseImage, edit: EditorHistorySnapshot, activeTab: EditorTab) => ({
  opened,
  edit,
  activeTab,
  canUndoEdit: false,
  canRedoEdit: false,
  /** A save is running. */
  isBaking: false,
  /** The size of the area in which the picture was last shown. */
  bounds: { width: innerWidth, height: innerHeight - 160 },
  /** The base image with its effects in its pixels, where CSS can't show them. */
  bakedPreview: null as HTMLCanvasElement | null,

  cropRect: DEFAULT_CROP_RECT,
  aspectRatio: 'free' as AspectRatioPreset,
  /** The last crop frame that was fitted to a ratio, and the one that the author had set before. */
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
  /** Says what is being read or written while the window is covered; empty otherwise. */
  psdParsing: '',

  toolMode: 'brush' as 'brush' | 'shape' | 'text',
  brushColor: '#ff0000',
  brushSize: 4,
  shapeKind: 'rectangle' as ShapeKind,
  shapeStyle: 'stroke' as DrawShape['style'],
  textFontSize: 5,
  ...NOTHING_BEING_DRAWN,

  extraction: NO_EXTRACTION,
  /** By the id of a layer whose text is being replaced. */
  replacingProgress: {} as Readonly<Record<string, string>>,
  separation: NO_SEPARATION,
});

export type EditorState = ReturnType<typeof createEditorState>;

/** The opened picture after the crops that were applied. */
export const currentImage = (state: EditorState): BaseImage => state.cropHistory[state.cropHistoryIndex]!;

export const isCropped = (state: EditorState): boolean => currentImage(state) !== state.opened;

/** The frame that the layers are placed in, whichever tab is open. */
export const frameOf = (state: EditorState): Frame => ({
  opened: state.opened,
  part: currentImage(state).frame,
  transform: state.edit.transform,
  scale: shownScale(state),
});

/** The opened picture as its file has it. */
export const openedFrameOf = (state: EditorState): Frame => ({
  ...frameOf(state),
  part: DEFAULT_CROP_RECT,
  transform: DEFAULT_TRANSFORM,
});

/** The edit as it lies on the opened picture. */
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

/** Whether a tab holds something that only a save keeps. Picture layers live on in the layer document. */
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

/** Paid text tasks can't be recovered later, so closing loses them like unsaved work. */
export const hasWorkToLose = (state: EditorState): boolean =>
  hasUnsavedChanges(state) || isReadOnly(state) || Object.keys(state.replacingProgress).length > 0;

/** The crop tab shows the picture's own colours. */
export const showsEffects = ({ activeTab, edit }: EditorState): boolean => activeTab !== 'crop' && !edit.bgHidden;

/** On the other tabs a selected layer can't be told from the rest, so no key may change it. */
export const showsSelection = ({ activeTab }: EditorState): boolean => activeTab === 'text' || activeTab === 'layers';

export const needsPixelPreview = (state: EditorState): boolean =>
  showsEffects(state) && (isTransformed(state.edit.transform) || needsPixels(state.edit.adjust));

/** The picture's size on the screen: fitted to the room, and never enlarged. */
export function shownSize(state: EditorState): Size {
  const { width, height } = turnedSize(currentImage(state), state.edit.transform);
  const scale = shownScale(state);
  return { width: width * scale, height: height * scale };
}

/** Screen pixels for each of the picture's. */
export function shownScale(state: EditorState): number {
  const { width, height } = turnedSize(currentImage(state), state.edit.transform);
  return Math.min(1, state.bounds.width / width, state.bounds.height / height);
}
