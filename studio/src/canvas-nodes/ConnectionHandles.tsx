/*
 * Draws the two connection points of a card: incoming lines end on its left side, outgoing ones
 * start on its right. Both wrap the same plus button, which goes away in the map view, while the
 * handle around it stays so that lines keep a point to attach to.
 */
import { Handle, Position } from '@xyflow/react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useIsMapView } from './nodes/mapView.ts';

interface ConnectionHandleProps {
  id?: string;
  className?: string;
}

/** The handle on a card at which incoming connections end. */
export function TargetHandle({ id, className = '' }: ConnectionHandleProps) {
  return (
    <Handle
      id={id}
      type="target"
      position={Position.Left}
      className={`sn-handle-host sn-handle-target-host ${className}`}
    >
      <HandleButton direction="in" />
    </Handle>
  );
}

/** A handle on a card at which outgoing connections start. */
export function SourceHandle({ id, className = '' }: ConnectionHandleProps) {
  return (
    <Handle
      id={id}
      type="source"
      position={Position.Right}
      className={`sn-handle-host sn-handle-source-host ${className}`}
      data-hint-anchor="canvas-node-output-handle"
    >
      <HandleButton direction="out" />
    </Handle>
  );
}

function HandleButton({ direction }: { direction: 'in' | 'out' }) {
  const { t } = useLanguage();
  // Leaves only after both hooks have run, so their order stays the same when the map view turns
  // on or off.
  if (useIsMapView()) return null;
  const title =
    direction === 'in' ? t('canvas.card.input_handle', '输入连接点') : t('canvas.card.output_handle', '输出连接点');
  return (
    <button type="button" className="sn-handle-button" title={title} tabIndex={-1}>
      <span className="sn-handle-plus-icon" aria-hidden />
    </button>
  );
}
