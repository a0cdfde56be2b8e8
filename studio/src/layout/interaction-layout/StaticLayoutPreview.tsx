/** An option menu as a device would show it, without playing the work. The layout's lengths are the device's pixels. */
import { presentStageEntities, questionCss } from '#core';
import { type InteractionLayout, type PloqResources, StageEntitySchema } from '#schema';
import { Drawn } from '../stage/entities/Drawn.tsx';
import { StageLayer } from '../stage/entities/StageLayer.tsx';
import { StageMonitorEntityLayer } from '../stage/entities/StageMonitorEntityLayer.tsx';
import { useLayoutText } from './layoutDraft.ts';
import { type DeviceSize, PreviewCountdownBar } from './PreviewCountdownBar.tsx';

interface StaticLayoutPreviewProps {
  layout: InteractionLayout;
  /** One text for each option. */
  texts: readonly string[];
  resources: PloqResources | null;
  device: DeviceSize;
}

/**
 * Builds one button entity for each text and passes them through presentStageEntities with this
 * layout, so the buttons are drawn by the same layer component as stage entities.
 */
export function StaticInteractionLayoutPreview({ layout, texts, resources, device }: StaticLayoutPreviewProps) {
  const text = useLayoutText();
  const { overlayShowBackground, overlayBackgroundColor, overlayBlur } = layout;
  // When the background is off this is false, and spreading false adds no style. A blur of 0
  // leaves the filter out instead of writing blur(0px).
  const veil = overlayShowBackground && {
    background: overlayBackgroundColor,
    backdropFilter: overlayBlur > 0 ? `blur(${overlayBlur}px)` : undefined,
  };
  const question = text('layout_preview_prompt', '示例交互提示文案，用于实时预览排版效果');
  const style = questionCss(layout);
  const buttons = texts.map(buttonOf);
  // One box at the origin serves as device, content and base box alike, so the content fills the
  // whole device.
  const devBox = { left: 0, top: 0, ...device };
  const boxes = { devBox, contentBox: devBox };
  return (
    <div className="layout-preview" style={{ ...veil }}>
      {layout.showTitle && (
        <StageLayer>
          <Drawn drawing={{ tag: 'p', className: 'interaction-question', style, children: [question] }} />
        </StageLayer>
      )}
      <StageMonitorEntityLayer
        {...boxes}
        baseBoxes={boxes}
        entities={presentStageEntities(buttons, { devBox, layoutParams: layout, themeLayout: layout })}
        currentTime={0}
        resources={resources ?? undefined}
        variableValueMap={{}}
      />
      {layout.showCountdown && <PreviewCountdownBar layout={layout} device={device} />}
    </div>
  );
}

/**
 * Defined below its use, which works because it is called only on render, when the module has
 * finished loading. Buttons differ only in id, text and zIndex. The third argument is the array
 * from map: three texts get zIndex 3, 2 and 1, so earlier options lie above later ones.
 */
const buttonOf = (text: string, index: number, { length }: readonly string[]) =>
  StageEntitySchema.parse({
    id: `preview-opt-${index}`,
    type: 'button',
    layoutMode: 'layout',
    zIndex: length - index,
    styleInherit: true,
    visual: { text },
    transform: { x: 0, y: 0, w: 0.16, h: 0.06, lockAspectRatio: true },
  });
