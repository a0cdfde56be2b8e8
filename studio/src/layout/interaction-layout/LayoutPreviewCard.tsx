/*
 * Previews the option menu on a chosen device, scaled to fit the card. The device comes from a
 * preset or the custom size, may be rotated, and is compared with the area measured by useArea to
 * get one scale for both sides. The menu is laid out at the device's real size and then shrunk as
 * a whole through CSS, so pixel settings keep their proportions. LivePreview reads the shared
 * layout draft, which is how edits in the dialog's fields show up here.
 */
import { RotateCw } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { DEFAULT_INTERACTION_LAYOUT, type PloqResources } from '#schema';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { DEVICE_PRESETS, devicePresetName } from '#studio/layout/simulator/device-shell/devices.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useWork } from '#studio/state/document/openWork.ts';
import { useLayout, useLayoutText } from './layoutDraft.ts';
import type { DeviceSize } from './PreviewCountdownBar.tsx';
import { StaticInteractionLayoutPreview } from './StaticLayoutPreview.tsx';

const MARGIN = 16;

interface LayoutPreviewCardProps {
  resources: PloqResources | null;
  /** The text of the one branch that is styled; without it the author chooses how many samples show. */
  branchText: string | undefined;
}

/** The first device with the orientation of the work. */
const firstDevice = (isLandscape: boolean) =>
  DEVICE_PRESETS.find(({ width, height }) => width > height === isLandscape) ?? DEVICE_PRESETS[0];

export function LayoutPreviewCard({ resources, branchText }: LayoutPreviewCardProps) {
  const { t } = useLanguage();
  const text = useLayoutText();
  // A translation has to keep the bars between the samples, since the text is split at them. The
  // eight texts match the upper limit of the sample count.
  const samples = text('layout_preview_options', '选项一|选项二|选项三|选项四|选项五|选项六|选项七|选项八').split('|');
  const [sampleCount, setSampleCount] = useState(3);
  const isLandscape = useWork(({ main }) => main.meta.screenOrientation === 'landscape') ?? false;
  // The work's orientation picks the device once, on the first render. Later changes of it don't
  // replace the device in use.
  const [preset, setPreset] = useState(() => firstDevice(isLandscape));
  const [isRotated, setRotated] = useState(false);
  const [custom, setCustom] = useState({ width: 390, height: 844 });
  const { areaRef, area } = useArea();

  const { width, height } = preset.id === 'custom' ? custom : preset;
  const name = devicePresetName(t, preset);
  const device = isRotated ? { width: height, height: width } : { width, height };
  // The floor of 100 keeps the scale above zero even when the area is smaller than its two
  // margins.
  const room = (length: number) => Math.max(100, length - 2 * MARGIN);
  // The tighter side decides, and the 1 stops small devices from being enlarged. A 390 × 844
  // device in an area of 420 × 560 has 388 × 528 to use; 528 / 844 is about 0.626, so the frame
  // becomes 244 × 528.
  const scale = Math.min(room(area.width) / device.width, room(area.height) / device.height, 1);
  const frame = {
    width: Math.round(device.width * scale),
    height: Math.round(device.height * scale),
    borderRadius: device.width <= 500 && device.height <= 1000 ? 14 : 4,
  };
  const countLabel = text('layout_preview_sample_count', '示例选项数');
  // The fields hold the size before rotation, so while the device is rotated the width field
  // changes the height that is shown. The update works on the current size and leaves the other
  // side as it is.
  const sideField = (side: keyof DeviceSize, label: string) => (
    <DebouncedNumberField
      className="unity-input"
      ariaLabel={label}
      min={100}
      max={4000}
      value={custom[side]}
      onCommit={(entry) => setCustom((size) => ({ ...size, [side]: Math.round(entry) }))}
    />
  );
  // A branch whose text is blank shows the first sample, so that there is still text to judge the
  // style by.
  return (
    <section className="layout-preview-card">
      <header>
        <h3>{text('layout_preview_title', '实时预览')}</h3>
        {branchText === undefined && (
          <>
            <span className="unity-unit">{countLabel}</span>
            <DebouncedNumberField
              className="unity-input"
              ariaLabel={countLabel}
              min={1}
              max={8}
              value={sampleCount}
              onCommit={(entry) => setSampleCount(Math.round(entry))}
            />
          </>
        )}
        <RowSelect
          ariaLabel={text('layout_preview_device', '预览设备')}
          menuMinWidth={180}
          value={preset}
          options={DEVICE_PRESETS.map((value) => ({ value, label: devicePresetName(t, value) }))}
          onChange={(picked) => {
            setPreset(picked);
            // Rotation belongs to the device it was chosen for, so a newly picked one starts in
            // its own orientation.
            setRotated(false);
          }}
        />
        <IconButton
          label={text('layout_preview_rotate', '旋转方向')}
          aria-pressed={isRotated}
          onClick={() => setRotated(!isRotated)}
        >
          <RotateCw />
        </IconButton>
      </header>
      {preset.id === 'custom' && (
        <div className="layout-preview-size">
          {text('layout_preview_size', '尺寸:')} {sideField('width', text('layout_preview_custom_w', '自定义宽'))} ×
          {sideField('height', text('layout_preview_custom_h', '自定义高'))} px
        </div>
      )}
      <div ref={areaRef} className="layout-preview-area">
        <div className="layout-preview-device" style={frame}>
          <div style={{ ...device, scale }}>
            <LivePreview
              texts={branchText === undefined ? samples.slice(0, sampleCount) : [branchText.trim() || samples[0]!]}
              resources={resources}
              device={device}
            />
          </div>
        </div>
      </div>
      <footer>
        <span>{isRotated ? text('layout_preview_rotated', '{device} (旋转)', { device: name }) : name}</span>
        <span>{`${device.width} × ${device.height} · ${Math.round(scale * 100)}%`}</span>
      </footer>
    </section>
  );
}

function LivePreview(props: { texts: string[]; resources: PloqResources | null; device: DeviceSize }) {
  // The selector returns the whole draft, which is then laid over the defaults so that fields it
  // lacks still have a value. A field that is present but undefined would replace its default.
  const layout = useLayout((shown) => shown);
  return <StaticInteractionLayoutPreview {...props} layout={{ ...DEFAULT_INTERACTION_LAYOUT, ...layout }} />;
}

function useArea() {
  const areaRef = useRef<HTMLDivElement>(null);
  // Stands in until the observer first reports a size, so the first render already has something
  // to scale by.
  const [area, setArea] = useState({ width: 420, height: 560 });
  useEffect(() => {
    // The ref is filled by the time the effect runs because LayoutPreviewCard renders the area
    // unconditionally. The effect runs once per mount, so an area rendered later would not be
    // observed.
    const element = areaRef.current!;
    // An area without a layout box, such as a hidden one, measures 0. Such sizes are skipped and
    // the last usable one stays.
    const observer = new ResizeObserver(() => {
      const { clientWidth: width, clientHeight: height } = element;
      if (width > 0 && height > 0) setArea({ width, height });
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return { areaRef, area };
}
