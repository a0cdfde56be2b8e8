/*
 * Registers one canvas node type, which picks the scene or the interaction card by the kind in the
 * node's data.
 */
import type { NodeTypes } from '@xyflow/react';
import { memo } from 'react';
import type { InteractionNodeData, SceneNodeData } from '../graph/model.ts';
import { type StoryNodeProps, storyNodePropsEqual } from '../graph/redraw.ts';
import { MemoizedInteractionNode } from './InteractionNode.tsx';
import { MemoizedSceneNode } from './SceneNode.tsx';

const StoryNodeComponent = memo(function StoryNode(props: StoryNodeProps) {
  return props.data.kind === 'scene' ? (
    <MemoizedSceneNode {...(props as StoryNodeProps<SceneNodeData>)} />
  ) : (
    <MemoizedInteractionNode {...(props as StoryNodeProps<InteractionNodeData>)} />
  );
}, storyNodePropsEqual);

/**
 * Kept at module level because React Flow expects the same object on each render.
 */
export const canvasNodeTypes: NodeTypes = { story: StoryNodeComponent };
