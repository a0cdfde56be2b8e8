/** The AI tools' part of the editor state. It outlives their panels, which unmount with their tab. */
import type { PlacedAiLayer } from '#studio/state/images/ai/placement.ts';
import type { Size } from '#studio/state/images/pictures.ts';
import type { Frame } from '../layers/reframe.ts';
import type { OcrBox } from './ocrBoxes.ts';

/** The repaired background or a cut-out, with the text box that it was matched with. */
export interface TextExtractImage {
  url: string;
  size?: Size | undefined;
  box?: OcrBox | undefined;
  text?: string | undefined;
}

export const NO_EXTRACTION = {
  isRunning: false,
  progress: '',
  error: '',
  results: [] as readonly TextExtractImage[],
  /** The size of the picture that was sent. The boxes are in its pixels. */
  sentSize: { width: 1, height: 1 },
  /** The frame that the editor showed when the picture was sent. */
  sentFrame: undefined as Frame | undefined,
};

export interface AiLayerEntry extends PlacedAiLayer {
  /** The layer as it was first placed. */
  origin: PlacedAiLayer;
  id: string;
  name: string;
  visible: boolean;
  opacity: number;
}

export const NO_SEPARATION = {
  status: 'idle' as 'idle' | 'submitting' | 'processing' | 'ready' | 'error',
  prompt: '',
  error: '',
  stage: null as string | null,
  startedAt: 0,
  taskId: '',
  /** Bottom first. */
  layers: [] as readonly AiLayerEntry[],
  /** The size of the background layer. Offsets are in its pixels. */
  base: { width: 1, height: 1 },
  /** The frame that the editor showed when the picture was sent. For a task from an earlier session it is a guess. */
  sentFrame: undefined as Frame | undefined,
  selectedId: null as string | null,
  isExporting: false,
};

export type Separation = typeof NO_SEPARATION;
