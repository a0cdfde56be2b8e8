/** What the page and the two PSD workers hand each other. */
import type { Size } from '#studio/state/images/pictures.ts';

export interface PsdLayerText {
  content: string;
  fontFamily?: string | undefined;
  /** In pixels of the document. */
  fontSize?: number | undefined;
  /** Degrees clockwise. */
  rotation?: number;
  color?: Record<'r' | 'g' | 'b', number> | undefined;
  bold?: boolean;
  italic?: boolean;
}

/** In pixels of the document, which it may reach out of. */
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
  /** With a blend mode, which the editor's layers don't have. */
  isBlended: boolean;
}

/** Its layers come bottom first. */
export interface PsdLayers extends Size {
  layers: PsdImportLayer[];
}

/** The composite comes only when there is no layer to choose. */
export interface ReadPsd extends PsdLayers {
  composite?: Blob;
}

export interface PsdExportLayer extends Placed {
  /** Where the line of a text begins, on its baseline. */
  textStart?: { x: number; y: number };
  bitmap: ImageBitmap;
}

export interface PsdToWrite extends Size {
  layers: PsdExportLayer[];
}

export type WorkerReply<Result> = { result: Result } | { failure: string };
