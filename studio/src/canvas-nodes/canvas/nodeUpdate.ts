import { createContext, useContext } from 'react';
import type { NodeFields } from '#studio/state/edits/nodes.ts';

/** Changes fields of one story node of the open work. */
export type CanvasNodeUpdate = (nodeId: string, fields: NodeFields) => void;

/** Lets the cards change their nodes. Null outside the canvas. */
export const CanvasNodeUpdateContext = createContext<CanvasNodeUpdate | null>(null);

export const useCanvasNodeUpdate = (): CanvasNodeUpdate | null => useContext(CanvasNodeUpdateContext);
