import { ChevronDown, RotateCcw, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { DropdownMenu, type DropdownMenuItem } from '#studio/components/dropdown/index.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { moduleInspectorTracker, triggerSimulatorReload } from '#studio/registries/signals/index.ts';
import type { AudioInputDevice } from '#studio/player-extensibility/voice/index.ts';

export interface SimulatorDebugConfigMenuProps {
  autoTour: boolean;
  onAutoTourChange: (isOn: boolean) => void;
  debugProgressBar: boolean;
  onDebugProgressBarChange: (isOn: boolean) => void;
  showRulers: boolean;
  onShowRulersChange: (isOn: boolean) => void;
  microphones: readonly AudioInputDevice[];
  selectedMicrophoneId: string;
  onMicrophoneChange: (deviceId: string) => void;
  onClearSaves: () => void;
}

const MICROPHONE = 'microphone:';

function reload(): void {
  moduleInspectorTracker.markSimulatorReloaded();
  triggerSimulatorReload();
}

/** Stays open while options are tried out. */
export function SimulatorDebugConfigMenu(props: SimulatorDebugConfigMenuProps) {
  const { autoTour, debugProgressBar, showRulers, microphones, selectedMicrophoneId } = props;
  const { t } = useLanguage();
  const [isOpen, setIsOpen] = useState(false);

  const actions: Record<string, () => void> = {
    autoTour: () => props.onAutoTourChange(!autoTour),
    progressBar: () => props.onDebugProgressBarChange(!debugProgressBar),
    rulers: () => props.onShowRulersChange(!showRulers),
    reload,
    clearSaves() {
      setIsOpen(false);
      props.onClearSaves();
    },
  };
  const pick = (id: string) =>
    id.startsWith(MICROPHONE) ? props.onMicrophoneChange(id.slice(MICROPHONE.length)) : actions[id]?.();

  const microphoneItems: DropdownMenuItem[] = microphones.map(({ deviceId, label }, index) => ({
    id: MICROPHONE + deviceId,
    label: label || `麦克风 ${index + 1}`,
    checked: deviceId === selectedMicrophoneId,
  }));
  const items: DropdownMenuItem[] = [
    {
      id: 'autoTour',
      label: '自动漫游',
      title: '开启自动漫游：遇到分支时自动选择一个可用选项，达成结局自动重开',
      checked: autoTour,
    },
    { id: 'progressBar', label: '调试进度条', title: '在所有场景强制显示底部进度条', checked: debugProgressBar },
    {
      id: 'rulers',
      label: '显示像素标尺',
      title: '开启标尺刻度：在设备外框显示像素标尺与对齐网格',
      checked: showRulers,
    },
    ...(microphoneItems.length > 1
      ? [
          { id: 'microphones', separator: true },
          { id: 'devices', header: true, label: '麦克风设备' },
          ...microphoneItems,
        ]
      : []),
    { id: 'session', separator: true },
    {
      id: 'reload',
      label: <span data-hint-anchor="simulator-reload">{t('simulator.toolbar.reload', '重新载入')}</span>,
      title: t('simulator.toolbar.reload_hint', '重置沙箱会话并重新载入播放引擎（不清存档）'),
      icon: <RotateCcw />,
    },
    {
      id: 'clearSaves',
      label: '清空沙箱存档',
      title: '清空沙箱存档并重挂播放器回到首章首场景',
      icon: <Trash2 />,
      danger: true,
    },
  ];
  return (
    <DropdownMenu
      open={isOpen}
      onOpenChange={setIsOpen}
      trigger={
        <StudioButton
          variant="ghost"
          size="compact"
          title="调试与设备配置"
          className={autoTour || debugProgressBar ? 'is-debugging' : undefined}
        >
          调试配置
          <ChevronDown />
        </StudioButton>
      }
      minWidth={200}
      ariaLabel="调试配置"
      closeOnPick={false}
      items={items}
      onPick={pick}
    />
  );
}
