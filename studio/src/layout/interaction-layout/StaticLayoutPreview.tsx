/** An option menu as a device would show it, without playing anything. All lengths are the device's pixels. */
import type { CSSProperties } from 'react';
import { cssUrl, presentStageEntities } from '#core';
import {
  computeAnchorStyle,
  type InteractionLayout,
  type PloqResources,
  resolveAssetUrl,
  StageEntitySchema,
} from '#schema';
import { useLayoutText } from './layoutDraft.ts';
import { type DeviceSize, PreviewCountdownBar } from './PreviewCountdownBar.tsx';

interface StaticLayoutPreviewProps {
  layout: InteractionLayout;
  /** One for each option. */
  texts: readonly string[];
  resources: PloqResources | null;
  device: DeviceSize;
}

export function StaticInteractionLayoutPreview({ layout, texts, resources, device }: StaticLayoutPreviewProps) {
  const text = useLayoutText();
  const { overlayShowBackground, overlayBackgroundColor, overlayBlur } = layout;
  const { top, left, transform } = computeAnchorStyle(layout.titleAnchor);
  const veil = overlayShowBackground && {
    background: overlayBackgroundColor,
    backdropFilter: overlayBlur > 0 ? `blur(${overlayBlur}px)` : undefined,
  };
  const title = {
    paddingInline: layout.overlayPadding,
    color: layout.titleTextColor,
    fontSize: layout.titleFontSize,
    textAlign: layout.titleTextAlign,
  };
  return (
    <div className="layout-preview" style={{ ...veil }}>
      {layout.showTitle && (
        <h4 className="layout-preview-title" style={{ top, left, transform, ...title }}>
          {text('layout_preview_prompt', '示例交互提示文案，用于实时预览排版效果')}
        </h4>
      )}
      {placeOptions(texts, layout, device).map(({ id, text: option, box }) => (
        <div key={id} className="layout-preview-option" style={{ ...box, ...frameStyle(layout, resources) }}>
          <div style={faceStyle(layout, resources)}>
            <span style={{ WebkitLineClamp: layout.optionLineClamp || undefined }}>{option}</span>
          </div>
        </div>
      ))}
      {layout.showCountdown && <PreviewCountdownBar layout={layout} device={device} />}
    </div>
  );
}

/** The player's own geometry places the buttons. */
function placeOptions(texts: readonly string[], layout: InteractionLayout, device: DeviceSize) {
  const buttons = texts.map((text, index) =>
    StageEntitySchema.parse({
      id: `preview-opt-${index}`,
      type: 'button',
      layoutMode: 'layout',
      zIndex: texts.length - index,
      styleInherit: true,
      visual: { text },
      transform: { x: 0, y: 0, w: 0.16, h: 0.06, lockAspectRatio: true },
    }),
  );
  const context = { devBox: { left: 0, top: 0, ...device }, layoutParams: layout, themeLayout: layout };
  return presentStageEntities(buttons, context).map(({ id, visual, transform }) => {
    const { x, y, w, h, lockAspectRatio, fixedSize } = transform;
    const { width, height } = (!lockAspectRatio && fixedSize) || { width: w * device.width, height: h * device.height };
    const corner = { left: (x + 0.5) * device.width - width / 2, top: (y + 0.5) * device.height - height / 2 };
    return { id, text: visual.text, box: { ...corner, width, height } };
  });
}

const borderWidthOf = (layout: InteractionLayout) => (layout.optionShowBorder ? layout.optionBorderWidth : 0);

function borderImageOf(layout: InteractionLayout, resources: PloqResources | null): string {
  return borderWidthOf(layout) > 0 ? resolveAssetUrl(resources, 'images', layout.optionBorderImage) : '';
}

/** A plain border is the frame's colour showing around the face. */
function frameStyle(layout: InteractionLayout, resources: PloqResources | null): CSSProperties {
  const { optionShadowOffsetX: x, optionShadowOffsetY: y, optionShadowBlur: blur } = layout;
  const boxShadow = layout.optionShowShadow ? `${x}px ${y}px ${blur}px ${layout.optionShadowColor}` : undefined;
  const width = borderWidthOf(layout);
  const image = borderImageOf(layout, resources);
  if (image) {
    const borderImage = `${cssUrl(image)} ${layout.optionBorderSlice || width} fill / ${width}px repeat`;
    return { boxShadow, borderWidth: width, borderImage };
  }
  const backgroundColor = width > 0 ? layout.optionBorderColor : undefined;
  return { boxShadow, padding: width, borderRadius: layout.optionRadius, backgroundColor };
}

const IMAGE_SIZES = { cover: 'cover', contain: 'contain', fill: '100% 100%', repeat: 'auto', center: 'auto' };

function faceStyle(layout: InteractionLayout, resources: PloqResources | null): CSSProperties {
  const image = resolveAssetUrl(resources, 'images', layout.optionBackgroundImage);
  const isTiled = layout.optionBgFit === 'repeat';
  return {
    padding: layout.optionPadding,
    borderRadius: borderImageOf(layout, resources) ? 0 : layout.optionRadius,
    color: layout.optionTextColor,
    fontSize: layout.optionFontSize,
    textAlign: layout.optionTextAlign,
    // The player shows no picture either while the background is off.
    ...(layout.optionShowBackground && {
      backgroundColor: layout.optionBackgroundColor,
      backgroundImage: image ? cssUrl(image) : undefined,
      backgroundSize: IMAGE_SIZES[layout.optionBgFit],
      backgroundRepeat: isTiled ? 'repeat' : 'no-repeat',
      backgroundPosition: isTiled ? 'left top' : 'center',
    }),
  };
}
