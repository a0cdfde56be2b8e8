/*
 * Builds the dropdown of trial options from its props and turns the id of a picked item into a
 * call. The switches and the chosen microphone are held by the parent, so a pick only reports the
 * wanted value, and the check marks change with the next props. Reloading goes through shared
 * signals instead of a prop, and the menu itself keeps nothing but whether it is open.
 */
import { ChevronDown, RotateCcw, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import type { DropdownMenuItem } from '#studio/components/dropdown/DropdownMenuList.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { AudioInputDevice } from '#studio/player-extensibility/voice/microphones.ts';
import { triggerSimulatorReload } from '#studio/registries/signals/simulator.ts';
import { moduleInspectorTracker } from '#studio/registries/signals/usageFlags.ts';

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

/**
 * Keeps device ids apart from the ids of the other items. The separator's id 'microphones' doesn't
 * match, because it has no colon.
 */
const MICROPHONE = 'microphone:';

function reload(): void {
  moduleInspectorTracker.markSimulatorReloaded();
  triggerSimulatorReload();
}

/** The menu for trying out the work. It stays open when an option is changed, so that the author can change several. */
export function SimulatorDebugConfigMenu(props: SimulatorDebugConfigMenuProps) {
  const { autoTour, debugProgressBar, showRulers, microphones, selectedMicrophoneId } = props;
  const { t } = useLanguage();
  const text = (key: string) => t(`simulator.debug.${key}`);
  const [isOpen, setIsOpen] = useState(false);

  // The keys have to equal the ids in the items list below, since pick looks them up by id.
  const actions: Record<string, () => void> = {
    autoTour: () => props.onAutoTourChange(!autoTour),
    progressBar: () => props.onDebugProgressBarChange(!debugProgressBar),
    rulers: () => props.onShowRulersChange(!showRulers),
    reload,
    // A pick leaves the menu open, so this action closes it by hand before the parent takes over.
    clearSaves() {
      setIsOpen(false);
      props.onClearSaves();
    },
  };
  // For 'microphone:abc' the device id 'abc' is passed on. An id without an entry in actions does
  // nothing.
  const pick = (id: string) =>
    id.startsWith(MICROPHONE) ? props.onMicrophoneChange(id.slice(MICROPHONE.length)) : actions[id]?.();

  // A browser may withhold device names until microphone access is granted, so a device without a
  // label is numbered from 1: index 0 becomes number 1.
  const microphoneItems: DropdownMenuItem[] = microphones.map(({ deviceId, label }, index) => ({
    id: MICROPHONE + deviceId,
    label: label || t('simulator.debug.microphone', '麦克风 {number}', { number: index + 1 }),
    checked: deviceId === selectedMicrophoneId,
  }));
  // The microphone section appears from two devices on, as a single one leaves nothing to choose.
  const items: DropdownMenuItem[] = [
    {
      id: 'autoTour',
      label: text('auto_tour'),
      title: text('auto_tour_hint'),
      checked: autoTour,
    },
    { id: 'progressBar', label: text('progress_bar'), title: text('progress_bar_hint'), checked: debugProgressBar },
    {
      id: 'rulers',
      label: text('rulers'),
      title: text('rulers_hint'),
      checked: showRulers,
    },
    ...(microphoneItems.length > 1
      ? [
          { id: 'microphones', separator: true },
          { id: 'devices', header: true, label: text('microphones') },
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
      label: text('clear_saves'),
      title: text('clear_saves_hint'),
      icon: <Trash2 />,
      danger: true,
    },
  ];
  // The button is marked while the tour or the progress bar is on, but not for the rulers.
  return (
    <DropdownMenu
      open={isOpen}
      onOpenChange={setIsOpen}
      trigger={
        <StudioButton
          variant="ghost"
          size="compact"
          title={text('menu_hint')}
          className={autoTour || debugProgressBar ? 'is-debugging' : undefined}
        >
          {text('menu')}
          <ChevronDown />
        </StudioButton>
      }
      minWidth={200}
      ariaLabel={text('menu')}
      closeOnPick={false}
      items={items}
      onPick={pick}
    />
  );
}
