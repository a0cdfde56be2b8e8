/** The messages between the page and the two PSD workers. */
import type { Size } from '#studio/state/images/pictures.ts';
import type { Point } from '../layers/drawing.ts';

export interface PsdLayerText {
  content: string;
  /** The font's name in the file, and the CSS font list once the page has loaded the font. */
  fontFamily?: string | undefined;
  /** In pixels of the document. */
  fontSize?: number | undefined;
  /** Degrees clockwise. */
  rotation?: number;
  color: Record<'r' | 'g' | 'b', number>;
  bold?: boolean;
  italic?: boolean;
  /** The middle of the letters in a file that was read, in pixels of the document. */
  middle?: Point;
}

/** A layer, placed in pixels of the document. The layer may reach beyond the document's edges. */
interface Placed {
  name: string;
  left: number;
  top: number;
  text?: PsdLayerText | undefined;
}

export interface PsdImportLayer extends Placed, Size {
  image: Blob;
  thumbnail: Blob;
  opacity: number;
  visible: boolean;
  /** Whether the layer has a blend mode, which the editor doesn't support. */
  isBlended: boolean;
  /** Whether the layer has effects such as a shadow, which the editor doesn't support either. */
  hasEffects: boolean;
}

/** The layers of a PSD file, the bottom one first. */
export interface PsdLayers extends Size {
  layers: PsdImportLayer[];
  /** The names of adjustment layers, and of shapes that are stored without pixels. */
  leftOut: string[];
}

/** `composite` is set only if there are no layers to choose from. */
export interface ReadPsd extends PsdLayers {
  composite?: Blob;
}

export interface PsdExportLayer extends Placed {
  /** The start of the text's baseline. */
  textStart?: Point;
  bitmap: ImageBitmap;
}

export interface PsdToWrite extends Size {
  layers: PsdExportLayer[];
}

export type WorkerReply<Result> = { result: Result } | { failure: string };
