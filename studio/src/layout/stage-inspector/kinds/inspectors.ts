/*
 * Maps each kind of stage entity to the React component that edits it, so a caller can look one up
 * by type and render it with the same props whichever it is.
 */
import type { ComponentType } from 'react';
import type { StageEntityType } from '#schema';
import type { StickerSectionProps } from '../card/edits.ts';
import { StageAnimationInspector } from './animation/AnimationInspector.tsx';
import { StageButtonInspector } from './button/ButtonInspector.tsx';
import { StageCanvasInspector } from './CanvasInspector.tsx';
import { StageImageInspector, StageVideoInspector } from './media/MediaInspectors.tsx';
import { StagePolygonInspector } from './polygon/PolygonInspector.tsx';
import { StageProgressInspector } from './ProgressInspector.tsx';

/**
 * `Record` over `StageEntityType` makes the compiler reject a new type that has no entry. Types
 * may share a component: "qte" and "counter" use the button's, "pag" uses the one for "lottie".
 */
export const STAGE_ENTITY_INSPECTORS: Record<StageEntityType, ComponentType<StickerSectionProps>> = {
  button: StageButtonInspector,
  qte: StageButtonInspector,
  counter: StageButtonInspector,
  image: StageImageInspector,
  video: StageVideoInspector,
  lottie: StageAnimationInspector,
  pag: StageAnimationInspector,
  polygon: StagePolygonInspector,
  canvas: StageCanvasInspector,
  progress: StageProgressInspector,
};
