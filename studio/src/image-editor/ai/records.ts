/** What the AI tools hold for an open editor. It outlives their panels, which go with the side bar. */
import type { PlacedAiLayer } from '#studio/state/images/ai/placement.ts';
import type { Size } from '#studio/state/images/pictures.ts';
import type { Frame } from '../layers/reframe.ts';
import type { OcrBox } from './ocrBoxes.ts';

/** The repaired background or one cut-out, with the region that it was paired with. */
export interface TextExtractImage {
  url: string;
  size?: Size | undefined;
  box?: OcrBox | undefined;
  /** The wording that it shows. */
  text?: string | undefined;
}

export const NO_EXTRACTION = {
  isRunning: false,
  progress: '',
  error: '',
  results: [] as readonly TextExtractImage[],
  /** The size of the picture that was sent, in whose pixels the boxes are given. */
  sentSize: { width: 1, height: 1 },
  /** What the editor showed when the picture was sent. */
  sentFrame: undefined as Frame | undefined,
};

export interface AiLayerEntry extends PlacedAiLayer {
  /** Where it was cut out. */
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
  /** Of the background layer, in whose pixels offsets are given. */
  base: { width: 1, height: 1 },
  /** What the editor showed when the picture was sent. */
  sentFrame: undefined as Frame | undefined,
  selectedId: null as string | null,
  isExporting: false,
};

export type Separation = typeof NO_SEPARATION;
