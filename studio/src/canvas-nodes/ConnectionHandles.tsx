import { Handle, Position } from '@xyflow/react';
import { useIsMapView } from './nodes/mapView.ts';

interface ConnectionHandleProps {
  id?: string;
  className?: string;
}

/** Where connections to a story node end. */
export function TargetHandle({ id, className = '' }: ConnectionHandleProps) {
  return (
    <Handle
      id={id}
      type="target"
      position={Position.Left}
      className={`sn-handle-host sn-handle-target-host ${className}`}
    >
      <HandleButton title="输入连接点" />
    </Handle>
  );
}

/** Where connections from one exit of a story node begin. */
export function SourceHandle({ id, className = '' }: ConnectionHandleProps) {
  return (
    <Handle
      id={id}
      type="source"
      position={Position.Right}
      className={`sn-handle-host sn-handle-source-host ${className}`}
      data-hint-anchor="canvas-node-output-handle"
    >
      <HandleButton title="输出连接点" />
    </Handle>
  );
}

function HandleButton({ title }: { title: string }) {
  if (useIsMapView()) return null;
  return (
    <button type="button" className="sn-handle-button" title={title} tabIndex={-1}>
      <span className="sn-handle-plus-icon" aria-hidden />
    </button>
  );
}
