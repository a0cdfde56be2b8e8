import clsx from 'clsx';
import {
  type CSSProperties,
  memo,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { SIMULATOR_CAPTURE_PREPARE_EVENT } from '#studio/core-api/simulatorControls.ts';
import type { DeviceType } from './devices.ts';
import { fitScale, RULER_SIZE, type ScaleMode, type Size, wholePixelScale } from './geometry.ts';
import { SimulatorRuler } from './SimulatorRuler.tsx';

export interface UniversalDeviceSimulatorProps extends Size {
  scaleMode?: ScaleMode;
  deviceType?: DeviceType;
  showRulers?: boolean;
  allowPan?: boolean;
  /** Called with the scale in use, automatic or fixed. */
  onAutoScaleComputed?: (scale: number) => void;
  children?: ReactNode | ((scale: number) => ReactNode);
  className?: string;
  style?: CSSProperties;
  /** Whether screenshots for tools are taken of this screen. */
  captureSurface?: boolean;
}

const CENTRED = { x: 0, y: 0 };
const ROOM_BEFORE_MEASURING: Size = { width: 800, height: 500 };
/** On these elements the left button is for the screen's content, so it doesn't move the device. */
const CONTENT = 'button, select, input, textarea, .sim-screen, .sim-naked-landscape-viewport';

/** Shows a page at the size of a device, scaled to fit or by a fixed factor. */
export const UniversalDeviceSimulator = memo(function UniversalDeviceSimulator({
  width,
  height,
  scaleMode = 'fit',
  deviceType = 'mobile',
  showRulers = false,
  allowPan = true,
  onAutoScaleComputed,
  children,
  className,
  style,
  captureSurface = false,
}: UniversalDeviceSimulatorProps) {
  const shell = useRef<HTMLDivElement>(null);
  const measuredRoom = useRoom(shell);
  const room = measuredRoom ?? ROOM_BEFORE_MEASURING;
  const { pan, isDragging, recentre, panHandlers } = usePan(allowPan);
  const device = { width, height };
  const scale = wholePixelScale(scaleMode === 'fit' ? fitScale(room, device, showRulers) : scaleMode, device);

  useEffect(() => onAutoScaleComputed?.(scale), [scale, onAutoScaleComputed]);
  const [shownSize, setShownSize] = useState(`${width}×${height}`);
  if (shownSize !== `${width}×${height}`) {
    setShownSize(`${width}×${height}`);
    recentre();
  }
  const prepareCapture = useEffectEvent(recentre);
  useEffect(() => {
    if (!captureSurface) return undefined;
    const prepare = () => prepareCapture();
    window.addEventListener(SIMULATOR_CAPTURE_PREPARE_EVENT, prepare);
    return () => window.removeEventListener(SIMULATOR_CAPTURE_PREPARE_EVENT, prepare);
  }, [captureSurface]);

  const band = showRulers ? RULER_SIZE : 0;
  const hasBody = deviceType === 'mobile' || deviceType === 'tablet';
  const screen = (
    <div
      className={hasBody ? 'sim-screen' : 'sim-naked-landscape-viewport'}
      {...(captureSurface && {
        'data-simulator-capture-surface': 'true',
        'data-simulator-device-width': width,
        'data-simulator-device-height': height,
      })}
    >
      {typeof children === 'function' ? children(scale) : children}
    </div>
  );
  return (
    <div ref={shell} className={clsx('universal-device-simulator', className)} style={style}>
      <div
        className={clsx('sim-stage-area', allowPan && 'can-pan', isDragging && 'is-dragging')}
        style={{ top: band, left: band }}
        {...panHandlers}
      >
        <div
          className="sim-device-shell-wrapper"
          style={{
            width,
            height,
            margin: `${-height / 2}px 0 0 ${-width / 2}px`,
            transform: `translate(${pan.x}px, ${pan.y}px) scale(${scale})`,
            // Leaves the device out until the room is measured; a hidden one would glide from an assumed size to its own.
            display: measuredRoom ? undefined : 'none',
          }}
        >
          {/* All devices use the same elements: a frame that is moved to another element loads its page again. */}
          <div
            className={clsx('sim-body', hasBody && `sim-smartphone-shell ${width > height ? 'landscape' : 'portrait'}`)}
          >
            {screen}
          </div>
        </div>
      </div>
      {showRulers && (
        <>
          <SimulatorRuler
            orientation="horizontal"
            length={room.width}
            deviceSize={width}
            scale={scale}
            offset={(room.width - band) / 2 + pan.x}
          />
          <SimulatorRuler
            orientation="vertical"
            length={room.height}
            deviceSize={height}
            scale={scale}
            offset={(room.height - band) / 2 + pan.y}
          />
          <div className="sim-ruler-corner" />
        </>
      )}
    </div>
  );
});

/** Follows the size of the shell. Null until the browser has laid out the shell. */
function useRoom(shell: React.RefObject<HTMLDivElement | null>): Size | null {
  const [room, setRoom] = useState<Size | null>(null);
  useLayoutEffect(() => {
    const element = shell.current!;
    const measure = () =>
      setRoom((known) => {
        const { clientWidth: width, clientHeight: height } = element;
        return !width || !height || (known?.width === width && known.height === height) ? known : { width, height };
      });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [shell]);
  return room;
}

/** Lets the author drag the device by the background around it, or with the middle button outside of iframes. */
function usePan(allowPan: boolean) {
  const [pan, setPan] = useState(CENTRED);
  const [grip, setGrip] = useState<{ x: number; y: number } | null>(null);
  const recentre = () => setPan(CENTRED);

  const panHandlers = {
    onPointerDownCapture(event: PointerEvent<HTMLDivElement>) {
      const isMiddle = event.button === 1;
      if (!allowPan || (!isMiddle && event.button !== 0)) return;
      if (!isMiddle && (event.target as Element).closest(CONTENT)) return;
      event.preventDefault();
      if (isMiddle) event.stopPropagation();
      event.currentTarget.setPointerCapture(event.pointerId);
      setGrip({ x: event.clientX - pan.x, y: event.clientY - pan.y });
    },
    /** Keeps the browser from scrolling with the middle button, and from selecting text. */
    onMouseDownCapture(event: MouseEvent) {
      if (allowPan && (event.button === 1 || !(event.target as Element).closest(CONTENT))) event.preventDefault();
    },
    onPointerMove({ clientX, clientY }: PointerEvent) {
      if (grip) setPan({ x: clientX - grip.x, y: clientY - grip.y });
    },
    onLostPointerCapture: () => setGrip(null),
    onDoubleClick({ target }: MouseEvent) {
      if (!(target as Element).closest('.sim-device-shell-wrapper')) recentre();
    },
  };
  return { pan, isDragging: grip !== null, recentre, panHandlers };
}
